import { ChangeNotifier } from '@/core/state';
import type { AppLifecycle } from '@/platform/ports';

/** `look`: "Управление" is open. `arrange`: the list of the location's boards is. `play`: a game is under way. */
type Use = 'look' | 'arrange' | 'play';

/** Whoever leaves "Управление" to look something up comes back to guns and targets that are still there. */
const lingersMs = 20_000;

/**
 * Whether somebody works with the range's equipment at this console. A gun and the hub speak with one console at a time,
 * and belong to the one that has use for them: one that is merely signed in leaves them to the others.
 */
export class EquipmentUse extends ChangeNotifier {
  private readonly lifecycle: AppLifecycle;
  private readonly leaveWindow: () => void;
  private readonly uses = new Set<Use>();
  private wanted = false;
  private ending: ReturnType<typeof setTimeout> | undefined;

  constructor(lifecycle: AppLifecycle) {
    super();
    this.lifecycle = lifecycle;
    this.leaveWindow = lifecycle.onResumed(() => this.follow());
  }

  get isWanted(): boolean {
    return this.wanted;
  }

  set(use: Use, isSo: boolean): void {
    if (this.uses.has(use) === isSo) return;
    if (isSo) this.uses.add(use);
    else this.uses.delete(use);
    this.follow();
  }

  override dispose(): void {
    this.leaveWindow();
    clearTimeout(this.ending);
    super.dispose();
  }

  /** Nobody looks at a screen that is off; a game goes on behind it. */
  private get isAtWork(): boolean {
    return this.uses.has('play') || (this.uses.size > 0 && this.lifecycle.resumed);
  }

  private follow(): void {
    if (this.disposed) return;
    clearTimeout(this.ending);
    if (this.isAtWork) this.become(true);
    else if (this.wanted) this.ending = setTimeout(() => this.become(false), lingersMs);
  }

  private become(wanted: boolean): void {
    if (wanted === this.wanted) return;
    this.wanted = wanted;
    this.notify();
  }
}
