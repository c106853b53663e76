import type { Work } from './serial-queue';

/** Later callers share the running work; it is forgotten when it ends. */
export class SingleFlight<T> {
  private running: Promise<T> | undefined;

  get busy(): boolean {
    return this.running !== undefined;
  }

  run(work: Work<T>): Promise<T> {
    if (this.running) return this.running;
    const flight = startNow(work).finally(() => {
      if (this.running === flight) this.running = undefined;
    });
    this.running = flight;
    return flight;
  }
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
    if (!this.current) return this.start();
    this.next ??= this.current
      .catch(() => undefined)
      .then(() => {
        this.next = undefined;
        return this.start();
      });
    return this.next;
  }

  private start(): Promise<void> {
    const run = startNow(this.pass).finally(() => {
      if (this.current === run) this.current = undefined;
    });
    this.current = run;
    return run;
  }
}
