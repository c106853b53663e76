/*
 * Watches the connected boards and the location's device list, and works through them in passes. A
 * change in the fleet or the operations, a timer or a caller requests a pass, which repeats step()
 * until nothing more can be done. Failures worth repeating put a serial on a RetrySchedule;
 * results that need a person block it until it reconnects or retry() is called. Nothing is bound
 * before start(), and pausing, resuming or disposing begins a new life, so that answers to an
 * older pass are ignored.
 */
import { Epoch, type EpochMark, Rerun, sleep } from '@/core/async';
import { logFailure, logLine, unawaited } from '@/core/log';
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import { isConnected, isUpdating, type KeloDeviceSnapshot, serialKey } from '@/features/devices/domain';
import { RangeDeviceBinding } from '@/features/range/domain';
import type { RangeOperationsController } from '../operations-controller';
import { RetrySchedule } from './retry-schedule';

type BinderFleet = Pick<MultiKeloFleetController, 'devices' | 'listen' | 'keepBluetoothAvailable' | 'welcomeOnly'>;
type BinderOperations = Pick<
  RangeOperationsController,
  | 'state'
  | 'isMutating'
  | 'devices'
  | 'detachedSerials'
  | 'canConfigureEquipment'
  | 'isUsingCachedDevices'
  | 'refresh'
  | 'ensureDeviceBound'
  | 'listen'
>;

interface DeviceAutoBinderCollaborators {
  readonly fleet: BinderFleet;
  readonly operations: BinderOperations;
}

interface Connected {
  readonly serial: string;
  readonly board: KeloDeviceSnapshot;
}

const statesWithDevices = ['ready', 'refreshing', 'offlineReady'];

/**
 * Binds connected boards to the location, one at a time, as far as the server allows it without a person, and keeps
 * the Bluetooth of the location's boards on. Boards go by their serial numbers.
 */
export class RangeDeviceAutoBinder {
  private readonly collaborators: DeviceAutoBinderCollaborators;
  /**
   * A pass takes a mark when it begins, and next() makes that mark stale. A pass from before a
   * pause or disposal therefore stops after its current await and leaves the sets and schedules
   * alone.
   */
  private readonly lives = new Epoch();
  private readonly passes = new Rerun(() => this.pass());
  private leaveSources: readonly (() => void)[] | undefined;
  private paused = false;
  private disposed = false;
  private wake: { readonly timer: ReturnType<typeof setTimeout>; readonly atMs: number } | undefined;

  private connected: ReadonlySet<string> = new Set();
  /** Left alone until they connect again. */
  private readonly blocked = new Set<string>();
  private readonly binding = new RetrySchedule();
  /** Their Bluetooth was kept on since they connected. */
  private readonly keptOn = new Set<string>();
  private readonly keepingOn = new RetrySchedule();

  constructor(collaborators: DeviceAutoBinderCollaborators) {
    this.collaborators = collaborators;
  }

  start(): void {
    if (this.leaveSources || this.disposed) return;
    const { fleet, operations } = this.collaborators;
    // Taken before listening, so the first change does not mistake boards that were already
    // connected for new ones.
    this.connected = this.connectedSerials();
    this.welcomeBoards();
    const follow = () => this.handleSourceChanged();
    this.leaveSources = [fleet.listen(follow), operations.listen(follow)];
    unawaited(this.begin(), 'begin automatic device binding');
  }

  /** Completes when nothing more can be bound now. */
  async reconcile(): Promise<void> {
    if (this.isActive) await this.passes.request();
  }

  /** Tries all boards at once, whatever became of them before. */
  async retry(): Promise<void> {
    if (this.disposed) return;
    this.cancelWake();
    this.connected = this.connectedSerials();
    // allowAll() keeps the failure counts while forgetAll() drops them: after three failed
    // bindings a board is tried now and waits 10 seconds if it fails again, but a failed Bluetooth
    // setting starts over at 1 second.
    this.binding.allowAll();
    this.blocked.clear();
    this.keptOn.clear();
    this.keepingOn.forgetAll();
    await this.reconcile();
  }

  /** Completes when neither the binder nor anybody else changes boards on the server. */
  async pauseAndDrain(): Promise<void> {
    if (this.disposed) return;
    // With paused set no further step begins, and next() makes the running pass drop its result.
    // The pass is requested directly because reconcile() does nothing while paused.
    this.paused = true;
    this.lives.next();
    this.cancelWake();
    await this.passes.request();
    // Not by listening: a controller that is disposed meanwhile would never tell.
    while (this.collaborators.operations.isMutating) await sleep(50);
  }

  resume(): void {
    if (this.disposed || !this.leaveSources || !this.paused) return;
    this.paused = false;
    this.lives.next();
    unawaited(this.retry(), 'resume automatic device binding');
  }

  dispose(): void {
    if (this.disposed) return;
    this.disposed = true;
    this.lives.next();
    this.cancelWake();
    for (const leave of this.leaveSources ?? []) leave();
  }

  private get isActive(): boolean {
    return this.leaveSources !== undefined && !this.disposed && !this.paused;
  }

  private async begin(): Promise<void> {
    const { operations } = this.collaborators;
    // A failed refresh is logged and reconcile() still runs; its pass stops in step() if the state
    // has no devices, and a later change of the operations requests another.
    if (operations.state === 'idle') {
      await operations.refresh().catch((error) => {
        logFailure('initialize operations for automatic device binding', error);
      });
    }
    await this.reconcile();
  }

  /** Whoever may not add a new board would only keep it from those who may. */
  private welcomeBoards(): void {
    const { fleet, operations } = this.collaborators;
    // In other states nothing is passed on, so the last choice stands. A user who may configure
    // equipment, or a cached list, sets no limit; otherwise the listed serials are passed.
    if (operations.state !== 'ready') return;
    const mayAdd = operations.canConfigureEquipment || operations.isUsingCachedDevices;
    fleet.welcomeOnly(
      mayAdd ? undefined : new Set(operations.devices.map(({ serialNumber }) => serialKey(serialNumber))),
    );
  }

  private handleSourceChanged(): void {
    this.welcomeBoards();
    const now = this.connectedSerials();
    // A serial is new when the last look did not have it. Its block and Bluetooth mark are
    // dropped, but its binding schedule is not, so reconnecting does not cut short the wait after
    // a failed binding.
    for (const serial of now) {
      if (this.connected.has(serial)) continue;
      this.blocked.delete(serial);
      this.keptOn.delete(serial);
      this.keepingOn.forget(serial);
    }
    this.connected = now;
    unawaited(this.reconcile(), 'bind devices');
  }

  private async pass(): Promise<void> {
    const life = this.lives.mark();
    try {
      // Both checks are needed: after a quick pause and resume isActive is true again, but the
      // mark of this pass is stale.
      while (this.isActive && life.live && (await this.step(life)));
    } catch (error) {
      // Caught here, so an error ends this pass without rejecting for whoever awaits it, such as
      // pauseAndDrain().
      logLine(`Automatic device binding failed: ${error}`, error instanceof Error ? error.stack : '');
    }
  }

  /** True when there may be more to do. */
  private async step(life: EpochMark): Promise<boolean> {
    const { operations } = this.collaborators;
    if (operations.isMutating || !statesWithDevices.includes(operations.state)) return false;
    const owned = new Set(operations.devices.map(({ serialNumber }) => serialKey(serialNumber)));
    // Comes before the check of rights, so the location's boards are kept on for users who may not
    // bind, and also in the state offlineReady.
    const dozing = this.nextWithoutBluetooth(owned);
    if (dozing) {
      await this.keepBluetoothOn(dozing, life);
      return true;
    }
    if (operations.state !== 'ready' || !operations.canConfigureEquipment) return false;
    const unbound = this.nextUnbound(owned);
    return unbound !== undefined && this.bind(unbound, life);
  }

  // --- Bluetooth of the location's boards

  private nextWithoutBluetooth(owned: ReadonlySet<string | null>): Connected | undefined {
    const settable = this.connectedBoards().filter(
      ({ serial, board }) => owned.has(serial) && board.phase === 'ready' && !isUpdating(board),
    );
    const { detachedSerials } = this.collaborators.operations;
    const next = this.firstDue(
      settable.filter(({ serial }) => !this.keptOn.has(serial) && !detachedSerials.has(serial)),
      this.keepingOn,
    );
    if (next) return next;
    // Boards that can no longer be set lose their mark, so one that goes through an update without
    // disconnecting can be set again afterwards.
    const present = new Set(settable.map(({ serial }) => serial));
    for (const serial of this.keptOn) if (!present.has(serial)) this.keptOn.delete(serial);
    return undefined;
  }

  private async keepBluetoothOn({ serial, board }: Connected, life: EpochMark): Promise<void> {
    try {
      await this.collaborators.fleet.keepBluetoothAvailable(board.id);
      if (!life.live) return;
      this.keptOn.add(serial);
      this.keepingOn.forget(serial);
    } catch (error) {
      if (!life.live) return;
      logFailure(`keep Bluetooth available for ${board.id}`, error);
      this.keepingOn.failed(serial);
    }
  }

  // --- Binding

  private nextUnbound(owned: ReadonlySet<string | null>): Connected | undefined {
    const { detachedSerials } = this.collaborators.operations;
    // The filter also changes state: listed serials are settled and detached ones blocked on the
    // way. Being listed is checked first, so a serial found in both places is not blocked.
    const candidates = this.connectedBoards().filter(({ serial }) => {
      if (owned.has(serial)) this.settle(serial);
      else if (detachedSerials.has(serial)) this.leaveAlone(serial);
      else return !this.blocked.has(serial);
      return false;
    });
    return this.firstDue(candidates, this.binding);
  }

  /** False when the operations are taken by somebody else: their end starts the next pass. */
  private async bind({ serial, board }: Connected, life: EpochMark): Promise<boolean> {
    const binding = bindingOf(board);
    if (!binding) {
      this.leaveAlone(serial);
      return true;
    }
    const { outcome } = await this.collaborators.operations.ensureDeviceBound(binding);
    if (!life.live) return false;
    switch (outcome) {
      case 'busy':
        unawaited(this.reconcile(), 'bind devices');
        return false;
      case 'retryableFailure':
        this.binding.failed(serial);
        return true;
      case 'bound':
      case 'alreadyBound':
        this.settle(serial);
        return true;
      default:
        this.leaveAlone(serial);
        return true;
    }
  }

  private settle(serial: string): void {
    this.binding.forget(serial);
    this.blocked.delete(serial);
  }

  private leaveAlone(serial: string): void {
    this.binding.forget(serial);
    this.blocked.add(serial);
  }

  // --- Boards and time

  /** Of two boards with one serial number the first counts. */
  private connectedBoards(): readonly Connected[] {
    const boards = new Map<string, KeloDeviceSnapshot>();
    for (const board of this.collaborators.fleet.devices) {
      const serial = serialKey(board.serialNumber);
      if (serial !== null && isConnected(board) && !boards.has(serial)) boards.set(serial, board);
    }
    return [...boards].map(([serial, board]) => ({ serial, board }));
  }

  private connectedSerials(): ReadonlySet<string> {
    return new Set(this.connectedBoards().map(({ serial }) => serial));
  }

  /** When all have to wait, the binder wakes for the earliest. */
  private firstDue(boards: readonly Connected[], schedule: RetrySchedule): Connected | undefined {
    const waits = boards.map(({ serial }) => schedule.waitMs(serial));
    // Waits of 1200 and 0 give the second board. Waits of 1200 and 400 give -1, so a wake is set
    // for 400 ms and boards[-1] is undefined. With no boards the result is undefined too, but no
    // timer is set.
    const due = waits.indexOf(0);
    if (due < 0 && waits.length > 0) this.wakeIn(Math.min(...waits));
    return boards[due];
  }

  private wakeIn(ms: number): void {
    const atMs = performance.now() + ms;
    // One timer serves both schedules. An earlier wake stays, because its pass works out the later
    // waits anew: with a wake due in 400 ms, a call for 1000 ms changes nothing.
    if (!this.isActive || (this.wake && this.wake.atMs <= atMs)) return;
    this.cancelWake();
    // wake is cleared first, or wakeIn() in the coming pass would take the spent timer for an
    // earlier one and set none. The delay is rounded up so that the timer does not aim a fraction
    // of a millisecond too early.
    const timer = setTimeout(() => {
      this.wake = undefined;
      unawaited(this.reconcile(), 'bind devices');
    }, Math.ceil(ms));
    this.wake = { timer, atMs };
  }

  private cancelWake(): void {
    clearTimeout(this.wake?.timer);
    this.wake = undefined;
  }
}

/** Nothing for a board whose names no server takes. */
function bindingOf({ id, serialNumber, name }: KeloDeviceSnapshot): RangeDeviceBinding | undefined {
  // The constructor can throw on a serial or name. Caught here, one such board is blocked by
  // bind() instead of ending the pass for the others.
  try {
    return new RangeDeviceBinding({ serialNumber, displayName: name });
  } catch (error) {
    logFailure(`bind ${id}`, error);
    return undefined;
  }
}
