import Button, { type ButtonProps } from '@mui/material/Button';
import CircularProgress from '@mui/material/CircularProgress';
import type { ReactElement } from 'react';

export interface ProgressButtonProps extends Omit<ButtonProps, 'children'> {
  readonly testId?: string;
  readonly ringTestId?: string;
  readonly label: string;
  readonly busyLabel?: string;
  readonly icon?: ReactElement;
  readonly busy: boolean;
}

/** Disabled with a small ring while its work runs; the ring replaces the label, or the icon beside `busyLabel`. */
export function ProgressButton({
  testId,
  ringTestId,
  label,
  busyLabel,
  icon,
  busy,
  disabled,
  ...rest
}: ProgressButtonProps) {
  const ring = <CircularProgress size={18} color="inherit" aria-label={label} data-testid={ringTestId} />;
  return (
    <Button
      variant="contained"
      data-testid={testId}
      disabled={busy || disabled}
      startIcon={busy && busyLabel ? ring : icon}
      {...rest}
    >
      {busy ? (busyLabel ?? ring) : label}
    </Button>
  );
}
