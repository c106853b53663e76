import { createContext, type RefObject, useContext, useEffect, useRef, useState } from 'react';

/** Tells asynchronous work whether its screen is still there. */
export function useAlive(): () => boolean {
  const alive = useRef(true);
  useEffect(() => {
    alive.current = true;
    return () => {
      alive.current = false;
    };
  }, []);
  return useRef(() => alive.current).current;
}

/** Completes when the present state of the screen can be seen. */
export function nextFrame(): Promise<void> {
  return new Promise((resolve) => requestAnimationFrame(() => setTimeout(resolve)));
}

function isWriting(): boolean {
  return document.activeElement?.matches('input, textarea') ?? false;
}

/** The height that the on-screen keyboard covers, in pixels. */
export function useKeyboardInset(): number {
  const [inset, setInset] = useState(0);
  useEffect(() => {
    const viewport = window.visualViewport;
    if (!viewport) return;
    const measure = () => setInset(Math.max(0, Math.round(window.innerHeight - viewport.height - viewport.offsetTop)));
    // Without a field there is no keyboard, and measuring would lay out the page a second time.
    if (isWriting()) measure();
    viewport.addEventListener('resize', measure);
    viewport.addEventListener('scroll', measure);
    return () => {
      viewport.removeEventListener('resize', measure);
      viewport.removeEventListener('scroll', measure);
    };
  }, []);
  return inset;
}

/** The greatest height seen of a window so wide: the on-screen keyboard makes the page smaller by its own. */
const fullHeights = new Map<number, number>();

function measureKeyboard(): boolean {
  const { innerWidth, innerHeight, visualViewport } = window;
  const full = Math.max(innerHeight, fullHeights.get(innerWidth) ?? 0);
  fullHeights.set(innerWidth, full);
  return isWriting() && full - (visualViewport?.height ?? innerHeight) > 120;
}

export function useKeyboardShown(): boolean {
  const [isShown, setShown] = useState(measureKeyboard);
  useEffect(() => {
    const measure = () => setShown(measureKeyboard());
    const viewport = window.visualViewport;
    viewport?.addEventListener('resize', measure);
    window.addEventListener('resize', measure);
    return () => {
      viewport?.removeEventListener('resize', measure);
      window.removeEventListener('resize', measure);
    };
  }, []);
  return isShown;
}

export function hideKeyboard(): void {
  if (document.activeElement instanceof HTMLElement) document.activeElement.blur();
}

/** Draws the component again at a steady pace, for clocks and countdowns. */
export function useTick(everyMs: number, active = true): void {
  const [, setTick] = useState(0);
  useEffect(() => {
    if (!active) return;
    const timer = setInterval(() => setTick((tick) => tick + 1), everyMs);
    return () => clearInterval(timer);
  }, [everyMs, active]);
}

const echoOfStopMs = 700;

/**
 * True for a moment after something has ended by itself. Where its Stop stood there is now the button that begins the
 * next: a finger on its way to Stop must not press that. Whoever has `asked` for the end is heard at once.
 */
export function useJustEnded(isRunning: boolean, asked?: RefObject<boolean>): boolean {
  const [wasRunning, setWasRunning] = useState(isRunning);
  const [hasJustEnded, setHasJustEnded] = useState(false);
  if (isRunning !== wasRunning) {
    setWasRunning(isRunning);
    setHasJustEnded(wasRunning && !asked?.current);
  }
  useEffect(() => {
    if (!hasJustEnded) return;
    const timer = setTimeout(() => setHasJustEnded(false), echoOfStopMs);
    return () => clearTimeout(timer);
  }, [hasJustEnded]);
  return hasJustEnded;
}

/** False inside a tab while another one is on screen. */
export const ShownContext = createContext(true);

export function useShown(): boolean {
  return useContext(ShownContext);
}
