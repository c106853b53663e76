import {
  createContext,
  type ReactNode,
  startTransition,
  useContext,
  useEffect,
  useMemo,
  useRef,
  useState,
} from 'react';

type Nearness = (entry: IntersectionObserverEntry) => void;

/** Tells blocks of a long list when they come near the screen. */
class Sight {
  private readonly blocks = new Map<Element, Nearness>();
  private observer: IntersectionObserver | undefined;

  follow(block: Element, told: Nearness): () => void {
    this.observer ??= new IntersectionObserver(
      (entries) => {
        for (const entry of entries) this.blocks.get(entry.target)?.(entry);
      },
      { root: scrollerOf(block), rootMargin: '600px 0px' },
    );
    this.blocks.set(block, told);
    this.observer.observe(block);
    return () => {
      this.blocks.delete(block);
      this.observer?.unobserve(block);
    };
  }
}

function scrollerOf(element: Element): Element | null {
  let at = element.parentElement;
  while (at && !/auto|scroll/.test(getComputedStyle(at).overflowY)) at = at.parentElement;
  return at;
}

const SightContext = createContext(new Sight());

interface LazyListProps<T> {
  readonly items: readonly T[];
  /** How many are drawn together. */
  readonly perBlock: number;
  /** Of a block that was never drawn, in pixels. */
  readonly blockHeight: number;
  readonly draw: (item: T) => ReactNode;
}

/** A list of thousands, of which only what is near the screen is drawn. */
export function LazyList<T>({ items, perBlock, ...look }: LazyListProps<T>) {
  const sight = useMemo(() => new Sight(), []);
  const blocks = useMemo(() => {
    const starts = Array.from({ length: Math.ceil(items.length / perBlock) }, (_, block) => block * perBlock);
    return starts.map((start) => ({ start, items: items.slice(start, start + perBlock) }));
  }, [items, perBlock]);
  return (
    <SightContext value={sight}>
      {blocks.map((block) => (
        <Block key={block.start} {...look} items={block.items} isFirst={block.start === 0} />
      ))}
    </SightContext>
  );
}

interface BlockProps<T> extends Omit<LazyListProps<T>, 'perBlock'> {
  /** Drawn at once: it is what the eye looks for when the list appears. */
  readonly isFirst: boolean;
}

function Block<T>({ items, draw, blockHeight, isFirst }: BlockProps<T>) {
  const sight = useContext(SightContext);
  const frame = useRef<HTMLDivElement>(null);
  const [{ isNear, height }, setPlace] = useState({ isNear: isFirst, height: blockHeight });
  useEffect(() => {
    if (!frame.current) return;
    return sight.follow(frame.current, ({ isIntersecting, boundingClientRect: { height } }) => {
      // In a hidden tab nothing has a height, and everything would seem to be near when it comes back.
      if (height > 0) startTransition(() => setPlace({ isNear: isIntersecting, height }));
    });
  }, [sight]);
  return (
    <div ref={frame} style={isNear ? undefined : { height }}>
      {isNear && items.map(draw)}
    </div>
  );
}
