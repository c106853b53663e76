/** What the parts of the hub have to tell: that something changed, and the last failure that the operator should see. */
export class HubNews {
  /** Draws the screens and wakes whoever follows the hub. */
  readonly changed: () => void;
  private failure: unknown;

  constructor(changed: () => void) {
    this.changed = changed;
  }

  get lastError(): unknown {
    return this.failure;
  }

  fail(error: unknown): void {
    this.failure = error;
    this.changed();
  }

  /** Without an argument whatever stands there. */
  clearError(only = this.failure): void {
    if (this.failure === only) this.failure = undefined;
  }
}
