import { overlays } from './overlays';

/** Nobody sees a change and answers it so soon. */
const unseenMs = 400;
/** Two taps farther apart, in time or place, are two wishes. */
const secondWithinMs = 1000;
const samePlacePx = 40;

const noTap = { x: 0, y: 0, at: Number.NEGATIVE_INFINITY, isBack: false };

/** For a button that leads back from a page and does nothing else. */
export const wayBack = { 'data-way-back': '' } as const;

/**
 * Whoever taps twice out of habit means what was there at first. The second tap presses neither what has just opened under
 * the finger nor what a closed sheet has uncovered there: a game on another lane, or the answer to a question unread. Only
 * whoever goes back twice gets two pages back.
 */
export function ignoreSecondTaps(): () => void {
  let meant = noTap;
  let isIgnored = false;
  const press = (event: PointerEvent) => {
    const { clientX: x, clientY: y } = event;
    const now = performance.now();
    const { changedAt } = overlays;
    const isSecond = now - meant.at < secondWithinMs && Math.hypot(x - meant.x, y - meant.y) < samePlacePx;
    const isBack = event.target instanceof Element && event.target.closest('[data-way-back]') !== null;
    const isUnseen = meant.at < changedAt && now - changedAt < unseenMs;
    isIgnored = isSecond && isUnseen && !(meant.isBack && isBack);
    if (isIgnored) event.stopPropagation();
    else meant = { x, y, at: now, isBack };
  };
  const click = (event: MouseEvent) => {
    // Keys and screen readers click without a finger.
    if (!isIgnored || event.detail === 0) return;
    event.stopPropagation();
    event.preventDefault();
  };
  // Whoever writes has seen what is there.
  const write = () => {
    meant = noTap;
  };
  window.addEventListener('pointerdown', press, { capture: true });
  window.addEventListener('input', write, { capture: true });
  window.addEventListener('click', click, { capture: true });
  return () => {
    window.removeEventListener('pointerdown', press, { capture: true });
    window.removeEventListener('input', write, { capture: true });
    window.removeEventListener('click', click, { capture: true });
  };
}
