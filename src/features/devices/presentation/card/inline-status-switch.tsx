import Box from '@mui/material/Box';
import { type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { stripHeight } from './status-strip';

interface Shown {
  readonly slot: string;
  readonly content: ReactNode;
}

/**
 * Holds the lane's status. A line's height is always kept free, so that the buttons of the boards below do not move
 * away under a finger whenever a game starts.
 */
export function InlineStatusSwitch({ slot, content }: Shown) {
  const { frame, height } = useContentHeight();
  const { leaving, forget } = useLeaving({ slot, content });
  return (
    <Box
      data-testid="lane-inline-status"
      aria-live="polite"
      style={{ height }}
      sx={{
        flex: 1,
        minWidth: 0,
        position: 'relative',
        overflow: 'hidden',
        minHeight: stripHeight,
        transition: 'height 220ms cubic-bezier(0.215, 0.61, 0.355, 1)',
      }}
    >
      <Box ref={frame}>
        <Box key={slot} data-testid={`lane-status-${slot}`} sx={entering}>
          {content}
        </Box>
      </Box>
      {leaving && (
        <Box aria-hidden inert onAnimationEnd={forget} sx={leavingLook}>
          {leaving.content}
        </Box>
      )}
    </Box>
  );
}

const entering = {
  transformOrigin: 'top',
  animation: 'lane-status-in 180ms cubic-bezier(0.215, 0.61, 0.355, 1)',
  '@keyframes lane-status-in': { from: { opacity: 0, transform: 'scaleY(0)' } },
} as const;

const leavingLook = {
  position: 'absolute',
  inset: '0 0 auto',
  pointerEvents: 'none',
  animation: 'lane-status-out 140ms cubic-bezier(0.55, 0.055, 0.675, 0.19) forwards',
  '@keyframes lane-status-out': { to: { opacity: 0 } },
} as const;

function useContentHeight() {
  const frame = useRef<HTMLDivElement>(null);
  const [height, setHeight] = useState<number>();
  useLayoutEffect(() => {
    if (!frame.current) return;
    const observer = new ResizeObserver(([entry]) => setHeight(entry && Math.ceil(entry.contentRect.height)));
    observer.observe(frame.current);
    return () => observer.disconnect();
  }, []);
  return { frame, height };
}

/** What was shown before, until it has faded. */
function useLeaving(present: Shown) {
  const last = useRef(present);
  const [leaving, setLeaving] = useState<Shown>();
  useLayoutEffect(() => {
    const before = last.current;
    last.current = present;
    if (before.slot !== present.slot) setLeaving(before);
  });
  return { leaving, forget: () => setLeaving(undefined) };
}
