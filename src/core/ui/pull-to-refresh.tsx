/*
 * Wraps a scrolling list in touch handlers that turn a downward drag into a refresh. A touch that
 * begins with the list at its top records a start position, moves turn the distance into an
 * offset, and letting go either drops the offset or runs the refresh. The same offset places the
 * spinner and shifts the content, so the two move together.
 */
import Box from '@mui/material/Box';
import CircularProgress from '@mui/material/CircularProgress';
import { type ReactNode, type TouchEvent, useRef, useState } from 'react';
import { unawaited } from '@/core/log';
import { useAlive } from './hooks';

/** So far the list follows the finger, and from here letting go refreshes it. */
const farthest = 96;
const enough = 56;

interface PullToRefreshProps {
  readonly testId?: string;
  /** What goes wrong shows in the controller that is being refreshed. */
  readonly onRefresh: () => Promise<unknown>;
  readonly children: ReactNode;
}

/** A scrolling list that is refreshed by pulling it down from its top. */
export function PullToRefresh({ testId, onRefresh, children }: PullToRefreshProps) {
  const alive = useAlive();
  const scroller = useRef<HTMLDivElement>(null);
  const start = useRef<number>(undefined);
  const [pulled, setPulled] = useState(0);
  const [busy, setBusy] = useState(false);

  const begin = (event: TouchEvent) => {
    const isAtTop = (scroller.current?.scrollTop ?? 0) <= 0;
    // An undefined start makes the moves that follow do nothing, so scrolling in mid-list and
    // touches during a running refresh pull nothing.
    start.current = isAtTop && !busy ? event.touches[0]?.clientY : undefined;
  };
  const follow = (event: TouchEvent) => {
    const from = start.current;
    const now = event.touches[0]?.clientY;
    if (from === undefined || now === undefined) return;
    // The list moves half as far as the finger: 112 px of travel gives the 56 that refreshes, 192
    // px reaches the limit of 96, and an upward move gives 0.
    setPulled(Math.max(0, Math.min((now - from) / 2, farthest)));
  };
  const release = async () => {
    start.current = undefined;
    setPulled(0);
    // This still reads the distance of the last render; the reset above only takes effect with the
    // next one.
    if (pulled < enough) return;
    setBusy(true);
    try {
      await onRefresh();
    } finally {
      // Runs after a failed refresh as well, so the spinner does not stay; the failure itself goes
      // on to the caller.
      if (alive()) setBusy(false);
    }
  };

  // During a refresh the content rests at 56 px, which leaves room for the spinner.
  const offset = busy ? enough : pulled;
  return (
    <Box
      ref={scroller}
      data-testid={testId}
      onTouchStart={begin}
      onTouchMove={follow}
      onTouchEnd={() => unawaited(release(), 'refresh the list')}
      onTouchCancel={() => setPulled(0)}
      sx={{ position: 'relative', height: '100%', overflowY: 'auto', overscrollBehaviorY: 'contain' }}
    >
      {offset > 0 && (
        <Box sx={{ position: 'absolute', top: offset - 40, left: 0, right: 0, textAlign: 'center' }}>
          <CircularProgress
            size={28}
            aria-label="Обновление"
            variant={busy ? 'indeterminate' : 'determinate'}
            value={Math.min(100, (pulled / enough) * 100)}
          />
        </Box>
      )}
      <Box
        sx={{
          transform: offset > 0 ? `translateY(${offset}px)` : 'none',
          transition: pulled > 0 ? undefined : 'transform 180ms',
        }}
      >
        {children}
      </Box>
    </Box>
  );
}
