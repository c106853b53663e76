/*
 * Lets the user choose the length of the statistics period and move through the calendar at that
 * length. Both controls read their state from the statistics controller they are given and send
 * each choice back to it as an asynchronous call, so the period itself is not kept here. The
 * arrows and a horizontal swipe end in the same two callbacks, and the same two flags decide
 * whether a step exists. The only local memory is the start of a swipe, held in a ref, so
 * recording it causes no render.
 */
import ChevronLeftIcon from '@mui/icons-material/ChevronLeft';
import ChevronRightIcon from '@mui/icons-material/ChevronRight';
import Box from '@mui/material/Box';
import IconButton from '@mui/material/IconButton';
import LinearProgress from '@mui/material/LinearProgress';
import { keyframes } from '@mui/material/styles';
import ToggleButton from '@mui/material/ToggleButton';
import ToggleButtonGroup from '@mui/material/ToggleButtonGroup';
import Tooltip from '@mui/material/Tooltip';
import { type PointerEvent, useRef } from 'react';
import { unawaited } from '@/core/log';
import { fonts, smallPrint, surfaces } from '@/core/theme/app-theme';
import type { RangeStatisticsController } from '../application/statistics-controller';
import type { RangeStatisticsCalendarInterval, RangeStatisticsCalendarPeriod } from '../domain';
import { calendarIntervalLabel, stepLabels } from './calendar-labels';

/**
 * The order here is the order of the buttons. The first of each pair goes to the controller, the
 * second is what the user reads.
 */
const periods: readonly (readonly [RangeStatisticsCalendarPeriod, string])[] = [
  ['day', 'День'],
  ['week', 'Неделя'],
  ['month', 'Месяц'],
];

/**
 * The highlighted button follows statistics.period and not the tap itself, so it moves only once
 * the controller has taken the new period and the parent renders again. The whole group is locked
 * while the state is 'loading'.
 */
export function PeriodSelector({ statistics }: { readonly statistics: RangeStatisticsController }) {
  const choose = (period: RangeStatisticsCalendarPeriod | null) => {
    // Nothing: the chosen one was tapped again.
    if (period) unawaited(statistics.refresh({ period }), 'change the period of the statistics');
  };
  return (
    <ToggleButtonGroup
      exclusive
      fullWidth
      data-testid="statistics-period-selector"
      aria-label="Период"
      disabled={statistics.state === 'loading'}
      value={statistics.period}
      onChange={(_, period) => choose(period)}
      sx={{
        minHeight: 48,
      }}
    >
      {periods.map(([period, label]) => (
        <ToggleButton key={period} value={period}>
          {label}
        </ToggleButton>
      ))}
    </ToggleButtonGroup>
  );
}

interface NavigatorProps {
  readonly statistics: RangeStatisticsController;
  /** The one to name: it may still be on its way. */
  readonly interval: RangeStatisticsCalendarInterval;
}

/**
 * Only the first frame is given. CSS animates from it to the element's own style, so the text ends
 * opaque and at full size.
 */
const appear = keyframes({ from: { opacity: 0, transform: 'scale(0.98)' } });

/** Names the day, week or month on screen; arrows and swipes lead to the ones beside it. */
export function CalendarNavigator({ statistics, interval }: NavigatorProps) {
  // Also the React key of the text box below: a new label remounts that box and so plays the
  // animation again. With a constant key it would run only once.
  const label = calendarIntervalLabel(interval);
  const steps = stepLabels[interval.period];
  const { canNavigateToPreviousInterval: hasPrevious, canNavigateToNextInterval: hasNext } = statistics;
  const back = () => unawaited(statistics.showPreviousInterval(), 'show earlier statistics');
  const forward = () => unawaited(statistics.showNextInterval(), 'show later statistics');
  // The swipe area is not disabled at either end of the calendar, so the flags are checked here as
  // well as on the arrows. A move to the right leads to the earlier interval, as if turning back a
  // page.
  const swipe = useSwipe((isToTheRight) => {
    if (isToTheRight && hasPrevious) back();
    if (!isToTheRight && hasNext) forward();
  });
  // touchAction 'pan-y' leaves vertical scrolling to the browser and horizontal moves to the swipe
  // handlers. Without it the browser could claim a sideways drag and cancel the pointer before it
  // is released.
  return (
    <Box
      data-testid="statistics-calendar-navigator"
      role="group"
      aria-label={`Выбранный период: ${label}`}
      sx={{
        position: 'relative',
        overflow: 'hidden',
        display: 'flex',
        alignItems: 'center',
        minHeight: 48,
        borderRadius: '14px',
        border: 1,
        borderColor: 'divider',
        bgcolor: 'background.paper',
      }}
    >
      <Step testId="statistics-calendar-previous" label={steps.back} isEnabled={hasPrevious} onClick={back} />
      <Box
        data-testid="statistics-calendar-swipe-area"
        {...swipe}
        sx={{ flex: 1, minWidth: 0, alignSelf: 'stretch', display: 'grid', placeItems: 'center', touchAction: 'pan-y' }}
      >
        <Box
          key={label}
          data-testid="statistics-calendar-interval"
          sx={{
            maxWidth: '100%',
            fontFamily: fonts.title,
            fontWeight: 700,
            // A long week in large type still has to fit between the arrows.
            fontSize: label.length > 24 ? smallPrint(12) : 15,
            textAlign: 'center',
            color: 'primary.main',
            userSelect: 'none',
            animation: `${appear} 180ms cubic-bezier(0.215, 0.61, 0.355, 1)`,
          }}
        >
          {label}
        </Box>
      </Box>
      <Step testId="statistics-calendar-next" label={steps.forward} isEnabled={hasNext} onClick={forward} />
      {statistics.isRefreshing && (
        <LinearProgress
          data-testid="statistics-refresh-progress"
          sx={{ position: 'absolute', inset: 'auto 0 0', height: 2 }}
        />
      )}
    </Box>
  );
}

interface StepProps {
  readonly testId: string;
  /**
   * Shown as the tooltip and read out as the button's name, since the button holds nothing but an
   * icon.
   */
  readonly label: string;
  readonly isEnabled: boolean;
  readonly onClick: () => void;
}

/**
 * The span between Tooltip and button matters: a disabled button fires no pointer events, so the
 * tooltip needs an enabled element to listen on.
 */
function Step({ testId, label, isEnabled, onClick }: StepProps) {
  // The test id decides the arrow: one ending in 'next' points right, any other points left.
  // Renaming the ids can therefore change the icons.
  const Arrow = testId.endsWith('next') ? ChevronRightIcon : ChevronLeftIcon;
  return (
    <Tooltip title={label} placement="top">
      <span>
        <IconButton
          data-testid={testId}
          aria-label={label}
          disabled={!isEnabled}
          onClick={onClick}
          sx={{
            color: 'primary.main',
            borderRadius: '12px',
            // After a touch it counts as hovered until the next one.
            ...(isEnabled && { '&, &:hover': { bgcolor: surfaces.chosen } }),
          }}
        >
          <Arrow />
        </IconButton>
      </span>
    </Tooltip>
  );
}

/** Of a finger that lets go, in pixels a second. */
const leastSpeed = 140;

/**
 * Turns one press and release into at most one call of swiped, judged at the release by distance
 * and average speed. 60 px to the right in 200 ms is 300 px a second and calls swiped(true); the
 * same 60 px in 600 ms is 100 px a second and does nothing.
 */
function useSwipe(swiped: (isToTheRight: boolean) => void) {
  const start = useRef<{ readonly x: number; readonly at: number }>(undefined);
  return {
    onPointerDown: ({ clientX, timeStamp, currentTarget, pointerId }: PointerEvent) => {
      // With the pointer captured, its release arrives here even if the finger has left the area
      // by then.
      currentTarget.setPointerCapture(pointerId);
      start.current = { x: clientX, at: timeStamp };
    },
    onPointerUp: ({ clientX, timeStamp }: PointerEvent) => {
      // A release without a recorded start, as after a cancel, counts for nothing.
      if (!start.current) return;
      const { x, at } = start.current;
      start.current = undefined;
      const way = clientX - x;
      // Signed: negative means to the left. The divisor is at least 1 ms, so equal time stamps
      // cannot divide by zero.
      const speed = (way / Math.max(1, timeStamp - at)) * 1000;
      // Distance is tested as well as speed because a tap that slips 5 px in 10 ms already reaches
      // 500 px a second.
      if (Math.abs(way) > 10 && Math.abs(speed) > leastSpeed) swiped(speed > 0);
    },
    // The browser has taken the gesture over, for instance to scroll, so the start is forgotten.
    onPointerCancel: () => {
      start.current = undefined;
    },
  };
}
