import type { Work } from './serial-queue';

/** Lets only so many run side by side; the others wait in order, and get nothing once it is closed. */
export class Limiter {
  private readonly max: number;
  private running = 0;
  private closed = false;
  private readonly waiting: ((admitted: boolean) => void)[] = [];

  constructor(max: number) {
    this.max = max;
  }

  async run<T>(work: Work<T>): Promise<T | undefined> {
    if (!(await this.admit())) return undefined;
    try {
      return await work();
    } finally {
      this.running -= 1;
      this.admitNext();
    }
  }

  close(): void {
    this.closed = true;
    for (const answer of this.waiting.splice(0)) answer(false);
  }

  private async admit(): Promise<boolean> {
    if (this.closed) return false;
    if (this.running >= this.max) return new Promise((resolve) => this.waiting.push(resolve));
    this.running += 1;
    return true;
  }

  private admitNext(): void {
    const next = this.waiting.shift();
    if (!next) return;
    this.running += 1;
    next(true);
  }
}

/** A map that drops its oldest entry when it is full. Setting a key makes it the newest. */
export class BoundedMap<K, V> extends Map<K, V> {
  private readonly max: number;

  constructor(max: number) {
    super();
    this.max = max;
  }

  override set(key: K, value: V): this {
    this.delete(key);
    super.set(key, value);
    if (this.size > this.max) this.delete(this.keys().next().value as K);
    return this;
  }
}
