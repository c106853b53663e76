/*
 * Swaps the status of a lane with a short animation. When the slot changes and there is new
 * content, that content unfolds from the top while the content before it lies over it, hidden from
 * screen readers, and fades. New content under the same slot replaces the old in place, without
 * animation.
 */
import Box from '@mui/material/Box';
import { memo, type ReactNode, useLayoutEffect, useRef, useState } from 'react';
import { stripHeight } from './status-strip';

interface Shown {
  readonly slot: string;
  readonly content: ReactNode;
}

/** Holds the lane's status. Its place is kept free while there is none. */
export const InlineStatusSwitch = memo(({ slot, content }: Shown) => {
  const { leaving, forget } = useLeaving({ slot, content });
  return (
    <Box
      data-testid="lane-inline-status"
      aria-live="polite"
      aria-atomic
      sx={{ flex: 1, minWidth: 0, position: 'relative', minHeight: stripHeight }}
    >
      <Box key={slot} data-testid={`lane-status-${slot}`} sx={entering}>
        {content}
      </Box>
      {leaving && (
        <Box aria-hidden inert onAnimationEnd={forget} sx={leavingLook}>
          {leaving.content}
        </Box>
      )}
    </Box>
  );
});

const entering = {
  transformOrigin: 'top',
  animation: 'lane-status-in 180ms cubic-bezier(0.215, 0.61, 0.355, 1)',
  '@keyframes lane-status-in': { from: { opacity: 0, transform: 'scaleY(0)' } },
} as const;

/**
 * `forwards` holds the text at opacity 0 after the fade, so it cannot flash up again before
 * `forget` removes it.
 */
const leavingLook = {
  position: 'absolute',
  inset: '0 0 auto',
  pointerEvents: 'none',
  animation: 'lane-status-out 140ms cubic-bezier(0.55, 0.055, 0.675, 0.19) forwards',
  '@keyframes lane-status-out': { to: { opacity: 0 } },
} as const;

/** What was shown before, until it has faded. */
function useLeaving(present: Shown) {
  const last = useRef(present);
  const [leaving, setLeaving] = useState<Shown>();
  // Without a dependency list this runs after every render, so `last` follows updates within a
  // slot too, and what fades is the content last drawn there.
  useLayoutEffect(() => {
    const before = last.current;
    last.current = present;
    // Where nothing follows, the numbers of the lane take the room at once.
    if (before.slot !== present.slot && present.content) setLeaving(before);
    else if (!present.content) setLeaving(undefined);
  });
  return { leaving, forget: () => setLeaving(undefined) };
}
