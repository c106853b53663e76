import { styled } from '@mui/material/styles';
import { Fragment, type ReactNode, useEffect, useRef, useState } from 'react';
import { colours } from '@/core/theme/app-theme';

/** Drawn beyond the edges of the screen, so that a finger does not outrun the list. */
const reserve = 500;
const gap = 10;
/** In pixels a millisecond. What passes faster cannot be read, and to draw it would take more time than there is. */
const readableSpeed = 8;
const calmAfterMs = 100;

interface LazyListProps<T> {
  readonly items: readonly T[];
  /** Of a line that was never drawn, in pixels. */
  readonly lineHeight: number;
  /** Of one item, where several may stand side by side. */
  readonly leastWidth?: number;
  readonly keyOf: (item: T) => string | number;
  readonly draw: (item: T) => ReactNode;
}

/** Lines that are drawn; `to` is the first one after them. */
interface Part {
  readonly columns: number;
  readonly from: number;
  readonly to: number;
}

/** A list of thousands, of which only what is near the screen exists. */
export function LazyList<T>({ items, lineHeight, leastWidth, keyOf, draw }: LazyListProps<T>) {
  const frame = useRef<HTMLDivElement>(null);
  const heights = useRef<number[]>([]);
  const [{ columns, from, to }, setPart] = useState<Part>({ columns: 1, from: 0, to: 3 });

  useEffect(() => {
    const list = frame.current;
    const scroller = list && scrollerOf(list);
    if (!scroller) return;
    let width = 0;
    const look = () => {
      // In a hidden tab nothing has a height.
      if (scroller.clientHeight === 0) return;
      if (list.clientWidth !== width) heights.current = [];
      else measure(list, heights.current);
      width = list.clientWidth;
      const passed = scroller.getBoundingClientRect().top - list.getBoundingClientRect().top;
      const next = {
        columns: leastWidth ? Math.max(1, Math.floor((width + gap) / (leastWidth + gap))) : 1,
        ...linesBetween(passed - reserve, passed + scroller.clientHeight + reserve, (line) => {
          return heights.current[line] ?? lineHeight;
        }),
      };
      setPart((now) => (now.columns === next.columns && now.from === next.from && now.to === next.to ? now : next));
    };
    let last = { top: 0, at: 0 };
    let calm: ReturnType<typeof setTimeout> | undefined;
    const follow = ({ timeStamp: at }: Event) => {
      const top = scroller.scrollTop;
      const isReadable = Math.abs(top - last.top) <= readableSpeed * (at - last.at);
      last = { top, at };
      clearTimeout(calm);
      if (isReadable) look();
      else calm = setTimeout(look, calmAfterMs);
    };
    const sizes = new ResizeObserver(look);
    sizes.observe(list);
    sizes.observe(scroller);
    scroller.addEventListener('scroll', follow, { passive: true });
    return () => {
      clearTimeout(calm);
      sizes.disconnect();
      scroller.removeEventListener('scroll', follow);
    };
  }, [lineHeight, leastWidth]);

  const lineCount = Math.ceil(items.length / columns);
  const end = Math.min(to, lineCount);
  const start = Math.min(from, end);
  const space = (first: number, after: number) => {
    let height = 0;
    for (let line = first; line < after; line += 1) height += heights.current[line] ?? lineHeight;
    return <Space style={{ height, backgroundSize: `100% ${lineHeight}px` }} />;
  };
  return (
    <div ref={frame}>
      {space(0, start)}
      {Array.from({ length: end - start }, (_, index) => start + index).map((line) => (
        <Line key={line} data-line={line} style={{ gridTemplateColumns: `repeat(${columns}, minmax(0, 1fr))` }}>
          {items.slice(line * columns, (line + 1) * columns).map((item) => (
            <Fragment key={keyOf(item)}>{draw(item)}</Fragment>
          ))}
        </Line>
      ))}
      {space(end, lineCount)}
    </div>
  );
}

/**
 * Stands for lines that are not drawn. What is on screen stays where it is when these turn out to be higher than was
 * thought.
 */
const Space = styled('div')({
  overflowAnchor: 'none',
  background: `linear-gradient(${colours.card} calc(100% - ${gap}px), transparent 0)`,
});

/** Apart from the others, so that a new line is no reason to lay out or paint them again. */
const Line = styled('div')({ contain: 'layout paint', display: 'grid', gap, paddingBottom: gap });

function measure(list: Element, heights: number[]): void {
  for (const child of list.children) {
    const { dataset, offsetHeight } = child as HTMLElement;
    if (dataset.line !== undefined) heights[Number(dataset.line)] = offsetHeight;
  }
}

/** The lines that lie between two heights, measured from the top of the list. */
function linesBetween(top: number, bottom: number, heightOf: (line: number) => number): Omit<Part, 'columns'> {
  let line = 0;
  let at = 0;
  while (at + heightOf(line) < top) at += heightOf(line++);
  const from = line;
  while (at < bottom) at += heightOf(line++);
  return { from, to: line };
}

function scrollerOf(element: Element): Element | null {
  let at = element.parentElement;
  while (at && !/auto|scroll/.test(getComputedStyle(at).overflowY)) at = at.parentElement;
  return at;
}
