/*
 * Drives the operations of a signed-in user against a simulated server world, with roles that
 * differ in their rights. A test opens operations that are ready, may tell the tablet to lose or
 * fail certain answers, and compares what the operations show with what the world holds. Two rules
 * recur: a repeated request has its effect once, and a change that succeeded stays a success even
 * if the list cannot be read afterwards.
 */
import { describe, expect, it } from 'vitest';
import { GameRuleOverrides, RangeGameDraft, RangeGameLaneDraft } from '@/features/range/domain';
import { SignedInTablet } from '../testing/signed-in-location';

/**
 * Two calls without an argument carry the same request id and so count as one request. A test that
 * wants a second game must pass another id.
 */
const draft = (clientRequestId = 'req_1') =>
  new RangeGameDraft({
    clientRequestId,
    rules: new GameRuleOverrides({ shotLimit: 5 }),
    lanes: [new RangeGameLaneDraft({ deviceId: 'dev_1', laneNumber: 1 })],
  });

describe('a game', () => {
  it('goes from its creation to its end, and the list follows', async () => {
    const operations = await (await SignedInTablet.of('operator')).openReady();
    const { gameId } = await operations.createGame(draft());
    // Looks the game up again at each call, because the list changes with every step.
    const shown = () => operations.games.find((game) => game.id === gameId)?.status;
    expect(shown()).toBe('created');
    await operations.startGame({ gameId, clientEventId: 'e1' });
    expect(shown()).toBe('running');
    await operations.pauseGame({ gameId, clientEventId: 'e2', payload: { emergency_reason: 'door' } });
    expect(shown()).toBe('paused');
    await operations.resumeGame({ gameId, clientEventId: 'e3' });
    const finish = { gameId, clientEventId: 'e4', reason: 'manual' };
    expect(await operations.finishGame(finish)).toMatchObject({ gameId, status: 'finished' });
    expect(shown()).toBe('finished');
    const detail = await operations.loadGameDetail(gameId);
    expect(detail.lanes.map((lane) => [lane.deviceId, lane.shotLimit])).toEqual([['dev_1', 5]]);

    // With the id of the first draft this would be a repetition of that creation, not a new game.
    const second = await operations.createGame(draft('req_2'));
    // The spread hands over the `gameId` of the creation result.
    await operations.cancelGame({ ...second, clientEventId: 'e5', payload: { reason: 'cancelled' } });
    expect(operations.games[0]?.status).toBe('cancelled');
  });

  it('is made and started once, whichever answer was lost', async () => {
    const tablet = await SignedInTablet.of('owner');
    const operations = await tablet.openReady();
    const games = tablet.world.games.size;
    // One answer to each of the two actions gets lost: the first call rejects, and the repetition
    // gets through.
    tablet.play({ lose: { 'game.create': 1, 'game.start': 1 } });
    await expect(operations.createGame(draft())).rejects.toMatchObject({ code: 'transport_error' });
    const { gameId } = await operations.createGame(draft());
    // Two calls of `createGame`, but one game more, since both carried "req_1".
    expect(tablet.world.games.size).toBe(games + 1);
    const start = { gameId, clientEventId: 'e1' };
    // The same event object is sent twice. Its unchanged `clientEventId` marks the second call as
    // a repetition, not as another start.
    await expect(operations.startGame(start)).rejects.toMatchObject({ code: 'transport_error' });
    expect((await operations.startGame(start)).status).toBe('running');
  });

  it('counts as created when only the new list is missing', async () => {
    const tablet = await SignedInTablet.of('owner');
    const operations = await tablet.openReady();
    const before = operations.games;
    // Only the reading of the list fails, the creation itself goes through. The caller must get
    // its game id, or it would take the game for not created.
    tablet.play({ fail: { 'game.list': { status: 503, code: 'temporary_failure' } } });
    expect((await operations.createGame(draft())).gameId).toMatch(/./);
    // Compares identity: the old array itself stays in place, not a rebuilt or emptied one.
    expect(operations.games).toBe(before);
    expect(operations.errorMessage).toBeUndefined();
  });

  it('is refused before any request without the right, and with a refusal of the server for the operator', async () => {
    const tablet = await SignedInTablet.of('tech');
    const technician = await tablet.openReady();
    const message = 'Недостаточно прав для управления играми.';
    const actions = await tablet.actionsDuring(() =>
      expect(technician.createGame(draft())).rejects.toMatchObject({ code: 'forbidden', message }),
    );
    // No action at all was sent, so the right is checked before the server is asked.
    expect(actions).toEqual([]);

    const operations = await (await SignedInTablet.of('owner')).openReady();
    const { gameId } = await operations.createGame(draft());
    // The game was created but never started, so the user has the right and the refusal is about
    // the state of the game.
    const finish = operations.finishGame({ gameId, clientEventId: 'e1', reason: 'manual' });
    await expect(finish).rejects.toMatchObject({ code: 'invalid_game_state' });
    expect(operations.errorMessage).toMatch(/./);
  });
});

it('refuses a second operation at once instead of queueing it', async () => {
  const tablet = await SignedInTablet.of('owner');
  const operations = await tablet.openReady();
  // Not awaited on purpose: the second operation has to arrive while this one is still running.
  const creation = operations.createGame(draft());
  const second = operations.openDeviceMaintenance({ deviceId: 'dev_2', reason: 'Смазка' });
  await expect(second).rejects.toMatchObject({
    code: 'operation_in_progress',
    message: 'Дождитесь завершения текущей операции.',
  });
  await creation;
  // Checked after the creation has ended, when a queued operation would have had its turn. The
  // board is still active, so the refused one was dropped.
  expect(tablet.world.devices.get('dev_2')?.status).toBe('active');
});

it('takes a board out of use and back', async () => {
  const tablet = await SignedInTablet.of('tech');
  const operations = await tablet.openReady();
  const board = () => operations.devices.find((device) => device.id === 'dev_2');
  // The reason is stored without its outer spaces, and a note of nothing but spaces becomes
  // undefined.
  const open = await operations.openDeviceMaintenance({ deviceId: 'dev_2', reason: ' Смазка ', note: ' ' });
  expect(open).toMatchObject({ status: 'open', reason: 'Смазка', note: undefined, deviceId: 'dev_2' });
  expect(board()).toMatchObject({ status: 'maintenance', readyForGame: false });
  await operations.closeDeviceMaintenance({ record: open, reason: 'Готово' });
  expect(board()).toMatchObject({ status: 'active', readyForGame: true });
  const { records } = await operations.listDeviceMaintenance();
  expect(records.find((record) => record.id === open.id)).toMatchObject({ status: 'closed', closeReason: 'Готово' });

  // As with games, the opened maintenance stands although the boards cannot be read again, and no
  // error is shown.
  tablet.play({ fail: { 'device.list': { status: 503, code: 'temporary_failure' } } });
  const again = operations.openDeviceMaintenance({ deviceId: 'dev_2', reason: 'Мотор' });
  expect(await again).toMatchObject({ status: 'open' });
  expect(operations.errorMessage).toBeUndefined();
});

describe('the audit log', () => {
  it('pages to its end without a gap or a repetition', async () => {
    const tablet = await SignedInTablet.of('admin');
    const operations = await tablet.openReady();
    const seen: string[] = [];
    // The body moves the offset on, and a page without `nextOffset` ends the loop. The test is
    // against undefined because the first offset, 0, is falsy.
    for (let offset: number | undefined = 0; offset !== undefined; ) {
      const page = await operations.listAudit(offset);
      seen.push(...page.events.map((event) => event.id));
      offset = page.nextOffset;
    }
    // With a short log the checks below would prove little about paging.
    expect(seen.length).toBeGreaterThan(100);
    expect(new Set(seen).size).toBe(seen.length);
    // Events without a location belong to the log of this one too. No repetition and an equal
    // count together mean that no event was left out.
    const here = tablet.world.audit.filter(
      (event) => event.locationId === undefined || event.locationId === 'loc_arena',
    );
    expect(seen).toHaveLength(here.length);
  });

  it('needs the right and the server, and leaves the message of operations alone', async () => {
    const operator = await (await SignedInTablet.of('operator')).openReady();
    await expect(operator.listAudit(0)).rejects.toMatchObject({ code: 'forbidden' });
    const tablet = await SignedInTablet.of('admin');
    const operations = await tablet.openReady();
    tablet.play({ outage: true });
    // The first call finds out that the server is away. The second is refused on that knowledge,
    // so the same call ends with another code.
    await expect(operations.listAudit(0)).rejects.toMatchObject({ code: 'transport_error' });
    await expect(operations.listAudit(0)).rejects.toMatchObject({ code: 'network_required' });
    // `listAudit` does not run as a mutation, so its failures reach the caller alone.
    expect(operations.errorMessage).toBeUndefined();
  });
});
