/** Timers that end together with whatever they serve. */
export class Schedule {
  private readonly waiting = new Map<ReturnType<typeof setTimeout>, () => void>();
  private ended = false;

  after(ms: number, work: () => void): void {
    this.add(ms, work, () => {});
  }

  /** Resolves at the end too: whoever pauses asks afterwards whether to go on. */
  pause(ms: number): Promise<void> {
    return new Promise((resolve) => this.add(ms, resolve, resolve));
  }

  end(): void {
    this.ended = true;
    for (const [timer, givenUp] of [...this.waiting]) {
      clearTimeout(timer);
      givenUp();
    }
    this.waiting.clear();
  }

  private add(ms: number, due: () => void, givenUp: () => void): void {
    if (this.ended) {
      givenUp();
      return;
    }
    const timer = setTimeout(() => {
      this.waiting.delete(timer);
      due();
    }, ms);
    this.waiting.set(timer, givenUp);
  }
}
