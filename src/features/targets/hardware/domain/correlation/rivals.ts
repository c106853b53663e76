import type { Edge } from './assignment';

/**
 * The pairs of a cheapest assignment without which another one of the same size costs at most `margin` more.
 *
 * Such another one hands columns on in a ring: the pair's row takes the column of a second pair, its row that of a third,
 * until one takes the column of the first. Free columns and rows without a partner are all one member of the ring, since
 * whoever leaves there makes room for whoever comes. So the cheapest ring through each pair tells.
 */
export function pairsWithRivals<E extends Edge>(
  edges: readonly E[],
  pairs: readonly E[],
  { aloneCost, margin }: { readonly aloneCost: number; readonly margin: number },
): ReadonlySet<E> {
  if (edges.length === 1) return new Set();
  const price = pricesBetween(edges, pairs, aloneCost);
  shorten(price);
  return new Set(pairs.filter((_, index) => (price[index]?.[index] ?? Infinity) <= margin));
}

/** What it costs when the row of one pair takes the column of the next. The last member stands for all that are free. */
function pricesBetween(edges: readonly Edge[], pairs: readonly Edge[], aloneCost: number): number[][] {
  const free = pairs.length;
  const price = Array.from({ length: free + 1 }, () => new Array<number>(free + 1).fill(Infinity));
  const ofRow = new Map(pairs.map(({ row }, index) => [row, index]));
  const ofColumn = new Map(pairs.map(({ column }, index) => [column, index]));
  const offer = (from: number, to: number, cost: number) => {
    const line = price[from];
    if (line) line[to] = Math.min(line[to] ?? Infinity, cost);
  };
  pairs.forEach(({ cost }, index) => {
    offer(index, free, aloneCost);
    offer(free, index, -cost);
  });
  for (const { row, column, cost } of edges) {
    const from = ofRow.get(row);
    const to = ofColumn.get(column);
    if (from === to) continue;
    const saved = to === undefined ? 0 : (pairs[to]?.cost ?? 0);
    offer(from ?? free, to ?? free, cost - saved - (from === undefined ? aloneCost : 0));
  }
  return price;
}

/** The cheapest way from everywhere to everywhere, over any others. */
function shorten(price: readonly number[][]): void {
  price.forEach((through, middle) => {
    for (const line of price) {
      const first = line[middle] as number;
      if (first === Infinity) continue;
      for (let to = 0; to < line.length; to++) {
        const whole = first + (through[to] as number);
        if (whole < (line[to] as number)) line[to] = whole;
      }
    }
  });
}
