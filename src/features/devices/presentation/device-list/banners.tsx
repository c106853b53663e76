/*
 * Draws the strips, cards and buttons that stand around the board cards: being offline, a failed
 * search, a binding that needs a decision, a board to be chosen by hand, an empty list. The
 * components keep no state. What they show comes in as props, and a tap goes out through a
 * callback, so the caller decides when a piece appears and when it goes. Only the binding card
 * derives its wording, which it takes from `bindingAttention` at every drawing; the others show
 * fixed text or what they are given.
 */
import BluetoothDisabledIcon from '@mui/icons-material/BluetoothDisabled';
import BluetoothSearchingIcon from '@mui/icons-material/BluetoothSearching';
import BusinessIcon from '@mui/icons-material/Business';
import CloseIcon from '@mui/icons-material/Close';
import CloudOffIcon from '@mui/icons-material/CloudOff';
import InfoIcon from '@mui/icons-material/Info';
import MoveDownIcon from '@mui/icons-material/MoveDown';
import QrCode2Icon from '@mui/icons-material/QrCode2';
import RadarIcon from '@mui/icons-material/Radar';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import IconButton from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { shortDayAtTimeText } from '@/core/text';
import { smallPrint, textUpTo, twoLines } from '@/core/theme/app-theme';
import type { Instant } from '@/core/time/instant';
import type { RangeDeviceResolution } from '@/features/range/domain';
import { tellWhatIsCut } from '../card/status-strip';
import { bindingAttention } from './binding-attention';

interface OfflineDeviceCacheBannerProps {
  readonly cachedAt: Instant | undefined;
  /** Given while that is near. */
  readonly startsEndAt: Instant | undefined;
}

/** The boards are shown as the server knew them earlier. */
export function OfflineDeviceCacheBanner({ cachedAt, startsEndAt }: OfflineDeviceCacheBannerProps) {
  // The two times are independent of each other. Without `cachedAt` the sentence names no time,
  // and the bold deadline is added whenever `startsEndAt` is given, also when the age of the data
  // is unknown. The label for screen readers is fixed and names neither time.
  return (
    <Box
      data-testid="offline-device-cache-banner"
      role="group"
      aria-label="Офлайн. Показаны сохранённые устройства текущей точки."
      sx={banner}
    >
      <CloudOffIcon fontSize="small" />
      <Typography variant="body2">
        {cachedAt === undefined
          ? 'Офлайн · показаны сохранённые устройства точки'
          : `Офлайн · данные точки сохранены ${shortDayAtTimeText(cachedAt, 'phone')}`}
        {startsEndAt !== undefined && (
          <Box component="span" sx={{ display: 'block', fontWeight: 700, color: 'warning.main' }}>
            {`Без интернета игры запускаются до ${shortDayAtTimeText(startsEndAt, 'phone')}`}
          </Box>
        )}
      </Typography>
    </Box>
  );
}

/**
 * Shared by the offline strip and the scan problem. The latter spreads it first and then sets its
 * own `py` and `color`; put before the spread, those two would be overwritten.
 */
const banner = {
  display: 'flex',
  alignItems: 'center',
  gap: 1,
  px: 1.5,
  py: 1,
  borderRadius: 1,
  border: 1,
  borderColor: 'divider',
  color: 'text.secondary',
} as const;

/** Why no board can be found, with what a person may do about it. */
export function ScanProblemBanner({ problem, onRetry }: { problem: string; onRetry: (() => void) | undefined }) {
  // The role makes a screen reader announce the problem as it appears. Without vertical padding
  // the 44 px button fills the strip, and `minHeight` keeps that height when there is no `onRetry`
  // and so no button. The warning colour reaches the icon and the inheriting button, while the
  // text sets its own.
  return (
    <Box data-testid="scan-problem" role="alert" sx={{ ...banner, py: 0, minHeight: 44, color: 'warning.main' }}>
      <BluetoothDisabledIcon fontSize="small" />
      <Typography variant="body2" sx={{ flex: 1, fontWeight: 700, color: 'text.primary' }}>
        {problem}
      </Typography>
      {onRetry && (
        <Button color="inherit" onClick={onRetry} sx={{ flex: 'none', minHeight: 44 }}>
          Повторить
        </Button>
      )}
    </Box>
  );
}

/**
 * Has to cover every `icon` that `BindingAttention` allows, or the lookup in the card no longer
 * compiles. It holds components, not elements, so that the card can set their size.
 */
const icons = { move: MoveDownIcon, organization: BusinessIcon, handover: QrCode2Icon, info: InfoIcon } as const;

interface DeviceBindingAttentionCardProps {
  readonly resolution: RangeDeviceResolution;
  /**
   * Decides whether receiving a board is offered. Moving one between locations does not depend on
   * it, but on `binding.canMove`.
   */
  readonly canManageHandovers: boolean;
  /** Another operation of the user runs. */
  readonly isBusy: boolean;
  /**
   * One callback for moving and for receiving. The card does not tell which it was, so the caller
   * has to go by the state of the resolution.
   */
  readonly onAction: () => void;
  /**
   * The card does not hide itself: it stays until the caller stops drawing it. This button also
   * works while `isBusy` disables the other.
   */
  readonly onHide: () => void;
}

/** A board whose owner on the server needs a person's decision. As low as its button: below it are the own boards. */
export function DeviceBindingAttentionCard(props: DeviceBindingAttentionCardProps) {
  const { resolution, canManageHandovers, isBusy, onAction, onHide } = props;
  const { icon, title, text, action } = bindingAttention(resolution, canManageHandovers);
  // JSX takes a lower-case name for an HTML tag, so the component needs a capitalised one.
  const Icon = icons[icon];
  // The border takes its tint from `color` through `currentColor`, so one change recolours it
  // together with the icon. The close button's margin of -3px undoes the card's padding of 3px,
  // which lets it use the full height for a finger.
  return (
    <Box
      data-testid={`device-binding-attention-${resolution.serialNumber}`}
      sx={{
        display: 'flex',
        pl: 1,
        py: '3px',
        borderRadius: 1,
        border: '1px solid color-mix(in srgb, currentColor 45%, transparent)',
        color: 'primary.main',
        bgcolor: 'background.paper',
      }}
    >
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.75 }}>
          <Icon sx={{ fontSize: 18 }} />
          <Typography
            noWrap
            sx={{ fontSize: textUpTo(13, 1.1), lineHeight: '18px', fontWeight: 700, color: 'text.primary' }}
          >
            {title}
          </Typography>
        </Box>
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, minHeight: 38 }}>
          <Typography
            color="textSecondary"
            onClick={({ currentTarget }) => tellWhatIsCut(currentTarget, text)}
            sx={{ ...twoLines, flex: 1, minWidth: 0, fontSize: smallPrint(12), lineHeight: 1.25 }}
          >
            {text}
          </Typography>
          {action && (
            <Button
              data-testid="device-binding-attention-action"
              variant="outlined"
              disabled={isBusy}
              onClick={onAction}
              sx={{
                flex: 'none',
                maxWidth: 136,
                minHeight: 38,
                px: 1,
                py: 0,
                fontSize: textUpTo(13, 1.1),
                lineHeight: 1.15,
              }}
            >
              {action}
            </Button>
          )}
        </Box>
      </Box>
      <Tooltip title="Скрыть">
        <IconButton aria-label="Скрыть" onClick={onHide} sx={{ width: 44, minWidth: 44, my: '-3px', borderRadius: 1 }}>
          <CloseIcon />
        </IconButton>
      </Tooltip>
    </Box>
  );
}

/** Where the machine does not search by itself. */
export function ChooseBoardButton({ onChoose }: { onChoose: () => void }) {
  // The column of the screen would stretch the button to its full width; `alignSelf` keeps it as
  // wide as its words.
  return (
    <Button
      data-testid="choose-board"
      variant="outlined"
      startIcon={<BluetoothSearchingIcon />}
      onClick={onChoose}
      sx={{ alignSelf: 'center', minHeight: 48 }}
    >
      Найти плату
    </Button>
  );
}

/**
 * Takes the free height of the column through `flex: 1`, which centres the message there; this
 * needs a flex container as the parent.
 */
export function EmptyDeviceList() {
  return (
    <Box sx={{ flex: 1, display: 'grid', placeContent: 'center', justifyItems: 'center', gap: 1, p: 3 }}>
      <RadarIcon sx={{ fontSize: 48, color: 'primary.main' }} />
      <Typography align="center">Ищем устройства с именем Kelo</Typography>
      <Typography variant="body2" color="textSecondary" align="center">
        Tornvale в список не добавляется
      </Typography>
    </Box>
  );
}
