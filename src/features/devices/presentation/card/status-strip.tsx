import CheckCircleIcon from '@mui/icons-material/CheckCircle';
import ErrorIcon from '@mui/icons-material/Error';
import InfoIcon from '@mui/icons-material/Info';
import PauseCircleIcon from '@mui/icons-material/PauseCircle';
import WarningIcon from '@mui/icons-material/Warning';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import CircularProgress from '@mui/material/CircularProgress';
import LinearProgress from '@mui/material/LinearProgress';
import Typography from '@mui/material/Typography';
import { useCallback, useState } from 'react';
import { onlyHeard, toneColour, twoLines } from '@/core/theme/app-theme';
import { showSnack } from '@/core/ui';
import type { LaneStatus } from './inline-status';

const icons = {
  plain: InfoIcon,
  neutral: InfoIcon,
  info: InfoIcon,
  success: CheckCircleIcon,
  warning: WarningIcon,
  error: ErrorIcon,
} as const;

/** Two lines of text in the operator's size, whatever the strip has to say. */
export const stripHeight = 'calc(6px + 30px * var(--text-scale, 1))';
/** Between the rows of a card, in pixels. */
export const rowGap = 4;

/** A button of the strip's height answers to a finger a little below it too. Above it is the game button. */
export const reach = { '&::after': { content: '""', position: 'absolute', inset: '0 0 -12px' } } as const;

/** Two lines at most, so that the card keeps its height. */
const stripFont = { fontSize: 12, lineHeight: 1.25 } as const;
export const stripText = { ...twoLines, ...stripFont } as const;

/** One message about the lane, in the colour of its tone. The whole strip is the button of its action. */
export function StatusStrip({ lane, status }: { lane: string; status: LaneStatus }) {
  const { testId, tone, message, detail, spokenBefore = '', ticking = '', progress } = status;
  const isNeutral = tone === 'neutral';
  // Two sentences need the whole width, and the sign only the first line.
  const isSignInLine = detail !== undefined;
  const whole = detail ? `${message}\n${detail}` : message;
  const { text, isCut } = useCutText(whole);
  const action = status.action ?? (isCut ? { label: 'ЕЩЁ', run: () => showSnack(whole) } : undefined);
  return (
    <Box
      component={action ? ButtonBase : 'div'}
      data-testid={testId}
      onClick={action?.run}
      sx={{
        position: 'relative',
        display: 'flex',
        alignItems: 'center',
        gap: 1,
        width: '100%',
        minHeight: stripHeight,
        px: 1,
        py: 0.25,
        textAlign: 'left',
        borderRadius: 1,
        color: toneColour[tone],
        border: `1px solid color-mix(in srgb, currentColor ${isNeutral ? 16 : 45}%, transparent)`,
        bgcolor: `color-mix(in srgb, currentColor ${isNeutral ? 5 : 12}%, transparent)`,
        ...(action && { ...reach, '&:active': { filter: 'brightness(1.4)' } }),
      }}
    >
      <Box component="span" sx={onlyHeard}>{`${lane}. ${spokenBefore} `}</Box>
      {!isSignInLine && <StatusIcon status={status} size={20} />}
      <Box
        component="span"
        ref={text}
        sx={{ flex: 1, minWidth: 0, maxHeight: '2lh', overflow: 'hidden', ...stripFont }}
      >
        <Typography
          component="span"
          data-testid="lane-inline-status-text"
          sx={{ ...stripText, fontWeight: 700, color: isNeutral ? 'inherit' : 'text.primary' }}
        >
          {isSignInLine && (
            <Box component="span" sx={{ ...signInLine, color: toneColour[tone] }}>
              <StatusIcon status={status} size={14} />
            </Box>
          )}
          {message.slice(0, message.length - ticking.length)}
          {ticking && <span aria-hidden>{ticking}</span>}
        </Typography>
        {detail && (
          <Typography component="span" noWrap sx={{ ...stripFont, display: 'block', color: 'text.secondary' }}>
            {detail}
          </Typography>
        )}
      </Box>
      {action && (
        <Typography
          component="span"
          data-testid="lane-inline-status-action"
          sx={{ flex: 'none', fontSize: 13, fontWeight: 700 }}
        >
          {action.label}
        </Typography>
      )}
      {progress !== undefined && <Progress share={progress} />}
    </Box>
  );
}

const signInLine = { display: 'inline-flex', verticalAlign: '-2px', mr: '4px' } as const;

/** Tells whether the words of a server or a board had no room. */
function useCutText(whole: string) {
  const [cut, setCut] = useState<string>();
  const text = useCallback(
    (shown: HTMLElement) => {
      const observer = new ResizeObserver(() => setCut(hasMore(shown) ? whole : undefined));
      observer.observe(shown);
      return () => observer.disconnect();
    },
    [whole],
  );
  return { text, isCut: cut === whole };
}

/** A pixel is lost to rounding. */
export function hasMore(shown: HTMLElement): boolean {
  return [shown, ...shown.children].some(
    ({ scrollHeight, clientHeight, scrollWidth, clientWidth }) =>
      scrollHeight > clientHeight + 1 || scrollWidth > clientWidth + 1,
  );
}

/** What had no room is told above. */
export function tellWhatIsCut(shown: HTMLElement, text: string): void {
  if (hasMore(shown)) showSnack(text);
}

function Progress({ share }: { share: number }) {
  return (
    <LinearProgress
      data-testid="lane-inline-status-progress"
      aria-hidden
      variant="determinate"
      value={Math.min(Math.max(share, 0), 1) * 100}
      color="inherit"
      sx={{ position: 'absolute', left: 10, right: 10, bottom: 0, height: 2 }}
    />
  );
}

function StatusIcon({ status: { slot, tone, isBusy }, size }: { status: LaneStatus; size: number }) {
  if (isBusy) {
    return (
      <CircularProgress
        data-testid="lane-inline-status-busy-indicator"
        aria-hidden
        variant="determinate"
        value={72}
        size={size - 2}
        color="inherit"
      />
    );
  }
  const Icon = slot === 'paused' ? PauseCircleIcon : icons[tone];
  return <Icon sx={{ fontSize: size }} />;
}
