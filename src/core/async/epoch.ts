import { StateError } from '@/core/errors';

export interface EpochMark {
  readonly live: boolean;
  /** Throws when the scope was replaced since. */
  check(): void;
}

/** Counts the lives of a scope, so that late results of an earlier one can be dropped. */
export class Epoch {
  private count = 0;

  next(): EpochMark {
    this.count += 1;
    return this.mark();
  }

  /** A mark of the present life, without beginning a new one. */
  mark(): EpochMark {
    const mine = this.count;
    const isLive = () => this.count === mine;
    return {
      get live() {
        return isLive();
      },
      check() {
        if (!isLive()) throw new StateError('The scope was replaced.');
      },
    };
  }
}
