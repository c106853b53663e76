/*
 * Turns calls about games, devices, maintenance and audit into server requests and their answers
 * into domain records. A method first checks its arguments and builds a query or body, then hands
 * it with a reader function to get or post, which add the scope and run the reader through
 * readAnswer. An ArgumentError raised while building the request reaches the caller as it is; one
 * raised while reading the answer becomes a FormatError. The changes to an existing game share
 * changeGame, while moving and updating a device call the server directly.
 */
import type { JsonObject, QueryValue, RangeApiResponse, RangeServerCalls } from '@/core/api';
import { cloneJson, type Fields, ifSet } from '@/core/json';
import { boundedInt, clientId, optionalText, publicId, requiredText } from '@/core/record';
import { formatUtc, type Instant } from '@/core/time/instant';
import {
  GameStatus,
  RangeAuditEvent,
  RangeAuditPage,
  type RangeDeviceBinding,
  RangeDeviceDetachResult,
  type RangeDeviceHandoverClaim,
  RangeDeviceMutationSnapshot,
  RangeDeviceOwnershipEvent,
  RangeDeviceRecord,
  type RangeDeviceReference,
  RangeDeviceResolution,
  type RangeDeviceUpdate,
  RangeGameCreateResult,
  RangeGameDetail,
  type RangeGameDraft,
  RangeGameModeRecord,
  RangeGameMutationResult,
  RangeGamesPage,
  RangeLimitAllowanceAdjustment,
  type RangeLocationScope,
  RangeMaintenancePage,
  RangeMaintenanceRecord,
  RangePlayerRecord,
  RangeServerGame,
  RangeServerGameLane,
  RangeShotAllowanceAdjustment,
} from '@/features/range/domain';
import { nextOffset, readAnswer, recordAt, recordsAt, requireConfirmed } from './answers';

/**
 * Runs inside readAnswer, so it may throw ArgumentError for a bad record and the caller still sees
 * a FormatError.
 */
type Read<T> = (data: Fields) => T;
type GameAction = 'game.start' | 'game.pause' | 'game.resume' | 'game.finish' | 'game.cancel';

/** What happened to a game. A repetition with the same event id changes nothing. */
export interface GameEvent {
  readonly gameId: string;
  readonly clientEventId: string;
}

export interface GameEventWithPayload extends GameEvent {
  readonly payload?: JsonObject;
}

/** A request to change a device that is only granted while its binding is the one the caller has seen. */
interface BindingChange {
  readonly clientRequestId: string;
  readonly deviceId: string;
  readonly expectedBindingVersion: number;
}

/**
 * Sent as the reason of each detach; the caller cannot give another one.
 */
export const detachReason = 'Отвязка устройства от точки';
const moveReason = 'Перенос оборудования';

/**
 * The actions of the range server that concern one location. It keeps nothing and repeats nothing.
 * An argument that the server would refuse fails before anything is sent; a malformed answer is a FormatError.
 */
export class RangeOperationsRepository {
  private readonly server: RangeServerCalls;

  constructor(server: RangeServerCalls) {
    this.server = server;
  }

  // --- Games

  async listGames(scope: RangeLocationScope, { limit = 50, offset = 0 } = {}): Promise<RangeGamesPage> {
    const query = { limit: boundedInt(limit, 1, 100, 'limit'), offset: checkedOffset(offset) };
    return this.get('game.list', scope, query, (data) => {
      // The limit and offset of the page are those the server reports, not those asked for.
      const page = data.object('pagination');
      return new RangeGamesPage({
        limit: page.int('limit'),
        offset: page.int('offset'),
        games: recordsAt(data, 'games', RangeServerGame),
      });
    });
  }

  async listPlayers(scope: RangeLocationScope, search = ''): Promise<readonly RangePlayerRecord[]> {
    // Asks for 50 players and no further page, so a longer result has to be narrowed with the
    // search text.
    const query = { query: optionalText(search, 120, 'query'), limit: 50 };
    return this.get('player.list', scope, query, (data) => recordsAt(data, 'players', RangePlayerRecord));
  }

  async listGameModes(scope: RangeLocationScope): Promise<readonly RangeGameModeRecord[]> {
    return this.get('gameMode.list', scope, {}, (data) => recordsAt(data, 'game_modes', RangeGameModeRecord));
  }

  async gameDetail(scope: RangeLocationScope, gameId: string): Promise<RangeGameDetail> {
    const query = { game_id: publicId(gameId, 'gameId') };
    return this.get('game.detail', scope, query, (data) => {
      // An answer without the key counts as having no adjustments. A key that is there goes
      // through recordsAt like the required lists.
      const adjustments = <T>(key: string, type: { fromJson(json: unknown): T }) =>
        data.has(key) ? recordsAt(data, key, type) : [];
      return new RangeGameDetail({
        game: recordAt(data, 'game', RangeServerGame),
        lanes: recordsAt(data, 'lanes', RangeServerGameLane),
        shotAllowanceAdjustments: adjustments('shot_allowance_adjustments', RangeShotAllowanceAdjustment),
        limitAllowanceAdjustments: adjustments('limit_allowance_adjustments', RangeLimitAllowanceAdjustment),
      });
    });
  }

  async createGame(scope: RangeLocationScope, draft: RangeGameDraft): Promise<RangeGameCreateResult> {
    return this.post('game.create', scope, draft.toJson(), (data) => {
      const game = data.object('game');
      const gameId = game.text('id');
      // The status is converted only as a check of the answer; its value is not passed on.
      if (game.has('status')) GameStatus.fromWire(game.text('status'));
      // The flag is read but dropped, so a repeated creation gives the caller the same kind of
      // result as the first one.
      data.flagOr('duplicate', false);
      return new RangeGameCreateResult({ gameId });
    });
  }

  async startGame(scope: RangeLocationScope, { gameId, clientEventId }: GameEvent) {
    // Only the two ids are passed on. A payload on the object given by the caller would not reach
    // the server; the same holds for resumeGame.
    return this.changeGame('game.start', scope, { gameId, clientEventId });
  }

  async pauseGame(scope: RangeLocationScope, { gameId, clientEventId, payload }: GameEventWithPayload) {
    return this.changeGame('game.pause', scope, { gameId, clientEventId, payload });
  }

  async resumeGame(scope: RangeLocationScope, { gameId, clientEventId }: GameEvent) {
    return this.changeGame('game.resume', scope, { gameId, clientEventId });
  }

  async finishGame(scope: RangeLocationScope, { gameId, clientEventId, reason }: GameEvent & { reason: string }) {
    return this.changeGame('game.finish', scope, {
      gameId,
      clientEventId,
      reason: requiredText(reason, 50, 'reason'),
    });
  }

  async cancelGame(scope: RangeLocationScope, { gameId, clientEventId, payload }: GameEventWithPayload) {
    return this.changeGame('game.cancel', scope, { gameId, clientEventId, payload });
  }

  // --- Devices

  async listDevices(scope: RangeLocationScope): Promise<readonly RangeDeviceRecord[]> {
    return this.get('device.list', scope, {}, (data) => recordsAt(data, 'devices', RangeDeviceRecord));
  }

  /** The suggested name stays here: it goes with the answer to whoever binds the board. */
  async resolveDevice(
    scope: RangeLocationScope,
    asked: { reference: RangeDeviceReference; suggestedDisplayName?: string },
  ): Promise<RangeDeviceResolution> {
    // The reader gets the whole data object, not the record under one key, together with what was
    // asked.
    const read: Read<RangeDeviceResolution> = (data) => RangeDeviceResolution.fromJson(data.json, asked);
    return this.post('device.resolve', scope, asked.reference.toJson(), read);
  }

  async bindDevice(
    scope: RangeLocationScope,
    { binding, clientRequestId }: { readonly binding: RangeDeviceBinding; readonly clientRequestId: string },
  ): Promise<RangeDeviceRecord> {
    // The request id comes last, so it would win over a field of the same name in the binding.
    const body = { ...binding.toJson(), client_request_id: requestId(clientRequestId) };
    return this.post('device.bind', scope, body, (data) => recordAt(data, 'device', RangeDeviceRecord));
  }

  async detachDevice(scope: RangeLocationScope, change: BindingChange): Promise<RangeDeviceDetachResult> {
    const body = bindingChange(change, detachReason);
    return this.post('device.detach', scope, body, (data) => {
      // A missing flag counts as false, so an answer that does not confirm the detach is a
      // FormatError even though the request itself succeeded.
      requireConfirmed(data.flagOr('detached', false), 'device.detach did not confirm the detach.');
      const device = recordAt(data, 'device', RangeDeviceMutationSnapshot);
      requireConfirmed(
        isDetached(device, body.device_id, scope),
        'device.detach returned an inconsistent device snapshot.',
      );
      data.flagOr('duplicate', false);
      // The result carries no data: once the checks above have passed, there is nothing left to
      // tell.
      return new RangeDeviceDetachResult();
    });
  }

  /** Moves a device of another location of the organisation to this one. */
  async moveDevice(
    scope: RangeLocationScope,
    { fromLocationId, ...change }: BindingChange & { readonly fromLocationId: string },
  ): Promise<RangeDeviceMutationSnapshot> {
    // Names both locations itself. post would add the parameters of the scope, which stand for a
    // single location, so the server is called directly.
    const body = {
      organization_id: scope.organizationId,
      from_location_id: publicId(fromLocationId, 'fromLocationId'),
      to_location_id: scope.locationId,
      ...bindingChange(change, moveReason),
    };
    const response = await this.server.authorizedPost('device.move', body);
    return readAnswer('device.move', response, (data) => {
      requireConfirmed(data.flagOr('moved', false), 'device.move did not confirm the move.');
      // Unlike detachDevice, this returns the snapshot as read, without comparing its id or
      // location with the request.
      return recordAt(data, 'device', RangeDeviceMutationSnapshot);
    });
  }

  async acceptDeviceHandover(
    scope: RangeLocationScope,
    { claim, clientRequestId }: { readonly claim: RangeDeviceHandoverClaim; readonly clientRequestId: string },
  ): Promise<RangeDeviceMutationSnapshot> {
    const body = { ...claim.toJson(), client_request_id: requestId(clientRequestId) };
    return this.post('device.handover.accept', scope, body, (data) => {
      // As with a move, the record is read only after the flag has confirmed the change.
      requireConfirmed(data.flagOr('accepted', false), 'device.handover.accept did not confirm acceptance.');
      return recordAt(data, 'device', RangeDeviceMutationSnapshot);
    });
  }

  async deviceOwnershipHistory(
    scope: RangeLocationScope,
    deviceId: string,
  ): Promise<readonly RangeDeviceOwnershipEvent[]> {
    const query = { device_id: publicId(deviceId, 'deviceId') };
    const read: Read<RangeDeviceOwnershipEvent[]> = (data) => recordsAt(data, 'history', RangeDeviceOwnershipEvent);
    return this.get('device.ownership.history', scope, query, read);
  }

  async updateDevice(
    scope: RangeLocationScope,
    { deviceId, update }: { readonly deviceId: string; readonly update: RangeDeviceUpdate },
  ): Promise<void> {
    // The scope is added by hand, because get and post do not cover a PATCH request.
    const body = { ...scope.toParameters(), device_id: publicId(deviceId, 'deviceId'), ...update.toJson() };
    const response = await this.server.authorizedPatch('device.update', body);
    readAnswer('device.update', response, (data) =>
      requireConfirmed(data.raw('updated') === true, 'device.update did not confirm update.'),
    );
  }

  // --- Maintenance and audit

  /** All of them: the open record of a board may be an old one. */
  async listDeviceMaintenance(scope: RangeLocationScope): Promise<RangeMaintenancePage> {
    const records: RangeMaintenanceRecord[] = [];
    // Does two things for each page: adds its records to the shared list and returns where the
    // next page begins.
    const read = (data: Fields) => {
      const page = recordsAt(data, 'maintenance', RangeMaintenanceRecord);
      records.push(...page);
      return nextOffset(data, page.length);
    };
    let offset = 0;
    // With 100 records at offset 0, has_more set and no next_offset, the next request starts at
    // 100. If that page brings 30 and has_more is false, the loop ends with 130 records. An error
    // on a later page rejects the whole call, and no partial list is returned.
    for (;;) {
      const query = { status: 'all', limit: 100, offset };
      const next = await this.get('device.maintenance.list', scope, query, read);
      // An offset that does not grow also ends the loop. An empty page that still claims has_more
      // without a next_offset gives 0 + 0 = 0, and would otherwise be requested forever.
      if (next === undefined || next <= offset) break;
      offset = next;
    }
    return new RangeMaintenancePage({ records });
  }

  async updateDeviceMaintenance(
    scope: RangeLocationScope,
    change: {
      readonly clientRequestId: string;
      readonly deviceId: string;
      readonly operation: 'open' | 'close';
      readonly reason: string;
      readonly note?: string;
      readonly dueAt?: Instant;
      readonly maintenanceId?: string;
      readonly expectedVersion?: number;
    },
  ): Promise<RangeMaintenanceRecord> {
    // All texts and ids are checked while the body is built, so a refused one stops the call
    // before the request.
    const body = {
      device_id: publicId(change.deviceId, 'deviceId'),
      operation: change.operation,
      maintenance_id: ifSet(change.maintenanceId, (id) => publicId(id, 'maintenanceId')),
      expected_version: change.expectedVersion,
      reason: requiredText(change.reason, 255, 'reason'),
      note: optionalText(change.note, 5000, 'note'),
      due_at: ifSet(change.dueAt, formatUtc),
      client_request_id: requestId(change.clientRequestId),
    };
    const read: Read<RangeMaintenanceRecord> = (data) => recordAt(data, 'maintenance', RangeMaintenanceRecord);
    return this.post('device.maintenance.update', scope, body, read);
  }

  async listAudit(scope: RangeLocationScope, offset: number): Promise<RangeAuditPage> {
    return this.get('audit.list', scope, { limit: 100, offset: checkedOffset(offset) }, (data) => {
      const events = recordsAt(data, 'events', RangeAuditEvent);
      // The number of events is the fallback step: 100 events at offset 200 give 300 when has_more
      // is set without a next_offset. Without has_more the result is undefined, which marks the
      // last page.
      return new RangeAuditPage({ events, nextOffset: nextOffset(data, events.length) });
    });
  }

  /**
   * Not async, so a refused id throws at once. The public methods that call it are async and turn
   * that into a rejected promise, which callers can rely on.
   */
  private changeGame(
    action: GameAction,
    scope: RangeLocationScope,
    { gameId, clientEventId, reason, payload }: GameEventWithPayload & { readonly reason?: string },
  ): Promise<RangeGameMutationResult> {
    const body = {
      game_id: publicId(gameId, 'gameId'),
      client_event_id: clientId(clientEventId, 'clientEventId'),
      reason,
      payload: ifSet(payload, (value) => cloneJson(value, 'payload')),
    };
    return this.post(action, scope, body, (data) => recordAt(data, 'game', RangeGameMutationResult));
  }

  private async get<T>(
    action: string,
    scope: RangeLocationScope,
    query: Readonly<Record<string, QueryValue>>,
    read: Read<T>,
  ): Promise<T> {
    // The query is spread after the scope, so a query field of the same name would replace the one
    // from the scope.
    const response = await this.server.authorizedGet(action, { ...scope.toParameters(), ...query });
    return readAnswer(action, response, read);
  }

  private async post<T>(action: string, scope: RangeLocationScope, body: JsonObject, read: Read<T>): Promise<T> {
    // The same order as in get: fields of the body win over those of the scope.
    const response: RangeApiResponse = await this.server.authorizedPost(action, { ...scope.toParameters(), ...body });
    return readAnswer(action, response, read);
  }
}

/**
 * Guards the offsets that callers pass to listGames and listAudit. The maintenance loop follows
 * the offsets from the server and does not come through here.
 */
function checkedOffset(offset: number): number {
  return boundedInt(offset, 0, 1_000_000, 'offset');
}

/**
 * Outer spaces are dropped before the check, so ' r1 ' and 'r1' are sent as the same request.
 */
function requestId(id: string): string {
  return clientId(id.trim(), 'clientRequestId');
}

/**
 * Builds the part that detaching and moving have in common. The expected version is at least 1 and
 * at most the largest signed 32-bit integer, so a caller has to know the current binding before it
 * can ask for a change.
 */
function bindingChange({ clientRequestId, deviceId, expectedBindingVersion }: BindingChange, reason: string) {
  return {
    device_id: publicId(deviceId, 'deviceId'),
    expected_binding_version: boundedInt(expectedBindingVersion, 1, 2_147_483_647, 'expectedBindingVersion'),
    reason,
    client_request_id: requestId(clientRequestId),
  };
}

/**
 * True only if the answer shows the requested device, still in the same organization, with no
 * location and the state 'unassigned'. The serial number and the binding version must be present,
 * though their values are not compared. A snapshot that still names a location gives false, and
 * detachDevice then throws a FormatError.
 */
function isDetached(device: RangeDeviceMutationSnapshot, deviceId: string, scope: RangeLocationScope): boolean {
  return (
    device.id === deviceId &&
    device.organizationId === scope.organizationId &&
    device.locationId === undefined &&
    device.serialNumber !== undefined &&
    device.bindingState === 'unassigned' &&
    device.bindingVersion !== undefined
  );
}
