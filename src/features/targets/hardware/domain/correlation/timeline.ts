interface Timed {
  readonly timeUs: number;
}

/** Things in the order of their time. Most come as the latest; looking for a span costs the same however many there are. */
export class Timeline<T extends Timed> {
  private readonly items: T[] = [];

  get all(): readonly T[] {
    return this.items;
  }

  add(item: T): void {
    this.items.splice(indexSince(this.items, item.timeUs), 0, item);
  }

  delete(item: T): void {
    const index = this.items.indexOf(item, indexSince(this.items, item.timeUs));
    if (index >= 0) this.items.splice(index, 1);
  }

  /** Both ends included. */
  between(fromUs: number, toUs: number): readonly T[] {
    const first = indexSince(this.items, fromUs);
    let end = first;
    while ((this.items[end]?.timeUs ?? Number.NaN) <= toUs) end += 1;
    return this.items.slice(first, end);
  }
}

/** Of the first one that is not earlier, or behind the last. */
function indexSince(items: readonly Timed[], timeUs: number): number {
  let first = 0;
  let end = items.length;
  while (first < end) {
    const middle = (first + end) >> 1;
    if ((items[middle]?.timeUs ?? Infinity) < timeUs) first = middle + 1;
    else end = middle;
  }
  return first;
}
