/*
 * Draws one board as a wide toggle button: its number, lane and name, a status line and a mark. It
 * keeps no state: a tap only calls `onToggle`, and the new choice comes back through the props.
 * The number circle is exported to be drawn on its own as well, and shows a dash when it is given
 * no number.
 */
import CheckCircleIcon from '@mui/icons-material/CheckCircle';
import LockIcon from '@mui/icons-material/Lock';
import RadioButtonUncheckedIcon from '@mui/icons-material/RadioButtonUnchecked';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import Typography from '@mui/material/Typography';
import { surfaces, twoLines } from '@/core/theme/app-theme';
import { GameBadge } from '@/features/games/presentation/game-labels';
import type { RangeDeviceRecord } from '@/features/range/domain';

interface DeviceSelectorProps {
  readonly device: RangeDeviceRecord;
  /**
   * Also picks the test id: 1 gives `duel-first-device-…`, any other number
   * `duel-second-device-…`, whether or not the board is chosen.
   */
  readonly number: number;
  readonly isFirst: boolean;
  readonly isSelected: boolean;
  /**
   * Undefined means ready, and the status line then shows the serial number. A reason takes the
   * place of that line but does not disable the button: only `isSelectable` does.
   */
  readonly blockedReason: string | undefined;
  /** A tap would change something. */
  readonly isSelectable: boolean;
  readonly onToggle: () => void;
}

/** One board of the location as a participant of the duel. */
export function DeviceSelector({ device, isFirst, isSelected, blockedReason, ...props }: DeviceSelectorProps) {
  const { id, laneNumber, displayName, serialNumber } = device;
  // `isFirst` is looked at before `isSelected`, so the first board shows the lock and not the
  // check mark even while it is selected.
  const Mark = isFirst ? LockIcon : isSelected ? CheckCircleIcon : RadioButtonUncheckedIcon;
  // A selected board keeps its full opacity even when a tap would do nothing. Only one that is
  // neither selected nor selectable fades to 0.6.
  const isDimmed = !isSelected && !props.isSelectable;
  return (
    <ButtonBase
      data-testid={`duel-${props.number === 1 ? 'first' : 'second'}-device-${id}`}
      aria-pressed={isSelected}
      disabled={!props.isSelectable}
      onClick={props.onToggle}
      sx={{
        width: '100%',
        minHeight: 72,
        p: 1.5,
        gap: 1.5,
        textAlign: 'left',
        borderRadius: 1,
        border: 1,
        borderColor: isSelected ? 'primary.main' : 'divider',
        bgcolor: isSelected ? surfaces.chosen : 'background.paper',
        '&:active': { filter: 'brightness(1.3)' },
      }}
    >
      <ParticipantNumber number={props.number} isSelected={isSelected} />
      <Box sx={{ flex: 1, minWidth: 0, opacity: isDimmed ? 0.6 : 1 }}>
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
          <Typography noWrap sx={{ fontWeight: 700 }}>
            {`Рубеж ${laneNumber ?? '—'} • ${displayName}`}
          </Typography>
          {isFirst && <GameBadge text="ПЕРВЫЙ" />}
        </Box>
        <Typography variant="body2" color={blockedReason === undefined ? 'primary' : 'textSecondary'} sx={twoLines}>
          {blockedReason ?? `${serialNumber} • готов к дуэли`}
        </Typography>
      </Box>
      <Mark sx={{ color: isSelected ? 'primary.main' : 'text.secondary' }} />
    </ButtonBase>
  );
}

export function ParticipantNumber({ number = '—', isSelected }: { number?: number | '—'; isSelected: boolean }) {
  return (
    <Typography
      component="span"
      sx={{
        flex: 'none',
        width: 40,
        height: 40,
        display: 'grid',
        placeItems: 'center',
        borderRadius: '50%',
        fontWeight: 700,
        color: isSelected ? 'primary.contrastText' : 'text.secondary',
        bgcolor: isSelected ? 'primary.main' : surfaces.soft,
      }}
    >
      {number}
    </Typography>
  );
}
