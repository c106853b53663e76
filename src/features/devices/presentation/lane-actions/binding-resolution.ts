/*
 * Decides by the state of its binding what happens to a board that is not bound to this location:
 * it is received, moved, or only explained. Receiving and moving both ask the operator first, then
 * have the server change the binding, and clear the lane saved on this console last. That last
 * step cannot undo the change, so its outcome only picks the closing message.
 */
import { logFailure } from '@/core/log';
import type { RangeDeviceRecord, RangeDeviceResolution } from '@/features/range/domain';
import type { DeviceList } from '../device-list/device-list';
import { showGameMessage } from '../device-list/messages';
import { showAcceptDeviceHandoverDialog } from '../handover/accept-handover-dialog';
import { showDeviceMoveConfirmation } from '../handover/move-confirmation';
import { transferRefusal } from '../handover/transfer-refusal';
import { forgetSavedLane } from './detach-device';

type Resolve = (list: DeviceList, resolution: RangeDeviceResolution) => Promise<void>;

/** Brings a board here that somebody else holds, or tells what is in the way. */
export const handleBindingResolution: Resolve = async (list, resolution) => {
  // Dropped without a message: a second change must not start while one is still running.
  if (list.operations.isMutating) return;
  switch (resolution.binding.state) {
    case 'boundOtherOrganization':
    case 'handoverPending':
      return acceptHandover(list, resolution);
    case 'boundSameOrganizationOtherLocation':
      return moveHere(list, resolution);
    case 'unassignedSameOrganization':
      return showGameMessage(
        list,
        'Привод отвязан от точки. Добавить его обратно можно только вручную через «Привода» в карточке точки.',
      );
  }
};

const acceptHandover: Resolve = async (list, { serialNumber, suggestedDisplayName }) => {
  const { operations } = list;
  // Asked before the dialog opens, so that nobody fills in a claim without the right to use it.
  if (!operations.canManageDeviceHandovers) {
    return refuse(list, 'Получить привод может только владелец организации.');
  }
  // The dialog itself carries out the acceptance through this callback and answers with the
  // record, which is needed below to find the saved lane.
  const accepted = await showAcceptDeviceHandoverDialog({
    accept: (claim) => operations.acceptDeviceHandover(claim),
    serialNumber,
    displayName: suggestedDisplayName,
  });
  if (!accepted) return;
  const isLaneForgotten = await forgetSavedLane(list.fleet, accepted, 'accepted');
  if (isLaneForgotten) showGameMessage(list, 'Привод получен и закреплён за текущей точкой. Назначьте рубеж.');
  else refuse(list, 'Привод получен и закреплён за текущей точкой. Проверьте номер рубежа.');
};

const moveHere: Resolve = async (list, resolution) => {
  if (!resolution.binding.canMove) {
    return refuse(list, 'Для переноса нужен владелец или техник с доступом к обеим точкам.');
  }
  // The list is asked about after the wait: a yes given once the list has gone moves nothing.
  if (!(await showDeviceMoveConfirmation(resolution)) || !list.state.isShown) return;
  const moved = await move(list, resolution);
  // `move` has already told the operator why, so a second message here would only cover the first.
  if (!moved) return;
  const isLaneForgotten = await forgetSavedLane(list.fleet, moved, 'moved');
  if (isLaneForgotten) showGameMessage(list, 'Привод перенесён в текущую точку. Номер рубежа сброшен.');
  else refuse(list, 'Привод перенесён в текущую точку. Проверьте номер рубежа.');
};

/**
 * A rejection from the server ends here as a log entry, a message and undefined, so the caller
 * needs no handler of its own.
 */
async function move(list: DeviceList, resolution: RangeDeviceResolution): Promise<RangeDeviceRecord | undefined> {
  const { operations } = list;
  try {
    return await operations.moveDeviceHere(resolution);
  } catch (error) {
    logFailure('move a device here', error);
    refuse(list, moveErrorText(error));
    return undefined;
  }
}

const bindingChanged = 'Состояние привода изменилось. Данные уже обновлены — проверьте их и повторите действие.';

/**
 * The codes listed here get this console's words, and the two that mean a changed binding share
 * one text. Another code that brings a message from the server is told in the server's words.
 */
function moveErrorText(error: unknown): string {
  return transferRefusal(
    error,
    [
      [['device_busy'], 'Сначала завершите активную игру на этом приводе.'],
      [['binding_version_conflict', 'device_binding_changed'], bindingChanged],
    ],
    'Не удалось перенести привод. Проверьте соединение и повторите.',
  );
}

function refuse(list: DeviceList, reason: string): void {
  showGameMessage(list, reason, { isError: true });
}
