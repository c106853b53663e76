import { Frontier } from './frontier';

/** A pair that may be made, and what it costs. Rows and columns are counted from 0. */
export interface Edge {
  readonly row: number;
  readonly column: number;
  readonly cost: number;
}

interface Row<E> {
  readonly edges: E[];
  price: number;
  match: E | undefined;
}

interface Column<E> {
  price: number;
  match: E | undefined;
  /** Of the search with this number: how far the column is, over which edge, and whether a shorter way is ruled out. */
  search: number;
  distance: number;
  via: E | undefined;
  isPassed: boolean;
}

/**
 * The cheapest assignment; every row and every column is used at most once. `aloneCost` is the price of a row without a
 * partner.
 *
 * This is the Hungarian method on a sparse graph. Rows come in one by one, each by the cheapest way to a free column, and
 * a search looks no further than that way is long: in a chain of neighbours the far ones cost nothing.
 */
export class CheapestAssignment<E extends Edge> {
  readonly edges: readonly E[];
  private readonly aloneCost: number;
  private readonly rows: Row<E>[] = [];
  private readonly columns: Column<E>[] = [];
  private readonly frontier = new Frontier<Column<E>>();
  private search = 0;
  /** The best way out known so far: how long it is, and the column where it ends; without one the new row stays alone. */
  private length = 0;
  private end: Column<E> | undefined;

  constructor(edges: readonly E[], aloneCost: number) {
    this.edges = edges;
    this.aloneCost = aloneCost;
    for (const edge of edges) {
      while (this.rows.length <= edge.row) this.rows.push({ edges: [], price: 0, match: undefined });
      while (this.columns.length <= edge.column) this.columns.push(newColumn());
      this.rowOf(edge).edges.push(edge);
    }
    for (const row of this.rows) if (row.edges.length > 0) this.place(row);
  }

  get pairs(): E[] {
    return this.rows.flatMap(({ match }) => match ?? []);
  }

  /** By how much it costs more to make this pair than to leave its row and its column as they are. Never below 0. */
  extraOf(edge: E): number {
    return edge.cost - this.rowOf(edge).price - this.columnOf(edge).price;
  }

  /** By how much it costs more when the row of this pair stays alone, if somebody else takes its column. */
  extraAlone(pair: E): number {
    return this.aloneCost - this.rowOf(pair).price;
  }

  /** By how much it costs more when nobody takes the column of this pair. */
  extraUntaken(pair: E): number {
    return -this.columnOf(pair).price;
  }

  private rowOf(edge: E): Row<E> {
    return this.rows[edge.row] as Row<E>;
  }

  private columnOf(edge: E): Column<E> {
    return this.columns[edge.column] as Column<E>;
  }

  private place(start: Row<E>): void {
    this.search += 1;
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
      const row = this.rowOf(column.match);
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
    for (const edge of row.edges) {
      const column = this.columnOf(edge);
      const reached = distance + edge.cost - row.price - column.price;
      const isKnown = column.search === this.search && (column.isPassed || column.distance <= reached);
      if (isKnown || reached >= this.length) continue;
      column.search = this.search;
      column.isPassed = false;
      column.distance = reached;
      column.via = edge;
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
      if (column.match) this.rowOf(column.match).price += gain;
    }
  }

  /** Every row on the way takes the next column; the last one's old partner, if it had any, stays alone. */
  private turn(): void {
    if (this.end?.match) this.rowOf(this.end.match).match = undefined;
    for (let column = this.end; column; ) {
      const edge = column.via as E;
      const row = this.rowOf(edge);
      const before = row.match && this.columnOf(row.match);
      column.match = edge;
      row.match = edge;
      column = before;
    }
  }
}

function newColumn<E>(): Column<E> {
  return { price: 0, match: undefined, search: 0, distance: 0, via: undefined, isPassed: false };
}
