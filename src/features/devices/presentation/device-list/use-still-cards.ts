import { type MouseEvent, type PointerEvent, useLayoutEffect, useRef } from 'react';
import { useShown } from '@/core/ui';

const restMs = 500;

type Places = ReadonlyMap<Element, string>;

/**
 * Keeps a finger from hitting another lane: a notice that comes or goes pushes the cards, and a tap that was on its way
 * would end a stranger's game. For the element around the cards.
 */
export function useStillCards() {
  const ref = useRef<HTMLDivElement>(null);
  const places = useRef<Places>(new Map());
  const movedAt = useRef(Number.NEGATIVE_INFINITY);
  const isIgnored = useRef(false);
  const look = () => {
    // Under another tab nothing has a place.
    if (!ref.current?.offsetParent) return;
    const now = placesOf(ref.current);
    if (hasMoved(places.current, now)) movedAt.current = performance.now();
    places.current = now;
  };
  const isShown = useShown();
  // What moved while another tab was on screen moved under no finger.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it is the change that counts
  useLayoutEffect(() => {
    places.current = new Map();
  }, [isShown]);
  // Whatever else moves them changes a size, too: found only under the finger, an old move would count as a new one.
  // biome-ignore lint/correctness/useExhaustiveDependencies: it looks through references only
  useLayoutEffect(() => {
    const sizes = new ResizeObserver(look);
    for (const element of [ref.current, ref.current?.parentElement]) if (element) sizes.observe(element);
    return () => sizes.disconnect();
  }, []);
  useLayoutEffect(() => {
    // With the next picture the page is laid out anyway.
    const frame = requestAnimationFrame(look);
    return () => cancelAnimationFrame(frame);
  });
  return {
    ref,
    onPointerDownCapture: (event: PointerEvent) => {
      look();
      isIgnored.current = event.timeStamp - movedAt.current < restMs;
      if (isIgnored.current) event.stopPropagation();
    },
    onClickCapture: (event: MouseEvent) => {
      // The keyboard clicks what it has chosen before.
      if (isIgnored.current && event.detail > 0) event.stopPropagation();
    },
  };
}

function placesOf(cards: HTMLElement): Places {
  const elements = [...cards.children].filter((card) => card instanceof HTMLElement);
  return new Map(elements.map((card) => [card, `${card.offsetLeft} ${card.offsetTop}`]));
}

function hasMoved(before: Places, now: Places): boolean {
  return [...now].some(([card, place]) => (before.get(card) ?? place) !== place);
}
