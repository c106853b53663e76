/*
 * Sets up a RangeOutboxService for tests on an owner's signed-in tablet, beside a simulated server
 * whose records can be read directly. Games are created and started by plain requests to the
 * server, while shots and transitions go into the outbox, so a test can compare what was queued
 * with what arrived. start() may be called again to open the queue over the same storage, and it
 * replaces outbox each time.
 */
import type { SimGame } from '@sim/server/games/game-records';
import type { Switches } from '@sim/server/switches';
import type { Data } from '@sim/server/test-client';
import type { JsonObject } from '@/core/api';
import { platformRangeNetworkAvailabilityChanges } from '@/core/network/availability';
import { addMs, type Instant } from '@/core/time/instant';
import { ShotEvent } from '@/features/range/domain';
import { arena, SignedInTablet } from '@/features/range/testing/signed-in-location';
import type { SqliteFactory } from '@/platform/ports';
import { RangeOutboxService } from '../application/outbox-service';
import { userFiles } from '../data/user-files';

const arenaIds = { organizationId: arena.organizationId, locationId: arena.locationId };

/** A signed-in tablet that queues its changes, and the games that the server knows. */
export class OutboxTablet {
  outbox!: RangeOutboxService;
  private readonly tablet: SignedInTablet;

  private constructor(tablet: SignedInTablet) {
    this.tablet = tablet;
  }

  static async open(): Promise<OutboxTablet> {
    const opened = new OutboxTablet(await SignedInTablet.of('owner'));
    await opened.start();
    return opened;
  }

  get session() {
    return this.tablet.session;
  }

  get platform() {
    return this.tablet.platform;
  }

  get server() {
    return this.tablet.server;
  }

  play(switches: Switches): void {
    this.tablet.play(switches);
  }

  /** The answered requests of an action. */
  requestsOf(action: string): readonly { readonly fields: Data }[] {
    return this.server.world.requests.filter((request) => request.action === action);
  }

  /** Opens the queue as every start of the console does. */
  async start(sqlite: SqliteFactory = this.platform.sqlite): Promise<void> {
    // A test can hand in another factory, such as one that can be killed; the platform's own is
    // the default.
    const { session, platform } = this;
    const availability = platformRangeNetworkAvailabilityChanges(platform.network);
    this.outbox = await RangeOutboxService.open({ platform: { sqlite }, session, availability });
  }

  get now(): Instant {
    return this.session.serverClock.nowUtc();
  }

  async startedGame(deviceId = 'dev_1'): Promise<SimGame> {
    // The ids follow from the device, so a second call for dev_1 repeats order-dev_1 and
    // start-dev_1; a separate game needs another device.
    const create = { client_request_id: `order-${deviceId}`, shot_limit: 5000, lanes: [{ device_id: deviceId }] };
    const { data } = await this.post('game.create', create);
    const { game } = data as { game: { id: string } };
    await this.post('game.start', { game_id: game.id, client_event_id: `start-${deviceId}` });
    return this.server.world.games.get(game.id) as SimGame;
  }

  /**
   * afterMs moves the time of the shot away from now, so shots can differ in time without
   * advancing the clock.
   */
  shot(game: SimGame, shotIndex: number, { afterMs = 0 } = {}): ShotEvent {
    return new ShotEvent({
      clientEventId: `shot-${game.id}-${shotIndex}`,
      gameLaneId: game.lanes[0]?.id ?? '',
      shotIndex,
      shotAt: addMs(this.now, afterMs),
    });
  }

  enqueueShot(game: SimGame, event: ShotEvent) {
    return this.outbox.enqueueShot({ ...arenaIds, gameId: game.id, event });
  }

  /**
   * By default one action on one game gives one clientId, so queueing it twice repeats the id;
   * pass clientId to tell two apart.
   */
  enqueueTransition(game: SimGame, action: string, clientId = `${action}-${game.id}`) {
    const body = { ...arena.toParameters(), game_id: game.id, client_event_id: clientId, reason: 'manual' };
    return this.outbox.enqueueRequest({ action, clientId, eventAt: this.now, body });
  }

  /** As a flaw of the storage does it. */
  async damageEntry(clientId: string): Promise<void> {
    // The service is closed before its file is changed from outside, and start() then meets the
    // damaged entry as a new run would.
    await this.outbox.close();
    const database = await this.platform.sqlite.open(userFiles(this.session.user?.id ?? '').outbox);
    // SQLite counts characters from 1, so substr(body, 3) drops the first two and one brace is put
    // back: {"a":1} becomes {a":1}, which is no longer JSON.
    const damage = "UPDATE outbox_entries SET body = '{' || substr(body, 3) WHERE client_id = ?";
    await database.run(damage, [clientId]);
    await database.close();
    await this.start();
  }

  /** Shot indexes as the server holds them, in their order. */
  shotsOnServer(game: SimGame): readonly unknown[] {
    const shots = this.server.world.shots.filter(({ gameId }) => gameId === game.id);
    return shots.map(({ event }) => event.shot_index).sort((a, b) => Number(a) - Number(b));
  }

  private post(action: string, fields: JsonObject) {
    return this.session.authorizedPost(action, { ...arena.toParameters(), ...fields });
  }
}
