/*
 * Draws centred dialogs that belong to the overlay around them and can act as forms. confirmDialog
 * opens a ConfirmDialog as a sheet and turns its outcome into yes or no. In SavingDialog a submit
 * of the form, by Enter or by the button, passes canSave and check before the save from useSaving
 * runs, and the busy state then locks the frame and disables the fields. DialogFrame carries both,
 * reading layer and closing from the overlay and asking the overlay to close.
 */
import Alert from '@mui/material/Alert';
import Button from '@mui/material/Button';
import Dialog from '@mui/material/Dialog';
import DialogActions from '@mui/material/DialogActions';
import DialogContent from '@mui/material/DialogContent';
import DialogTitle from '@mui/material/DialogTitle';
import type { FormEvent, ReactElement, ReactNode } from 'react';
import { ProgressButton } from '../buttons';
import { FormFields } from '../form-fields';
import { type Saving, useSaving } from '../saving';
import { useLayer, useOverlay, useOverlayLock } from './overlay-host';
import { leavingMs, openSheet } from './overlays';

interface DialogFrameProps {
  readonly testId?: string;
  readonly title: ReactNode;
  readonly barrier?: number;
  /** False: only the dialog's own controls close it. */
  readonly dismissible?: boolean;
  /** False: a tap outside does not close it, the back gesture still does. */
  readonly closesOutside?: boolean;
  readonly locked?: boolean;
  /** Makes the dialog a form: Enter and its button of type "submit" lead here. */
  readonly onSubmit?: () => void;
  /**
   * With onSubmit these lie inside the form. MUI gives a Button the type "button" unless told
   * otherwise, so Cancel does not submit.
   */
  readonly actions: ReactNode;
  readonly children: ReactNode;
}

/** The frame of every centred dialog. */
export function DialogFrame({ barrier = 0.68, dismissible = true, locked = false, ...props }: DialogFrameProps) {
  // An undefined closesOutside, as SavingDialog may pass on, becomes true here.
  const { closesOutside = true, onSubmit } = props;
  const overlay = useOverlay();
  const layer = useLayer();
  // Needed beside the check in onClose, which sees only the Dialog's own events.
  useOverlayLock(locked || !dismissible);
  // disableRestoreFocus leaves the return of focus to SheetLayer, which puts it back without
  // scrolling once closing begins. noValidate keeps the browser's own validation from blocking a
  // submit before onSubmit is reached.
  return (
    <Dialog
      open={!overlay?.closing}
      onClose={(_, reason) => {
        if (!dismissible || locked) return;
        // MUI reports Escape as 'escapeKeyDown': with closesOutside false that still closes, while
        // 'backdropClick' does not.
        if (reason !== 'backdropClick' || closesOutside) overlay?.close();
      }}
      transitionDuration={leavingMs}
      disableRestoreFocus
      fullWidth
      maxWidth="xs"
      sx={{ zIndex: layer }}
      slotProps={{
        backdrop: { sx: { bgcolor: `rgba(0, 0, 0, ${barrier})` } },
        paper: {
          'data-testid': props.testId,
          sx: { border: 1, borderColor: 'divider', m: 2, maxWidth: 430 },
          ...(onSubmit && { component: 'form', noValidate: true, onSubmit: submitting(onSubmit) }),
        } as object,
      }}
    >
      <DialogTitle variant="h3">{props.title}</DialogTitle>
      <DialogContent sx={{ whiteSpace: 'pre-line' }}>{props.children}</DialogContent>
      <DialogActions sx={{ px: 2, pb: 2, gap: 1, flexWrap: 'wrap' }}>{props.actions}</DialogActions>
    </Dialog>
  );
}

function submitting(submit: () => void) {
  return (event: FormEvent) => {
    // Without this the browser would send the form itself and load a page anew.
    event.preventDefault();
    submit();
  };
}

export interface ConfirmQuestion {
  readonly testId?: string;
  readonly title: ReactNode;
  readonly text: ReactNode;
  readonly confirm: string;
  readonly confirmIcon?: ReactElement;
  readonly confirmTestId?: string;
  readonly cancel?: string;
  readonly cancelTestId?: string;
  readonly destructive?: boolean;
  readonly barrier?: number;
}

/** Asks; dismissing the question means no. */
export async function confirmDialog(question: ConfirmQuestion): Promise<boolean> {
  const answer = await openSheet<boolean>((close) => <ConfirmDialog {...question} onAnswer={close} />);
  // Cancel gives false and dismissal no value at all; both become false, so the caller cannot tell
  // them apart.
  return answer === true;
}

/**
 * Passes no onSubmit, so its paper is not a form and the answer comes from the buttons' clicks.
 */
export function ConfirmDialog(props: ConfirmQuestion & { readonly onAnswer: (yes: boolean) => void }) {
  return (
    <DialogFrame
      testId={props.testId}
      title={props.title}
      barrier={props.barrier}
      actions={
        <>
          <Button data-testid={props.cancelTestId} color="inherit" onClick={() => props.onAnswer(false)}>
            {props.cancel ?? 'Отмена'}
          </Button>
          <Button
            data-testid={props.confirmTestId}
            variant="contained"
            color={props.destructive ? 'error' : 'primary'}
            startIcon={props.confirmIcon}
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

interface SavingDialogProps extends Saving {
  readonly testId?: string;
  readonly title: ReactNode;
  readonly save: string;
  readonly saveTestId?: string;
  readonly cancelTestId?: string;
  readonly busyLabel?: string;
  readonly destructive?: boolean;
  readonly errorTestId?: string;
  /**
   * False disables the button and also stops a submit before check runs, so no field gets marked.
   */
  readonly canSave?: boolean;
  /** Marks what is wrong in the fields; false: nothing is saved. */
  readonly check?: () => boolean;
  readonly barrier?: number;
  readonly closesOutside?: boolean;
  readonly children: ReactNode;
}

/** A dialog that saves by itself and shows the failure inside. */
export function SavingDialog({ canSave = true, check = () => true, ...props }: SavingDialogProps) {
  const overlay = useOverlay();
  // The whole props go in, since they extend Saving; forgetError is then called on input events
  // that bubble up from the fields.
  const { busy, error, save, forgetError } = useSaving(props);
  // Cancel needs its own disabled because it stands outside the fieldset that busy switches off;
  // the alert stands outside too and is not dimmed with the fields.
  return (
    <DialogFrame
      testId={props.testId}
      title={props.title}
      barrier={props.barrier}
      closesOutside={props.closesOutside}
      locked={busy}
      onSubmit={() => canSave && check() && void save()}
      actions={
        <>
          <Button data-testid={props.cancelTestId} color="inherit" disabled={busy} onClick={() => overlay?.close()}>
            Отмена
          </Button>
          <ProgressButton
            testId={props.saveTestId}
            label={props.save}
            busyLabel={props.busyLabel}
            busy={busy}
            disabled={!canSave}
            color={props.destructive ? 'error' : 'primary'}
            type="submit"
          />
        </>
      }
    >
      <FormFields busy={busy} onInput={forgetError}>
        {props.children}
      </FormFields>
      {error && (
        <Alert data-testid={props.errorTestId} severity="error" sx={{ mt: 2 }}>
          {error}
        </Alert>
      )}
    </DialogFrame>
  );
}
