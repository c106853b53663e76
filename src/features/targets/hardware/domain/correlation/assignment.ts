import { Frontier } from './frontier';

/** A pair that may be made, and what it costs. */
export interface Edge {
  readonly row: number;
  readonly column: number;
  readonly cost: number;
}

interface Row<E> {
  readonly links: Link<E>[];
  price: number;
  match: Link<E> | undefined;
}

interface Column<E> {
  price: number;
  match: Link<E> | undefined;
  /** Of the search with this number: how far the column is, over which link, and whether a shorter way is ruled out. */
  search: number;
  isPassed: boolean;
  distance: number;
  via: Link<E> | undefined;
}

interface Link<E> {
  readonly edge: E;
  readonly cost: number;
  readonly row: Row<E>;
  readonly column: Column<E>;
}

/**
 * The most pairs that can be made, and of all such assignments the cheapest; every row and every column is used at most
 * once. `aloneCost` is the price of a row without a partner: more than all pairs together can cost.
 *
 * This is the Hungarian method on a sparse graph. Rows come in one by one, each by the cheapest way to a free column, and
 * a search looks no further than that way is long: in a chain of neighbours the far ones cost nothing.
 */
export function cheapestAssignment<E extends Edge>(edges: readonly E[], aloneCost: number): E[] {
  const rows = rowsOf(edges);
  const search = new Search<E>(aloneCost);
  for (const row of rows) search.place(row);
  return rows.flatMap(({ match }) => (match ? [match.edge] : []));
}

function rowsOf<E extends Edge>(edges: readonly E[]): readonly Row<E>[] {
  const rows = new Map<number, Row<E>>();
  const columns = new Map<number, Column<E>>();
  for (const edge of edges) {
    const row = entry(rows, edge.row, () => ({ links: [], price: 0, match: undefined }));
    const column = entry(columns, edge.column, () => ({
      price: 0,
      match: undefined,
      search: 0,
      isPassed: false,
      distance: 0,
      via: undefined,
    }));
    row.links.push({ edge, cost: edge.cost, row, column });
  }
  return [...rows.values()];
}

function entry<T>(map: Map<number, T>, key: number, make: () => T): T {
  const known = map.get(key);
  if (known) return known;
  const made = make();
  map.set(key, made);
  return made;
}

class Search<E> {
  private readonly aloneCost: number;
  private readonly frontier = new Frontier<Column<E>>();
  private number = 0;
  /** The best way out known so far: how long it is, and the column where it ends; without one the new row stays alone. */
  private length = 0;
  private end: Column<E> | undefined;

  constructor(aloneCost: number) {
    this.aloneCost = aloneCost;
  }

  place(start: Row<E>): void {
    this.number += 1;
    this.frontier.clear();
    this.length = this.aloneCost - start.price;
    this.end = undefined;
    const passed: Column<E>[] = [];
    this.lookFrom(start, 0);
    for (let next = this.frontier.take(); next && next.key < this.length; next = this.frontier.take()) {
      const column = next.item;
      if (column.isPassed || !column.match) continue;
      column.isPassed = true;
      passed.push(column);
      const { row } = column.match;
      this.leaveBy(column, next.key + this.aloneCost - row.price);
      this.lookFrom(row, next.key);
    }
    this.settle(start, passed);
    this.turn();
  }

  private leaveBy(column: Column<E>, length: number): void {
    if (length >= this.length) return;
    this.length = length;
    this.end = column;
  }

  private lookFrom(row: Row<E>, distance: number): void {
    for (const link of row.links) {
      const { column } = link;
      const reached = distance + link.cost - row.price - column.price;
      const isKnown = column.search === this.number && (column.isPassed || column.distance <= reached);
      if (isKnown || reached >= this.length) continue;
      column.search = this.number;
      column.isPassed = false;
      column.distance = reached;
      column.via = link;
      if (column.match) this.frontier.add(reached, column);
      else this.leaveBy(column, reached);
    }
  }

  /** New prices, under which every pair made is the best offer for its row. */
  private settle(start: Row<E>, passed: readonly Column<E>[]): void {
    start.price += this.length;
    for (const column of passed) {
      const gain = this.length - column.distance;
      column.price -= gain;
      if (column.match) column.match.row.price += gain;
    }
  }

  /** Every row on the way takes the next column; the last one's old partner, if it had any, stays alone. */
  private turn(): void {
    if (this.end?.match) this.end.match.row.match = undefined;
    for (let column = this.end; column; ) {
      const link = column.via as Link<E>;
      const before = link.row.match?.column;
      column.match = link;
      link.row.match = link;
      column = before;
    }
  }
}
