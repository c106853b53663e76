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
 * The most pairs that can be made, and of all such assignments the cheapest; every row and every column is used at most
 * once. `aloneCost` is the price of a row without a partner: more than all pairs together can cost.
 *
 * This is the Hungarian method on a sparse graph. Rows come in one by one, each by the cheapest way to a free column, and
 * a search looks no further than that way is long: in a chain of neighbours the far ones cost nothing.
 */
export function cheapestAssignment<E extends Edge>(edges: readonly E[], aloneCost: number): E[] {
  return new Assignment(edges, aloneCost).pairs;
}

class Assignment<E extends Edge> {
  private readonly aloneCost: number;
  private readonly rows: Row<E>[] = [];
  private readonly columns: Column<E>[] = [];
  private readonly frontier = new Frontier<Column<E>>();
  private search = 0;
  /** The best way out known so far: how long it is, and the column where it ends; without one the new row stays alone. */
  private length = 0;
  private end: Column<E> | undefined;

  constructor(edges: readonly E[], aloneCost: number) {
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

/** Groups the edges so that no row and no column is in two groups. */
export function neighbourhoods<E extends Edge>(edges: readonly E[]): readonly E[][] {
  const last = edges.reduce((most, { row, column }) => Math.max(most, row, column), -1);
  /** Rows are even, columns odd. Each leads to another one of its group, the group's head to itself. */
  const above = Array.from({ length: 2 * last + 2 }, (_, index) => index);
  const headOf = (node: number): number => {
    let head = node;
    for (let next = above[head] as number; next !== head; next = above[head] as number) {
      above[head] = above[next] as number;
      head = next;
    }
    return head;
  };
  for (const { row, column } of edges) above[headOf(2 * row)] = headOf(2 * column + 1);
  const groups = new Map<number, E[]>();
  for (const edge of edges) {
    const head = headOf(2 * edge.row);
    const group = groups.get(head);
    if (group) group.push(edge);
    else groups.set(head, [edge]);
  }
  return [...groups.values()];
}
