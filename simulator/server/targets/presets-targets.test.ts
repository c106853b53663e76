/*
 * Exercises the preset catalogue and the targets through protocol calls of a signed-in client,
 * never by touching the world directly. The expectations start from the seeded state, such as
 * catalogue version 1 and a board on the first target. Besides the plain effects they check
 * repeats, stale versions, late events and batches that fail in part.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { type Data, ARENA as scope, TestClient } from '../test-client';

let owner: TestClient;

beforeEach(async () => {
  owner = await TestClient.signedIn();
});

describe('presets', () => {
  // The base version is the one the catalogue was read in, unless a test names another.
  const replace = (catalog: Data, id: string, base_version = catalog.version) =>
    owner.call('gameProfile.replace', {
      ...scope,
      base_version,
      client_request_id: id,
      default_profile_id: catalog.default_profile_id,
      profiles: catalog.profiles,
    });

  it('are replaced once from the version they were read in', async () => {
    const { catalog } = await owner.call('gameProfile.list', scope);
    expect(catalog).toMatchObject({ version: 1, default_profile_id: 'twenty-shots' });
    const edited = { ...catalog, profiles: catalog.profiles.slice(0, 2) };
    const saved = await replace(edited, 'gpf_1');
    expect(saved.catalog).toEqual({ ...edited, version: 2 });
    // The same request id gives the first answer again, although version 1 is outdated by now.
    expect(await replace(edited, 'gpf_1', 1)).toEqual(saved);
    // Under a new id the same outdated version is a conflict.
    await expect(replace(catalog, 'gpf_2')).rejects.toMatchObject({ code: 'game_profiles_conflict' });
    // The north still has the catalogue as first read, so a save reaches only its own location.
    expect((await owner.call('gameProfile.list', { ...scope, location_id: 'loc_north' })).catalog).toEqual(catalog);
  });
});

describe('targets', () => {
  const layout = async (): Promise<Data> => (await owner.call('target.layout', scope)).cabinets;
  // Cabinet, shelf and target are numbered from 1, the arrays from 0.
  const target = (cabinets: Data, place: [number, number, number]): Data =>
    cabinets[place[0] - 1].shelves[place[1] - 1].targets[place[2] - 1];
  // The board that seedTargets puts on the first target, with bus address 1.
  const uid = '4B454C4F0000000000000001';

  it('move to the place that their board is bound to', async () => {
    expect(target(await layout(), [1, 1, 1])).toMatchObject({ hardware_uid: uid, controller_channel: '1' });
    const place = { cabinet_number: 2, shelf_number: 1, target_number: 3 };
    const binding = { hub_serial_number: 'KTH-0001', hardware_uid: uid, rs485_address: 7, ...place };
    // The numeric address 7 comes back in the layout as the text "7".
    expect(await owner.call('target.hardware.bind', { ...scope, ...binding })).toEqual({ binding });
    const cabinets = await layout();
    // A board has one place: binding it elsewhere must also clear the old target.
    expect(target(cabinets, [1, 1, 1]).hardware_uid).toBeUndefined();
    expect(target(cabinets, [2, 1, 3])).toMatchObject({ hardware_uid: uid, controller_channel: '7' });
    // The seed gives a hub to the first cabinet only, so this reference stems from the binding.
    expect(cabinets[1].controller_reference).toBe('KTH-0001');
    const nowhere = { ...scope, ...binding, shelf_number: 9 };
    await expect(owner.call('target.hardware.bind', nowhere)).rejects.toMatchObject({ code: 'target_not_found' });
  });

  it('are laid out once', async () => {
    // The seed lays out targets at the arena alone, so the north can still take its first layout.
    const size = { cabinet_count: 1, shelves_per_cabinet: 2, targets_per_shelf: 3 };
    const north = { ...scope, location_id: 'loc_north' };
    await owner.call('target.layout.createDefault', { ...north, ...size });
    expect((await owner.call('target.layout', north)).cabinets[0].shelves).toHaveLength(2);
    await expect(owner.call('target.layout.createDefault', { ...north, ...size })).rejects.toMatchObject({
      code: 'target_layout_exists',
    });
  });

  it('keep the latest state, in whatever order the events come', async () => {
    const state = (id: string, new_value: string, event_at: string) => ({
      client_event_id: id,
      target_id: 'tgt_1_1_1',
      state_type: 'mechanical_state',
      previous_value: '',
      new_value,
      event_at,
      payload: {},
    });
    const later = state('s-2', 'raised', '2025-06-04T12:00:02.000Z');
    const earlier = state('s-1', 'lowered', '2025-06-04T12:00:01.000Z');
    // Sent one by one, the newer first. Neither the late "lowered" nor the repeated event may
    // change the result, and "raised" also differs from the seeded state.
    for (const event of [later, earlier, later]) await owner.call('target.state.batch', { ...scope, events: [event] });
    expect(target(await layout(), [1, 1, 1])).toMatchObject({
      mechanical_state: 'raised',
      last_seen_at: later.event_at,
    });
  });

  it('carry out all commands of a batch or none', async () => {
    const commands = [
      { client_request_id: 'c-1', target_id: 'tgt_1_1_1', type: 'background_rgb', payload: { color: '#FF8800' } },
      { client_request_id: 'c-2', target_id: 'tgt_1_1_1', type: 'target_light_on' },
    ];
    const unknown = { client_request_id: 'c-3', target_id: 'tgt_9', type: 'raise' };
    const send = (list: object[]) => owner.call('target.command.batch', { ...scope, commands: list });
    // The unknown target stands last, so a server that carried out commands as it read them would
    // already have changed the light and the colour.
    await expect(send([...commands, unknown])).rejects.toMatchObject({ code: 'target_not_found' });
    expect(target(await layout(), [1, 1, 1])).toMatchObject({ target_light_on: false, background_rgb: '#000000' });
    // The ids of the refused batch count as new here, so the refusal must not have recorded them.
    expect(await send(commands)).toMatchObject({ inserted: 2 });
    expect(target(await layout(), [1, 1, 1])).toMatchObject({ target_light_on: true, background_rgb: '#FF8800' });
  });
});
