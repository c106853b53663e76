import { SerialQueue, SingleFlight } from '@/core/async';
import type { BlePairingRecoveryIssue } from '@/core/bluetooth/pairing';
import { StateError } from '@/core/errors';
import {
  isBlocked,
  isFromPowerOn,
  type KeloDeviceSnapshot,
  type KeloDeviceSnapshotFields,
} from '@/features/devices/domain';
import type { ShotMemoryState } from '@/platform/board-connection';
import type { BleId } from '@/platform/ports';
import type { ArmedBoards } from '../../data/armed-boards';
import type { BoardLink } from './board-link';
import { Calls } from './calls';
import type { FleetContext } from './context';
import { Presence } from './presence';
import type { BoardClock } from './shots/board-clock';
import { ShotJournal, sessionOf } from './shots/shot-journal';

/** Everything that the fleet holds of one board, also while it is away. */
export class FleetBoard {
  /** The board's hardware, as it names itself. */
  chipId: string | undefined;
  /** After a rename the board goes on advertising this name until it is switched off. */
  outdatedName: string | undefined;
  /** Its Bluetooth is not to go off by itself. */
  isKeptAvailable = false;

  // --- Is it there?

  readonly presence = new Presence();
  readonly calls = new Calls();
  /** Over the radio. `blocked`: it has read back 0/0 before anything else was asked, and nobody else can have had it. */
  contact: 'none' | 'linked' | 'blocked' = 'none';
  link: BoardLink | undefined;
  pairingIssue: BlePairingRecoveryIssue | undefined;
  /** When everything about it was read last. */
  readAtUs = Number.NEGATIVE_INFINITY;
  /** It was asked what it has left, and has not told. */
  owesCounters = false;

  // --- Whose is it?

  /** Its shot memory, as it was seen last over a link of this console. */
  memory: ShotMemoryState | undefined;
  readonly journal = new ShotJournal();
  readonly clock: BoardClock;
  /** Reads of the shot memory, one after another. */
  readonly reading = new SerialQueue();
  private readonly armedBoards: ArmedBoards;

  // --- Why do we want it?

  /** Somebody here has just done something with it, or is about to. */
  keptUntilUs = Number.NEGATIVE_INFINITY;
  /** Somebody wants something of it, and it has no link yet. */
  readonly reaching = new SingleFlight<void>();
  readonly blocking = new SingleFlight<void>();
  readonly stoppingElsewhere = new SingleFlight<boolean>();
  private isCommanded = false;
  /** Counts the stops, wanted or done. */
  private stops = 0;

  private view: KeloDeviceSnapshot;
  private readonly changed: () => void;

  constructor({ options, changed }: FleetContext, snapshot: KeloDeviceSnapshot) {
    this.view = snapshot;
    this.clock = options.boardClocks.of(snapshot.id);
    this.armedBoards = options.armedBoards;
    this.changed = changed;
  }

  get id(): BleId {
    return this.view.id;
  }

  get snapshot(): KeloDeviceSnapshot {
    return this.view;
  }

  /** Everything about it was read once. */
  get isKnown(): boolean {
    return this.readAtUs > Number.NEGATIVE_INFINITY;
  }

  /** Since it was read last it was silent for longer than a look: others may have armed it. */
  get wasTouched(): boolean {
    return this.presence.touchedUntilUs > this.readAtUs;
  }

  /** The same of one that was silent for so long that it was taken, or off. */
  get wasGone(): boolean {
    return this.presence.goneUntilUs > this.readAtUs;
  }

  /** Nobody here knows what it allows. Some unlock themselves when they are switched on, which takes no longer than a look. */
  get isOutdated(): boolean {
    const unlocksItself = Boolean(this.view.initialShots.value);
    return this.wasTouched || (unlocksItself && this.presence.silentUntilUs > this.readAtUs);
  }

  /** The last shot session that was seen on it. */
  get knownSession(): string | undefined {
    return this.memory && sessionOf(this.memory);
  }

  /** Nobody has ended it by blocking the board, for all that is known. */
  get isSessionOpen(): boolean {
    return this.memory?.active === true;
  }

  /** Whatever has been read over the link yet. */
  get isLinked(): boolean {
    return this.contact !== 'none';
  }

  /** The link, once everything about the board is known. */
  get readyLink(): BoardLink | undefined {
    return this.view.phase === 'ready' ? this.link : undefined;
  }

  /** Another console has played with it since, and has it: nothing is due here. */
  get isWithOthers(): boolean {
    return this.view.takenElsewhere && !this.link;
  }

  get busy(): boolean {
    return this.isCommanded || this.blocking.busy;
  }

  /** By what was last read of it; before that, by what this console remembers. Not one that has unlocked itself. */
  get mayBeArmed(): boolean {
    const { requiresSafetyStop, isArming, limits } = this.view;
    if (requiresSafetyStop || isArming) return true;
    return limits ? !isBlocked(limits) && !this.isLiveByItself : this.armedBoards.isArmed(this.view);
  }

  /** Before it tells which gun it is, it may be any that is to be stopped. */
  get isStopWanted(): boolean {
    const { requiresSafetyStop, serialNumber } = this.view;
    return this.blocking.busy || requiresSafetyStop || (!serialNumber && this.armedBoards.hasAbandoned);
  }

  /** It has unlocked itself when it was switched on, as it was told to: nobody plays with it. */
  get isLiveByItself(): boolean {
    const { isArming, limits, initialShots } = this.view;
    if (!limits || !initialShots.value || isArming || this.isArmedHere) return false;
    return isFromPowerOn(limits, initialShots.value);
  }

  /** The link has ended, or never came about. One that needs somebody's help says so until it has a link again. */
  unlinked(nowUs: number, isLost: boolean): void {
    if (this.isLinked) this.presence.linkEnded(nowUs, isLost);
    this.contact = 'none';
    if (this.view.phase !== 'failed') this.update({ phase: 'discovered', statusText: undefined });
  }

  /** It was gone: it may have been helped, and whoever played with it may be done. */
  isBack(): void {
    this.calls.forgive();
    if (this.view.playedElsewhere) this.update({ playedElsewhere: false });
  }

  /** By this console, which answers for it until it has read back 0/0. */
  get isArmedHere(): boolean {
    return this.view.requiresSafetyStop || this.armedBoards.isArmed(this.view);
  }

  /** Limits that let it fire will be written. Completes when this is stored, so that a restart finds its own board. */
  arming(): Promise<void> {
    return this.armedBoards.arm(this.view, this.knownSession ?? null);
  }

  /** It has read back 0/0. */
  blocked(): void {
    this.stops += 1;
    this.armedBoards.block(this.view);
    this.update({ requiresSafetyStop: false });
  }

  /** Before a new shot session is opened on the blocked board. Completes when it is stored. */
  opening(): Promise<void> {
    return this.armedBoards.opening(this.view);
  }

  /** It stands blocked in a session of its own, for whoever comes back for it. */
  held(): void {
    if (this.knownSession !== undefined) this.armedBoards.opened(this.view, this.knownSession);
  }

  /** Nobody here plays with it any more: it is blocked as soon as it can be reached. */
  abandon(): void {
    this.armedBoards.abandon(this.view, this.knownSession);
  }

  /** It was seen blocked after its game: whatever it allows when it is switched on from now on is meant so. */
  settle(): void {
    if (this.armedBoards.isAbandoned(this.view)) this.armedBoards.block(this.view);
  }

  /** Another console has begun a game of its own on it: whatever was due here is settled. */
  leaveToOthers(): void {
    this.armedBoards.leave(this.view);
    this.update({ requiresSafetyStop: false });
  }

  update(changes: Partial<KeloDeviceSnapshotFields>): void {
    const view = this.view.copyWith(changes);
    const takenElsewhere = this.armedBoards.isElsewhere(view);
    this.view = takenElsewhere === view.takenElsewhere ? view : view.copyWith({ takenElsewhere });
    this.changed();
  }

  /** One command that changes limits at a time; a second one is refused, not queued. Only a stop passes it. */
  async command<T>(work: () => Promise<T>): Promise<T> {
    if (this.isCommanded) throw commandRunning();
    this.isCommanded = true;
    try {
      return await work();
    } finally {
      this.isCommanded = false;
    }
  }

  /** A command after which the board may shoot. A stop does not wait for its end: from then on it is not wanted any more. */
  async arm<T>(work: (isWanted: () => boolean) => Promise<T>): Promise<T> {
    return this.command(async () => {
      this.update({ isArming: true });
      try {
        const { stops } = this;
        const isWanted = () => this.stops === stops && !this.blocking.busy && !this.view.requiresSafetyStop;
        // Mostly it is on disk already. A stop that comes while the tablet still writes is the last word.
        await this.arming();
        if (!isWanted()) throw commandRunning();
        return await work(isWanted);
      } finally {
        this.update({ isArming: false });
      }
    });
  }

  /** Nothing refuses it, and whoever else wants it shares the one that runs. Without a link it ends what arms the board. */
  async stop<T>(work: () => Promise<T>): Promise<T> {
    this.stops += 1;
    return this.isCommanded ? work() : this.command(work);
  }
}

function commandRunning(): StateError {
  return new StateError('Команда для этой платы уже выполняется');
}
