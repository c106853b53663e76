/*
 * Draws one controlled text field for a claim, with an icon in front and its fault below; the
 * value lives with the caller and changes only through onInput.
 */
import type { SvgIconComponent } from '@mui/icons-material';
import InputAdornment from '@mui/material/InputAdornment';
import TextField from '@mui/material/TextField';

interface ClaimFieldProps {
  readonly testId: string;
  readonly label: string;
  readonly hint?: string;
  readonly icon: SvgIconComponent;
  readonly value: string;
  /**
   * Undefined means no fault. Any string, whatever its text, marks the field as wrong.
   */
  readonly fault: string | undefined;
  readonly disabled: boolean;
  /**
   * Only a hint to on-screen keyboards: pasted text and hardware keys keep their case, so a value
   * that must be in capitals needs accepts as well.
   */
  readonly capitals?: boolean;
  /** The keyboard may complete and correct what is typed. */
  readonly suggestions?: boolean;
  /** What the field takes of a typed or pasted text. */
  readonly accepts?: (text: string) => string;
  readonly onInput: (text: string) => void;
}

/**
 * What is typed passes through accepts before onInput sees it, and without accepts it goes on
 * unchanged. Completion, correction and spell check are off unless suggestions are asked for,
 * because they could alter a copied code.
 */
export function ClaimField({ accepts = (text) => text, icon: Icon, fault, suggestions, ...props }: ClaimFieldProps) {
  return (
    <TextField
      fullWidth
      label={props.label}
      placeholder={props.hint}
      value={props.value}
      disabled={props.disabled}
      error={fault !== undefined}
      helperText={fault}
      onChange={(event) => props.onInput(accepts(event.target.value))}
      slotProps={{
        input: {
          startAdornment: (
            <InputAdornment position="start">
              <Icon />
            </InputAdornment>
          ),
        },
        htmlInput: {
          'data-testid': props.testId,
          autoCapitalize: props.capitals ? 'characters' : 'none',
          ...(!suggestions && { autoComplete: 'off', autoCorrect: 'off', spellCheck: false }),
        },
      }}
    />
  );
}
