/*
 * Tests how RangeOperationsController binds, detaches, moves, takes over and edits boards, against
 * a simulated server whose records and faults are reached through tablet.world and tablet.play().
 * A typical test opens a tablet as a user with certain rights, brings a board into some state, and
 * compares the outcome with the controller's list and the server's record. A board that needs a
 * person's decision leaves a pending resolution, which is then the argument for binding or moving
 * it by hand. The first table shows which situation each board number starts in.
 */
import { describe, expect, it } from 'vitest';
import {
  RangeDeviceBinding,
  RangeDeviceHandoverClaim,
  type RangeDeviceResolution,
  RangeDeviceUpdate,
} from '@/features/range/domain';
import { north, SignedInTablet } from '../testing/signed-in-location';
import type { RangeOperationsController } from './operations-controller';

/**
 * The serials are in lower case while lookups below use PLX-0005, so the tests also rely on
 * serials matching whatever their case.
 */
const boardNumber = (number: number) =>
  new RangeDeviceBinding({ serialNumber: `plx-000${number}`, displayName: `Kelo ${number}` });

function pending(operations: RangeOperationsController, serial: string): RangeDeviceResolution {
  // Looked up anew at each call, which matters after a conflict has replaced the resolution.
  const resolution = operations.pendingResolutionForSerial(serial);
  if (!resolution) throw new Error(`Nothing is pending for ${serial}`);
  return resolution;
}

function listed(operations: RangeOperationsController, id: string) {
  const device = operations.devices.find((each) => each.id === id);
  if (!device) throw new Error(`${id} is not listed`);
  return device;
}

describe('a board that connects', () => {
  it.each([
    [1, 'alreadyBound'],
    [4, 'bound'],
    [5, 'requiresManualBind'],
    [6, 'requiresMove'],
    [7, 'ownedByOtherOrganization'],
    [8, 'handoverPending'],
    [9, 'bound'],
  ])('number %i: %s', async (number, outcome) => {
    const operations = await (await SignedInTablet.of('tech')).openReady();
    const { serialNumber } = boardNumber(number);
    expect((await operations.ensureDeviceBound(boardNumber(number))).outcome).toBe(outcome);
    // A board must be either listed or pending, not both and not neither: 5 to 8 leave a
    // resolution behind, while 1, 4 and 9 do not.
    const isHere = outcome === 'alreadyBound' || outcome === 'bound';
    expect(operations.pendingResolutionForSerial(serialNumber) === undefined).toBe(isHere);
    expect(operations.devices.some((device) => device.serialNumber.toLowerCase() === serialNumber)).toBe(isHere);
  });

  it('is bound once, also when the answer was lost', async () => {
    const tablet = await SignedInTablet.of('owner');
    const operations = await tablet.openReady();
    // The server binds the board, but the first answer is lost. The second call finds it bound,
    // and version 2 shows that the repeat did not bind it again.
    tablet.play({ lose: { 'device.bind': 1 } });
    expect((await operations.ensureDeviceBound(boardNumber(4))).outcome).toBe('retryableFailure');
    expect(operations.errorMessage).toBeUndefined();
    expect((await operations.ensureDeviceBound(boardNumber(4))).outcome).toBe('alreadyBound');
    expect(tablet.world.devices.get('dev_4')?.bindingVersion).toBe(2);
  });

  it('stays, though a list from before arrives after it', async () => {
    const tablet = await SignedInTablet.of('owner');
    const operations = await tablet.openReady();
    tablet.play({ delay: { 'device.list': 300 } });
    const asked = tablet.world.requests.length;
    const refresh = operations.refresh();
    const isAsked = () => tablet.world.requests.slice(asked).some(({ action }) => action === 'device.list');
    // The list must be on its way before the binding starts, so that it is older than the binding.
    // The delay is then lifted for later requests, while the slow list can still arrive last.
    await expect.poll(isAsked, { interval: 1 }).toBe(true);
    tablet.play({ delay: {} });
    await operations.ensureDeviceBound(boardNumber(4));
    await refresh;
    expect(listed(operations, 'dev_4')).toMatchObject({ bindingState: 'bound' });
  });

  it('keeps nobody from working while the server is asked about it', async () => {
    const operations = await (await SignedInTablet.of('owner')).openReady();
    // Not awaited: the detach has to succeed while the question about board 4 is still open.
    const binding = operations.ensureDeviceBound(boardNumber(4));
    await operations.detachDevice(listed(operations, 'dev_1'));
    expect((await binding).outcome).toBe('bound');
  });

  it('lets a person go first who waits, before the next board is asked about', async () => {
    const tablet = await SignedInTablet.of('owner');
    const operations = await tablet.openReady();
    tablet.play({ delay: { 'device.resolve': 100 } });
    const binding = operations.ensureDeviceBound(boardNumber(4));
    // Asked for while board 4 is being resolved. Once that ends this work takes its turn, so board
    // 9 is answered busy until the work is done.
    const work = operations.loadGameDetail(operations.games[0]?.id ?? '');
    await binding;
    expect((await operations.ensureDeviceBound(boardNumber(9))).outcome).toBe('busy');
    await work;
    expect((await operations.ensureDeviceBound(boardNumber(9))).outcome).toBe('bound');
  });

  it('waits while another operation runs, unless it is already listed', async () => {
    const operations = await (await SignedInTablet.of('owner')).openReady();
    const other = operations.loadGameDetail(operations.games[0]?.id ?? '');
    expect((await operations.ensureDeviceBound(boardNumber(4))).outcome).toBe('busy');
    // Answered from the list without a mutation of its own, hence game.detail is still the active
    // one.
    expect((await operations.ensureDeviceBound(boardNumber(2))).outcome).toBe('alreadyBound');
    expect(operations.activeMutation).toBe('game.detail');
    await other;
    expect(operations.isMutating).toBe(false);
  });

  it('stays as it is where the user may not bind, or the server refuses', async () => {
    const operator = await (await SignedInTablet.of('operator')).openReady();
    expect(await operator.ensureDeviceBound(boardNumber(4))).toMatchObject({
      outcome: 'terminalFailure',
      error: { code: 'forbidden' },
    });
    const tablet = await SignedInTablet.of('owner');
    const operations = await tablet.openReady();
    // The status alone does not decide: 404 with device_not_found may be tried again, while 404
    // with unknown_action is final.
    tablet.play({ fail: { 'device.resolve': { status: 404, code: 'device_not_found', times: 1 } } });
    expect((await operations.ensureDeviceBound(boardNumber(4))).outcome).toBe('retryableFailure');
    tablet.play({ fail: { 'device.resolve': { status: 404, code: 'unknown_action' } } });
    expect((await operations.ensureDeviceBound(boardNumber(4))).outcome).toBe('terminalFailure');
  });

  it('that somebody else bound meanwhile is left to a person', async () => {
    const tablet = await SignedInTablet.of('owner');
    const operations = await tablet.openReady();
    // The delay leaves time to change the server's record between the call and the answer, as a
    // binding made at another location would.
    tablet.play({ delay: { 'device.resolve': 20 } });
    const binding = operations.ensureDeviceBound(boardNumber(4));
    Object.assign(tablet.world.devices.get('dev_4') ?? {}, {
      organizationId: 'org_demo',
      locationId: 'loc_north',
      bindingState: 'bound',
    });
    expect((await binding).outcome).toBe('requiresMove');
  });
});

describe('a detached board', () => {
  it('leaves the list, does not bind itself, and comes back as often as an operator wants', async () => {
    const tablet = await SignedInTablet.of('tech');
    const operations = await tablet.openReady();
    // Each change of the binding raises the version by one. From 1, round 0 detaches to 2 and
    // binds to 3, and round 1 goes on to 4 and 5, which is 3 + 2 * round.
    for (let round = 0; round < 2; round += 1) {
      await operations.detachDevice(listed(operations, 'dev_2'));
      expect(operations.devices).toHaveLength(2);
      // The query has a leading space and lower case on purpose: the set must find a serial by its
      // normalised form.
      expect(operations.detachedSerials.has(' plx-0002')).toBe(true);
      expect(tablet.world.devices.get('dev_2')?.locationId).toBeUndefined();

      const back = await operations.bindDeviceHere(pending(operations, 'PLX-0002'));
      expect(back).toMatchObject({ id: 'dev_2', bindingVersion: 3 + 2 * round });
      expect(operations.detachedSerials.size).toBe(0);
      expect(operations.pendingDeviceResolutions).toEqual([]);
    }
    const binds = tablet.world.requests.filter((request) => request.action === 'device.bind');
    expect(new Set(binds.map(({ fields }) => (fields as { client_request_id: string }).client_request_id)).size).toBe(
      2,
    );
  });

  it('is bound once when the answer to the operator was lost', async () => {
    const tablet = await SignedInTablet.of('owner');
    const operations = await tablet.openReady();
    await operations.ensureDeviceBound(boardNumber(5));
    tablet.play({ lose: { 'device.bind': 1 } });
    // One resolution serves both tries, and the board ends at version 2, so the repeat did not
    // bind it a second time.
    const resolution = pending(operations, 'PLX-0005');
    await expect(operations.bindDeviceHere(resolution)).rejects.toMatchObject({ code: 'transport_error' });
    expect(await operations.bindDeviceHere(resolution)).toMatchObject({ id: 'dev_5', bindingVersion: 2 });
  });

  it('counts as detached also when the new list does not arrive', async () => {
    const tablet = await SignedInTablet.of('owner');
    const operations = await tablet.openReady();
    // The detach itself succeeds and the list after it fails, so the controller has to take the
    // board out of its own three, leaving two.
    tablet.play({ fail: { 'device.list': { status: 503, code: 'temporary_failure' } } });
    await operations.detachDevice(listed(operations, 'dev_1'));
    expect(operations.devices).toHaveLength(2);
    expect(operations.errorMessage).toBeUndefined();
  });

  it('that changed hands before is shown as it is now', async () => {
    const tablet = await SignedInTablet.of('owner');
    const operations = await tablet.openReady();
    const device = listed(operations, 'dev_1');
    // The device read before still has the old version, so the server answers 409. The board
    // leaves the list but does not count as detached, because this detach did not take effect.
    Object.assign(tablet.world.devices.get('dev_1') ?? {}, { locationId: 'loc_north', bindingVersion: 2 });
    await expect(operations.detachDevice(device)).rejects.toMatchObject({ statusCode: 409 });
    expect(operations.devices).toHaveLength(2);
    expect(operations.detachedSerials.size).toBe(0);
  });

  it('needs the server and a known version', async () => {
    const tablet = await SignedInTablet.of('owner');
    const operations = await tablet.openReady();
    Object.assign(tablet.world.devices.get('dev_1') ?? {}, { bindingVersion: undefined });
    await operations.refresh();
    await expect(operations.detachDevice(listed(operations, 'dev_1'))).rejects.toMatchObject({
      code: 'binding_version_required',
    });
    // A refresh during the outage does not reject and the list stays usable. Board 2 still has its
    // version, so what stops its detach is the missing network.
    tablet.play({ outage: true });
    await operations.refresh();
    await expect(operations.detachDevice(listed(operations, 'dev_2'))).rejects.toMatchObject({
      code: 'network_required',
      message: 'Для отвязки устройства от точки подключитесь к интернету.',
    });
  });
});

it('a board of another location moves here, unless its binding changed meanwhile', async () => {
  const tablet = await SignedInTablet.of('tech');
  const operations = await tablet.openReady();
  await operations.ensureDeviceBound(boardNumber(6));
  const device = tablet.world.devices.get('dev_6');
  // Puts the pending resolution one version behind. After the conflict pending() returns a renewed
  // one, since the second move succeeds without another ensureDeviceBound().
  if (device) device.bindingVersion += 1;
  await expect(operations.moveDeviceHere(pending(operations, 'PLX-0006'))).rejects.toMatchObject({
    code: 'binding_version_conflict',
  });
  expect(await operations.moveDeviceHere(pending(operations, 'PLX-0006'))).toMatchObject({
    id: 'dev_6',
    locationId: 'loc_arena',
  });
  const history = await operations.deviceOwnershipHistory('dev_6');
  expect(history.some((event) => event.eventType === 'move' && event.from?.displayLabel.startsWith('Север'))).toBe(
    true,
  );
  expect((await tablet.openReady(north)).devices.some(({ id }) => id === 'dev_6')).toBe(false);
});

it('an owner takes over a board of another organisation by its code', async () => {
  const claim = RangeDeviceHandoverClaim.code({ handoverId: 'dho_demo', claimCode: 'kelo-demo-0001' });
  const administrator = await SignedInTablet.of('admin');
  const refused = await administrator.openReady();
  await expect(refused.acceptDeviceHandover(claim)).rejects.toMatchObject({ code: 'device_handover_forbidden' });

  const tablet = await SignedInTablet.of('owner');
  const operations = await tablet.openReady();
  await operations.ensureDeviceBound(boardNumber(8));
  // The first acceptance is carried out but its answer is lost. Repeating the same claim must
  // return the board instead of failing because the code was already used.
  tablet.play({ lose: { 'device.handover.accept': 1 } });
  await expect(operations.acceptDeviceHandover(claim)).rejects.toMatchObject({ code: 'transport_error' });
  expect((await operations.acceptDeviceHandover(claim)).id).toBe('dev_8');
  expect(operations.pendingDeviceResolutions).toEqual([]);
});

it('a board keeps its firmware version and loses its lane when its settings say nothing of them', async () => {
  const tablet = await SignedInTablet.of('tech');
  const operations = await tablet.openReady();
  // A missing laneNumber counts as no lane, so a caller who wants to keep the lane has to send it
  // along.
  const update = new RangeDeviceUpdate({ displayName: 'Новый', status: 'active' });
  await operations.updateDevice({ deviceId: 'dev_1', update });
  expect(listed(operations, 'dev_1')).toMatchObject({
    displayName: 'Новый',
    laneNumber: undefined,
    firmwareVersion: '10.7.0',
  });
  expect(tablet.world.devices.get('dev_1')?.displayName).toBe('Новый');
});

it('changes boards after a running refresh instead of asking for the internet', async () => {
  const tablet = await SignedInTablet.of('owner');
  const operations = await tablet.openReady();
  const refresh = operations.refresh();
  // Makes sure that the refresh is still running, or the detach would not meet it. The list it
  // brings must not put dev_1 back.
  expect(operations.state).toBe('refreshing');
  await operations.detachDevice(listed(operations, 'dev_1'));
  await refresh;
  expect(operations.devices.map(({ id }) => id)).not.toContain('dev_1');

  tablet.play({ outage: true });
  // Started during the outage and not awaited, so the detach meets a refresh that cannot succeed
  // and must then ask for the network.
  const lost = operations.refresh();
  await expect(operations.detachDevice(listed(operations, 'dev_2'))).rejects.toMatchObject({
    code: 'network_required',
  });
  await lost;
});
