import { type MouseEvent, type PointerEvent, useEffect, useRef, useState } from 'react';

/** A finger that stays longer wanted to hold, and one that leaves before `holdMs` let go too early: neither is a tap. */
const longestTapMs = 300;
export const holdMs = 500;
/** A finger that moves farther scrolls the list. */
const slack = 12;

export interface Press {
  /** What the button does. A finger that went down on another meaning than it leaves did not mean either. */
  readonly meaning: string;
  /** Fingers are ignored. */
  readonly isDeaf: boolean;
  readonly onTap: () => void;
  readonly onHold: (() => void) | undefined;
}

interface Finger {
  readonly meaning: string;
  readonly isDeaf: boolean;
  readonly downAt: number;
  readonly x: number;
  readonly y: number;
  readonly timer: ReturnType<typeof setTimeout> | undefined;
  isUp: boolean;
}

/** Tells a tap from a hold. The keyboard taps with Enter and holds with the key for the context menu. */
export function usePress({ meaning, isDeaf, onTap, onHold }: Press) {
  const finger = useRef<Finger>(undefined);
  const [isHolding, setHolding] = useState(false);
  const newestHold = useRef(onHold);
  useEffect(() => {
    newestHold.current = onHold;
  });
  useEffect(() => () => clearTimeout(finger.current?.timer), []);

  const holdNow = () => {
    ignoreLifting();
    setHolding(false);
    newestHold.current?.();
  };
  const release = () => {
    clearTimeout(finger.current?.timer);
    setHolding(false);
  };
  const lift = () => {
    release();
    if (finger.current) finger.current.isUp = true;
  };
  const handlers = {
    onPointerDown: ({ button, clientX: x, clientY: y, timeStamp: downAt }: PointerEvent) => {
      release();
      const mayHold = onHold !== undefined && button === 0 && !isDeaf;
      const timer = mayHold ? setTimeout(holdNow, holdMs) : undefined;
      finger.current = { meaning, isDeaf, downAt, x, y, timer, isUp: false };
      setHolding(mayHold);
    },
    onPointerMove: ({ clientX, clientY }: PointerEvent) => {
      const from = finger.current;
      if (from && !from.isUp && Math.hypot(clientX - from.x, clientY - from.y) > slack) release();
    },
    onPointerUp: lift,
    onPointerLeave: lift,
    onPointerCancel: lift,
    onContextMenu: (event: MouseEvent) => {
      event.preventDefault();
      // A finger that is still down has its timer.
      if (!finger.current || finger.current.isUp) onHold?.();
    },
    onClick: ({ detail, timeStamp }: MouseEvent) => {
      const pressed = finger.current;
      const isFromKeyboard = detail === 0 || !pressed;
      if (isFromKeyboard ? !isDeaf : isTap(pressed, timeStamp)) onTap();
    },
  };
  const isTap = (pressed: Finger, upAt: number) =>
    !pressed.isDeaf && pressed.meaning === meaning && (onHold === undefined || upAt - pressed.downAt < longestTapMs);
  return { handlers, isHolding };
}

/** A sheet has opened under the finger, which must not press anything there when it leaves. */
function ignoreLifting(): void {
  const ignore = (event: Event) => event.stopPropagation();
  window.addEventListener('click', ignore, { capture: true });
  const nextFinger = () => window.removeEventListener('click', ignore, { capture: true });
  window.addEventListener('pointerdown', nextFinger, { capture: true, once: true });
  window.addEventListener('keydown', nextFinger, { capture: true, once: true });
}
