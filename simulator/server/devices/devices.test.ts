/*
 * Drives the device actions through a test client and checks answers, refusal codes, binding
 * versions, and audit and history entries. The expected values rest on the seeded boards; dev_4,
 * for instance, starts at version 1. Within a test the order of calls matters, because a binding
 * change raises the version that the next change has to name. Request ids are repeated or changed
 * on purpose, to hit or avoid the handling of repeated requests.
 */
import { describe, expect, it } from 'vitest';
import { ARENA, type Data, NORTH, TestClient } from '../test-client';

async function listed(client: TestClient, scope = ARENA): Promise<Data[]> {
  return (await client.call('device.list', scope)).devices;
}

/**
 * Gives undefined when the location does not list the board, which is how a test sees that a
 * detached board is gone.
 */
async function board(client: TestClient, id: string, scope = ARENA): Promise<Data> {
  return (await listed(client, scope)).find((device) => device.id === id);
}

describe('a board that is switched on at "Арена"', () => {
  // A row holds the number in the serial, the expected state and the flags that come with it.
  // Number 99 is not one of the eight simulated boards and resolves like the free board 4.
  it.each([
    [1, 'bound_here', {}],
    [4, 'unbound', { can_bind: true, auto_bind_allowed: true }],
    [5, 'unassigned_same_organization', { can_bind: true, auto_bind_allowed: false }],
    [6, 'bound_same_org_other_location', { can_move: true, current_location: { id: 'loc_north', name: 'Север' } }],
    [7, 'bound_other_organization', { can_bind: false, can_move: false }],
    [8, 'handover_pending', { claim_methods: ['code', 'qr'] }],
    [99, 'unbound', { can_bind: true, auto_bind_allowed: true }],
  ])('number %i resolves to %s', async (number, state, flags) => {
    const client = await TestClient.signedIn('tech@range.test');
    // Board 4 is asked for as plx-0004, so the lower case also checks that serials match
    // regardless of case.
    const serial_number = `plx-${String(number).padStart(4, '0')}`;
    const { binding } = await client.call('device.resolve', { ...ARENA, serial_number });
    expect(binding).toMatchObject({ state, ...flags });
  });

  // The refusals come from requireBindable, which tests for a pending handover first, so board 8
  // gets that code whichever organisation holds it.
  it.each([
    ['PLX-0006', 'device_bound_other_location'],
    ['PLX-0007', 'device_owned_by_other_organization'],
    ['PLX-0008', 'device_handover_pending'],
  ])('%s cannot be bound: %s', async (serial_number, code) => {
    const client = await TestClient.signedIn();
    const request = { ...ARENA, serial_number, client_request_id: 'b-1' };
    await expect(client.call('device.bind', request)).rejects.toMatchObject({ status: 409, code });
  });
});

it('binds a board once for one request, and again after it was detached', async () => {
  const client = await TestClient.signedIn();
  const bind = { ...ARENA, serial_number: 'PLX-0004', display_name: 'Kelo 4', client_request_id: 'same-id' };
  const { device } = await client.call('device.bind', bind);
  expect(device).toMatchObject({ id: 'dev_4', binding_state: 'bound', binding_version: 2, display_name: 'Kelo 4' });
  // The same request again must not rebind the board: the version stays at 2 instead of rising to
  // 3.
  expect((await client.call('device.bind', bind)).device.binding_version).toBe(2);

  const detach = {
    ...ARENA,
    device_id: 'dev_4',
    expected_binding_version: 2,
    reason: 'Отвязка устройства от точки',
    client_request_id: 'detach-id',
  };
  const detached = await client.call('device.detach', detach);
  expect(detached).toMatchObject({
    detached: true,
    duplicate: false,
    device: { binding_state: 'unassigned', binding_version: 3, organization_id: 'org_demo' },
  });
  expect(detached.device.location_id).toBeUndefined();
  // The detach handler itself writes duplicate as false, so true shows that this answer came from
  // the handling of a repeated request.
  expect((await client.call('device.detach', detach)).duplicate).toBe(true);
  // The board still belongs to the organisation but has no location, so the list of "Арена" drops
  // it.
  expect(await board(client, 'dev_4')).toBeUndefined();

  // The id was used before, yet the board is bound afresh because it no longer stands at the
  // location. The versions run 1 at the start, 2 bound, 3 detached, 4 bound again.
  expect((await client.call('device.bind', bind)).device.binding_version).toBe(4);
  const { events } = await client.call('audit.list', ARENA);
  // Newest first. The second binding is logged as an attach because the detached board still
  // belonged to the organisation; the first one brought it in from outside.
  expect(events.slice(0, 3).map((event: Data) => event.action)).toEqual([
    'device.attach',
    'device.detach',
    'device.bind',
  ]);
});

it('moves a board with a known version, and clears its lane', async () => {
  const client = await TestClient.signedIn('tech@range.test');
  const move = {
    organization_id: 'org_demo',
    from_location_id: 'loc_north',
    to_location_id: 'loc_arena',
    device_id: 'dev_6',
    expected_binding_version: 1,
    reason: 'Перенос оборудования',
    client_request_id: 'm-1',
  };
  // With this switch the board's version changes under the client: the move that names 1 is
  // refused, the one that names 2 passes and leaves the board at 3.
  await client.control('POST', 'switches', { conflict: 'binding' });
  await expect(client.call('device.move', move)).rejects.toMatchObject({ code: 'binding_version_conflict' });
  const moved = await client.call('device.move', { ...move, expected_binding_version: 2, client_request_id: 'm-2' });
  expect(moved).toMatchObject({ moved: true, device: { location_id: 'loc_arena', binding_version: 3 } });
  // The lane was a number at "Север" and does not travel with the board. It survives in the
  // history entry, where the from side still has lane 1.
  expect((await board(client, 'dev_6')).lane_number).toBeUndefined();
  const { history } = await client.call('device.ownership.history', { ...ARENA, device_id: 'dev_6' });
  expect(history[0]).toMatchObject({
    event_type: 'move',
    from: { external: false, location: { name: 'Север' }, lane_number: 1 },
    to: { location: { name: 'Арена' } },
    actor: { display_name: 'Тимур Волков' },
  });
});

describe('a handover', () => {
  // The code is typed in lower case and without dashes, which the comparison has to ignore.
  // Several tests claim this same handover, so each of them needs it unused at its start.
  const claim = { ...ARENA, handover_id: 'dho_demo', claim_code: 'kelodemo0001', client_request_id: 'h-1' };

  it('is accepted by the code, however it is typed', async () => {
    const client = await TestClient.signedIn();
    const { device } = await client.call('device.handover.accept', claim);
    expect(device).toMatchObject({ id: 'dev_8', location_id: 'loc_arena', binding_state: 'bound' });
    expect(await board(client, 'dev_8')).toMatchObject({ ready_for_game: true });
    // A new request id keeps this from counting as a repeat of h-1, so the used state of the
    // handover is what refuses it.
    const again = { ...claim, client_request_id: 'h-2' };
    await expect(client.call('device.handover.accept', again)).rejects.toMatchObject({ code: 'handover_already_used' });
  });

  it('locks after three wrong codes, also for the right one', async () => {
    const client = await TestClient.signedIn();
    // The request id stays the same in all three rounds and the count still falls, so a refused
    // request is not treated as done. The third failure leaves 3 - 3 = 0 attempts.
    for (const remaining_attempts of [2, 1, 0])
      await expect(client.call('device.handover.accept', { ...claim, claim_code: 'WRONG' })).rejects.toMatchObject({
        code: 'handover_code_invalid',
        details: { remaining_attempts },
      });
    // The lock is tested before the code is compared, so the right code no longer helps.
    await expect(client.call('device.handover.accept', claim)).rejects.toMatchObject({ code: 'handover_locked' });
  });

  // These handovers are refused before any code is compared, so it does not matter that the code
  // sent is the one for dho_demo.
  it.each([
    ['dho_expired', 'handover_expired'],
    ['dho_used', 'handover_already_used'],
    ['dho_locked', 'handover_locked'],
    ['dho_other', 'handover_target_mismatch'],
  ])('%s is refused: %s', async (handover_id, code) => {
    const client = await TestClient.signedIn();
    await expect(client.call('device.handover.accept', { ...claim, handover_id })).rejects.toMatchObject({ code });
  });

  it('is for owners only', async () => {
    // This user may move boards, as an earlier test shows, but accepting a handover asks for the
    // own right instead of the equipment right.
    const client = await TestClient.signedIn('tech@range.test');
    await expect(client.call('device.handover.accept', claim)).rejects.toMatchObject({ code: 'forbidden' });
  });
});

it('keeps lane numbers apart and a repair open, whatever an old console sends', async () => {
  const client = await TestClient.signedIn();
  // Lane 2 is already held by another board of the location, and the refusal comes before any
  // field is written.
  const update = { ...ARENA, device_id: 'dev_1', display_name: 'Первый', lane_number: 2, status: 'active' };
  await expect(client.call('device.update', update)).rejects.toMatchObject({ code: 'lane_already_used' });

  const repair = { ...ARENA, device_id: 'dev_1', operation: 'open', reason: 'Чистка' };
  const { maintenance } = await client.call('device.maintenance.update', { ...repair, client_request_id: 'r-1' });
  expect(await board(client, 'dev_1')).toMatchObject({
    status: 'maintenance',
    game_readiness: { ready: false, reasons: [{ code: 'device_in_maintenance' }] },
  });
  // A fresh request id makes this a second attempt to open a repair rather than a repeat of r-1.
  await expect(client.call('device.maintenance.update', { ...repair, client_request_id: 'r-2' })).rejects.toMatchObject(
    { code: 'maintenance_already_open' },
  );
  // The update still sends the status active, but the open repair keeps the board in maintenance
  // while the new name is taken. A lane of null is accepted and means no lane.
  await client.call('device.update', { ...update, lane_number: null });
  expect(await board(client, 'dev_1')).toMatchObject({ status: 'maintenance', display_name: 'Первый' });

  const close = { ...repair, operation: 'close', maintenance_id: maintenance.id };
  // A new repair has version 1, so naming 7 is refused and leaves the repair open for the correct
  // close below.
  await expect(
    client.call('device.maintenance.update', { ...close, expected_version: 7, client_request_id: 'r-3' }),
  ).rejects.toMatchObject({ code: 'version_conflict' });
  await client.call('device.maintenance.update', { ...close, expected_version: 1, client_request_id: 'r-4' });
  expect(await board(client, 'dev_1')).toMatchObject({ status: 'active', ready_for_game: true });
});

it('shows why the boards of "Север" are not ready', async () => {
  const client = await TestClient.signedIn();
  const devices = await listed(client, NORTH);
  // Only the first reason of a board is compared, and undefined stands for a board that is ready.
  // The order is that of the world's device table.
  expect(devices.map((device) => device.game_readiness.reasons[0]?.code)).toEqual([
    undefined,
    'device_in_maintenance',
    'device_disabled',
    'device_handover_pending',
  ]);
  const { maintenance, pagination } = await client.call('device.maintenance.list', { ...NORTH, status: 'open' });
  // Matching against an array also fixes its length, so exactly one open repair is expected here.
  expect(maintenance).toMatchObject([{ overdue: true, device: { display_name: 'Привод 2' } }]);
  expect(pagination).toMatchObject({ offset: 0, has_more: false });
});
