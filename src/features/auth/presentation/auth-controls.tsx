/*
 * Wraps shared controls in the look of the authentication pages. The components keep no state of
 * their own: what they show and do comes from the caller's props.
 */
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Typography from '@mui/material/Typography';
import { smallPrint } from '@/core/theme/app-theme';
import { ProgressButton, type ProgressButtonProps } from '@/core/ui';

/**
 * Callers cannot set these two: the primary button fixes the test id of the ring, the secondary
 * one the busy label.
 */
type AuthButtonProps = Omit<ProgressButtonProps, 'ringTestId' | 'busyLabel'>;

/** The page's main action; it submits the form it stands in. */
export function PrimaryButton(props: AuthButtonProps) {
  // The caller's props come last, so a default given again is replaced as a whole and not merged.
  return <ProgressButton type="submit" ringTestId="auth-progress" fullWidth sx={{ height: 50 }} {...props} />;
}

export function SecondaryButton({ label, ...props }: AuthButtonProps) {
  // The label doubles as the busy label, so the wording stays the same during work.
  return <ProgressButton variant="outlined" fullWidth label={label} busyLabel={label} {...props} />;
}

interface InlineLinkProps {
  readonly testId: string;
  readonly prompt: string;
  readonly label: string;
  readonly disabled: boolean;
  readonly onClick: () => void;
}

export function InlineLink({ testId, prompt, label, disabled, onClick }: InlineLinkProps) {
  return (
    <Box sx={{ display: 'flex', flexWrap: 'wrap', alignItems: 'center', justifyContent: 'center' }}>
      <Typography variant="body2" color="textSecondary">
        {prompt}
      </Typography>
      <Button data-testid={testId} disabled={disabled} onClick={onClick} sx={{ px: 1, fontSize: smallPrint(14) }}>
        {label}
      </Button>
    </Box>
  );
}
