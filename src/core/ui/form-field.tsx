import InputAdornment from '@mui/material/InputAdornment';
import TextField from '@mui/material/TextField';
import Typography from '@mui/material/Typography';
import type { ComponentProps, InputHTMLAttributes, ReactNode } from 'react';

type Shown = Omit<ComponentProps<typeof TextField>, 'onChange' | 'error' | 'helperText' | 'slotProps'>;

interface FormFieldProps extends Shown {
  readonly testId?: string | undefined;
  readonly value: string;
  readonly onEdit: (text: string) => void;
  /** What is wrong with the text. Stands below it, in place of the hint. */
  readonly fault?: string | false | undefined;
  readonly hint?: string | undefined;
  readonly digitsOnly?: boolean;
  readonly before?: ReactNode;
  readonly after?: ReactNode;
  /** For the tablet's keyboard, above all. */
  readonly input?: InputHTMLAttributes<HTMLInputElement>;
}

/** Names of people and places are corrected by the keyboard; these are not. */
export const exactInput = { autoCapitalize: 'none', autoCorrect: 'off', spellCheck: false } as const;

/** Above the fields that belong together. */
export function SectionLabel({ text }: { readonly text: string }) {
  return (
    <Typography variant="caption" color="textSecondary" sx={{ fontWeight: 700, mb: -0.5 }}>
      {text}
    </Typography>
  );
}

/** One text that a person types. */
export function FormField({
  testId,
  onEdit,
  fault,
  hint,
  digitsOnly = false,
  before,
  after,
  input,
  ...shown
}: FormFieldProps) {
  return (
    <TextField
      {...shown}
      error={Boolean(fault)}
      helperText={fault || hint}
      onChange={({ target }) => onEdit(digitsOnly ? target.value.replace(/\D/g, '') : target.value)}
      slotProps={{
        input: {
          startAdornment: before && <InputAdornment position="start">{before}</InputAdornment>,
          endAdornment: after && <InputAdornment position="end">{after}</InputAdornment>,
        },
        htmlInput: { 'data-testid': testId, ...(digitsOnly && { inputMode: 'numeric' }), ...input },
      }}
    />
  );
}
