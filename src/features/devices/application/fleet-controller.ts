import type { BlePairingCompleted, BlePairingRecoveryIssue } from '@/core/bluetooth/pairing';
import { logFailure } from '@/core/log';
import { Broadcast, ChangeNotifier } from '@/core/state';
import type { TimeSpan } from '@/core/time/device-clock';
import {
  byLane,
  type KeloDeviceSnapshot,
  type KeloLimitAllowanceAdjustmentResult,
  type KeloLimitAllowanceChange,
  type KeloShotLimitDecreaseEvent,
  type KeloSourceShotCapture,
  type KeloSourceShotEvent,
} from '@/features/devices/domain';
import type { FirmwareRelease } from '@/features/firmware/domain';
import type { BleId } from '@/platform/ports';
import { BoardPreferences } from '../data/board-preferences';
import { LeftShots } from '../data/left-shots';
import { type ArrivalParts, beginLink } from './fleet/board-arrival';
import { Connector } from './fleet/connector';
import {
  anyUpdating,
  type BoardsInPlay,
  type FleetContext,
  knownBoard,
  logPrefix,
  type MultiKeloFleetOptions,
} from './fleet/context';
import { installFirmware } from './fleet/firmware-install';
import { FirmwareShelf } from './fleet/firmware-shelf';
import type { FleetBoard } from './fleet/fleet-board';
import { FleetScan } from './fleet/fleet-scan';
import { keepAfterUse, reach, reachAhead } from './fleet/idle-boards';
import { addLimitAllowance, type StartGameRequest, startGame, stopGame } from './fleet/limits/game-limits';
import { blockAfterRestart, requireSafetyStop, standsBlocked } from './fleet/limits/safety-stop';
import { stopElsewhere } from './fleet/played-elsewhere';
import { Schedule } from './fleet/schedule';
import { keepBluetoothAvailable } from './fleet/settings/auto-off';
import { renameBluetoothDevice } from './fleet/settings/bluetooth-name';
import { refreshInitialShots, setInitialShots } from './fleet/settings/initial-shots';
import { LaneNumbers } from './fleet/settings/lane-numbers';
import { ServerTimeline } from './fleet/shots/board-clock';
import { readLeftShots } from './fleet/shots/left-shots';
import {
  abandonCapture,
  confirmShot,
  currentCapture,
  drainCapture,
  finishCapture,
  type PrepareSourceShotCaptureRequest,
  prepareCapture,
} from './fleet/shots/shot-capture';
import { isAtHand, isInDoubt, isTaken, mayBeElsewhere, shown } from './fleet/shown';

/** What equipment other than boards needs to know of the fleet. */
export abstract class KeloFleetController extends ChangeNotifier {
  /** Some board loads, receives or installs firmware: others keep off the radio. */
  abstract readonly firmwareUpdateInProgress: boolean;
}

/**
 * All shot-counting boards of this console. Device ids are Bluetooth ids. Failures are state errors in the
 * operator's words. Each procedure has its module in `fleet/`.
 */
export class MultiKeloFleetController extends KeloFleetController {
  /** Every shot read from a board's memory, once. It stays pending until it is confirmed. */
  readonly sourceShotEvents = new Broadcast<KeloSourceShotEvent>();
  /** Told before the fleet tells of the change. */
  readonly shotLimitDecreaseEvents = new Broadcast<KeloShotLimitDecreaseEvent>();
  readonly pairingCompletedEvents = new Broadcast<BlePairingCompleted>();
  private readonly boards = new Map<string, FleetBoard>();
  private readonly context: FleetContext;
  private readonly parts: ArrivalParts;
  private readonly scan: FleetScan;
  private list: readonly KeloDeviceSnapshot[] | undefined;

  /** Starts nothing. */
  constructor(options: MultiKeloFleetOptions) {
    super();
    const isDisposed = () => this.disposed;
    this.context = {
      options,
      boards: this.boards,
      schedule: new Schedule(),
      use: { inPlay: undefined, welcome: undefined, isStaffed: true },
      serverTime: new ServerTimeline(options),
      leftShots: new LeftShots(options.openPreferences),
      sourceShotEvents: this.sourceShotEvents,
      shotLimitDecreaseEvents: this.shotLimitDecreaseEvents,
      pairingCompletedEvents: this.pairingCompletedEvents,
      get disposed() {
        return isDisposed();
      },
      changed: () => this.showChange(),
      lookAgain: () => this.lookAgain(),
      listen: (listener) => this.listen(listener),
    };
    const connector = new Connector(this.context, (board, connection) =>
      beginLink(this.context, this.parts, board, connection),
    );
    const lanes = new LaneNumbers(this.context, new BoardPreferences(options.openPreferences));
    this.parts = { connector, lanes, firmware: new FirmwareShelf(this.context) };
    this.scan = new FleetScan(this.context, connector, lanes);
  }

  // --- Life

  async start(): Promise<void> {
    if (!this.disposed) await this.scan.start();
  }

  /** Never fails, and returns once the scan is under way. Cheap when it already is. */
  async resume(): Promise<void> {
    try {
      await this.start();
    } catch (error) {
      logFailure('resume the fleet', error, logPrefix);
    }
  }

  /** The machine finds only boards that somebody has chosen. */
  get needsChoice(): boolean {
    const { ble } = this.context.options;
    return !ble.searches && ble.adapter === 'on';
  }

  /** Boards are there that have not told yet which they are. */
  get meetsBoards(): boolean {
    return this.parts.connector.meetsBoards;
  }

  /** Another try may help against `scanProblem`. */
  get mayRetryScan(): boolean {
    const { ble, boards } = this.context.options;
    return ble.adapter !== 'unsupported' && boards.maxConnections > 0;
  }

  /** Only from a tap: missing rights are asked for again. */
  async retryScan(): Promise<void> {
    this.scan.askAgain();
    await this.resume();
  }

  /** Only from a tap. Nothing when none was chosen. */
  async chooseBoard(): Promise<BleId | undefined> {
    const chosen = await this.scan.choose();
    await this.resume();
    return chosen;
  }

  override dispose(): void {
    if (this.disposed) return;
    super.dispose();
    this.scan.stop();
    this.context.schedule.end();
    for (const { link } of this.boards.values()) link?.hangUp();
    for (const stream of [this.sourceShotEvents, this.shotLimitDecreaseEvents, this.pairingCompletedEvents]) {
      stream.close();
    }
  }

  // --- State

  /** By lane, name and id. A board that was seen once stays. */
  get devices(): readonly KeloDeviceSnapshot[] {
    this.list ??= Object.freeze([...this.boards.values()].map((board) => shown(this.context, board)).sort(byLane));
    return this.list;
  }

  get firmwareUpdateInProgress(): boolean {
    return anyUpdating(this.context);
  }

  /** What keeps the fleet from finding boards. */
  get scanProblem(): string | undefined {
    return this.scan.problem;
  }

  private showChange(): void {
    this.list = undefined;
    this.notify();
  }

  private lookAgain(): void {
    const before = this.devices;
    this.list = undefined;
    if (this.devices.some((board, index) => board !== before[index])) this.notify();
  }

  /** Without the right to add boards, only those of the location have a link here. By serial number. */
  welcomeOnly(serials: ReadonlySet<string | null> | undefined): void {
    this.context.use.welcome = serials;
  }

  /** Nobody else gets them as long as their games stand here. Nothing: no location is open. */
  keepForGames(inPlay: BoardsInPlay | undefined): void {
    this.context.use.inPlay = inPlay;
  }

  /** Without anybody who works with them here, boards that no game needs are for the other consoles. */
  serve(isStaffed: boolean): void {
    this.context.use.isStaffed = isStaffed;
  }

  /** How many guns others play with, for all that can be heard here. */
  get gunsOfOthers(): number {
    return [...this.boards.values()].filter((board) => isTaken(this.context, board)).length;
  }

  /** It looks free, and somebody else may have armed it all the same since it was looked at. */
  isInDoubt(deviceId: BleId): boolean {
    const board = this.boards.get(deviceId);
    return board !== undefined && isInDoubt(this.context, board);
  }

  /** A free gun may have no link. Completes when it has one; fails when another console was faster, or it is gone. */
  async reach(deviceId: BleId): Promise<void> {
    const board = this.boards.get(deviceId);
    if (board) await reach(this.context, this.parts.connector, board);
  }

  /** Whoever is about to choose it does not wait for its link then. Nobody hears when that fails. */
  reachAhead(deviceId: BleId): void {
    const board = this.boards.get(deviceId);
    if (board) reachAhead(this.context, this.parts.connector, board);
  }

  /** A free gun is linked before anything is done with it. */
  private async reached<T>(deviceId: BleId, work: (board: FleetBoard) => Promise<T>): Promise<T> {
    const board = knownBoard(this.context, deviceId);
    if (isAtHand(this.context, board)) await this.reach(deviceId);
    return work(board);
  }

  // --- Limits

  /** Completes when the board has confirmed the limits. */
  startGame(request: StartGameRequest): Promise<void> {
    return this.reached(request.deviceId, (board) => startGame(this.context, board, request));
  }

  /** Completes when the board has confirmed 0/0 and `devices` shows it. */
  async stopGame(deviceId: BleId): Promise<void> {
    try {
      await this.reached(deviceId, (board) => stopGame(this.context, board));
    } catch (error) {
      const board = this.boards.get(deviceId);
      if (board?.isLiveByItself) requireSafetyStop(board);
      throw error;
    }
  }

  /** For a board that may be armed and nobody's game needs: it is blocked as soon as it can be reached. */
  blockWhenReached(deviceId: BleId): void {
    const board = this.boards.get(deviceId);
    if (!board || board.isWithOthers) return;
    board.abandon();
    requireSafetyStop(board);
  }

  /** For a board whose game is about to be over, heard or not. Completes when it is on disk. */
  blockAfterRestart(serialNumber: string): Promise<void> {
    return blockAfterRestart(this.context, serialNumber);
  }

  /**
   * For a board whose game is over. It is asked once more: one that was switched off meanwhile may unlock itself when it
   * is switched on, and the radio notices only after seconds that it has gone.
   */
  async ensureBlocked(deviceId: BleId): Promise<void> {
    const board = this.boards.get(deviceId);
    if (board && (await standsBlocked(board))) board.settle();
    else this.blockWhenReached(deviceId);
  }

  /** Nobody looks after the armed boards any more: the fleet blocks them, also those that it reaches later. */
  async abandonArmedBoards(): Promise<void> {
    const { armedBoards } = this.context.options;
    await armedBoards.abandonAll().catch((error) => logFailure('read which boards are armed', error, logPrefix));
    for (const board of this.boards.values()) if (armedBoards.isAbandoned(board.snapshot)) requireSafetyStop(board);
  }

  /** It has no link to anybody, and is in reach. */
  isHeard(deviceId: BleId): boolean {
    const board = this.boards.get(deviceId);
    if (!board || board.link || board.presence.isGone(this.context.options.clock.monotonicUs())) return false;
    return !board.presence.isAssumed || board.snapshot.playedElsewhere;
  }

  /** See `mayBeElsewhere`. */
  mayBeElsewhere(serialNumber: string): boolean {
    return mayBeElsewhere(this.context, serialNumber);
  }

  /** Blocks a board that another console has armed, and leaves it to that console for a moment. Gives whether it has fired. */
  async stopElsewhere(deviceId: BleId): Promise<boolean> {
    return stopElsewhere(this.context, this.parts.connector, knownBoard(this.context, deviceId));
  }

  addLimitAllowance(deviceId: BleId, change: KeloLimitAllowanceChange): Promise<KeloLimitAllowanceAdjustmentResult> {
    return this.reached(deviceId, (board) => addLimitAllowance(board, change));
  }

  // --- Settings

  /** Never fails: the outcome shows in the snapshot. */
  async refreshInitialShots(deviceId: BleId): Promise<void> {
    const board = this.boards.get(deviceId);
    if (board) await refreshInitialShots(board);
  }

  setInitialShots(deviceId: BleId, value: number): Promise<void> {
    return this.reached(deviceId, (board) => setInitialShots(this.context, board, value));
  }

  renameBluetoothDevice(deviceId: BleId, suffix: string): Promise<void> {
    return this.reached(deviceId, (board) => renameBluetoothDevice(this.context, board, suffix));
  }

  keepBluetoothAvailable(deviceId: BleId): Promise<void> {
    return keepBluetoothAvailable(this.context, deviceId);
  }

  setLaneNumber(deviceId: BleId, laneNumber: number | undefined): Promise<void> {
    return this.parts.lanes.set(deviceId, laneNumber);
  }

  clearSavedLaneNumberForSerial(serialNumber: string): Promise<void> {
    return this.parts.lanes.clearSerial(serialNumber);
  }

  // --- Shots

  /** False: the board keeps no shots, it only counts them. */
  prepareSourceShotCapture(request: PrepareSourceShotCaptureRequest): Promise<boolean> {
    return this.reached(request.deviceId, (board) => prepareCapture(this.context, board, request));
  }

  /** Its next sequence is the next shot that is not confirmed. */
  currentSourceShotCapture(deviceId: BleId): KeloSourceShotCapture | undefined {
    return currentCapture(this.boards.get(deviceId));
  }

  drainSourceShotBuffer(deviceId: BleId): Promise<void> {
    return drainCapture(this.context, knownBoard(this.context, deviceId));
  }

  /** By session and sequence. */
  pendingSourceShotEvents(deviceId: BleId): readonly KeloSourceShotEvent[] {
    return this.boards.get(deviceId)?.journal.pending ?? [];
  }

  confirmSourceShotProcessed(deviceId: BleId, captureKey: string): void {
    const board = this.boards.get(deviceId);
    if (board) confirmShot(this.context, board, captureKey);
  }

  /** As well as it is known by now. Nothing when the board has started anew since. */
  firedBetween({ transportDeviceId, bootId, deviceTicks }: KeloSourceShotEvent): TimeSpan | undefined {
    return this.boards.get(transportDeviceId)?.clock.locate(bootId, deviceTicks)?.between;
  }

  /** Every shot that the board fired by then has been stored. By the running clock. */
  shotsStoredUntilUs(deviceId: BleId): number {
    return this.boards.get(deviceId)?.journal.storedUntilUs ?? Number.NEGATIVE_INFINITY;
  }

  /** After the stop: reads the last shots. A lost session is told once, then there is nothing left to finish. */
  finishSourceShotCapture(deviceId: BleId): Promise<void> {
    return finishCapture(this.context, knownBoard(this.context, deviceId));
  }

  abandonSourceShotCapture(deviceId: BleId): void {
    const board = this.boards.get(deviceId);
    if (board) abandonCapture(this.context, board);
  }

  /** Of a game that is over. */
  readLeftShots(deviceId: BleId, capture: KeloSourceShotCapture): Promise<readonly KeloSourceShotEvent[]> {
    return readLeftShots(this.context, knownBoard(this.context, deviceId), capture);
  }

  // --- Firmware

  firmwareUpdatesFor(deviceId: BleId): Promise<readonly FirmwareRelease[]> {
    return this.parts.firmware.updates(deviceId);
  }

  firmwareReleasesFor(deviceId: BleId): Promise<readonly FirmwareRelease[]> {
    return this.parts.firmware.releases(deviceId);
  }

  installFirmware(deviceId: BleId, release: FirmwareRelease): Promise<boolean> {
    return this.reached(deviceId, (board) => installFirmware(this.context, this.parts.firmware, board, release));
  }

  // --- Pairing

  pairingRecoveryIssueFor(deviceId: BleId): BlePairingRecoveryIssue | undefined {
    return this.boards.get(deviceId)?.pairingIssue;
  }

  async retryPairing(deviceId: BleId): Promise<void> {
    const board = this.boards.get(deviceId);
    if (!board || this.disposed) return;
    board.pairingIssue = undefined;
    this.scan.askAgain();
    await this.resume();
    if (board.link) return;
    board.update({ phase: 'discovered', statusText: undefined });
    keepAfterUse(this.context, board);
    this.parts.connector.want(board);
  }
}
