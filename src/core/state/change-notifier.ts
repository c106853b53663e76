import { Broadcast, type Unsubscribe } from './broadcast';

/** What a screen needs of a controller to follow it. */
export type Watchable = Pick<ChangeNotifier, 'version' | 'listen'>;

/** State that is read from outside and tells of each change. Nothing is told after `dispose`. */
export class ChangeNotifier {
  private readonly changes = new Broadcast<void>();
  private changeCount = 0;
  private noticeDue = false;

  /** Grows with every notice; React compares it instead of the object. */
  get version(): number {
    return this.changeCount;
  }

  get disposed(): boolean {
    return this.changes.closed;
  }

  listen(listener: () => void): Unsubscribe {
    return this.changes.listen(listener);
  }

  dispose(): void {
    this.changes.close();
  }

  protected notify(): void {
    this.noticeDue = false;
    if (this.disposed) return;
    this.changeCount += 1;
    this.changes.emit();
  }

  /** Several changes of one turn give one notice. */
  protected notifySoon(): void {
    if (this.noticeDue || this.disposed) return;
    this.noticeDue = true;
    queueMicrotask(() => {
      if (this.noticeDue) this.notify();
    });
  }
}
