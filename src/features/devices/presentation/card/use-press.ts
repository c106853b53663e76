import { type KeyboardEvent, type MouseEvent, type PointerEvent, useEffect, useRef, useState } from 'react';

/** One that stays longer wanted to hold, and one that leaves before `holdMs` let go too early: neither is a tap. */
const longestTapMs = 300;
export const holdMs = 500;
/** Whoever taps twice out of habit meant the first tap: the second one does not stop what that has just started. */
const doubleTapMs = 400;
/** A finger that moves farther scrolls the list. */
const slack = 12;

interface Press {
  /** What the button does. A finger that went down on another meaning than it leaves did not mean either. */
  readonly meaning: string;
  /** Fingers are ignored. */
  readonly isDeaf: boolean;
  readonly onTap: () => void;
  readonly onHold: (() => void) | undefined;
  /** Too long for a tap, too short for a hold. */
  readonly onNeither: () => void;
}

/** A finger, or a key, on the button. */
interface Finger {
  readonly meaning: string;
  readonly isDeaf: boolean;
  readonly downAt: number;
  readonly x: number;
  readonly y: number;
  readonly timer: ReturnType<typeof setTimeout> | undefined;
  readonly isKey: boolean;
  isUp: boolean;
}

/** Tells a tap from a hold, also of Enter and the space bar. The key for the context menu holds at once. */
export function usePress({ meaning, isDeaf, onTap, onHold, onNeither }: Press) {
  const finger = useRef<Finger>(undefined);
  const lastTap = useRef<{ readonly meaning: string; readonly at: number }>(undefined);
  const [isHolding, setHolding] = useState(false);
  const newestHold = useRef(onHold);
  useEffect(() => {
    newestHold.current = onHold;
  });
  useEffect(() => () => clearTimeout(finger.current?.timer), []);

  const holdNow = () => {
    ignoreLifting();
    // A key that opened a sheet leaves there.
    if (finger.current?.isKey) finger.current.isUp = true;
    setHolding(false);
    newestHold.current?.();
  };
  const release = () => {
    clearTimeout(finger.current?.timer);
    setHolding(false);
  };
  const isSecondTap = (at: number) =>
    lastTap.current !== undefined && lastTap.current.meaning !== meaning && at - lastTap.current.at < doubleTapMs;
  const press = (mayHold: boolean, at: Pick<Finger, 'downAt' | 'x' | 'y' | 'isKey'>) => {
    release();
    const timer = mayHold ? setTimeout(holdNow, holdMs) : undefined;
    finger.current = { ...at, meaning, isDeaf: isDeaf || isSecondTap(at.downAt), timer, isUp: false };
    setHolding(mayHold);
  };
  const lift = () => {
    release();
    if (finger.current) finger.current.isUp = true;
  };
  const decide = (pressed: Finger, upAt: number) => {
    if (pressed.isDeaf || pressed.meaning !== meaning) return;
    if (onHold !== undefined && upAt - pressed.downAt >= longestTapMs) return onNeither();
    lastTap.current = { meaning, at: upAt };
    onTap();
  };
  const mayHold = onHold !== undefined && !isDeaf;
  const handlers = {
    onPointerDown: ({ button, clientX: x, clientY: y, timeStamp: downAt }: PointerEvent) =>
      press(mayHold && button === 0, { x, y, downAt, isKey: false }),
    onPointerMove: ({ clientX, clientY }: PointerEvent) => {
      const from = finger.current;
      if (from && !from.isUp && Math.hypot(clientX - from.x, clientY - from.y) > slack) release();
    },
    onPointerUp: lift,
    onPointerLeave: lift,
    onPointerCancel: lift,
    onKeyDown: (event: KeyboardEvent) => {
      if (!isPressing(event)) return;
      // The browser would click with every repetition of a key that stays down.
      event.preventDefault();
      if (!event.repeat) press(mayHold, { x: 0, y: 0, downAt: event.timeStamp, isKey: true });
    },
    onKeyUp: (event: KeyboardEvent) => {
      if (!isPressing(event)) return;
      event.preventDefault();
      const pressed = finger.current;
      // One that went down elsewhere, on a dialog that has closed, means nothing here.
      if (!pressed || pressed.isUp) return;
      lift();
      decide(pressed, event.timeStamp);
    },
    onContextMenu: (event: MouseEvent) => {
      event.preventDefault();
      // A finger that is still down has its timer.
      if (!finger.current || finger.current.isUp) onHold?.();
    },
    onClick: ({ detail, timeStamp }: MouseEvent) => {
      const pressed = finger.current;
      // A screen reader clicks without a finger.
      if (detail === 0 || !pressed) {
        if (!isDeaf) onTap();
      } else decide(pressed, timeStamp);
    },
  };
  return { handlers, isHolding };
}

function isPressing({ key }: KeyboardEvent): boolean {
  return key === 'Enter' || key === ' ';
}

/** A sheet has opened under the finger, which must not press anything there when it leaves. */
function ignoreLifting(): void {
  const ignore = (event: Event) => event.stopPropagation();
  window.addEventListener('click', ignore, { capture: true });
  const nextFinger = () => window.removeEventListener('click', ignore, { capture: true });
  window.addEventListener('pointerdown', nextFinger, { capture: true, once: true });
  window.addEventListener('keydown', nextFinger, { capture: true, once: true });
}
