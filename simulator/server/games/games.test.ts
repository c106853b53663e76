/*
 * Drives the game, shot and statistics actions through a signed-in client, on a clock that the
 * tests move by hand. A new client and a reset clock precede each test, so ids such as order-1 can
 * recur without meeting an earlier game. Small builders make a valid order, shot or allowance, and
 * a test overrides single fields of them to reach the refusal it wants. Game changes carry a
 * client event id, which decides whether a call is a repeat or a new change.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { type Data, ARENA as scope, TestClient } from '../test-client';

/**
 * The early shot below replaces T12 in this instant, and the statistics period ends the next
 * midnight, so a new hour or day here must be matched in both.
 */
const start = new Date('2025-06-04T12:00:00Z');
let owner: TestClient;

beforeEach(async () => {
  // Only Date is faked. Real timers keep running, so awaited calls settle without being advanced
  // by hand.
  vi.useFakeTimers({ toFake: ['Date'], now: start });
  owner = await TestClient.signedIn();
});
afterEach(() => {
  vi.useRealTimers();
});

/**
 * Moves relative to the faked now: pass(5000) at 12:00:00 gives 12:00:05. Otherwise the time set
 * in beforeEach is the base.
 */
const pass = (ms: number) => vi.setSystemTime(Date.now() + ms);
const stamp = () => new Date().toISOString();

/**
 * Changes are spread last and replace whole top-level fields. Passing lanes drops the default
 * lane, and passing finance must bring both price and currency.
 */
function order(id: string, changes: object = {}) {
  return {
    ...scope,
    client_request_id: id,
    shot_limit: 10,
    finance: { price_amount_minor: 50_000, currency: 'RUB' },
    lanes: [{ device_id: 'dev_1', player_label: 'Гость' }],
    ...changes,
  };
}

/**
 * The default countdown of 3000 ms puts the start at 12:00:03. Moving on by 5000 ms leaves the
 * clock two seconds into play, so a shot stamped now falls inside the game. The detail is fetched
 * because the tests need the lanes with their ids.
 */
async function startedGame(id = 'order-1', changes?: object): Promise<Data> {
  const { game } = await owner.call('game.create', order(id, changes));
  await owner.call('game.start', { ...scope, game_id: game.id, client_event_id: `${id}-start` });
  pass(5000);
  return owner.call('game.detail', { ...scope, game_id: game.id });
}

/**
 * The id is what makes a call a repeat: the same id gets the earlier answer again, a new id asks
 * for a new change.
 */
const change = (action: string, game: Data, id: string, fields: object = {}) =>
  owner.call(`game.${action}`, { ...scope, game_id: game.id, client_event_id: id, ...fields });

/**
 * The event id comes from lane and index alone, while shot_at follows the clock. Building the same
 * shot again after time has passed gives other content under a known id, so tests that resend a
 * shot keep the object.
 */
function shot(lane: Data, index: number, fields: object = {}) {
  return {
    client_event_id: `shot-${lane.id}-${index}`,
    game_lane_id: lane.id,
    shot_index: index,
    shot_at: stamp(),
    ...fields,
  };
}

/**
 * The figures fit a lane with a limit of 10 and two shots fired: 10 - 2 = 8 remain before, and 8 +
 * 5 = 13 after. The times are null because the order sets no time limit.
 */
const addition = (game: Data, lane: Data) => ({
  ...scope,
  game_id: game.id,
  game_lane_id: lane.id,
  client_event_id: 'added-1',
  shots_amount: 5,
  time_amount_ms: 0,
  remaining_shots_before: 8,
  remaining_shots_after: 13,
  remaining_time_before_ms: null,
  remaining_time_after_ms: null,
  reason: 'operator_correction',
  event_at: stamp(),
});

describe('a game', () => {
  it('runs from its order to its end with shots, a pause and a correction', async () => {
    const { game, lanes } = await startedGame();
    const [lane] = lanes;
    // The order was started at 12:00:00, and the countdown of 3000 ms is added to that.
    expect(game).toMatchObject({ status: 'running', started_at: '2025-06-04T12:00:03.000Z', countdown_ms: 3000 });
    expect(game.finance).toMatchObject({ price_amount_minor: 50_000, payment_status: 'paid' });
    expect(lane).toMatchObject({ device_id: 'dev_1', lane_number: 1, shot_limit: 10, effective_shot_limit: 10 });

    await owner.call('shots.batch', { ...scope, game_id: game.id, events: [shot(lane, 1), shot(lane, 2)] });
    await change('pause', game, 'pause-1');
    pass(60_000);
    // Pausing a paused game changes nothing. The pause still counts from pause-1, so resuming now
    // must give 60,000 ms; were the pause begun anew here, it would give 0.
    await change('pause', game, 'pause-2');
    await change('resume', game, 'resume-1');
    await owner.call('game.limitAllowance.add', addition(game, lane));
    const finished = await change('finish', game, 'finish-1', { reason: 'manual' });
    expect(finished.game.status).toBe('finished');

    const detail = await owner.call('game.detail', { ...scope, game_id: game.id });
    expect(detail.game).toMatchObject({
      status: 'finished',
      end_reason: 'manual',
      pause_accumulated_ms: 60_000,
      shots_count: 2,
      extra_shots_granted: 5,
      is_modified: true,
    });
    // The order's 10 shots and the 5 added make 15; the lane's own shot_limit is not what grows.
    expect(detail.lanes[0]).toMatchObject({ status: 'finished', shots_count: 2, effective_shot_limit: 15 });
    expect(detail.limit_allowance_adjustments).toMatchObject([{ id: 'added-1', shots_amount: 5 }]);
    // Seven changes were asked for but six are logged, as the second pause changed nothing. The
    // answer is sorted, so the expected names must stand in alphabetical order.
    const { events } = await owner.call('audit.list', { ...scope, limit: 6, offset: 0 });
    expect(events.map((event: Data) => event.action).sort()).toEqual(
      ['create', 'finish', 'pause', 'resume', 'shotAllowance.add', 'start'].map((name) => `game.${name}`),
    );
  });

  it('is made once, whatever a repeated order says', async () => {
    const first = await owner.call('game.create', order('order-1'));
    // The other limit shows that the request id alone decides: no second game is made, and the
    // first is given back unchanged.
    const again = await owner.call('game.create', order('order-1', { shot_limit: 99 }));
    expect(again).toEqual({ game: first.game, duplicate: true });
  });

  it('gives every lane a number of its own', async () => {
    // The second lane asks for 2 and keeps it although it comes later in the list. The first and
    // third ask for nothing and get 1 and 3 around it.
    const lanes = [{ device_id: 'dev_2' }, { device_id: 'dev_1', lane_number: 2 }, { device_id: 'dev_3' }];
    const { lanes: made } = await startedGame('order-1', { lanes });
    expect(made.map((lane: Data) => lane.lane_number)).toEqual([1, 2, 3]);
  });

  it('starts only on boards that no other game holds', async () => {
    const { game } = await startedGame('order-1');
    // An order for a board in use is accepted, because boards are checked at the start and not at
    // the order. Finishing the first game frees the board for the same order.
    const next = (await owner.call('game.create', order('order-2'))).game;
    await expect(change('start', next, 'start-2')).rejects.toMatchObject({ code: 'device_busy' });
    await change('finish', game, 'finish-1', { reason: 'manual' });
    await expect(change('start', next, 'start-3')).resolves.toMatchObject({ game: { status: 'running' } });
  });

  it('answers a repeated finish as before and refuses a new one', async () => {
    const { game } = await startedGame();
    const answer = await change('finish', game, 'finish-1', { reason: 'manual' });
    // A finish run again would be refused, since the game is no longer running or paused. The
    // equal answer shows that the repeat does not reach that check.
    expect(await change('finish', game, 'finish-1', { reason: 'manual' })).toEqual(answer);
    await expect(change('finish', game, 'finish-2', { reason: 'manual' })).rejects.toMatchObject({
      code: 'invalid_game_state',
    });
    await expect(change('resume', game, 'resume-1')).rejects.toMatchObject({ code: 'invalid_game_state' });
  });

  // Each row spoils one field of a valid order, so the expected code can only come from that
  // field. The order has no time limit, so without shot_limit nothing would end the game.
  it.each([
    ['an unknown board', { lanes: [{ device_id: 'dev_99' }] }, 'device_not_found'],
    ['a board of another location', { lanes: [{ device_id: 'dev_6' }] }, 'device_not_bound_here'],
    ['one board twice', { lanes: [{ device_id: 'dev_1' }, { device_id: 'dev_1' }] }, 'bad_request'],
    ['no limit', { shot_limit: null }, 'bad_request'],
    ['a price in no currency', { finance: { price_amount_minor: 1, currency: 'rubles' } }, 'bad_request'],
  ])('is not made with %s', async (_, changes, code) => {
    await expect(owner.call('game.create', order('order-1', changes))).rejects.toMatchObject({ code });
  });

  it('is not for technicians', async () => {
    // Sharing the owner's server puts the technician in the same world; a sign-in without it would
    // get another one.
    const technician = await TestClient.signedIn('tech@range.test', owner.server);
    await expect(technician.call('game.create', order('order-1'))).rejects.toMatchObject({ code: 'forbidden' });
  });
});

describe('queued shots', () => {
  const send = (game: Data, events: object[]) => owner.call('shots.batch', { ...scope, game_id: game.id, events });
  const stored = async (game: Data) => (await owner.call('stats.shots', { ...scope, game_id: game.id })).shots;

  it('are taken all or not at all, and once, hours later too', async () => {
    const { game, lanes } = await startedGame();
    const batch = [shot(lanes[0], 1), shot(lanes[0], 2)];
    // Dated 11:00, an hour before the game. The two good shots sent along must not be stored
    // either, which the empty list then shows.
    const tooEarly = shot(lanes[0], 3, { shot_at: start.toISOString().replace('T12', 'T11') });
    await expect(send(game, [...batch, tooEarly])).rejects.toMatchObject({ code: 'shot_outside_game' });
    expect(await stored(game)).toEqual([]);

    expect(await send(game, batch)).toEqual({ inserted: 2, duplicates: 0, duplicate: false });
    await change('finish', game, 'finish-1', { reason: 'manual' });
    pass(5 * 3_600_000);
    await owner.signIn('owner@range.test');
    // It arrives five hours after the finish but bears the time of the second shot. The time of
    // firing decides whether a shot belongs to the game, not the time of arrival.
    const late = shot(lanes[0], 3, { shot_at: batch[1]?.shot_at });
    expect(await send(game, [...batch, late])).toEqual({ inserted: 1, duplicates: 2, duplicate: false });
    expect(await stored(game)).toHaveLength(3);
  });

  // Each row is laid over a shot already stored. The first and third take a new event id, so that
  // they are not compared with the known shot; the second keeps the id and alters the content.
  it.each([
    ['the index of another shot', { client_event_id: 'other' }, 'shot_index_conflict'],
    ['other content under a known id', { battery_mv: 7000 }, 'idempotency_conflict'],
    ['a lane of another game', { client_event_id: 'other', game_lane_id: 'lan_arena_1_1' }, 'bad_request'],
  ])('are refused with %s', async (_, changes, code) => {
    const { game, lanes } = await startedGame();
    const first = shot(lanes[0], 1);
    await send(game, [first]);
    await expect(send(game, [{ ...first, ...changes }])).rejects.toMatchObject({ code });
  });

  it('take the hits of targets, before or after their own arrival, once each', async () => {
    const { game, lanes } = await startedGame();
    const hit = (id: string, event: object, target = 'tgt_1_1_1') => ({
      client_event_id: id,
      target_id: target,
      shot_client_event_id: (event as Data).client_event_id,
      event_at: stamp(),
    });
    const [first, second] = [shot(lanes[0], 1), shot(lanes[0], 2)];
    await send(game, [first]);
    // The first hit finds its shot stored. The second comes before its shot and waits until that
    // is sent. The third reports the first shot from another target and must change neither its
    // target nor its score, so two hits remain.
    const events = [hit('hit-1', first), hit('hit-2', second), hit('hit-3', first, 'tgt_1_1_2')];
    await owner.call('target.hit.batch', { ...scope, game_id: game.id, events });
    await send(game, [second]);
    expect(await stored(game)).toMatchObject([
      { hit: true, score: 1, target_id: 'tgt_1_1_1' },
      { hit: true, score: 1, target_id: 'tgt_1_1_1' },
    ]);
    const detail = await owner.call('game.detail', { ...scope, game_id: game.id });
    expect(detail.game).toMatchObject({ hits_count: 2, score_total: 2 });
  });
});

describe('statistics', () => {
  // The end is not included, but midnight of 5 June still takes in the games that a test starts at
  // noon on the 4th.
  const period = { from: '2025-05-01T00:00:00Z', to: '2025-06-05T00:00:00Z' };

  async function allGames(location_id: string): Promise<Data[]> {
    const games: Data[] = [];
    // Follows next_offset until a page has none, so the sums cover all games and not just the
    // first hundred.
    for (let offset: number | undefined = 0; offset !== undefined; ) {
      const page: Data = await owner.call('game.list', { ...scope, location_id, limit: 100, offset });
      games.push(...page.games);
      offset = page.pagination.next_offset;
    }
    return games;
  }

  it('agree with the games and shots; nobody pays for a game without a shot', async () => {
    // Started and then cancelled without a shot, this game counts among the games but not in the
    // finance figures, hence games.length - 1 below.
    const { game: mistake } = await startedGame('mistake');
    await change('cancel', mistake, 'cancel-1');
    const sum = (rows: Data[], key: string) => rows.reduce((total, row) => total + row[key], 0);
    const games = [...(await allGames('loc_arena')), ...(await allGames('loc_north'))];
    const { summary, finance } = await owner.call('stats.summary', { organization_id: 'org_demo', ...period });
    // The summary names no location, so it must equal the sums over both locations' lists.
    expect(summary).toMatchObject({
      games: games.length,
      locations: 2,
      shots: sum(games, 'shots_count'),
      hits: sum(games, 'hits_count'),
      extra_shots_granted: sum(games, 'extra_shots_granted'),
    });
    expect(finance.currencies.map((line: Data) => line.currency)).toEqual(['RUB', 'USD']);
    expect(sum(finance.currencies, 'games')).toBe(games.length - 1);
    // The paging test below needs a game with exactly 500 shots.
    expect(games.some((game) => game.shots_count === 500)).toBe(true);
    for (const game of games) {
      const { shots_count, started_at, ended_at } = game;
      const rows = owner.server.world.shots.filter((row) => row.gameId === game.id);
      expect(rows).toHaveLength(shots_count);
      // The cancelled game has no rows and passes, since every holds for an empty list.
      expect(rows.every((row) => row.shotAt >= Date.parse(started_at) && row.shotAt <= Date.parse(ended_at))).toBe(
        true,
      );
    }
  });

  it('give every full page of shots a next one', async () => {
    // Its 500 shots fill one page of the largest size exactly. The page therefore names a cursor
    // although nothing follows, and the next one is empty and names none.
    const marathon = (await allGames('loc_arena')).find((game) => game.shots_count === 500);
    const ask = { ...scope, game_id: marathon.id, limit: 500 };
    const first = await owner.call('stats.shots', ask);
    expect(first.shots).toHaveLength(500);
    expect(first.next_after_id).toBe(first.shots.at(-1).id);
    expect(await owner.call('stats.shots', { ...ask, after_id: first.next_after_id })).toEqual({ shots: [] });
  });
});

it('keeps worlds apart', async () => {
  await owner.call('game.create', order('order-1'));
  // The same address signs in without a server to share, so it gets a world of its own, where
  // order-1 is still unused.
  const other = await TestClient.signedIn('owner@range.test');
  expect((await other.call('game.create', order('order-1'))).duplicate).toBe(false);
});
