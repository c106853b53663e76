import type { Work } from '@/core/async';

/** For lists that the console itself changes: an answer that a change has crossed may not know of it. */
export class FreshReads {
  private changes = 0;

  /** Something was changed on the server. */
  changed(): void {
    this.changes += 1;
  }

  /** Asks until no change fell into the time of the question. */
  async read<T>(ask: Work<T>): Promise<T> {
    for (;;) {
      const before = this.changes;
      const answer = await ask();
      if (this.changes === before) return answer;
    }
  }
}
