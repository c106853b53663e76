/*
 * Lists the settings an operator can edit and starts the matching editor when a row is tapped.
 * Each editor returns a promise of a message, which run shows as a snack; the new values come back
 * through the props when the parent renders again.
 */
import { unawaited } from '@/core/log';
import { EditableInfoRow, InfoCard, SectionTitle, showSnack, useAlive } from '@/core/ui';
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import { isUpdating, type KeloDeviceSnapshot } from '@/features/devices/domain';
import type { RangeOperationsController } from '@/features/range/application/operations-controller';
import type { RangeDeviceRecord } from '@/features/range/domain';
import { editBluetoothName } from '../settings/bluetooth-name';
import { editInitialShots } from '../settings/initial-shots-dialog';
import { editLaneNumber, shownLane } from '../settings/lane-number';
import { initialShotsLabel, initialShotsNote } from './device-texts';

interface DeviceSettingsProps {
  readonly fleet: MultiKeloFleetController;
  readonly operations: RangeOperationsController;
  readonly board: KeloDeviceSnapshot;
  readonly record: RangeDeviceRecord | undefined;
  readonly mayEdit: boolean;
}

/** What the operator can change of a board. */
export function DeviceSettings({ fleet, operations, board, record, mayEdit }: DeviceSettingsProps) {
  const alive = useAlive();
  // Undefined means there is nothing to report. The message is also dropped when the rows have
  // gone before the editor finished.
  const run = async (edit: Promise<string | undefined>) => {
    const message = await edit;
    if (message !== undefined && alive()) showSnack(message);
  };
  // Decides where the lane is kept: with a record the server's copy is used and the board is left
  // out; without one the lane belongs to the board on this console.
  const laneOwner = record ? { record } : { board, record };
  // Without a value the first shots have no row at all.
  const { value, phase } = board.initialShots;
  const isSettingBusy = phase === 'loading' || phase === 'saving';
  // The name and the first shots are written into the board itself, so they need a ready board
  // with no update running. The lane needs just mayEdit.
  const isWritable = mayEdit && board.phase === 'ready' && !isUpdating(board);
  return (
    <>
      <SectionTitle testId="device-settings-section" text="Настройки устройства" />
      <InfoCard>
        <EditableInfoRow
          testId="edit-lane-number"
          caption="Номер рубежа"
          value={String(shownLane(laneOwner) ?? '-')}
          isEnabled={mayEdit}
          onEdit={() => unawaited(run(editLaneNumber({ fleet, operations, ...laneOwner })), 'edit a lane number')}
        />
        <EditableInfoRow
          testId="edit-bluetooth-name"
          caption="Имя Bluetooth"
          value={board.name}
          isEnabled={isWritable}
          onEdit={() => unawaited(run(editBluetoothName(fleet, board)), 'edit a Bluetooth name')}
        />
        {value !== undefined && (
          <EditableInfoRow
            testId="initial-shots-setting"
            caption="Стрельба после включения"
            value={initialShotsLabel(value)}
            note={initialShotsNote(board)}
            isEnabled={isWritable && !isSettingBusy}
            isBusy={isSettingBusy}
            busyTestId="initial-shots-loading"
            onEdit={() => unawaited(run(editInitialShots(fleet, board)), 'edit the first shots')}
          />
        )}
      </InfoCard>
    </>
  );
}
