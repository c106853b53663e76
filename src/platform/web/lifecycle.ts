import { Broadcast } from '@/core/state';
import { BackHandlers } from '@/platform/back-handlers';
import type { AppLifecycle } from '@/platform/ports';

/** More than the sheets and pages that ever lie over one another. */
const spareSteps = 8;

/**
 * The browser offers the back gesture only as a step through its history, so the page keeps some steps of
 * its own in front of it: each press uses one up. They are laid while the person touches the page, because
 * the browser skips steps that a page adds by itself.
 */
export class WebLifecycle implements AppLifecycle {
  private readonly changes = new Broadcast<boolean>();
  private readonly handlers = new BackHandlers();
  private step = presentStep();

  constructor() {
    document.addEventListener('visibilitychange', () => this.changes.emit(this.resumed));
    addEventListener('popstate', () => this.moved());
    for (const touch of ['pointerup', 'keydown']) addEventListener(touch, () => this.layDownSteps(), { capture: true });
  }

  get resumed(): boolean {
    return document.visibilityState === 'visible';
  }

  onResumed(listener: (resumed: boolean) => void) {
    return this.changes.listen(listener);
  }

  onBack(handler: () => boolean) {
    return this.handlers.add(handler);
  }

  private layDownSteps(): void {
    while (this.step < spareSteps) {
      this.step += 1;
      history.pushState({ backStep: this.step }, '');
    }
  }

  private moved(): void {
    const from = this.step;
    this.step = presentStep();
    if (this.step >= from || this.handlers.handle()) return;
    // Nobody wanted it: leave the page as this press would have without our steps.
    history.go(-this.step - 1);
  }
}

function presentStep(): number {
  return history.state?.backStep ?? 0;
}
