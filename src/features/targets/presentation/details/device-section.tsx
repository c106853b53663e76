/*
 * Draws the firmware card and the identity rows of one board and keeps no state of its own. What
 * the board is comes from the node, while what may be pressed and the lifetime cycle count come
 * from the details. Opening the firmware is handed back to the caller; a refresh goes to the
 * readings, whose count the last row shows.
 */
import MemoryIcon from '@mui/icons-material/Memory';
import RefreshIcon from '@mui/icons-material/Refresh';
import Box from '@mui/material/Box';
import IconButton from '@mui/material/IconButton';
import Stack from '@mui/material/Stack';
import Tooltip from '@mui/material/Tooltip';
import { InfoCard, InfoRow, SectionTitle, SelectionCard } from '@/core/ui';
import type { TargetNode } from '../../hardware/domain';
import type { TargetDetails } from './target-details';

interface DeviceSectionProps {
  readonly node: TargetNode;
  readonly details: TargetDetails;
  /**
   * Receives the very node that was drawn. The card is disabled while the target cannot be
   * configured, which includes the time that another operation runs.
   */
  readonly onOpenFirmware: (node: TargetNode) => void;
}

/** Which board it is, and its firmware. */
export function DeviceSection({ node, details, onOpenFirmware }: DeviceSectionProps) {
  const { target, readings } = details;
  // The address also goes into the test ids, so they change when the board is given another
  // address.
  const { firmwareVersion, serialNumber, uidHex, address } = node.identity;
  const refreshHint = 'Обновить счётчик циклов';
  // A lifetime count of 0 is shown as 0, since only a null or undefined count gives way to the
  // loading text or the dash. The span around the button lets the tooltip work while the button is
  // disabled, as a disabled button sends no pointer events.
  return (
    <Stack spacing={1.5}>
      <SelectionCard
        testId={`target-${address}-firmware`}
        icon={<MemoryIcon />}
        title="Прошивка"
        subtitle={`Версия ${firmwareVersion}`}
        disabled={!target.canConfigure}
        onClick={() => onOpenFirmware(node)}
      />
      <Box sx={{ display: 'flex', alignItems: 'center', justifyContent: 'space-between' }}>
        <SectionTitle text="Об устройстве" />
        <Tooltip title={refreshHint}>
          <span>
            <IconButton
              aria-label={refreshHint}
              disabled={!target.canRead || readings.isReadingLifetime}
              onClick={() => void readings.refreshLifetime()}
            >
              <RefreshIcon />
            </IconButton>
          </span>
        </Tooltip>
      </Box>
      <InfoCard>
        <InfoRow caption="Серийный номер" value={serialNumber ?? 'Не назначен'} />
        <InfoRow caption="UID" value={uidHex || '—'} />
        <InfoRow caption="Адрес RS-485" value={`№${address}`} />
        <InfoRow
          testId={`target-${address}-lifetime`}
          caption="Выполнено циклов за всё время"
          value={readings.lifetimeCycles ?? (readings.isReadingLifetime ? 'Загрузка…' : '—')}
        />
      </InfoCard>
    </Stack>
  );
}
