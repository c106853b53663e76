/*
 * Carries out what a person picks for a board in the registry: look at its ownership history,
 * detach it from the location, or bind a pending one here. The three exported actions run their
 * server request inside `during`, under the board's serial number, and then report through a sheet
 * or a snack. The work may outlast the screen, so `tell`, `refuse` and the sheet ask `isShown` at
 * the last moment. Detaching and adding both have a second half, the lane number saved on the
 * console, whose failure is told apart from a failed request.
 */
import LinkOffIcon from '@mui/icons-material/LinkOff';
import { RangeApiException } from '@/core/api';
import { logFailure, unawaited } from '@/core/log';
import { confirmDialog, openSheet, showSnack } from '@/core/ui';
import type { RangeDeviceRecord, RangeDeviceResolution } from '@/features/range/domain';
import { transferRefusal } from '../handover/transfer-refusal';
import { detachFromLocation, forgetSavedLane } from '../lane-actions/detach-device';
import { editLaneNumber } from '../settings/lane-number';
import { OwnershipHistorySheet } from './ownership-history-sheet';
import type { Registry } from './registry';

/** The registry as its screen shows it. */
export interface ShownRegistry extends Registry {
  readonly isShown: () => boolean;
  /** The board's card shows that something is done with it until the work has ended. */
  readonly during: <T>(serialNumber: string, work: Promise<T>) => Promise<T>;
}

type Registered = (registry: ShownRegistry, device: RangeDeviceRecord) => Promise<void>;

export const showOwnershipHistory: Registered = async (registry, device) => {
  const { operations, during } = registry;
  try {
    const events = await during(device.serialNumber, operations.deviceOwnershipHistory(device.id));
    // Asked again after the wait, since a sheet opened now would cover whatever screen the person
    // has moved on to.
    if (registry.isShown()) void openSheet(() => <OwnershipHistorySheet device={device} events={events} />);
  } catch (error) {
    // Only an answer of the API has a message fit to show as it is; other errors go on to the
    // caller.
    if (!(error instanceof RangeApiException)) throw error;
    refuse(registry, error.message);
  }
};

export const detachDevice: Registered = async (registry, device) => {
  // The screen may go away while the question is open, so a yes counts only if the registry is
  // still shown; nothing has been sent by then.
  if (!(await confirmDetach(device)) || !registry.isShown()) return;
  try {
    // False is no failed detach: the server part is done and only the saved lane is left over,
    // hence the separate text below. A failed request throws instead.
    const isLaneForgotten = await registry.during(device.serialNumber, detachFromLocation(registry, device));
    if (isLaneForgotten) tell(registry, 'Привод отвязан от точки. История сохранена.');
    else refuse(registry, 'Привод отвязан, но локальный номер рубежа сбросить не удалось.');
  } catch (error) {
    // Logged before `refuse`, which stays silent once the screen is gone; the log keeps the
    // failure even then.
    logFailure(`detach ${device.id}`, error);
    refuse(registry, detachRefusal(error));
  }
};

function confirmDetach({ displayName }: RangeDeviceRecord): Promise<boolean> {
  return confirmDialog({
    testId: 'detach-server-device-confirmation',
    title: 'Отвязать привод от этой точки?',
    text: `«${displayName}» исчезнет из этой точки, а локальный номер рубежа будет сброшен.

Устройство останется в аккаунте тира, история игр сохранится. Автоматически обратно оно не привяжется.`,
    confirm: 'Отвязать',
    confirmIcon: <LinkOffIcon />,
    confirmTestId: 'confirm-server-device-detach',
    destructive: true,
  });
}

function detachRefusal(error: unknown): string {
  return transferRefusal(
    error,
    [
      [['device_busy'], 'Сначала завершите активную игру на этом приводе.'],
      bindingChanged,
      [
        ['handover_locked'],
        'Передача заблокирована после неверных попыток. Прежний владелец должен выпустить новый код.',
      ],
      [['handover_expired'], 'Срок кода истёк. Попросите прежнего владельца создать новый.'],
      [['handover_target_mismatch'], 'Код выпущен для другой организации.'],
    ],
    'Не удалось отвязать привод. Проверьте интернет и повторите.',
  );
}

/**
 * Shared by detaching and adding. It is read only when a refusal is worded, after the module has
 * loaded, so standing below `detachRefusal` does no harm.
 */
const bindingChanged = [
  ['binding_version_conflict', 'device_binding_changed'],
  'Состояние привода изменилось. Данные обновлены — проверьте их и подтвердите действие заново.',
] as const;

/** Brings a board here that belongs to no location. */
export async function addToLocation(registry: ShownRegistry, resolution: RangeDeviceResolution): Promise<void> {
  const { operations, fleet, during } = registry;
  try {
    const device = await during(resolution.serialNumber, operations.bindDeviceHere(resolution));
    // Needs the record that binding gives back, so it must come second. A lane saved earlier for
    // this board is not to pass for its lane at the new place.
    const isLaneForgotten = await forgetSavedLane(fleet, device, 'added');
    if (isLaneForgotten) tellToSetLane(registry, device);
    else refuse(registry, 'Привод добавлен на точку. Проверьте номер рубежа.');
  } catch (error) {
    logFailure(`add ${resolution.serialNumber} to the location`, error);
    const fallback = 'Не удалось добавить привод. Проверьте интернет и повторите.';
    refuse(registry, transferRefusal(error, [bindingChanged], fallback));
  }
}

const setLaneMs = 12_000;

function tellToSetLane({ isShown, operations, fleet }: ShownRegistry, record: RangeDeviceRecord): void {
  // Runs only when the person presses the snack's button. An undefined message means that there is
  // nothing to tell, such as a dialog closed without saving.
  const edit = async () => {
    const message = await editLaneNumber({ fleet, operations, record });
    if (message !== undefined) showSnack(message);
  };
  if (!isShown()) return;
  showSnack('Привод добавлен на точку. Назначьте рубеж.', {
    tone: 'success',
    ms: setLaneMs,
    action: { label: 'Назначить', run: () => unawaited(edit(), 'edit a lane number') },
  });
}

function tell({ isShown }: ShownRegistry, text: string): void {
  if (isShown()) showSnack(text, { tone: 'success' });
}

function refuse({ isShown }: ShownRegistry, text: string): void {
  if (isShown()) showSnack(text, { tone: 'error' });
}
