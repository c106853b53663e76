/*
 * Collects a handover claim, typed in or scanned from a QR code, and submits it for the new owner.
 * Both ways end in the same submit of useHandoverClaim, which holds the busy state and the refusal
 * and receives onClose. The typed form is checked for faults first; a scanned payload skips that
 * check. A final refusal turns the dialog into a notice that can only be closed.
 */
import RenameIcon from '@mui/icons-material/DriveFileRenameOutline';
import KeyIcon from '@mui/icons-material/Key';
import NumbersIcon from '@mui/icons-material/Numbers';
import PasswordIcon from '@mui/icons-material/Password';
import QrCodeScannerIcon from '@mui/icons-material/QrCodeScanner';
import Alert from '@mui/material/Alert';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Divider from '@mui/material/Divider';
import { useState } from 'react';
import { smallPrint } from '@/core/theme/app-theme';
import { DialogFrame, exactInput, FormField, openSheet, ProgressButton } from '@/core/ui';
import { RangeDeviceHandoverClaim, type RangeDeviceRecord } from '@/features/range/domain';
import { scanDeviceClaim } from './device-claim-scanner';
import {
  claimCodeInput,
  type HandoverClaimFaults,
  type HandoverClaimForm,
  handoverClaimFaults,
} from './handover-claim';
import { type AcceptHandover, useHandoverClaim } from './use-handover-claim';

/** From a sheet of paper or another screen. */
const copiedText = { ...exactInput, autoComplete: 'off' } as const;

/**
 * The serial number and the name only prefill the form; the operator can change or clear both.
 */
interface HandoverOffer {
  readonly accept: AcceptHandover;
  readonly serialNumber?: string | undefined;
  readonly displayName?: string | undefined;
}

/** The new owner takes over a board by the previous owner's code or QR. Nothing when it was not accepted. */
export function showAcceptDeviceHandoverDialog(offer: HandoverOffer): Promise<RangeDeviceRecord | undefined> {
  // The promise settles with whatever close is given. Cancelling calls it with no value, which is
  // the undefined the caller sees.
  return openSheet<RangeDeviceRecord>((close) => <AcceptHandoverDialog {...offer} onClose={close} />);
}

interface AcceptHandoverDialogProps extends HandoverOffer {
  readonly onClose: (accepted?: RangeDeviceRecord) => void;
}

function AcceptHandoverDialog({ accept, serialNumber = '', displayName = '', onClose }: AcceptHandoverDialogProps) {
  // The props are read into the state once, on mount, so later changes to them would not reach the
  // fields. The empty defaults keep the inputs controlled from the first render.
  const [form, setForm] = useState<HandoverClaimForm>({ handoverId: '', claimCode: '', serialNumber, displayName });
  const [faults, setFaults] = useState<HandoverClaimFaults>({});
  const { isBusy, refusal, submit } = useHandoverClaim(accept, onClose);
  // The comparison makes "no refusal" and "a refusal that is not final" both false. In the second
  // case the text is shown and the form stays open for another try.
  const isFinal = refusal?.isFinal === true;
  // Locks the fields and the scan button. Cancel depends on isBusy alone, so the dialog can still
  // be left after a final refusal.
  const isClosed = isBusy || isFinal;
  const submitForm = () => {
    // Replaces the faults as a whole, so a corrected field loses its message on the next submit.
    // Editing alone does not clear it.
    const found = handoverClaimFaults(form);
    setFaults(found);
    // An empty object means no faults. With a fault in, say, claimCode, there is one key and
    // nothing is sent. The claim is passed as a function, so building it is left to submit instead
    // of happening in this handler.
    if (Object.keys(found).length === 0) void submit(() => RangeDeviceHandoverClaim.code(form));
  };
  // Going back from the scanner gives undefined and leaves the form as it was. A scanned code is
  // submitted at once, without another press. Of the form only the display name goes with it; the
  // typed ID, code and serial number are not used.
  const scan = async () => {
    const payload = await scanDeviceClaim();
    if (payload !== undefined) await submit(() => RangeDeviceHandoverClaim.qr(payload, form.displayName));
  };
  /** `accepted`: what the field takes of a typed or pasted text. */
  const field = (name: keyof HandoverClaimForm, accepted = (text: string) => text) => ({
    value: form[name],
    fault: faults[name],
    disabled: isClosed,
    // Builds on the latest form rather than the one from this render, so edits made close together
    // do not undo each other. The text is filtered before it is stored, so the field shows what
    // was accepted, not what was typed.
    onEdit: (text: string) => setForm((before) => ({ ...before, [name]: accepted(text) })),
  });
  return (
    <DialogFrame
      testId="accept-device-handover-dialog"
      title="Получить привод"
      locked={isBusy}
      onSubmit={isFinal ? onClose : submitForm}
      actions={
        <>
          <Button color="inherit" disabled={isBusy} onClick={() => onClose()}>
            {isFinal ? 'Закрыть' : 'Отмена'}
          </Button>
          <ProgressButton
            testId="accept-device-handover-submit"
            type="submit"
            label={isFinal ? 'Закрыть' : 'Получить'}
            busy={isBusy}
          />
        </>
      }
    >
      <Box sx={{ display: 'flex', flexDirection: 'column', gap: 2 }}>
        <Button
          data-testid="scan-device-claim-qr"
          variant="outlined"
          startIcon={<QrCodeScannerIcon />}
          disabled={isClosed}
          onClick={() => void scan()}
        >
          Сканировать QR
        </Button>
        <Divider sx={{ fontSize: smallPrint(12), color: 'text.secondary' }}>ИЛИ ВВЕДИТЕ ДАННЫЕ</Divider>
        <FormField
          testId="claim-handover-id"
          label="ID передачи"
          placeholder="dho_…"
          before={<KeyIcon />}
          {...field('handoverId')}
          input={copiedText}
        />
        <FormField
          testId="claim-code"
          label="Код получения"
          placeholder="XXXX-XXXX-XXXX"
          before={<PasswordIcon />}
          {...field('claimCode', claimCodeInput)}
          input={{ ...copiedText, autoCapitalize: 'characters' }}
        />
        <FormField
          testId="claim-serial-number"
          label="Серийный номер — необязательно"
          before={<NumbersIcon />}
          {...field('serialNumber')}
          input={copiedText}
        />
        <FormField
          testId="claim-display-name"
          label="Название в новой точке — необязательно"
          before={<RenameIcon />}
          {...field('displayName')}
          input={{ autoCapitalize: 'none' }}
        />
        {refusal && (
          <Alert data-testid="accept-device-handover-error" severity="warning" variant="outlined">
            {refusal.text}
          </Alert>
        )}
      </Box>
    </DialogFrame>
  );
}
