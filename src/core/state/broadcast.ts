import { logFailure } from '@/core/log';
import type { Unsubscribe } from '@/platform/ports';

export type { Unsubscribe };

interface Subscriber<T> {
  readonly next: (value: T) => void;
  readonly failed?: (error: unknown) => void;
  readonly closed?: () => void;
}

/** A stream that calls its listeners at once, in the order of their subscription. */
export class Broadcast<T> {
  private readonly subscribers = new Set<Subscriber<T>>();
  private ended = false;

  get closed(): boolean {
    return this.ended;
  }

  get hasListeners(): boolean {
    return this.subscribers.size > 0;
  }

  listen(next: (value: T) => void, failed?: (error: unknown) => void, closed?: () => void): Unsubscribe {
    const subscriber = { next, failed, closed };
    if (this.ended) closed?.();
    else this.subscribers.add(subscriber);
    return () => this.subscribers.delete(subscriber);
  }

  emit(value: T): void {
    this.each((subscriber) => subscriber.next(value));
  }

  fail(error: unknown): void {
    this.each((subscriber) => subscriber.failed?.(error));
  }

  /** Ended first: a listener may answer the end by closing once more. */
  close(): void {
    const last = [...this.subscribers];
    this.ended = true;
    this.subscribers.clear();
    for (const subscriber of last) deliver(() => subscriber.closed?.());
  }

  private each(call: (subscriber: Subscriber<T>) => void): void {
    for (const subscriber of [...this.subscribers]) {
      if (this.subscribers.has(subscriber)) deliver(() => call(subscriber));
    }
  }
}

/** One failing listener does not keep the others from hearing. */
function deliver(call: () => void): void {
  try {
    call();
  } catch (error) {
    logFailure('deliver an event', error);
  }
}
