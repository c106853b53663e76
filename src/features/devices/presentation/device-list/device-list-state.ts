import { ChangeNotifier } from '@/core/state';
import type { BleId } from '@/platform/ports';
import type { CompactDeviceNotice, CompactGameAction, StopDelay } from '../card/card-inputs';

/** A gun in reach has confirmed its stop by then, and has mostly told its last shots. */
const stopLastsMs = 1500;
/** Also a gun over a very slow link: what is still missing is the tablet's own work. */
const stopHangsMs = 40_000;

/** What the board list itself knows: the commands given from it and the notices that they left. By board id. */
export class DeviceListState extends ChangeNotifier {
  /** Boards whose firmware is being chosen. */
  readonly openFirmwareFlows = new Set<string>();
  private readonly commands = new Map<string, CompactGameAction>();
  private readonly stopDelays = new Map<string, StopDelay>();
  private readonly stopTimers = new Map<string, readonly ReturnType<typeof setTimeout>[]>();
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
    if (action === 'stopping') this.watchStop(boardId);
    this.notify();
    return true;
  }

  /** Whoever has stopped a game wonders after a while what has become of it. */
  private watchStop(boardId: BleId): void {
    const note = (delay: StopDelay) => {
      this.stopDelays.set(boardId, delay);
      this.notify();
    };
    const timers = [setTimeout(note, stopLastsMs, 'lasts'), setTimeout(note, stopHangsMs, 'hangs')];
    this.stopTimers.set(boardId, timers);
  }

  stopDelay(boardId: BleId): StopDelay | undefined {
    return this.stopDelays.get(boardId);
  }

  endCommand(boardId: BleId, action: CompactGameAction): void {
    if (this.commands.get(boardId) !== action) return;
    this.commands.delete(boardId);
    for (const timer of this.stopTimers.get(boardId) ?? []) clearTimeout(timer);
    this.stopTimers.delete(boardId);
    this.stopDelays.delete(boardId);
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
