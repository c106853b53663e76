import { type MouseEvent, type PointerEvent, useEffect, useRef } from 'react';

const holdMs = 450;
/** A finger that moves farther scrolls the list. */
const slack = 12;

export interface Press {
  /** What the button does. A finger that went down on another meaning than it leaves did not mean either. */
  readonly meaning: string;
  readonly onTap: () => void;
  readonly onLongPress?: (() => void) | undefined;
}

/** Tells a tap from a long press; the finger's lifting after a long press is no tap. */
export function useLongPress({ meaning, onTap, onLongPress }: Press) {
  const hold = useRef<{
    timer?: ReturnType<typeof setTimeout>;
    meaning: string;
    x: number;
    y: number;
    isDone: boolean;
  }>(undefined);
  const newest = useRef(onLongPress);
  useEffect(() => {
    newest.current = onLongPress;
  });
  const release = () => clearTimeout(hold.current?.timer);
  useEffect(() => () => clearTimeout(hold.current?.timer), []);
  return {
    onPointerDown: (event: PointerEvent) => {
      release();
      hold.current = { meaning, x: event.clientX, y: event.clientY, isDone: false };
      if (!onLongPress || event.button !== 0) return;
      hold.current.timer = setTimeout(() => {
        if (hold.current) hold.current.isDone = true;
        newest.current?.();
      }, holdMs);
    },
    onPointerMove: ({ clientX, clientY }: PointerEvent) => {
      const from = hold.current;
      if (from && Math.hypot(clientX - from.x, clientY - from.y) > slack) release();
    },
    onPointerUp: release,
    onPointerLeave: release,
    onPointerCancel: release,
    onContextMenu: (event: MouseEvent) => event.preventDefault(),
    onClick: () => {
      const pressed = hold.current;
      hold.current = undefined;
      // The keyboard clicks without a press.
      if (!pressed || (!pressed.isDone && pressed.meaning === meaning)) onTap();
    },
  };
}
