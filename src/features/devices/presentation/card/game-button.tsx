import InfoIcon from '@mui/icons-material/Info';
import MoreHorizIcon from '@mui/icons-material/MoreHoriz';
import PlayArrowIcon from '@mui/icons-material/PlayArrow';
import StopIcon from '@mui/icons-material/Stop';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import CircularProgress from '@mui/material/CircularProgress';
import IconButton from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';
import { memo, useEffect, useRef, useState } from 'react';
import { fonts, textUpTo } from '@/core/theme/app-theme';
import { showSnack, useJustEnded } from '@/core/ui';
import type { GameControl } from './game-control';
import { isAlike } from './same-card';
import { reach, stripHeight } from './status-strip';
import { holdMs, usePress } from './use-press';

/** Starts, stops and resumes the lane's game. Disabled, it says why. */
export const GameButton = memo(
  ({ control }: { control: GameControl }) => {
    const { testId, look, lane, label, isEnabled, busyAction, onTap, onLongPress } = control;
    const { wasJustStop, askForStop } = useEndOfStop(control);
    const { detail, whileFocused } = useSpokenDetail(control);
    const isUsable = isEnabled && !busyAction && !wasJustStop;
    const askForTap = () => showSnack('Игра идёт. Коснитесь коротко, чтобы остановить', { about: lane });
    const { handlers, isHolding } = usePress({
      meaning: testId,
      isDeaf: wasJustStop,
      onTap: () => {
        askForStop();
        if (onTap) onTap();
        else if (!busyAction) explain(label, lane);
      },
      onHold: busyAction ? undefined : (onLongPress ?? (control.isTapOnly ? askForTap : undefined)),
      onNeither: () => {
        if (testId === 'stop-game-button') askForTap();
      },
    });
    return (
      <Tooltip
        title={control.tooltip}
        placement="top"
        disableTouchListener={onLongPress !== undefined}
        slotProps={{ tooltip: { sx: { whiteSpace: 'pre-line' } } }}
      >
        <ButtonBase
          data-testid={testId}
          aria-label={lane === undefined ? label : `${lane}. ${label}`}
          aria-description={detail}
          aria-disabled={!isUsable}
          aria-busy={busyAction !== undefined}
          onPointerDownCapture={control.onFinger}
          {...handlers}
          {...whileFocused}
          sx={hitArea}
        >
          {look === 'end' && !busyAction ? (
            <Box sx={endLook}>ЗАВЕРШИТЬ</Box>
          ) : (
            <Circle control={control} isUsable={isUsable} isHolding={isHolding && onLongPress !== undefined} />
          )}
        </ButtonBase>
      </Tooltip>
    );
  },
  (before, now) => isAlike(before.control, now.control, isAlike),
);

const refusedMs = 1000;

/**
 * Play stands where Stop stood: a finger on its way there would sell the next game, or go on with the last one. Nobody is on
 * his way to a Stop that has been turning for a while.
 */
function useEndOfStop({ testId, busyAction }: GameControl) {
  const isStop = testId === 'stop-game-button' || testId === 'end-without-board-button';
  const asked = useRef(false);
  const wasJustStop = useJustEnded(isStop && !busyAction, asked);
  // A stop that was refused is forgotten: the game may end by itself later. One that succeeds is over a moment earlier than
  // its game.
  // biome-ignore lint/correctness/useExhaustiveDependencies: another button is another question
  useEffect(() => {
    if (busyAction) return;
    const forget = setTimeout(() => {
      asked.current = false;
    }, refusedMs);
    return () => clearTimeout(forget);
  }, [testId, busyAction]);
  const askForStop = () => {
    asked.current = isStop;
  };
  return { wasJustStop, askForStop };
}

/** Whoever is on the button is not read every second that is left, but how many there were when he came to it. */
function useSpokenDetail({ testId, correction, spokenDetail }: GameControl) {
  const sense = `${testId} ${correction === undefined}`;
  const [said, setSaid] = useState({ sense, detail: spokenDetail });
  const [isFocused, setFocused] = useState(false);
  if (said.detail !== spokenDetail && (!isFocused || said.sense !== sense)) setSaid({ sense, detail: spokenDetail });
  return { detail: said.detail, whileFocused: { onFocus: () => setFocused(true), onBlur: () => setFocused(false) } };
}

/** Wider than the circle: it is hit without a look. */
const hitArea = {
  flex: 'none',
  width: 80,
  height: 52,
  my: '-2px',
  borderRadius: '26px',
  touchAction: 'manipulation',
  userSelect: 'none',
  WebkitTouchCallout: 'none',
  '&:active > *': { transform: 'scale(0.92)' },
} as const;

const endLook = {
  display: 'grid',
  placeItems: 'center',
  width: 80,
  height: 48,
  borderRadius: 1,
  border: 1,
  color: 'primary.main',
  bgcolor: 'color-mix(in srgb, currentColor 12%, transparent)',
  fontFamily: fonts.text,
  fontSize: textUpTo(13, 1),
  fontWeight: 700,
} as const;

function explain(reason: string, lane: string | undefined): void {
  showSnack(reason, { icon: <InfoIcon data-testid="play-blocked-message" />, about: lane });
}

interface CircleProps {
  readonly control: GameControl;
  readonly isUsable: boolean;
  readonly isHolding: boolean;
}

function Circle({ control, isUsable, isHolding }: CircleProps) {
  const { look, busyAction, correction, onLongPress } = control;
  const isStrong = isUsable || busyAction !== undefined;
  // Green is the brighter colour: a free lane would outshine the Stop of a played one.
  const isCalm = look === 'start';
  const Icon = look === 'stop' ? StopIcon : PlayArrowIcon;
  return (
    <Box
      sx={{
        position: 'relative',
        display: 'grid',
        placeItems: 'center',
        width: 48,
        height: 48,
        borderRadius: '50%',
        border: 2,
        color: colours[look],
        borderColor: tint(isStrong ? (isCalm ? 65 : 90) : 35),
        bgcolor: tint(isStrong ? (isCalm ? 16 : 26) : 10),
        boxShadow: isUsable ? `0 0 14px ${tint(isCalm ? 16 : 38)}` : 'none',
        transition: 'transform 80ms',
      }}
    >
      {busyAction ? <CircularProgress size={24} color="inherit" data-testid="game-action-progress" /> : <Icon />}
      {onLongPress && !busyAction && <MoreHorizIcon data-testid="hold-mark" sx={holdMark} />}
      {correction !== undefined && <CorrectionRing share={correction} />}
      {isHolding && <HoldRing />}
    </Box>
  );
}

/** There is more behind the button for a finger that stays. */
const holdMark = { position: 'absolute', bottom: -1, fontSize: 15 } as const;

/** Full when the hold counts. */
function HoldRing() {
  return (
    <Box
      component="svg"
      data-testid="hold-ring"
      aria-hidden
      viewBox="0 0 60 60"
      sx={{
        position: 'absolute',
        width: 60,
        height: 60,
        transform: 'rotate(-90deg)',
        fill: 'none',
        color: 'text.primary',
        stroke: 'currentColor',
        strokeWidth: 5,
        strokeDasharray: 1,
        animation: `hold-ring ${holdMs}ms linear`,
        '@keyframes hold-ring': { from: { strokeDashoffset: 1 }, to: { strokeDashoffset: 0 } },
      }}
    >
      <circle cx={30} cy={30} r={27} pathLength={1} />
    </Box>
  );
}

const colours = {
  start: 'success.main',
  stop: 'error.main',
  end: 'error.main',
  unavailable: 'text.secondary',
} as const;

function tint(percent: number): string {
  return `color-mix(in srgb, currentColor ${percent}%, transparent)`;
}

function CorrectionRing({ share }: { share: number }) {
  return (
    <CircularProgress
      variant="determinate"
      value={share * 100}
      size={54}
      thickness={3.5}
      data-testid="shot-correction-grace-ring"
      aria-hidden
      sx={{ position: 'absolute', color: 'primary.main' }}
    />
  );
}

/** Under the button that resumes a paused game. */
export function FinishButton({ lane, run }: { lane: string; run: (() => void) | undefined }) {
  return (
    <Tooltip title="Завершить игру">
      <Box component="span" sx={{ flex: 'none' }}>
        <IconButton
          data-testid="finish-paused-game-button"
          aria-label={`${lane}. Завершить игру`}
          color="error"
          disabled={!run}
          onClick={run}
          sx={{ width: 72, height: stripHeight, minHeight: stripHeight, borderRadius: 1, border: 1, ...reach }}
        >
          <StopIcon />
        </IconButton>
      </Box>
    </Tooltip>
  );
}
