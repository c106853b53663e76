import { ChangeNotifier } from '@/core/state';
import type { BleId } from '@/platform/ports';
import type { CompactDeviceNotice, CompactGameAction } from '../card/card-inputs';

/** A gun in reach has confirmed its stop by then, and has mostly told its last shots. */
const stopLastsMs = 1500;

/** What the board list itself knows: the commands given from it and the notices that they left. By board id. */
export class DeviceListState extends ChangeNotifier {
  /** Boards whose firmware is being chosen. */
  readonly openFirmwareFlows = new Set<string>();
  private readonly commands = new Map<string, CompactGameAction>();
  /** Begun so long ago that somebody wonders what has become of them. */
  private readonly lastingStops = new Set<string>();
  private readonly notices = new Map<string, CompactDeviceNotice>();
  private readonly noticeTimers = new Map<string, ReturnType<typeof setTimeout>>();
  private shown = false;
  private stopAll: { readonly isRunning: boolean; readonly error?: string } = { isRunning: false };

  /** False once the list is gone: a flow that went on without it changes and shows nothing any more. */
  get isShown(): boolean {
    return this.shown;
  }

  /** Gives the function for the list's end. */
  readonly show = (): (() => void) => {
    this.shown = true;
    return () => {
      this.shown = false;
      for (const timer of this.noticeTimers.values()) clearTimeout(timer);
      this.noticeTimers.clear();
      this.notices.clear();
    };
  };

  // --- Commands of single boards

  pendingAction(boardId: BleId): CompactGameAction | undefined {
    return this.commands.get(boardId);
  }

  isBusy(boardId: BleId): boolean {
    return this.commands.has(boardId);
  }

  /**
   * False: the board still has a command under way, which gives way to a stop alone. Otherwise it has this one until
   * `endCommand`.
   */
  beginCommand(boardId: BleId, action: CompactGameAction): boolean {
    const running = this.commands.get(boardId);
    if (running && (action !== 'stopping' || running === 'stopping')) return false;
    this.commands.set(boardId, action);
    if (action === 'stopping') this.noteLasting(boardId);
    this.notify();
    return true;
  }

  private noteLasting(boardId: BleId): void {
    setTimeout(() => {
      if (this.commands.get(boardId) !== 'stopping') return;
      this.lastingStops.add(boardId);
      this.notify();
    }, stopLastsMs);
  }

  isStopLasting(boardId: BleId): boolean {
    return this.lastingStops.has(boardId);
  }

  endCommand(boardId: BleId, action: CompactGameAction): void {
    if (this.commands.get(boardId) !== action) return;
    this.commands.delete(boardId);
    this.lastingStops.delete(boardId);
    this.notify();
  }

  // --- Notices in the cards

  notice(boardId: BleId): CompactDeviceNotice | undefined {
    return this.notices.get(boardId);
  }

  showNotice(boardId: BleId, notice: CompactDeviceNotice, forMs: number): void {
    if (!this.shown) return;
    clearTimeout(this.noticeTimers.get(boardId));
    this.notices.set(boardId, notice);
    const takeAway = () => {
      this.noticeTimers.delete(boardId);
      this.notices.delete(boardId);
      this.notify();
    };
    this.noticeTimers.set(boardId, setTimeout(takeAway, forMs));
    this.notify();
  }

  // --- Stop of all games

  get stoppingAll(): boolean {
    return this.stopAll.isRunning;
  }

  /** Why the last stop did not complete. */
  get stopAllError(): string | undefined {
    return this.stopAll.error;
  }

  beginStopAll(): void {
    this.stopAll = { isRunning: true };
    this.notify();
  }

  endStopAll(error?: string): void {
    this.stopAll = { isRunning: false, error };
    this.notify();
  }
}
