/**
 * Thins a burst of calls to one at once and then at most one per interval, the last of them
 * included unless `end` comes first.
 */
const everyMs = 100;

/** Passes on the first news at once, and whatever follows closely together. */
export class Pace {
  private readonly listener: () => void;
  private timer: ReturnType<typeof setTimeout> | undefined;
  private hasMore = false;

  constructor(listener: () => void) {
    this.listener = listener;
  }

  readonly tell = (): void => {
    if (this.timer !== undefined) {
      this.hasMore = true;
      return;
    }
    // Armed before the listener runs, so that a `tell` from inside it waits its turn.
    this.timer = setTimeout(() => this.rest(), everyMs);
    this.listener();
  };

  end(): void {
    clearTimeout(this.timer);
  }

  private rest(): void {
    this.timer = undefined;
    if (!this.hasMore) return;
    this.hasMore = false;
    this.tell();
  }
}
