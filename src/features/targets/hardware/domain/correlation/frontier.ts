/**
 * Keeps entries in an array where no key is below that of its parent, so the smallest is first; an
 * item added again stays twice, and callers skip the outdated entry.
 */
interface Entry<T> {
  readonly key: number;
  readonly item: T;
}

/** Gives back what was added by the smallest key: a binary heap. */
export class Frontier<T> {
  private readonly heap: Entry<T>[] = [];

  clear(): void {
    this.heap.length = 0;
  }

  add(key: number, item: T): void {
    const { heap } = this;
    let index = heap.length;
    while (index > 0) {
      const above = (index - 1) >> 1;
      const parent = heap[above] as Entry<T>;
      if (parent.key <= key) break;
      heap[index] = parent;
      index = above;
    }
    heap[index] = { key, item };
  }

  take(): Entry<T> | undefined {
    const { heap } = this;
    const first = heap[0];
    const last = heap.pop();
    // A sole entry is already gone after the pop; sinking it would put it back.
    if (last && heap.length > 0) this.sink(last);
    return first;
  }

  /**
   * Fills the root's slot: with keys 1, 3, 2, 5, taking 1 moves 2 up and leaves 2, 3, 5.
   */
  private sink(entry: Entry<T>): void {
    const { heap } = this;
    let index = 0;
    for (let below = 1; below < heap.length; below = 2 * index + 1) {
      const right = heap[below + 1];
      if (right && right.key < (heap[below] as Entry<T>).key) below += 1;
      const child = heap[below] as Entry<T>;
      if (child.key >= entry.key) break;
      heap[index] = child;
      index = below;
    }
    heap[index] = entry;
  }
}
