import { SingleFlight, type Work } from '@/core/async';
import { Broadcast, ChangeNotifier } from '@/core/state';
import type { Instant } from '@/core/time/instant';
import type {
  RangeAuditPage,
  RangeDeviceBinding,
  RangeDeviceDetachResult,
  RangeDeviceHandoverClaim,
  RangeDeviceOwnershipEvent,
  RangeDeviceRecord,
  RangeDeviceResolution,
  RangeDeviceUpdate,
  RangeGameCreateResult,
  RangeGameDetail,
  RangeGameDraft,
  RangeGameModeRecord,
  RangeGameMutationResult,
  RangeLocationScope,
  RangeMaintenancePage,
  RangeMaintenanceRecord,
  RangeServerGame,
} from '@/features/range/domain';
import type { GameEvent, GameEventWithPayload } from '../data/operations-repository';
import { ensureDeviceBound, type RangeDeviceAutoBindResult } from './operations/auto-binding';
import { OperationsContext, type RangeOperationsInit, type RangeOperationsState } from './operations/context';
import { detachDevice } from './operations/detach';
import { deviceOwnershipHistory, updateDevice } from './operations/device-settings';
import { changeGame, createGame, gameDetail, loadMoreGames } from './operations/games';
import {
  closeDeviceMaintenance,
  listAudit,
  listDeviceMaintenance,
  type MaintenanceClosing,
  type MaintenanceOpening,
  openDeviceMaintenance,
} from './operations/maintenance';
import { applyVerifiedOfflineDevices, refresh } from './operations/refresh';
import type { RangeOperationsSession } from './operations/session';
import { acceptDeviceHandover, bindDeviceHere, moveDeviceHere } from './operations/transfer';

export type { RangeDeviceAutoBindOutcome, RangeDeviceAutoBindResult } from './operations/auto-binding';
export type { RangeOperationsState } from './operations/context';

/**
 * What the range server knows of one location, and every change of it. One operation of the user runs at
 * a time; a second one fails at once with "operation_in_progress".
 */
export class RangeOperationsController extends ChangeNotifier {
  /** Each board that the server has just bound to the location. */
  readonly boundDevices = new Broadcast<RangeDeviceRecord>();
  /** A board was taken off, renamed, moved to another lane, or taken out of use or back. */
  readonly deviceChanges = new Broadcast<void>();
  private readonly context: OperationsContext;
  private readonly refreshes = new SingleFlight<void>();

  constructor(init: RangeOperationsInit) {
    super();
    this.context = new OperationsContext(init, () => this.notify());
  }

  // --- State

  get session(): RangeOperationsSession {
    return this.context.session;
  }

  get scope(): RangeLocationScope {
    return this.context.scope;
  }

  get state(): RangeOperationsState {
    return this.context.state;
  }

  /** The last reading has failed, and another one may succeed. */
  get isOutdated(): boolean {
    return this.context.isOutdated;
  }

  get gameModes(): readonly RangeGameModeRecord[] {
    return this.context.gameModes;
  }

  get devices(): readonly RangeDeviceRecord[] {
    return this.context.devices.list;
  }

  /** The boards are known from an earlier time. */
  get isUsingCachedDevices(): boolean {
    return this.context.devices.isCached;
  }

  /** Nobody can be told that the server is away while the console still looks for it. */
  get isOffline(): boolean {
    const { hasLookedForServer, state } = this.context;
    return hasLookedForServer && (this.isUsingCachedDevices || state === 'offlineReady');
  }

  get devicesCachedAt(): Instant | undefined {
    return this.context.devices.cachedAt;
  }

  /** Boards that the operator took off the location; they do not bind themselves again. Any writing of a serial fits. */
  get detachedSerials(): ReadonlySet<string> {
    return this.context.devices.detachedSerials;
  }

  get games(): readonly RangeServerGame[] {
    return this.context.games.list;
  }

  get hasMoreGames(): boolean {
    return this.context.games.hasMore;
  }

  get isMutating(): boolean {
    return this.context.isMutating;
  }

  /** Names the running operation of the user; those of boards begin with "device.". */
  get activeMutation(): string | undefined {
    return this.context.activeMutation;
  }

  get errorMessage(): string | undefined {
    return this.context.errorMessage;
  }

  // --- Rights

  get canOperateGames(): boolean {
    return this.context.access.may('operateGames');
  }

  get canConfigureEquipment(): boolean {
    return this.context.access.may('configureEquipment');
  }

  get canEditGameModes(): boolean {
    return this.context.access.may('editGameModes');
  }

  get canManageMaintenance(): boolean {
    return this.context.access.may('manageMaintenance');
  }

  get canViewAudit(): boolean {
    return this.context.access.may('viewAudit');
  }

  get canManageDeviceHandovers(): boolean {
    return this.context.access.may('handOverDevices');
  }

  /** The server can be asked, or a refresh is finding out: changes of equipment wait for it. */
  get mayBeOnline(): boolean {
    return this.context.mayBeOnline;
  }

  get canPerformServerMutations(): boolean {
    return this.context.isOnline;
  }

  // --- Loading

  /** Callers during a refresh share it. A refusal or a missing connection shows in `state` and `errorMessage`. */
  refresh(): Promise<void> {
    return this.refreshes.run(() => refresh(this.context));
  }

  applyVerifiedOfflineDevices(offline: {
    readonly devices: readonly RangeDeviceRecord[];
    readonly fetchedAt: Instant;
  }): Promise<void> {
    return applyVerifiedOfflineDevices(this.context, offline);
  }

  async loadMoreGames(): Promise<void> {
    if (!this.hasMoreGames || this.isMutating) return;
    await this.context.mutate('game.list.more', () => loadMoreGames(this.context));
  }

  loadGameDetail(gameId: string): Promise<RangeGameDetail> {
    return this.context.mutate('game.detail', () => gameDetail(this.context, gameId));
  }

  /** Runs beside other operations and shows no error. */
  loadGameDetailInBackground(gameId: string): Promise<RangeGameDetail> {
    return gameDetail(this.context, gameId);
  }

  // --- Boards

  /** For boards that connect by themselves. A refusal of the server is an outcome, not an exception. */
  async ensureDeviceBound(binding: RangeDeviceBinding): Promise<RangeDeviceAutoBindResult> {
    const result = await ensureDeviceBound(this.context, binding);
    if (result.outcome === 'bound') this.boundDevices.emit(result.device);
    return result;
  }

  /** Boards that wait for a person's decision. */
  get pendingDeviceResolutions(): readonly RangeDeviceResolution[] {
    return this.context.devices.pendingResolutions;
  }

  pendingResolutionForSerial(serialNumber: string): RangeDeviceResolution | undefined {
    return this.context.devices.pendingResolution(serialNumber);
  }

  /** Binds a board whose pending resolution has `binding.canBind`. */
  bindDeviceHere(resolution: RangeDeviceResolution): Promise<RangeDeviceRecord> {
    return this.bind('device.bind', () => bindDeviceHere(this.context, resolution));
  }

  moveDeviceHere(resolution: RangeDeviceResolution): Promise<RangeDeviceRecord> {
    return this.bind('device.move', () => moveDeviceHere(this.context, resolution));
  }

  acceptDeviceHandover(claim: RangeDeviceHandoverClaim): Promise<RangeDeviceRecord> {
    return this.bind('device.handover.accept', () => acceptDeviceHandover(this.context, claim));
  }

  private async bind(label: string, work: Work<RangeDeviceRecord>): Promise<RangeDeviceRecord> {
    const device = await this.context.mutate(label, work);
    this.boundDevices.emit(device);
    return device;
  }

  /** Boards of games that run here stay with the location. */
  protectBoardsInPlay(isInPlay: (device: RangeDeviceRecord) => boolean): void {
    this.context.isInPlay = isInPlay;
  }

  detachDevice(device: RangeDeviceRecord): Promise<RangeDeviceDetachResult> {
    return this.changeDevice('device.detach', () => detachDevice(this.context, device));
  }

  private async changeDevice<T>(label: string, change: Work<T>): Promise<T> {
    const result = await this.context.mutate(label, change);
    this.deviceChanges.emit();
    return result;
  }

  deviceOwnershipHistory(deviceId: string): Promise<readonly RangeDeviceOwnershipEvent[]> {
    return this.context.mutate('device.ownership.history', () => deviceOwnershipHistory(this.context, deviceId));
  }

  updateDevice(change: { readonly deviceId: string; readonly update: RangeDeviceUpdate }): Promise<void> {
    return this.changeDevice('device.update', () => updateDevice(this.context, change));
  }

  // --- Games

  createGame(draft: RangeGameDraft): Promise<RangeGameCreateResult> {
    return this.context.mutate('game.create', () => createGame(this.context, draft));
  }

  startGame(event: GameEvent): Promise<RangeGameMutationResult> {
    return this.changeGame('game.start', () => this.context.server.startGame(this.scope, event));
  }

  pauseGame(event: GameEventWithPayload): Promise<RangeGameMutationResult> {
    return this.changeGame('game.pause', () => this.context.server.pauseGame(this.scope, event));
  }

  resumeGame(event: GameEvent): Promise<RangeGameMutationResult> {
    return this.changeGame('game.resume', () => this.context.server.resumeGame(this.scope, event));
  }

  finishGame(event: GameEvent & { readonly reason: string }): Promise<RangeGameMutationResult> {
    return this.changeGame('game.finish', () => this.context.server.finishGame(this.scope, event));
  }

  cancelGame(event: GameEventWithPayload): Promise<RangeGameMutationResult> {
    return this.changeGame('game.cancel', () => this.context.server.cancelGame(this.scope, event));
  }

  /** Until the list is read again. */
  showEndedGame(game: RangeServerGame): void {
    this.context.games.showEnded(game);
    this.context.notify();
  }

  private changeGame(label: string, change: Work<RangeGameMutationResult>): Promise<RangeGameMutationResult> {
    return this.context.mutate(label, () => changeGame(this.context, change));
  }

  // --- Maintenance and audit

  listDeviceMaintenance(): Promise<RangeMaintenancePage> {
    return listDeviceMaintenance(this.context);
  }

  openDeviceMaintenance(opening: MaintenanceOpening): Promise<RangeMaintenanceRecord> {
    return this.changeDevice('device.maintenance.open', () => openDeviceMaintenance(this.context, opening));
  }

  closeDeviceMaintenance(closing: MaintenanceClosing): Promise<RangeMaintenanceRecord> {
    return this.changeDevice('device.maintenance.close', () => closeDeviceMaintenance(this.context, closing));
  }

  listAudit(offset: number): Promise<RangeAuditPage> {
    return listAudit(this.context, offset);
  }
}
