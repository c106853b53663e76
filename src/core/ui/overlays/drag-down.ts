import { type PointerEvent, useRef } from 'react';

/** Letting go below this closes the sheet, above it the sheet springs back. */
const enough = 96;
/** Pixels in a millisecond: a flick needs no way. */
const flick = 0.6;

interface Drag {
  readonly sheet: HTMLElement;
  readonly fromY: number;
  readonly sinceMs: number;
  readonly transition: string;
}

/** For the head of a sheet: it follows the finger down, and goes when it was drawn far enough. */
export function useDragDown(close: () => void) {
  const drag = useRef<Drag>(undefined);

  const begin = (event: PointerEvent<HTMLElement>) => {
    const sheet = event.currentTarget.closest<HTMLElement>('[role=dialog]');
    const isOnButton = event.target instanceof Element && event.target.closest('button');
    if (!sheet || isOnButton || !event.isPrimary) return;
    event.currentTarget.setPointerCapture(event.pointerId);
    drag.current = { sheet, fromY: event.clientY, sinceMs: event.timeStamp, transition: sheet.style.transition };
    sheet.style.transition = 'none';
  };
  const follow = ({ clientY }: PointerEvent) => {
    if (drag.current) place(drag.current.sheet, clientY - drag.current.fromY);
  };
  const release = ({ clientY, timeStamp, type }: PointerEvent) => {
    if (!drag.current) return;
    const { sheet, fromY, sinceMs, transition } = drag.current;
    drag.current = undefined;
    sheet.style.transition = transition;
    const way = clientY - fromY;
    const isThrown = way > 12 && way / (timeStamp - sinceMs) > flick;
    if (type === 'pointerup' && (way > enough || isThrown)) close();
    else place(sheet, 0);
  };
  return { onPointerDown: begin, onPointerMove: follow, onPointerUp: release, onPointerCancel: release };
}

/** Written as the drawer's own gesture writes it, so that the sheet leaves from where the finger left it. */
function place(sheet: HTMLElement, way: number): void {
  sheet.style.transform = way > 0 ? `translate(0, ${way}px)` : 'none';
}
