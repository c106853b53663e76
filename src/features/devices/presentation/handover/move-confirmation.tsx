/*
 * Words the question asked before a device is moved from another location, and hands the
 * operator's answer to the caller as a boolean.
 */
import MoveDownIcon from '@mui/icons-material/MoveDown';
import { confirmDialog } from '@/core/ui';
import type { RangeDeviceResolution } from '@/features/range/domain';

/** Asks before a board of another location comes here. It moves nothing itself. */
export function showDeviceMoveConfirmation({ serialNumber, binding }: RangeDeviceResolution): Promise<boolean> {
  // A binding may have no current location, and the sentence still needs a name. A blank serial
  // number likewise becomes a dash.
  const location = binding.currentLocation?.name ?? 'другая точка';
  return confirmDialog({
    testId: 'device-move-confirmation',
    title: 'Перенести привод сюда?',
    text: `Сейчас привод ${serialNumber.trim() || '—'} закреплён за точкой «${location}».

После переноса номер рубежа будет сброшен на «-». История игр и владения сохранится. Перенос невозможен, пока привод участвует в незавершённой игре.`,
    cancel: 'Не сейчас',
    confirm: 'Перенести',
    confirmIcon: <MoveDownIcon />,
    confirmTestId: 'confirm-device-move',
  });
}
