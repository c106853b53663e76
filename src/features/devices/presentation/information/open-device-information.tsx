/*
 * Opens the information sheet of a board and, if the operator asks for firmware there, goes on to
 * the firmware releases after the sheet has closed. `DeviceInformation` works out what may be done
 * with the board and hands it to the sheet as rights and callbacks.
 */
import { useNotifier } from '@/core/state';
import { openSheet } from '@/core/ui';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import { resolutionsBySerial } from '../device-list/bindings';
import { cardState } from '../device-list/card-state';
import type { DeviceList } from '../device-list/device-list';
import { openAllFirmwareReleases } from '../firmware/firmware-flow';
import { detachDevice, deviceDetachBlockedReason } from '../lane-actions/detach-device';
import { DeviceInfoSheet } from './device-info-sheet';

export async function openDeviceInformation(list: DeviceList, board: KeloDeviceSnapshot): Promise<void> {
  const wantsFirmware = await openSheet<boolean>((close) => (
    <DeviceInformation list={list} board={board} onChooseFirmware={() => close(true)} />
  ));
  // The list may have left the screen while the sheet was open, and then nothing more is opened
  // over whatever has replaced it.
  if (wantsFirmware && list.state.isShown) await openAllFirmwareReleases(list, board);
}

interface DeviceInformationProps {
  readonly list: DeviceList;
  readonly board: KeloDeviceSnapshot;
  readonly onChooseFirmware: () => void;
}

/** What may be done with the board depends on its game too. */
function DeviceInformation({ list, board, onChooseFirmware }: DeviceInformationProps) {
  const { fleet, operations } = list;
  // Draws the sheet again when a game changes; otherwise it could keep the rights of the moment at
  // which it was opened.
  useNotifier(list.laneGames);
  const { shown, may } = cardState(list, board, resolutionsBySerial(operations.pendingDeviceResolutions));
  // A reason here takes the detach callback away altogether, while `detachBlockedReason` only
  // explains why it has to wait.
  const isHeldByOthers = shown.bindingBlockedReason !== undefined;
  return (
    <DeviceInfoSheet
      fleet={fleet}
      operations={operations}
      board={board}
      mayEdit={may.editSettings}
      detach={isHeldByOthers ? undefined : (record) => detachDevice(list, record)}
      detachBlockedReason={(record) => deviceDetachBlockedReason(list, board, record)}
      onChooseFirmware={may.chooseFirmware ? onChooseFirmware : undefined}
    />
  );
}
