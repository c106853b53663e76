/*
 * Shows the operator a sheet saying that a device was paired with this phone. The exported
 * function opens the sheet and waits; the button in the component calls the close function that
 * the sheet handed in, which ends the wait. Words that depend on the kind of device come from one
 * table.
 */
import Button from '@mui/material/Button';
import Typography from '@mui/material/Typography';
import { DialogFrame, openSheet } from '@/core/ui';
import type { BlePairingCompleted, BlePairingDeviceKind } from './pairing';

/**
 * The Russian participle has to agree in gender with the label, so the two are kept side by side.
 * A new device kind does not compile until it has an entry here.
 */
const words: Readonly<Record<BlePairingDeviceKind, { readonly label: string; readonly verb: string }>> = {
  palvex: { label: 'Плата Palvex', verb: 'сопряжена' },
  targetHub: { label: 'Target Hub', verb: 'сопряжён' },
};

/** Completes when the operator has closed it. Stays while the screens below it change. */
export async function showBlePairingCompletedDialog(event: BlePairingCompleted): Promise<void> {
  await openSheet<void>((close) => <PairingCompletedDialog event={event} onClose={close} />, { lastsWith: 'console' });
}

function PairingCompletedDialog({ event, onClose }: { event: BlePairingCompleted; onClose: () => void }) {
  const { label, verb } = words[event.kind];
  return (
    <DialogFrame
      testId="ble-pairing-completed-dialog"
      title="Сопряжение выполнено"
      dismissible={false}
      actions={
        <Button variant="contained" onClick={() => onClose()}>
          Понятно
        </Button>
      }
    >
      <Typography>
        {`${label} «${event.displayName}» ${verb} с этим телефоном. Теперь устройство принимает защищённое подключение только с этого телефона.`}
      </Typography>
      <Typography variant="body2" color="text.secondary" sx={{ mt: 2 }}>
        Чтобы подключить другой телефон, сбросьте сопряжение: трижды включите питание на 1–9 секунд и отключите его. При
        четвёртом включении ключи сбросятся сразу, и устройство будет готово к новому сопряжению.
      </Typography>
    </DialogFrame>
  );
}
