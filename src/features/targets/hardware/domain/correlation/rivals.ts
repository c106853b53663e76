import type { CheapestAssignment, Edge } from './assignment';
import { Frontier } from './frontier';

/** What stands in doubt about a pair. */
export interface Doubt {
  /** Rows that may have the column as well. */
  readonly rivals: readonly number[];
  /** Its row may as well have no partner at all. */
  readonly mayBeAlone: boolean;
}

/** Stands for all columns that are free, and for all rows without a partner. */
const free = Symbol('free');
type Place<E> = E | typeof free;

interface Step<E> {
  readonly to: Place<E>;
  readonly extra: number;
}

/**
 * The pairs without which another assignment costs at most `margin` more.
 *
 * Such another one hands columns on in a ring: the pair's row takes the column of a second pair, its row that of a third,
 * until one takes the column of the first. Free columns and rows without a partner are all one member of the ring, since
 * whoever leaves there makes room for whoever comes. By the assignment's own prices no step of a ring ever gains anything,
 * so a search ends as soon as the margin is spent: what is far away costs nothing, however long the chain of neighbours.
 */
export function doubtsAbout<E extends Edge>(assignment: CheapestAssignment<E>, margin: number): ReadonlyMap<E, Doubt> {
  return new Rings(assignment, margin).doubts;
}

class Rings<E extends Edge> {
  private readonly assignment: CheapestAssignment<E>;
  private readonly margin: number;
  private readonly pairs: readonly E[];
  private readonly ofRow: ReadonlyMap<number, E>;
  private readonly others = new Map<E, E[]>();
  private readonly steps = new Map<Place<E>, Step<E>[]>();
  private readonly fromFree: ReadonlyMap<Place<E>, number>;

  constructor(assignment: CheapestAssignment<E>, margin: number) {
    this.assignment = assignment;
    this.margin = margin;
    this.pairs = assignment.pairs;
    this.ofRow = new Map(this.pairs.map((pair) => [pair.row, pair]));
    this.findSteps();
    this.fromFree = this.reach(free);
  }

  get doubts(): ReadonlyMap<E, Doubt> {
    return new Map(
      this.pairs.flatMap((pair) => {
        const doubt = this.doubtAbout(pair);
        return doubt ? [[pair, doubt] as const] : [];
      }),
    );
  }

  private findSteps(): void {
    const { assignment, pairs } = this;
    const ofColumn = new Map(pairs.map((pair) => [pair.column, pair]));
    for (const pair of pairs) {
      this.offer(pair, free, assignment.extraAlone(pair));
      this.offer(free, pair, assignment.extraUntaken(pair));
    }
    for (const edge of assignment.edges) {
      const from = this.ofRow.get(edge.row) ?? free;
      const to = ofColumn.get(edge.column) ?? free;
      if (from === to) continue;
      this.offer(from, to, assignment.extraOf(edge));
      if (to !== free) this.others.set(to, [...(this.others.get(to) ?? []), edge]);
    }
  }

  private offer(from: Place<E>, to: Place<E>, extra: number): void {
    if (extra > this.margin) return;
    const steps = this.steps.get(from);
    if (steps) steps.push({ to, extra });
    else this.steps.set(from, [{ to, extra }]);
  }

  /** What it costs to get somewhere, as far as the margin goes; beyond what is free only when it begins there. */
  private reach(start: Place<E>): ReadonlyMap<Place<E>, number> {
    const reached = new Map<Place<E>, number>();
    const frontier = new Frontier<Place<E>>();
    frontier.add(0, start);
    for (let next = frontier.take(); next; next = frontier.take()) {
      const { key, item } = next;
      if (reached.has(item)) continue;
      reached.set(item, key);
      if (item === free && start !== free) continue;
      for (const { to, extra } of this.steps.get(item) ?? []) {
        if (key + extra <= this.margin && !reached.has(to)) frontier.add(key + extra, to);
      }
    }
    return reached;
  }

  private doubtAbout(pair: E): Doubt | undefined {
    const { assignment, margin, fromFree } = this;
    const near = this.reach(pair);
    const toFree = near.get(free) ?? Infinity;
    const distanceTo = (place: Place<E>) =>
      Math.min(near.get(place) ?? Infinity, toFree + (fromFree.get(place) ?? Infinity));
    const rivals = (this.others.get(pair) ?? []).filter(
      (edge) => distanceTo(this.ofRow.get(edge.row) ?? free) + assignment.extraOf(edge) <= margin,
    );
    if (rivals.length === 0 && toFree + assignment.extraUntaken(pair) > margin) return undefined;
    const mayBeAlone = assignment.extraAlone(pair) + (fromFree.get(pair) ?? Infinity) <= margin;
    return { rivals: rivals.map(({ row }) => row), mayBeAlone };
  }
}
