import type { SerialQueue } from './serial-queue';

interface Turn<In, Out> {
  readonly items: In[];
  readonly results: Promise<readonly Out[]>;
}

/**
 * Work of one kind that shares its turn in a queue: whatever is added before the turn comes is done together. So a
 * slow disk makes the groups larger instead of the queue longer.
 */
export class SharedTurn<In, Out> {
  private readonly queue: SerialQueue;
  /** Gives one result for each item, in their order. */
  private readonly work: (items: readonly In[]) => Promise<readonly Out[]>;
  private next: Turn<In, Out> | undefined;

  constructor(queue: SerialQueue, work: (items: readonly In[]) => Promise<readonly Out[]>) {
    this.queue = queue;
    this.work = work;
  }

  async add(item: In): Promise<Out> {
    this.next ??= this.takeTurn();
    const { items, results } = this.next;
    const place = items.push(item) - 1;
    return (await results)[place] as Out;
  }

  private takeTurn(): Turn<In, Out> {
    const items: In[] = [];
    const results = this.queue.run(() => {
      this.next = undefined;
      return this.work(items);
    });
    return { items, results };
  }
}
