/*
 * Draws the bar with the state of all games and the button that stops them. The state comes in
 * ready made from `stopAllState`; its phase decides the icon, the colours, the button label and
 * whether a press counts. With no state the panel falls back to `stopsNothing`, which is laid out
 * like any other state but invisible, and the keyboard focus is passed on.
 */
import StopCircleIcon from '@mui/icons-material/StopCircle';
import WarningIcon from '@mui/icons-material/Warning';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import CircularProgress from '@mui/material/CircularProgress';
import Typography from '@mui/material/Typography';
import { memo, type RefObject, useLayoutEffect, useRef } from 'react';
import { smallPrint, textUpTo } from '@/core/theme/app-theme';
import { isAlike } from '../card/same-card';
import { type StopAllState, stopsNothing } from './stop-all-state';

/**
 * Looked up by phase, so a new phase in `StopAllState` needs its label here.
 */
const buttons = { playing: 'Остановить все', stopping: 'Стоп…', failed: 'Повторить' } as const;

interface StopAllGamesPanelProps {
  /** Nothing while there is nothing to stop. */
  readonly state: StopAllState | undefined;
  /**
   * Called in the phases `playing` and `failed`. While a stop runs the button has no handler.
   */
  readonly onPress: () => void;
  /** Where the keyboard goes on when the panel has gone with the last game. */
  readonly focusAfter: RefObject<HTMLElement | null>;
}

/** Always in reach under the boards. It keeps its room while it is hidden: no button appears under a finger. */
export const StopAllGamesPanel = memo(({ state = stopsNothing, onPress, focusAfter }: StopAllGamesPanelProps) => {
  const panel = useRef<HTMLDivElement>(null);
  // Compares identity, not content: just a missing state or the constant itself hides the panel. A
  // copy of `stopsNothing` with the same text would be visible.
  const isHidden = state === stopsNothing;
  // A layout effect runs right after the DOM change and before the paint, while the button that
  // was just hidden can still be the active element. A later effect might find the focus already
  // dropped by the browser.
  useLayoutEffect(() => {
    // Focus that lies outside the panel is left where it is. `preventScroll` keeps the list from
    // jumping when the focus moves.
    if (isHidden && panel.current?.contains(document.activeElement)) focusAfter.current?.focus({ preventScroll: true });
  }, [isHidden, focusAfter]);
  const { phase, title, subtitle } = state;
  const isFailed = phase === 'failed';
  // A failed stop is a warning by itself; in the phase `playing` the state says so when a lane is
  // out of reach. The subtitle of a warning stays visible on screens up to 700px high, where any
  // other subtitle is dropped to save room.
  const isWarning = isFailed || state.isWarning === true;
  return (
    <Box
      ref={panel}
      data-testid="stop-all-games-panel"
      role="group"
      aria-label={`${title}. ${subtitle}`}
      aria-live={phase === 'playing' ? undefined : 'assertive'}
      sx={{
        visibility: isHidden ? 'hidden' : 'visible',
        display: 'flex',
        alignItems: 'center',
        gap: 1,
        px: 1,
        py: 0.75,
        borderRadius: 1,
        color: 'error.main',
        border: `${isFailed ? 2 : 1}px solid color-mix(in srgb, currentColor ${isFailed ? 90 : 45}%, transparent)`,
        // A function, since `sx` does not resolve a name such as "error.main" inside a `color-mix`
        // string. Mixing with the background colour instead of transparency keeps what lies behind
        // from showing through.
        bgcolor: ({ palette }) =>
          `color-mix(in srgb, ${palette.error.main} ${isFailed ? 24 : 12}%, ${palette.background.default})`,
      }}
    >
      <Box sx={{ flex: 1, minWidth: 0, overflow: 'hidden' }}>
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.75, '& svg': { fontSize: 20 } }}>
          <Mark phase={phase} />
          <Typography sx={{ fontWeight: 700, fontSize: textUpTo(14, 1.15), lineHeight: 1.25, color: 'text.primary' }}>
            {title}
          </Typography>
        </Box>
        <Typography
          data-testid={isFailed ? 'stop-all-games-error' : undefined}
          sx={{
            fontSize: smallPrint(11),
            lineHeight: 1.3,
            fontWeight: isWarning ? 700 : undefined,
            color: isWarning ? 'error.main' : 'text.secondary',
            '@media (max-height: 700px)': { display: isWarning ? 'block' : 'none' },
          }}
        >
          {subtitle}
        </Typography>
      </Box>
      <Button
        data-testid="stop-all-games-button"
        variant="contained"
        color="error"
        // A disabled one would lose the keyboard's place.
        aria-disabled={phase === 'stopping'}
        onClick={phase === 'stopping' ? undefined : onPress}
        sx={{ flex: 'none', px: 1.25, fontSize: textUpTo(14, 1.1), '&[aria-disabled=true]': { opacity: 0.5 } }}
      >
        {buttons[phase]}
      </Button>
    </Box>
  );
}, isSamePanel);

/**
 * True means that no new drawing is needed. `stopAllState` builds a new object each time there is
 * something to show, so memo's usual comparison by reference would redraw for equal content.
 */
function isSamePanel(before: StopAllGamesPanelProps, now: StopAllGamesPanelProps): boolean {
  return isAlike(before, now, isAlike);
}

function Mark({ phase }: Pick<StopAllState, 'phase'>) {
  if (phase === 'stopping') return <CircularProgress data-testid="stop-all-games-progress" size={18} color="inherit" />;
  return phase === 'failed' ? <WarningIcon /> : <StopCircleIcon />;
}
