import type { Unsubscribe } from './ports';

/** Those who may want the back gesture, the newest first. */
export class BackHandlers {
  private handlers: readonly { readonly handle: () => boolean }[] = [];

  add(handle: () => boolean): Unsubscribe {
    const handler = { handle };
    this.handlers = [handler, ...this.handlers];
    return () => {
      this.handlers = this.handlers.filter((other) => other !== handler);
    };
  }

  /** True when one of them took it. */
  handle(): boolean {
    return this.handlers.some((handler) => handler.handle());
  }
}
