import { conflict } from '@/core/api';
import { tryAll } from '@/core/async';
import { messageOf, StateError, StorageError } from '@/core/errors';
import {
  isConnected,
  type KeloSourceShotCapture,
  type KeloSourceShotEvent,
  KeloSourceShotSessionLostException,
} from '@/features/devices/domain';
import type { RangeGameDetail, RangeServerGameLane, RangeShotTelemetryMode } from '@/features/range/domain';
import { BoardLinkError } from '@/platform/board-connection';
import { type BleId, bleId } from '@/platform/ports';
import type { GameFleet } from '../collaborators';
import type { GameBoards, LaunchConfiguration } from '../state/game-boards';
import type { GameRecords } from '../state/game-records';

interface Sources {
  readonly fleet: GameFleet;
  readonly boards: GameBoards;
  readonly records: GameRecords;
}

/**
 * How the shots of each lane are read. Boards that keep their shots in memory are read from there: a session is opened
 * before the limits are written, and closed after the board was blocked. Lanes go by their server devices.
 */
export class ShotCaptures {
  private readonly sources: Sources;
  /** Fixed for the whole game. */
  private readonly modes = new Map<string, RangeShotTelemetryMode>();
  /** Bluetooth ids of the boards whose shots are read from their memory. */
  private readonly readBoards = new Set<BleId>();
  /** As the checkpoints know them after a restart. */
  private readonly expected = new Map<string, KeloSourceShotCapture>();
  /** As last bound to the recorder. */
  private readonly bound = new Map<string, KeloSourceShotCapture>();
  /** Arriving shots are stored. */
  private storing = false;
  private leftUnread = false;
  private givenUp = false;
  /** Lanes whose board was seen with the session of this game. */
  private readonly met = new Set<string>();
  /** The last stored shot of each lane's session. */
  private readonly counted = new Map<string, number>();

  constructor(sources: Sources) {
    this.sources = sources;
  }

  /** Bluetooth ids. */
  get boards(): ReadonlySet<BleId> {
    return this.readBoards;
  }

  get areDecided(): boolean {
    return this.modes.size > 0;
  }

  get readMemory(): boolean {
    return [...this.modes.values()].includes('sourceRamV2');
  }

  get areStoring(): boolean {
    return this.storing;
  }

  /** The game is from an earlier run, and its boards may hold shots that nobody has read since. */
  get mayBeLeftUnread(): boolean {
    return this.leftUnread;
  }

  /** The game is being ended without some of its boards. */
  get haveBeenGivenUp(): boolean {
    return this.givenUp;
  }

  /** Every shot that was fired by then on the game's boards is stored. By the console's running clock. */
  get storedUntilUs(): number {
    if (this.leftUnread) return Number.NEGATIVE_INFINITY;
    const boards = this.areStoring ? [...this.readBoards] : [];
    return Math.min(...boards.map((bleId) => this.sources.fleet.shotsStoredUntilUs(bleId)), Number.POSITIVE_INFINITY);
  }

  modeOf(serverDeviceId: string): RangeShotTelemetryMode | undefined {
    return this.modes.get(serverDeviceId);
  }

  lanesInMemory({ lanes }: RangeGameDetail): readonly RangeServerGameLane[] {
    return lanes.filter(({ deviceId }) => this.modes.get(deviceId) === 'sourceRamV2');
  }

  /** The board was never switched off before it was stopped, and has handed over every shot. */
  isRead(serverDeviceId: string): boolean {
    if (this.modes.get(serverDeviceId) !== 'sourceRamV2') return true;
    const bleId = this.sources.boards.byDevice.get(serverDeviceId);
    if (bleId === undefined || !this.met.has(serverDeviceId)) return false;
    return this.sources.fleet.currentSourceShotCapture(bleId) === undefined;
  }

  /** Of the lane's present session. */
  storedShots(serverDeviceId: string): number {
    return this.counted.get(serverDeviceId) ?? 0;
  }

  /** Over the whole game. */
  recordedShots(serverDeviceId: string): number {
    return this.sources.records.recorder?.shotsOf(serverDeviceId) ?? 0;
  }

  // --- Start

  /** Decides for the whole game how each lane's shots are read. */
  decide({ bleIdsByDevice }: LaunchConfiguration): void {
    this.forget();
    for (const [serverDeviceId, bleId] of bleIdsByDevice) {
      const keepsShots = this.sources.boards.board(bleId)?.sourceShotCapability === 'available';
      if (keepsShots) this.readBoards.add(bleId);
      this.modes.set(serverDeviceId, keepsShots ? 'sourceRamV2' : 'legacyOdo');
    }
  }

  /** The boards of the lanes that are read from memory, as they are known now. */
  follow({ lanes }: RangeGameDetail): void {
    const found: BleId[] = [];
    for (const { deviceId } of lanes) {
      const mode = this.modes.get(deviceId);
      if (!mode) throw new StateError(`Источник телеметрии рубежа ${deviceId} не зафиксирован`);
      const bleId = this.sources.boards.byDevice.get(deviceId);
      if (mode === 'sourceRamV2' && bleId !== undefined) found.push(bleId);
    }
    this.readBoards.clear();
    for (const bleId of found) this.readBoards.add(bleId);
  }

  private canBeRead(serverDeviceId: string): boolean {
    const board = this.sources.boards.of(serverDeviceId);
    return board?.phase === 'ready' && board.sourceShotCapability === 'available';
  }

  /** Opens new sessions on the blocked boards. */
  async open({ lanes }: LaunchConfiguration): Promise<void> {
    this.expected.clear();
    this.bound.clear();
    this.storing = false;
    this.leftUnread = false;
    this.counted.clear();
    for (const deviceId of this.modes.keys()) this.met.add(deviceId);
    const boards = lanes.map(({ bleId }) => bleId).filter((bleId) => this.readBoards.has(bleId));
    await Promise.all(
      boards.map(async (deviceId) => {
        if (await this.sources.fleet.prepareSourceShotCapture({ deviceId })) return;
        throw conflict('shot_rpc_unavailable', 'Источник точных выстрелов Palvex пропал до установки лимитов.');
      }),
    );
  }

  /** Ties each lane to the session that its board records now. It must not change for the rest of the session. */
  async bind(detail: RangeGameDetail): Promise<void> {
    const recorder = this.sources.records.requireRecorder();
    for (const { deviceId: serverDeviceId } of this.lanesInMemory(detail)) {
      const bleId = this.sources.boards.byDevice.get(serverDeviceId);
      const capture = bleId && this.sources.fleet.currentSourceShotCapture(bleId);
      if (!capture) throw new StateError(`Плата ${serverDeviceId} не вернула точную RAM-сессию`);
      const bound = this.bound.get(serverDeviceId);
      // Shots may be on their way to the disk: only a new session stands still while it is bound.
      if (bound?.sessionKey === capture.sessionKey) continue;
      if (bound) throw new StateError(`Плата ${serverDeviceId} сменила RAM-сессию`);
      await recorder.bindSourceCapture({ capture, detail, serverDeviceId });
      this.bound.set(serverDeviceId, capture);
    }
  }

  /** Before the limits are written: a board that is armed without a confirmation may already shoot. */
  beginStoring(): void {
    this.storing = this.readBoards.size > 0;
  }

  // --- Shots

  /** The lane and the session that the shot belongs to. Nothing for a shot that has no place here now. */
  ownerOf(event: KeloSourceShotEvent, detail: RangeGameDetail): string | undefined {
    const bleId = event.transportDeviceId;
    if (!this.areStoring || !this.readBoards.has(bleId)) return undefined;
    const lane = detail.lanes.find(({ deviceId }) => this.sources.boards.byDevice.get(deviceId) === bleId);
    return lane && this.bound.get(lane.deviceId)?.ownsEvent(event) ? lane.deviceId : undefined;
  }

  /** The board may forget the shot now. */
  confirmStored(event: KeloSourceShotEvent, serverDeviceId: string): void {
    const { fleet } = this.sources;
    fleet.confirmSourceShotProcessed(event.transportDeviceId, event.captureKey);
    this.counted.set(serverDeviceId, Math.max(event.sequence, this.storedShots(serverDeviceId)));
    const current = fleet.currentSourceShotCapture(event.transportDeviceId);
    if (current && current.sessionKey === this.bound.get(serverDeviceId)?.sessionKey) {
      this.bound.set(serverDeviceId, current);
    }
  }

  // --- After a restart

  /** The game comes from an earlier run. */
  leaveUnread(): void {
    this.leftUnread = true;
  }

  haveBeenRead(): void {
    this.leftUnread = false;
  }

  /** As the checkpoint of the lane knows it. */
  restore(serverDeviceId: string, mode: RangeShotTelemetryMode, capture: KeloSourceShotCapture | undefined): void {
    this.modes.set(serverDeviceId, mode);
    if (!capture) return;
    this.expected.set(serverDeviceId, capture);
    this.counted.set(serverDeviceId, capture.nextSequence - 1);
  }

  /** A board is there again, and holds shots of an earlier run that nobody has read. */
  hasUnread(detail: RangeGameDetail): boolean {
    const isUnread = ({ deviceId }: RangeServerGameLane) => !this.met.has(deviceId) && this.canBeRead(deviceId);
    return this.leftUnread && this.lanesInMemory(detail).some(isUnread);
  }

  /** Goes on with exactly the restored sessions, of the boards that are there. Gives what failed. */
  async reopen(detail: RangeGameDetail): Promise<readonly unknown[]> {
    const recorder = this.sources.records.requireRecorder();
    this.follow(detail);
    this.bound.clear();
    // An attempt that breaks off leaves the fleet without the session, also when an earlier one had read it.
    this.leftUnread = true;
    const lanes = this.lanesInMemory(detail);
    const present = lanes.filter(({ deviceId }) => isConnected(this.sources.boards.of(deviceId)));
    for (const { deviceId: serverDeviceId } of present) {
      const capture = this.expected.get(serverDeviceId);
      if (!capture) throw new StateError(`Не сохранён RAM capture рубежа ${serverDeviceId}`);
      await recorder.bindSourceCapture({ capture, detail, serverDeviceId });
      this.bound.set(serverDeviceId, capture);
    }
    this.beginStoring();
    const failures = await tryAll(
      present.map(
        ({ deviceId }) =>
          () =>
            this.resume(deviceId),
      ),
      'parallel',
    );
    const absent = lanes.filter((lane) => !present.includes(lane));
    return [
      ...failures,
      ...absent.map(({ deviceId }) => new StateError(`Плата source-рубежа ${deviceId} не подключена`)),
    ];
  }

  private async resume(serverDeviceId: string): Promise<void> {
    const isResumed = await this.sources.fleet.prepareSourceShotCapture({
      deviceId: this.sources.boards.byDevice.get(serverDeviceId) ?? bleId(''),
      resumeExistingSession: true,
      expectedCapture: this.expected.get(serverDeviceId),
    });
    if (!isResumed) throw new StateError('RPC активной игры Palvex недоступен');
    this.met.add(serverDeviceId);
    this.storing = true;
  }

  /** The lane's session is the very one up to which shots are stored. */
  async isStoredUpTo(serverDeviceId: string, gameId: string): Promise<boolean> {
    const stored = await this.sources.records.requireRecorder().loadSourceCapture({ gameId, serverDeviceId });
    const bound = this.bound.get(serverDeviceId);
    const expected = this.expected.get(serverDeviceId);
    return bound?.equals(stored) === true && (!expected || expected.sessionKey === bound.sessionKey);
  }

  // --- End

  /** The boards of these lanes may never return: whatever they still remember is not asked for any more. */
  giveUp(serverDeviceIds: readonly string[]): void {
    this.givenUp = true;
    for (const serverDeviceId of serverDeviceIds) {
      this.modes.set(serverDeviceId, 'legacyOdo');
      this.expected.delete(serverDeviceId);
      this.bound.delete(serverDeviceId);
      const bleId = this.sources.boards.byDevice.get(serverDeviceId);
      if (bleId !== undefined && this.readBoards.delete(bleId)) this.sources.fleet.abandonSourceShotCapture(bleId);
    }
  }

  /** The boards' last shots are stored and the sessions ended. */
  close(): void {
    this.storing = false;
    this.bound.clear();
  }

  forget(): void {
    this.close();
    this.givenUp = false;
    this.modes.clear();
    this.readBoards.clear();
    this.expected.clear();
    this.met.clear();
  }

  /** Whatever the boards still remember is not asked for any more. */
  abandon(): void {
    const boards = [...this.readBoards];
    this.forget();
    for (const bleId of boards) this.sources.fleet.abandonSourceShotCapture(bleId);
  }
}

/**
 * A lost session reaches the caller as such when it cannot be mistaken: shots are gone for good, or every board has
 * forgotten its session and nothing else went wrong, so that the missing shots may be counted. When only some boards
 * have, the loss is the cause of the error.
 */
export function throwCaptureFailures(failures: readonly unknown[], boards: number, prefix: string): void {
  if (failures.length === 0) return;
  const full = failures.find((failure) => failure instanceof StorageError);
  if (full) throw full;
  const lost = failures.filter((failure) => failure instanceof KeloSourceShotSessionLostException);
  const beyondRecovery = lost.find(({ kind }) => kind !== 'noSession');
  if (beyondRecovery) throw beyondRecovery;
  if (lost.length === boards && failures.length === boards) throw lost[0];
  const cause = lost.length === failures.length ? lost[0] : undefined;
  throw new StateError(`${prefix}: ${operatorWords(failures[0])}`, { cause });
}

/** A link tells only the log why it failed. */
function operatorWords(failure: unknown): string {
  if (!(failure instanceof BoardLinkError)) return messageOf(failure);
  return failure.kind === 'disconnected' ? 'связь с платой потеряна.' : 'плата не ответила.';
}

/**
 * Boards that were switched off since have lost what was not read yet, and so have those that somebody has played with
 * since. Nothing else went wrong.
 */
export function isForgotten(error: unknown): boolean {
  const lost = error instanceof StateError && error.cause ? error.cause : error;
  return lost instanceof KeloSourceShotSessionLostException && ['noSession', 'captureReplaced'].includes(lost.kind);
}
