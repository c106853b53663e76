import { SingleFlight, tryAll } from '@/core/async';
import { StateError } from '@/core/errors';
import { logFailure, unawaited } from '@/core/log';
import {
  isConfirmedStopped,
  isConfirmedZero,
  isConnected,
  type KeloDeviceSnapshot,
  serialKey,
  showsZero,
} from '@/features/devices/domain';
import type { BleId } from '@/platform/ports';
import type { GameFleet } from '../collaborators';
import type { PlayedGame } from './played-game';
import type { StoredGame } from './stored-game';

/** What one board is armed with: 1 to 254, or 255 for no limit of that kind; never both 255. */
export interface HardwareLane {
  readonly bleId: BleId;
  readonly shots: number;
  readonly timeSeconds: number;
  readonly semiAutomaticOnly: boolean;
}

export interface LaunchConfiguration {
  /** In the order of the draft. */
  readonly lanes: readonly HardwareLane[];
  /** By the id of the server's device record. */
  readonly bleIdsByDevice: ReadonlyMap<string, BleId>;
}

export function mayFire({ shots, timeSeconds }: HardwareLane): boolean {
  return shots > 0 && timeSeconds > 0;
}

export function boardsOf(launch: LaunchConfiguration): BleId[] {
  return launch.lanes.map(({ bleId }) => bleId);
}

/** Nobody knows whether the guns are blocked. It is over when they are: the fleet goes on with them. */
export class GunsInDoubt extends StateError {}

/** In place of a promise that nobody can give. */
export const gunsMayFire = 'Остановка не подтверждена: оружие может стрелять. Заблокируем, как только плата ответит.';

export const stoppedSafely = 'Не все платы подтвердили лимиты. Игра остановлена безопасно.';

const boardMissing = 'Плата рубежа не найдена по Bluetooth. Серверная игра не завершена.';

/** The boards that a game is played on. Nobody else arms or blocks them for it. */
export class GameBoards {
  private readonly fleet: GameFleet;
  private readonly played: PlayedGame;
  private readonly stored: StoredGame;
  private ids: ReadonlyMap<string, BleId> = new Map();
  private blocked = false;
  private readonly locking = new SingleFlight<void>();

  constructor({
    fleet,
    played,
    stored,
  }: {
    readonly fleet: GameFleet;
    readonly played: PlayedGame;
    readonly stored: StoredGame;
  }) {
    this.fleet = fleet;
    this.played = played;
    this.stored = stored;
  }

  /** Bluetooth ids by the id of the server's device record, in the order of the lanes. */
  get byDevice(): ReadonlyMap<string, BleId> {
    return this.ids;
  }

  /** This game has stopped them, or does so now: their 0/0 says nothing about its limits. */
  get areLocked(): boolean {
    return this.blocked;
  }

  get areBeingLocked(): boolean {
    return this.locking.busy;
  }

  board(bleId: BleId | undefined): KeloDeviceSnapshot | undefined {
    return this.fleet.devices.find(({ id }) => id === bleId);
  }

  of(serverDeviceId: string): KeloDeviceSnapshot | undefined {
    return this.board(this.ids.get(serverDeviceId));
  }

  /** Those that a start or a resume has chosen. */
  take({ bleIdsByDevice }: Pick<LaunchConfiguration, 'bleIdsByDevice'>): void {
    this.ids = bleIdsByDevice;
  }

  /** Finds the boards of the lanes as they are known now. Of two with the same serial number the later one counts. */
  follow(): void {
    const bySerial = new Map(this.fleet.devices.map((board) => [serialKey(board.serialNumber), board.id]));
    bySerial.delete(null);
    this.ids = new Map(
      this.lanes.flatMap(({ deviceId, serialNumber }) => {
        const bleId = bySerial.get(serialKey(serialNumber));
        return bleId === undefined ? [] : [[deviceId, bleId] as const];
      }),
    );
  }

  forget(): void {
    this.ids = new Map();
    this.countAsLocked(false);
  }

  // --- Armed

  /**
   * Lets the guns fire. Completes when every board has confirmed its limits; otherwise all are blocked again. A player of
   * a duel who is done stays so while the other one has his rest.
   */
  async arm(launch: LaunchConfiguration): Promise<void> {
    this.blocked = false;
    const lanes = launch.lanes.filter(mayFire);
    const mayBeginLater = lanes.length === 1;
    const failures = await tryAll(
      lanes.map(
        ({ bleId, ...limits }) =>
          () =>
            this.fleet.startGame({ deviceId: bleId, ...limits, mayBeginLater }),
      ),
      'parallel',
    );
    if (failures.length === 0) return;
    for (const failure of failures) logFailure('arm a board', failure);
    await this.tryStop(boardsOf(launch));
    const areBlocked = boardsOf(launch).every((bleId) => isConfirmedZero(this.board(bleId)));
    throw areBlocked
      ? new StateError(stoppedSafely)
      : new GunsInDoubt(`Не все платы подтвердили лимиты. ${gunsMayFire}`);
  }

  // --- Blocked

  /** Writes 0/0 to all at once. Fails unless every one of them reads it back. */
  async stop(bleIds: readonly BleId[]): Promise<void> {
    if (bleIds.length === 0) throw new StateError(boardMissing);
    const failures = await tryAll(
      bleIds.map((bleId) => () => this.fleet.stopGame(bleId)),
      'parallel',
    );
    for (const failure of failures) logFailure('block a board', failure);
    if (failures.length > 0) throw new GunsInDoubt('Не удалось безопасно заблокировать все платы.');
    if (!bleIds.every((bleId) => showsZero(this.board(bleId)))) {
      throw new GunsInDoubt('Плата не подтвердила нулевые лимиты. Повторите остановку.');
    }
  }

  /** Before a start. What a gun has read back over its link it is not asked again. */
  async rest(launch: LaunchConfiguration): Promise<void> {
    const others = boardsOf(launch).filter((bleId) => !this.isDone(bleId));
    if (others.length > 0) await this.stop(others);
  }

  /** The fleet goes on with boards that are in doubt. */
  async tryStop(bleIds: readonly BleId[]): Promise<void> {
    await Promise.all(
      bleIds.map((bleId) => this.fleet.stopGame(bleId).catch(() => this.fleet.blockWhenReached(bleId))),
    );
  }

  /**
   * The confirmed stop of the whole game, shared by all who want it. A lane without a board counts as armed; the others
   * are blocked anyway.
   */
  lock(): Promise<void> {
    return this.locking.run(() => this.lockNow());
  }

  private async lockNow(): Promise<void> {
    this.noteLock();
    const boards = this.ofLanes;
    const known = boards.filter((bleId) => bleId !== undefined);
    const wereLocked = this.blocked;
    this.blocked = true;
    try {
      await this.stop(known);
    } finally {
      this.blocked = wereLocked || known.some((bleId) => this.mayBeBlockedByStop(bleId));
    }
    if (known.length < boards.length) throw new StateError(boardMissing);
  }

  /** Spares boards that are blocked beyond doubt a second stop. */
  async ensureLocked(): Promise<void> {
    if (!this.areConfirmedStopped) return this.lock();
    this.noteLock();
    this.blocked = true;
  }

  /** For a restart in the middle of it; the boards do not wait for the storage. */
  private noteLock(): void {
    if (this.stored.state?.boardsLocked) return;
    this.stored.changeUnawaited((state) => state.copyWith({ boardsLocked: true }));
  }

  /** The server's devices of the lanes whose board has no link now. */
  get absent(): readonly string[] {
    return this.lanes.filter(({ deviceId }) => !isConnected(this.of(deviceId))).map(({ deviceId }) => deviceId);
  }

  /** Those whose gun may still fire, for all that it has told. Once the game is over somebody else may play with it. */
  get unblocked(): readonly string[] {
    const isInDoubt = (board: KeloDeviceSnapshot | undefined) =>
      this.played.isOver ? board?.requiresSafetyStop === true && !board.takenElsewhere : !isConfirmedZero(board);
    return this.lanes.filter(({ deviceId }) => isInDoubt(this.of(deviceId))).map(({ deviceId }) => deviceId);
  }

  /** For a game that ends without some of its boards. */
  async lockPresent(): Promise<void> {
    const { absent } = this;
    const present = this.lanes.filter(({ deviceId }) => !absent.includes(deviceId));
    const bleIds = present.flatMap(({ deviceId }) => this.ids.get(deviceId) ?? []);
    if (!bleIds.every((bleId) => this.isDone(bleId))) await this.stop(bleIds);
    this.blocked = true;
  }

  /** Before its end is recorded: a page that is killed then leaves no game that would look after its boards. */
  async release(): Promise<void> {
    await Promise.all(this.lanes.map(({ serialNumber }) => this.releaseBoard(serialNumber)));
  }

  /** On a full tablet the fleet goes on trying. */
  private async releaseBoard(serialNumber: string): Promise<void> {
    try {
      await this.fleet.blockAfterRestart(serialNumber);
    } catch (error) {
      logFailure('remember that a board is to be blocked', error);
    }
  }

  /** The game is over: whoever plays there next, its boards stand blocked, or are blocked as soon as they are back. */
  leave(): void {
    for (const { serialNumber } of this.lanes) this.ensureBlocked(serialNumber);
  }

  private ensureBlocked(serialNumber: string): void {
    const known = () => this.fleet.devices.find((board) => serialKey(board.serialNumber) === serialKey(serialNumber));
    const block = () => {
      const board = known();
      if (board) unawaited(this.fleet.ensureBlocked(board.id), 'block a board after its game');
      return board !== undefined;
    };
    if (block()) return;
    const leave = this.fleet.listen(() => {
      if (block()) leave();
    });
  }

  /** They were blocked by an earlier run, or by the fleet. */
  countAsLocked(areLocked = true): void {
    this.blocked = areLocked;
  }

  get areConfirmedStopped(): boolean {
    const boards = this.ofLanes;
    return boards.length > 0 && boards.every((bleId) => this.isDone(bleId));
  }

  /** Blocked, and read since it came back: one that only counts its shots tells them after its limits. */
  private isDone(bleId: BleId | undefined): boolean {
    const board = this.board(bleId);
    return board?.phase === 'ready' && isConfirmedStopped(board);
  }

  private get lanes() {
    return this.played.detail?.lanes ?? [];
  }

  private get ofLanes(): (BleId | undefined)[] {
    return this.lanes.map(({ deviceId }) => this.ids.get(deviceId));
  }

  /** Also when the stop is still in doubt: the fleet repeats it. */
  private mayBeBlockedByStop(bleId: BleId): boolean {
    const board = this.board(bleId);
    return board?.requiresSafetyStop === true || showsZero(board);
  }
}
