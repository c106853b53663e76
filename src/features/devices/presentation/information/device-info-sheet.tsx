/*
 * Shows what is known about one board and redraws whenever the fleet or the operations controller
 * notifies. Two sources meet here: the fleet's snapshot gives the live state, and the location's
 * record gives the binding, so the parts that need a record disappear without one. Editing is left
 * to DeviceSettings and detaching to DetachSection; the latter closes the sheet through the
 * overlay when it has finished.
 */
import BluetoothIcon from '@mui/icons-material/Bluetooth';
import InfoIcon from '@mui/icons-material/InfoOutlined';
import MemoryIcon from '@mui/icons-material/Memory';
import VerifiedIcon from '@mui/icons-material/Verified';
import Box from '@mui/material/Box';
import IconButton from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { useEffect, useState } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { orDash } from '@/core/text';
import { toneColour } from '@/core/theme/app-theme';
import { InfoCard, InfoRow, SectionTitle, Sheet, useOverlay } from '@/core/ui';
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import { isConnected, type KeloDeviceSnapshot, knownLimits } from '@/features/devices/domain';
import type { RangeOperationsController } from '@/features/range/application/operations-controller';
import type { RangeDeviceRecord } from '@/features/range/domain';
import { signalLook } from '../card/card-header';
import { connectionStatus } from '../card/connection-status';
import { currentDevice } from '../device-list/device-list';
import { firmwareVersionLabel } from '../firmware/board-labels';
import { DetachSection } from './detach-section';
import { DeviceHero } from './device-hero';
import { DeviceSettings } from './device-settings';
import { bindingLabels, gameAccessLabel, recordOf, signalLabel } from './device-texts';
import { LimitsCard } from './limits-card';

export interface DeviceInfoSheetProps {
  readonly fleet: MultiKeloFleetController;
  readonly operations: RangeOperationsController;
  /** As it was when the sheet was opened; shown when the fleet does not know the board. */
  readonly board: KeloDeviceSnapshot;
  /**
   * False locks the lane, the name and the first shots alike.
   */
  readonly mayEdit: boolean;
  /** Missing when somebody else holds the board. */
  readonly detach?: ((record: RangeDeviceRecord) => Promise<void>) | undefined;
  /**
   * A returned text disables the detach button and explains why; undefined leaves it enabled.
   */
  readonly detachBlockedReason: (record: RangeDeviceRecord) => string | undefined;
  /** Missing when no other firmware can be chosen now. */
  readonly onChooseFirmware?: (() => void) | undefined;
}

/** All that the console knows about a board, as it changes. */
export function DeviceInfoSheet({ fleet, operations, mayEdit, detach, ...props }: DeviceInfoSheetProps) {
  useNotifier(fleet);
  useNotifier(operations);
  useFreshInitialShots(fleet, props.board);
  const overlay = useOverlay();
  // Looked up again on each render, so a notification from the fleet brings in the newer snapshot.
  const board = currentDevice({ fleet }, props.board);
  // A board that has just left the location keeps its record until the sheet has closed.
  const [openedWith] = useState(() => recordOf(operations.devices, board));
  // The present record wins, and the one from opening is a fallback. If neither exists, the
  // binding rows and the detach section stay hidden.
  const record = recordOf(operations.devices, board) ?? openedWith;
  return (
    <Sheet testId="device-info-sheet" title="Информация об устройстве" height={0.78}>
      <Box sx={{ display: 'flex', flexDirection: 'column', gap: 1.5 }}>
        <DeviceHero board={board} />
        <DeviceSettings {...{ fleet, operations, board, record, mayEdit }} />
        {record && <BindingRows record={record} />}
        <IdentityRows board={board} onChooseFirmware={props.onChooseFirmware} />
        <StatusNote board={board} />
        <SectionTitle text="Коммерческие лимиты" />
        <LimitsCard limits={knownLimits(board)} />
        <BluetoothId id={board.id} />
        {record && detach && (
          <DetachSection
            record={record}
            blockedReason={props.detachBlockedReason(record)}
            detach={detach}
            onDetached={() => overlay?.close()}
          />
        )}
      </Box>
    </Sheet>
  );
}

/** Another phone may have changed the setting since the board connected. */
function useFreshInitialShots(fleet: MultiKeloFleetController, { id, isCachedRecord }: KeloDeviceSnapshot): void {
  // The effect depends on two fields rather than on the snapshot, as a new snapshot object would
  // repeat the read.
  useEffect(() => {
    // A cached record has no connected board behind it, so there is nothing to read from.
    // Otherwise the read runs in the background and does not hold up the sheet.
    if (!isCachedRecord) unawaited(fleet.refreshInitialShots(id), 'refresh the first shots');
  }, [fleet, id, isCachedRecord]);
}

function BindingRows({ record }: { record: RangeDeviceRecord }) {
  const { displayName, bindingState, readyForGame } = record;
  // The icon follows readyForGame alone; the words beside it come from the whole record.
  const icon = readyForGame ? (
    <VerifiedIcon fontSize="small" color="success" />
  ) : (
    <InfoIcon fontSize="small" color="warning" />
  );
  return (
    <>
      <SectionTitle text="Привязка к тиру" />
      <InfoCard>
        <InfoRow caption="Название в точке" value={displayName} />
        <InfoRow caption="Состояние" value={bindingLabels[bindingState]} />
        <InfoRow caption="Допуск к игре" value={gameAccessLabel(record)} icon={icon} />
      </InfoCard>
    </>
  );
}

type IdentityRowsProps = { readonly board: KeloDeviceSnapshot } & Pick<DeviceInfoSheetProps, 'onChooseFirmware'>;

function IdentityRows({ board, onChooseFirmware }: IdentityRowsProps) {
  // Without a link the last signal says nothing about the present one.
  const rssi = isConnected(board) ? board.rssi : undefined;
  // An undefined strength goes to both the icon and the label, so they agree: a linked board at
  // -60 reads -60 dBm · отличный, and the same board without a link reads as a dash.
  const { Icon: SignalIcon, tone } = signalLook(rssi);
  return (
    <InfoCard>
      <InfoRow caption="Модель" value={orDash(board.model)} />
      <InfoRow caption="Серийный номер" value={orDash(board.serialNumber)} />
      <FirmwareRow version={board.firmwareVersion} onChoose={onChooseFirmware} />
      <InfoRow
        caption="Сигнал"
        value={signalLabel(rssi)}
        icon={<SignalIcon fontSize="small" sx={{ color: toneColour[tone] }} />}
      />
    </InfoCard>
  );
}

/**
 * Has two forms: a plain row, or one that leads to the firmware choice by double tap and by
 * button.
 */
function FirmwareRow({ version, onChoose }: { version: string | undefined; onChoose: (() => void) | undefined }) {
  const row = {
    testId: 'device-firmware-version-row',
    caption: 'Версия прошивки',
    value: firmwareVersionLabel(version),
  };
  const Mark = <MemoryIcon fontSize="small" sx={{ color: onChoose ? 'warning.main' : 'text.secondary' }} />;
  // Both a way to choose and a known version are needed; an undefined, empty or blank version gets
  // the plain row.
  if (!onChoose || !version?.trim()) return <InfoRow {...row} icon={Mark} />;
  const hint = 'Дважды нажмите, чтобы выбрать прошивку';
  // The keyboard and a screen reader know no double tap.
  const button = (
    <IconButton aria-label="Выбрать прошивку" onClick={onChoose} sx={{ my: -1, mr: -1.5 }}>
      {Mark}
    </IconButton>
  );
  // Row and button call the same onChoose. With describeChild the hint is added as a description
  // and does not replace the row's accessible name.
  return (
    <Tooltip title={hint} describeChild>
      <InfoRow {...row} icon={button} spokenHint={hint} onDoubleClick={onChoose} />
    </Tooltip>
  );
}

function StatusNote({ board }: { board: KeloDeviceSnapshot }) {
  // A text of spaces alone counts as none and leaves no empty note behind.
  const text = board.statusText?.trim();
  if (!text) return null;
  // Coloured by connectionStatus like the pill in the head, so the two match.
  return (
    <Box
      data-testid="device-status-note"
      sx={{ display: 'flex', gap: 1, px: 1.5, color: toneColour[connectionStatus(board).tone] }}
    >
      <InfoIcon fontSize="small" />
      <Typography variant="body2">{text}</Typography>
    </Box>
  );
}

/**
 * The id may be one long word, hence overflowWrap: it can break at any character and does not
 * widen the sheet.
 */
function BluetoothId({ id }: { id: string }) {
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.75, px: 1.5, color: 'text.secondary' }}>
      <BluetoothIcon fontSize="small" />
      <Typography variant="caption">Bluetooth ID</Typography>
      <Typography variant="caption" sx={{ flex: 1, textAlign: 'right', overflowWrap: 'anywhere' }}>
        {id}
      </Typography>
    </Box>
  );
}
