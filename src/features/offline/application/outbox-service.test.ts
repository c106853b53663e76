/*
 * Checks the outbox service from end to end: what it accepts into the queue, and what the
 * simulated server holds after delivery under faults. Before each test a tablet is opened and a
 * game is started on the server. Most tests cut the server off, queue entries, lift the outage or
 * choose another fault with `tablet.play`, and call `synchronize`. They then compare its report
 * and the refused entries with the server's own records. The last test also kills the page in the
 * middle of queueing.
 */
import type { SimGame } from '@sim/server/games/game-records';
import { SEED_PASSWORD } from '@sim/server/seed/accounts';
import { type Switches, setSwitches } from '@sim/server/switches';
import { afterEach, beforeEach, describe, expect, it } from 'vitest';
import { addMs } from '@/core/time/instant';
import type { ShotEvent } from '@/features/range/domain';
import { arena } from '@/features/range/testing/signed-in-location';
import { KillableSqlite } from '../testing/killable-sqlite';
import { OutboxTablet } from '../testing/outbox-tablet';
import { OutboxKeyReusedError } from './outbox-service';

const hour = 3_600_000;
let tablet: OutboxTablet;
let game: SimGame;

beforeEach(async () => {
  tablet = await OutboxTablet.open();
  game = await tablet.startedGame();
});
afterEach(() => tablet.outbox.close());

/**
 * Counts from 1, as the shots do: `indexes(3)` gives 1, 2, 3.
 */
const indexes = (count: number) => Array.from({ length: count }, (_, index) => index + 1);
/**
 * Queues all shots at once without waiting in between, so many writes are under way together.
 */
const enqueueShots = (of: SimGame, count: number) =>
  Promise.all(indexes(count).map((index) => tablet.enqueueShot(of, tablet.shot(of, index))));
/**
 * Lets the outbox run into the outage first. What is queued afterwards stays on the tablet until
 * the test lifts the outage.
 */
const cutOff = async () => {
  tablet.play({ outage: true });
  await tablet.outbox.resume();
};

describe('queueing', () => {
  const body = { ...arena.toParameters(), events: [{ client_event_id: 'state-1', new_value: 'raised' }] };
  // Reads the tablet's clock at each call. The tests keep one result in `first`, because the time
  // is part of what must stay the same under an id.
  const request = () => ({ action: 'target.state.batch', clientId: 'state-1', eventAt: tablet.now, body });

  it('takes the same again once, whatever the order of its keys', async () => {
    await cutOff();
    const first = request();
    const { id } = await tablet.outbox.enqueueRequest(first);
    // Turns the order of the outer keys only; the content stays equal. Both repeats must therefore
    // resolve to the id of the first entry.
    const turned = Object.fromEntries(Object.entries(body).reverse());
    const again = [first, { ...first, body: turned }].map((entry) => tablet.outbox.enqueueRequest(entry));
    expect(await Promise.all(again)).toMatchObject([{ id }, { id }]);
  });

  it('refuses another content or time under a known id, and stores what comes beside it', async () => {
    await cutOff();
    const first = request();
    await tablet.outbox.enqueueRequest(first);
    // All three are queued together, so the two refusals must not pull down the valid third. A
    // difference of one millisecond in the time is enough for a refusal, while the same body under
    // a new `clientId` is a new entry.
    const results = await Promise.allSettled([
      tablet.outbox.enqueueRequest({ ...first, body: { ...body, events: [] } }),
      tablet.outbox.enqueueRequest({ ...first, eventAt: addMs(first.eventAt, 1) }),
      tablet.outbox.enqueueRequest({ ...first, clientId: 'state-2' }),
    ]);
    expect(results.map(({ status }) => status)).toEqual(['rejected', 'rejected', 'fulfilled']);
    const { reason } = results[0] as PromiseRejectedResult;
    expect(reason).toBeInstanceOf(OutboxKeyReusedError);
    expect(reason.message).toBe('The outbox idempotency key was reused for different immutable data.');
  });

  it('needs a signed-in user, an open queue and the same user', async () => {
    const { session, outbox } = tablet;
    await session.logout();
    await expect(tablet.start()).rejects.toThrow('An authenticated user is required.');
    await session.login({ email: 'operator@range.test', password: SEED_PASSWORD });
    // The queue was opened for the user who was signed in at the start, and it stays bound to that
    // user.
    await expect(outbox.enqueueRequest(request())).rejects.toThrow('The outbox belongs to another authenticated user.');
    const stored = outbox.close();
    // `toBe` compares the promises themselves: a second close must join the first. That also lets
    // `afterEach` close this outbox once more.
    expect(outbox.close()).toBe(stored);
    await expect(outbox.enqueueRequest(request())).rejects.toThrow('The outbox is closed.');
    // On a closed outbox `resume` has to complete quietly, unlike the queueing above.
    await outbox.resume();
  });

  it('tells a disk that fails', async () => {
    await cutOff();
    // Only one statement fails. The same shot must be accepted right after it, so a failed write
    // may not leave its id taken.
    tablet.platform.sqlite.failNextStatement(new Error('disk full'));
    await expect(tablet.enqueueShot(game, tablet.shot(game, 1))).rejects.toThrow('disk full');
    await tablet.enqueueShot(game, tablet.shot(game, 1));
  });
});

describe('delivery', () => {
  it('reports an end that was queued while a run was going on', async () => {
    // Deliberately not awaited, so that a delivery may be running when the end is queued. The
    // promise is awaited on the last line, which brings any failure of the shots to light.
    const shots = enqueueShots(game, 3);
    const { id } = await tablet.enqueueTransition(game, 'game.finish');
    const report = await tablet.outbox.synchronize();
    expect([...report.deliveredIds]).toContain(id);
    expect(game.status).toBe('finished');
    await shots;
  });

  it('waits for the one who queued it, whoever is signed in', async () => {
    const { session, outbox } = tablet;
    await cutOff();
    await tablet.enqueueTransition(game, 'game.finish');
    await session.logout();
    tablet.play({ outage: undefined });
    await session.login({ email: 'admin@range.test', password: SEED_PASSWORD });
    // Someone is signed in and the server is back, but it is not the user of this queue. The
    // delivery must leave the entry alone until that user returns.
    await outbox.synchronize();
    expect(game.status).toBe('running');
    await session.logout();
    await session.login({ email: 'owner@range.test', password: SEED_PASSWORD });
    await outbox.synchronize();
    expect(game.status).toBe('finished');
  });

  it('sends five hundred shots of one game at a time', async () => {
    await cutOff();
    // A game can be started only with the server in reach, so the helper lifts the outage for a
    // moment and cuts the tablet off again.
    const other = await startedWhileOnline('dev_2');
    await Promise.all([enqueueShots(game, 501), enqueueShots(other, 2)]);
    tablet.play({ outage: undefined });
    await tablet.outbox.synchronize();
    // The 503 entries were queued side by side, yet no request mixes two games. 501 shots become
    // 500 and 1, and the other game's two shots travel on their own.
    const sent = tablet.requestsOf('shots.batch').map(({ fields }) => [fields.game_id, fields.events.length]);
    expect(sent).toEqual([
      [game.id, 500],
      [game.id, 1],
      [other.id, 2],
    ]);
  });

  async function startedWhileOnline(device: string): Promise<SimGame> {
    tablet.play({ outage: undefined });
    const started = await tablet.startedGame(device);
    await cutOff();
    return started;
  }

  it('lets one refused shot among five hundred cost only itself, and keeps it for the statistics', async () => {
    await cutOff();
    // Dated an hour back, before the game began, so the server refuses this shot and would accept
    // its 499 neighbours.
    const late = tablet.shot(game, 250, { afterMs: -hour });
    const shots = indexes(500).map((index) => (index === 250 ? late : tablet.shot(game, index)));
    await Promise.all(shots.map((shot) => tablet.enqueueShot(game, shot)));
    tablet.play({ outage: undefined });
    const { needsAttentionIds } = await tablet.outbox.synchronize();

    // Shots 1 to 249 and 251 to 500 have to arrive although they were queued for the same game as
    // the refused one.
    expect(tablet.shotsOnServer(game)).toEqual(indexes(500).filter((index) => index !== 250));
    const refused = await tablet.outbox.findNeedsAttentionRequest({
      action: 'shots.batch',
      clientId: late.clientEventId,
    });
    expect(refused).toMatchObject({ lastErrorCode: 'shot_outside_game' });
    expect([...needsAttentionIds]).toEqual([refused?.id]);
    const query = { organizationId: arena.organizationId, locationIds: new Set([arena.locationId]) };
    expect(await tablet.outbox.loadLocalGameStatisticsRecovery(query)).toEqual([
      {
        locationId: arena.locationId,
        gameId: game.id,
        shotEvents: [late],
        shotAllowanceAdjustments: [],
        limitAllowanceAdjustments: [],
      },
    ]);
    // The recovery filters by location: the same refused shot must not turn up for another one.
    const elsewhere = { ...query, locationIds: new Set(['loc_north']) };
    expect(await tablet.outbox.loadLocalGameStatisticsRecovery(elsewhere)).toEqual([]);

    // Discarding also takes the shot out of the statistics, since these are built from the refused
    // entries. The fallback to 0 only satisfies the type; the checks above have shown that the
    // entry exists.
    await tablet.outbox.discardNeedsAttention([refused?.id ?? 0]);
    expect(await tablet.outbox.loadLocalGameStatisticsRecovery(query)).toEqual([]);
  });

  it('lets a damaged entry cost only itself, until its board tells the shot again', async () => {
    await cutOff();
    const shots = indexes(5).map((index) => tablet.shot(game, index));
    await Promise.all(shots.map((shot) => tablet.enqueueShot(game, shot)));
    // Index 2 of the array is shot 3, the number missing from the server below.
    const damaged = shots[2] as ShotEvent;
    await tablet.damageEntry(damaged.clientEventId);
    tablet.play({ outage: undefined });
    await tablet.outbox.synchronize();
    expect(tablet.shotsOnServer(game)).toEqual([1, 2, 4, 5]);

    // The same shot is accepted again under its old id. The damaged row may neither block it nor
    // be taken for different content.
    await tablet.enqueueShot(game, damaged);
    await tablet.outbox.synchronize();
    expect(tablet.shotsOnServer(game)).toEqual([1, 2, 3, 4, 5]);
  });

  it('keeps added limits that the server does not know, under the id of their event', async () => {
    await cutOff();
    const lane = game.lanes[0]?.id;
    // The numbers agree with each other: 1 shot left plus 5 added makes 6. The lane has no time
    // limit here, so both time values are null.
    const added = {
      game_id: game.id,
      game_lane_id: lane,
      client_event_id: 'added-1',
      shots_amount: 5,
      time_amount_ms: 0,
      remaining_shots_before: 1,
      remaining_shots_after: 6,
      remaining_time_before_ms: null,
      remaining_time_after_ms: null,
      reason: 'operator_correction',
      event_at: '2025-06-04T12:00:00.000Z',
    };
    await tablet.outbox.enqueueRequest({
      action: 'game.limitAllowance.add',
      clientId: 'added-1',
      eventAt: tablet.now,
      body: { ...arena.toParameters(), ...added },
    });
    tablet.play({ outage: undefined, fail: { 'game.limitAllowance.add': { status: 404, code: 'unknown_action' } } });
    await tablet.outbox.synchronize();
    const [recovery] = await tablet.outbox.loadLocalGameStatisticsRecovery({
      organizationId: arena.organizationId,
      locationIds: new Set([arena.locationId]),
    });
    // The request carries no `id` of its own. `added-1` comes from `client_event_id`, which the
    // recovery copies into the record.
    expect(recovery?.limitAllowanceAdjustments).toMatchObject([{ id: 'added-1', gameLaneId: lane, shotsAmount: 5 }]);
  });

  it.each<[string, Switches]>([
    ['answers 503 once', { fail: { 'game.pause': { status: 503, code: 'temporary_failure', times: 1 } } }],
    [
      'asks for patience',
      { fail: { 'game.pause': { status: 429, code: 'rate_limit_exceeded', details: { retry_after: 9 }, times: 1 } } },
    ],
    ['answers with a page of HTML', { fail: { 'game.pause': { status: 200, times: 1 } } }],
    ['carries the pause out and loses the answer', { lose: { 'game.pause': 1 } }],
    ['loses every first answer', { lose: { 'game.pause': 1, 'game.resume': 1, 'game.finish': 1 } }],
  ])('keeps pause, resume and finish in order when the server %s', async (_, fault) => {
    // In the cases with `lose` the server has acted although the tablet hears nothing. The
    // repeated request must then not pause, resume or finish the game a second time.
    tablet.play(fault);
    const transitions = ['game.pause', 'game.resume', 'game.finish'];
    for (const action of transitions) await tablet.enqueueTransition(game, action);
    // Four runs have to be enough even when the first answer to each of the three transitions is
    // lost.
    for (let run = 0; run < 4; run += 1) await tablet.outbox.synchronize();
    const carriedOut = tablet.server.world.audit.filter(({ entity }) => entity?.id === game.id);
    // An exact comparison with the server's audit, so a missing, doubled or swapped transition
    // fails the test.
    expect(carriedOut.map(({ action }) => action)).toEqual(['game.create', 'game.start', ...transitions]);
  });

  it('does not let the end of a game overtake its shots, unless the server cannot digest them for long', async () => {
    tablet.play({ fail: { 'shots.batch': { status: 500, code: 'internal_error' } } });
    await enqueueShots(game, 2);
    await tablet.enqueueTransition(game, 'game.finish');
    await tablet.outbox.synchronize();
    // After one failed run the end still waits behind the shots. Three more failures later it may
    // pass them, so that a fault in the shots does not keep the game open for good.
    expect(game.status).toBe('running');
    for (let run = 0; run < 3; run += 1) await tablet.outbox.synchronize();
    expect(game.status).toBe('finished');
    tablet.play({ fail: undefined });
    await tablet.outbox.synchronize();
    // The shots were put back, not dropped: they still arrive after the game has finished.
    expect(tablet.shotsOnServer(game)).toEqual([1, 2]);
  });

  it('asks an unreachable server once and condemns nothing', async () => {
    await cutOff();
    await enqueueShots(game, 3);
    await tablet.enqueueTransition(game, 'game.finish');
    const { server } = tablet;
    let asked = 0;
    // Put in place after the queueing, so it counts only the requests of the `synchronize` below.
    // It passes them on to the same server, where the outage still applies.
    tablet.platform.http.server = {
      handle: (request) => {
        asked += 1;
        return server.handle(request);
      },
    };
    const report = await tablet.outbox.synchronize();
    // Four entries wait, three shots and an end, but the first unanswered request has to stop the
    // run. Silence is no refusal, so none of them may need attention.
    expect(asked).toBe(1);
    expect(report).toMatchObject({ deliveredIds: new Set(), needsAttentionIds: new Set() });
  });

  it('does not ask for every single entry of a game that the server does not know', async () => {
    await cutOff();
    // Only the copy gets the unknown id. It lacks the prefix `cgm_`, so the delivery rules do not
    // treat the game as one that the server will learn of later.
    await enqueueShots({ ...game, id: 'gam_deleted' }, 400);
    tablet.play({ outage: undefined });
    const { needsAttentionIds } = await tablet.outbox.synchronize();
    expect(needsAttentionIds.size).toBe(400);
    // Two requests settle all 400 entries. Asking for each shot alone, as is needed to find a
    // single bad one, would be wasted when the game itself is unknown.
    expect(tablet.requestsOf('shots.batch')).toHaveLength(2);
  });

  it('keeps the hits of a game until the server has learned of it', async () => {
    // The prefix `cgm_` matters: with it, `game_not_found` counts as premature in the delivery
    // rules, and the entry waits instead of being refused.
    const localId = 'cgm_0123456789abcdef';
    const targetId = [...tablet.server.world.cabinets.values()][0]?.shelves[0]?.targets[0]?.id;
    const hit = { client_event_id: 'hit-1', target_id: targetId, event_at: new Date().toISOString() };
    const { id } = await tablet.outbox.enqueueRequest({
      action: 'target.hit.batch',
      clientId: 'hit-1',
      eventAt: tablet.now,
      body: { ...arena.toParameters(), game_id: localId, events: [hit] },
    });
    expect((await tablet.outbox.synchronize()).needsAttentionIds.size).toBe(0);
    // From here on the server can resolve the local id to a game, and the entry that waited is
    // delivered under its old outbox id.
    tablet.server.world.localIds.set(localId, game.id);
    expect([...(await tablet.outbox.synchronize()).deliveredIds]).toEqual([id]);
  });

  it('keeps everything when the session ends, for the next sign-in of the same user', async () => {
    await cutOff();
    await enqueueShots(game, 3);
    tablet.play({ outage: undefined });
    // The server ends the session, so the delivery fails for want of a sign-in. That says nothing
    // against the shots, and they must not be marked as refused.
    setSwitches(tablet.server.world, { session: 'revoke' });
    expect(await tablet.outbox.synchronize()).toMatchObject({ needsAttentionIds: new Set() });
    expect(tablet.session.state).toBe('signedOut');
    await tablet.session.login({ email: 'owner@range.test', password: SEED_PASSWORD });
    await tablet.outbox.synchronize();
    expect(tablet.shotsOnServer(game)).toEqual([1, 2, 3]);
  });
});

it('delivers each of a thousand shots once though the page is killed while it queues them', async () => {
  // Gives up the outbox from `beforeEach` and opens one on a database connection that the test can
  // kill.
  await tablet.outbox.close();
  const page = new KillableSqlite(tablet.platform.sqlite);
  await tablet.start(page);
  await cutOff();
  const shots = indexes(1000).map((index) => tablet.shot(game, index));
  const stored = new Set<number>();
  await new Promise<void>((killed) => {
    for (const shot of shots) {
      void tablet.enqueueShot(game, shot).then(() => {
        stored.add(shot.shotIndex);
        // The first confirmed write kills the page while others are still on their way. `stored`
        // holds just the shots whose queueing was confirmed.
        if (stored.size === 1) killed(page.kill());
      });
    }
  });
  // Guards the test itself: had all writes been confirmed before the kill, nothing would have been
  // interrupted.
  expect(stored.size).toBeLessThan(1000);

  await tablet.start();
  // The recorder hands over again whatever was not confirmed, and the batch around it.
  const again = shots.filter(({ shotIndex }) => !stored.has(shotIndex) || shotIndex % 2 === 0);
  // Covers the unconfirmed shots, some of which may be on disk all the same, and the confirmed
  // ones with an even index. Neither kind may be stored twice.
  await Promise.all(again.map((shot) => tablet.enqueueShot(game, shot)));
  // One batch reaches the server but its answer is lost, so the tablet has to send shots that the
  // server already holds. The second `resume` gives it the chance.
  tablet.play({ outage: undefined, lose: { 'shots.batch': 1 } });
  await tablet.outbox.resume();
  await tablet.outbox.resume();
  expect(tablet.shotsOnServer(game)).toEqual(indexes(1000));
  // Tells the shots again after their delivery. The server's list must stay at 1 to 1000, each
  // number once.
  await Promise.all(again.map((shot) => tablet.enqueueShot(game, shot)));
  await tablet.outbox.synchronize();
  expect(tablet.shotsOnServer(game)).toEqual(indexes(1000));
  // Nothing may be left over: a further run neither delivers anything nor meets a duplicate.
  expect(await tablet.outbox.synchronize()).toMatchObject({ deliveredIds: new Set(), duplicateIds: new Set() });
});
