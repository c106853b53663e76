import Button, { type ButtonProps } from '@mui/material/Button';
import CircularProgress from '@mui/material/CircularProgress';
import type { ReactElement } from 'react';

export interface ProgressButtonProps extends Omit<ButtonProps, 'children'> {
  readonly k?: string;
  readonly ringK?: string;
  readonly label: string;
  readonly busyLabel?: string;
  readonly icon?: ReactElement;
  readonly busy: boolean;
}

/** Disabled with a small ring while its work runs; the ring replaces the label, or the icon beside `busyLabel`. */
export function ProgressButton({ k, ringK, label, busyLabel, icon, busy, disabled, ...rest }: ProgressButtonProps) {
  const ring = <CircularProgress size={18} color="inherit" aria-label={label} data-testid={ringK} />;
  return (
    <Button
      variant="contained"
      data-testid={k}
      disabled={busy || disabled}
      startIcon={busy && busyLabel ? ring : icon}
      {...rest}
    >
      {busy ? (busyLabel ?? ring) : label}
    </Button>
  );
}
