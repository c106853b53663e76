import type { Work } from './serial-queue';

/** Later callers share the running work; it is forgotten when it ends. */
export class SingleFlight<T> {
  private running: Promise<T> | undefined;

  get busy(): boolean {
    return this.running !== undefined;
  }

  /** Completes when the running work has ended, however it ends. */
  async idle(): Promise<void> {
    await this.running?.catch(() => undefined);
  }

  run(work: Work<T>): Promise<T> {
    return (
      this.running ??
      startKnown(work, (flight) => {
        this.running = flight;
      })
    );
  }
}

/**
 * Tells `known` the promise before the work begins, and undefined when it has ended: work that notifies
 * listeners at once may be asked for again by one of them.
 */
function startKnown<T>(work: Work<T>, known: (flight: Promise<T> | undefined) => void): Promise<T> {
  let begin = () => {};
  const flight = new Promise<T>((resolve, reject) => {
    begin = () => {
      startNow(work)
        .finally(() => known(undefined))
        .then(resolve, reject);
    };
  });
  known(flight);
  begin();
  return flight;
}

async function startNow<T>(work: Work<T>): Promise<T> {
  return work();
}

/** A request during a pass causes exactly one more pass, which all waiting callers share. */
export class Rerun {
  private readonly pass: Work<void>;
  private current: Promise<void> | undefined;
  private next: Promise<void> | undefined;

  constructor(pass: Work<void>) {
    this.pass = pass;
  }

  request(): Promise<void> {
    if (!this.current && !this.next) return this.start();
    this.next ??= (this.current ?? Promise.resolve())
      .catch(() => undefined)
      .then(() => {
        this.next = undefined;
        return this.start();
      });
    return this.next;
  }

  private start(): Promise<void> {
    return startKnown(this.pass, (run) => {
      this.current = run;
    });
  }
}
