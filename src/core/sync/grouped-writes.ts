const maxGroup = 500;

interface Waiting<In, Out> {
  readonly item: In;
  readonly resolve: (result: Out) => void;
  readonly reject: (error: unknown) => void;
}

/** Writes together what is asked for in one turn, or while the group before is being written. */
export class GroupedWrites<In, Out> {
  /** Gives one result for each item, in their order. */
  private readonly write: (items: readonly In[]) => Promise<readonly Out[]>;
  private readonly waiting: Waiting<In, Out>[] = [];
  private running?: Promise<void>;

  constructor(write: (items: readonly In[]) => Promise<readonly Out[]>) {
    this.write = write;
  }

  add(item: In): Promise<Out> {
    return new Promise((resolve, reject) => {
      this.waiting.push({ item, resolve, reject });
      this.running ??= this.writeAll();
    });
  }

  /** Completes when everything added until now is written. */
  async idle(): Promise<void> {
    await this.running;
  }

  private async writeAll(): Promise<void> {
    await Promise.resolve();
    while (this.waiting.length > 0) await this.writeGroup(this.waiting.splice(0, maxGroup));
    this.running = undefined;
  }

  private async writeGroup(group: readonly Waiting<In, Out>[]): Promise<void> {
    try {
      const results = await this.write(group.map(({ item }) => item));
      group.forEach(({ resolve }, index) => {
        resolve(results[index] as Out);
      });
    } catch (error) {
      for (const { reject } of group) reject(error);
    }
  }
}
