/*
 * Draws centred MUI dialogs inside the overlay that surrounds them. confirmDialog opens a sheet
 * with a ConfirmDialog in it and waits for the answer, while SavingDialog runs a save and keeps
 * its failure on screen. Both are drawn through DialogFrame, which takes its layer and its open
 * state from the overlay. Closing therefore goes through the overlay's close; no dialog here holds
 * an open flag of its own.
 */
import Alert from '@mui/material/Alert';
import Button from '@mui/material/Button';
import Dialog from '@mui/material/Dialog';
import DialogActions from '@mui/material/DialogActions';
import DialogContent from '@mui/material/DialogContent';
import DialogTitle from '@mui/material/DialogTitle';
import { type ReactNode, useState } from 'react';
import { ProgressButton } from './buttons';
import { useAlive } from './hooks';
import { operatorText } from './operator-text';
import { useLayer, useOverlay, useOverlayLock } from './overlay-host';
import { leavingMs, openSheet } from './overlays';

export interface DialogFrameProps {
  readonly k?: string;
  readonly title: ReactNode;
  readonly barrier?: number;
  readonly dismissible?: boolean;
  readonly locked?: boolean;
  readonly actions: ReactNode;
  readonly children: ReactNode;
}

/** The frame of every centred dialog. */
export function DialogFrame({ barrier = 0.68, dismissible = true, locked = false, ...props }: DialogFrameProps) {
  // Undefined outside an overlay: the dialog then counts as open, since !undefined is true, and a
  // tap on the backdrop closes nothing.
  const overlay = useOverlay();
  // baseLayer plus the place in the overlay list: the third overlay, at index 2, gets 1102, above
  // the two before it.
  const layer = useLayer();
  // The check in onClose stops only the dialog's own events; this lock holds the overlay itself.
  useOverlayLock(locked || !dismissible);
  return (
    <Dialog
      open={!overlay?.closing}
      onClose={() => dismissible && !locked && overlay?.close()}
      transitionDuration={leavingMs}
      fullWidth
      maxWidth="xs"
      sx={{ zIndex: layer }}
      slotProps={{
        backdrop: { sx: { bgcolor: `rgba(0, 0, 0, ${barrier})` } },
        paper: { 'data-testid': props.k, sx: { border: 1, borderColor: 'divider', m: 2 } } as object,
      }}
    >
      <DialogTitle variant="h3">{props.title}</DialogTitle>
      <DialogContent sx={{ whiteSpace: 'pre-line' }}>{props.children}</DialogContent>
      <DialogActions sx={{ px: 2, pb: 2, gap: 1, flexWrap: 'wrap' }}>{props.actions}</DialogActions>
    </Dialog>
  );
}

export interface ConfirmQuestion {
  readonly k?: string;
  readonly title: string;
  readonly text: ReactNode;
  readonly confirm: string;
  readonly confirmK?: string;
  readonly cancel?: string;
  readonly cancelK?: string;
  readonly destructive?: boolean;
  readonly barrier?: number;
}

/** Asks; dismissing the question means no. */
export async function confirmDialog(question: ConfirmQuestion): Promise<boolean> {
  // Both buttons get the sheet's close as onAnswer, so a press ends the sheet and hands over the
  // answer in one call.
  const answer = await openSheet<boolean>((close) => <ConfirmDialog {...question} onAnswer={close} />);
  // Dismissal calls close with no value, so anything but an explicit true counts as no.
  return answer === true;
}

export function ConfirmDialog(props: ConfirmQuestion & { readonly onAnswer: (yes: boolean) => void }) {
  return (
    <DialogFrame
      k={props.k}
      title={props.title}
      barrier={props.barrier}
      actions={
        <>
          <Button data-testid={props.cancelK} color="inherit" onClick={() => props.onAnswer(false)}>
            {props.cancel ?? 'Отмена'}
          </Button>
          <Button
            data-testid={props.confirmK}
            variant="contained"
            color={props.destructive ? 'error' : 'primary'}
            onClick={() => props.onAnswer(true)}
          >
            {props.confirm}
          </Button>
        </>
      }
    >
      {props.text}
    </DialogFrame>
  );
}

export interface SavingDialogProps {
  readonly k?: string;
  readonly title: ReactNode;
  readonly save: string;
  readonly saveK?: string;
  readonly cancelK?: string;
  readonly busyLabel?: string;
  readonly destructive?: boolean;
  readonly canSave?: boolean;
  readonly barrier?: number;
  /** Saves; the dialog closes with true only after success, and stays locked meanwhile. */
  readonly onSave: () => Promise<void>;
  /**
   * Wins over operatorText. An empty string is kept by ?? but then shows no alert.
   */
  readonly errorText?: (error: unknown) => string;
  readonly children: ReactNode;
}

/** A dialog that saves by itself and shows the failure inside. */
export function SavingDialog({ canSave = true, errorText, ...props }: SavingDialogProps) {
  const overlay = useOverlay();
  const alive = useAlive();
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const save = async () => {
    // Set before the await, so that the frame is locked and Cancel disabled while onSave runs.
    setBusy(true);
    setError(undefined);
    try {
      await props.onSave();
      // The component may be gone by now; without the check a late success would still call close
      // on its overlay.
      if (alive()) overlay?.close(true);
    } catch (failure) {
      // With state set, the text of a StateError is let through as well; text without Cyrillic
      // letters still gives way to the fallback.
      if (alive()) setError(errorText?.(failure) ?? operatorText(failure, 'Не удалось сохранить.', { state: true }));
    } finally {
      if (alive()) setBusy(false);
    }
  };
  return (
    <DialogFrame
      k={props.k}
      title={props.title}
      barrier={props.barrier}
      locked={busy}
      actions={
        <>
          <Button data-testid={props.cancelK} color="inherit" disabled={busy} onClick={() => overlay?.close()}>
            Отмена
          </Button>
          <ProgressButton
            k={props.saveK}
            label={props.save}
            busyLabel={props.busyLabel}
            busy={busy}
            disabled={!canSave}
            color={props.destructive ? 'error' : 'primary'}
            onClick={() => void save()}
          />
        </>
      }
    >
      {props.children}
      {error && (
        <Alert severity="error" sx={{ mt: 2 }}>
          {error}
        </Alert>
      )}
    </DialogFrame>
  );
}
