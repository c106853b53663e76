/*
 * Drives the simulated hub through the same requests that the page sends and reads the results
 * back as states. Each test gets a new `RangeWorld`, and the helpers ask that world directly. Some
 * checks reach into the world's server or boards, to compare records or to set limits that the
 * tests do not post.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { cabinetsOf } from '../server/targets/targets';
import { askWorld } from '../testing/ask-world';
import { RangeWorld } from '../worlds';
import type { HubState, TargetState } from './control';

let world: RangeWorld;
beforeEach(() => {
  world = new RangeWorld('test');
});
afterEach(() => world.hub.switchPower(false));

const ask = (method: string, path: string, body?: object) => askWorld(world, method, path, body);
const hubs = async () => (await ask('GET', 'hubs')).content.hubs as HubState[];
/**
 * The states arrive sorted by address, so with addresses 1 to 5 index 1 is target 2. Connecting a
 * target at address 0 shifts the indexes by one.
 */
const targets = async () => (await hubs())[0]?.targets ?? [];
const change = (address: number, what: object) => ask('POST', `hubs/KTH-0001/targets/${address}`, what);

it('lists the hub of the seed world with five raised targets, at the places that the server knows', async () => {
  const [hub] = await hubs();
  expect(hub).toMatchObject({ serial: 'KTH-0001', power: true, inRange: true, connected: false });
  const of = (value: (target: TargetState) => unknown) => hub?.targets.map(value);
  expect(of(({ position, online }) => [position, online])).toEqual(Array(5).fill(['raised', true]));

  const [cabinet] = cabinetsOf(world.server.world, 'loc_arena');
  // Flattens the server's shelves to address, uid and place, the same triple that is taken from
  // the hub's state below.
  const recorded = cabinet?.shelves.flatMap((shelf) =>
    shelf.targets.map(({ hardwareUid, busAddress, number }) => [
      busAddress,
      hardwareUid,
      `1-${shelf.number}-${number}`,
    ]),
  );
  expect(cabinet?.hubSerial).toBe(hub?.serial);
  // Only the first four targets are compared; this check says nothing about the fifth.
  expect(recorded?.slice(0, 4)).toEqual(of(({ address, uid, place }) => [address, uid, place])?.slice(0, 4));
});

it('a shot hits the target that it is aimed at, after the way of the bullet, and only if the board lets it through', async () => {
  const shoot = () => ask('POST', 'boards/PLX-0001', { fire: 1, at: 2 });
  // No limits have been written yet, so the board holds this shot back. The 50 ms pause gives a
  // wrong hit time to show before the target is checked.
  await shoot();
  await new Promise((resolve) => setTimeout(resolve, 50));
  expect((await targets())[1]?.position).toBe('raised');
  // Five shots are allowed from here on, so the same request now gets through.
  world.boards.board('PLX-0001')?.writeLimits({ shots: 5, timeSeconds: 255 }, false);
  await shoot();
  // Checked straight after the answer: the target must still stand, because the hit comes with a
  // delay. The `waitFor` that follows polls until the flap is down.
  expect((await targets())[1]?.position).toBe('raised');
  await vi.waitFor(async () => expect((await targets())[1]?.position).toBe('lowered'));
  // Index 2 is the neighbour at address 3, which the shot must leave alone.
  expect((await targets())[2]?.position).toBe('raised');
});

it('switches and breaks hub and targets, and a reset brings the morning back', async () => {
  // A jammed target stays up although the hit comes in the same request.
  expect((await change(1, { jam: true, hit: true })).content.targets[0].position).toBe('raised');
  expect((await change(2, { power: false })).content.targets[1].online).toBe(false);
  // Nothing has address 0 yet, so this connects a sixth target. It sorts to the front, which is
  // why index 0 is checked next.
  const { content } = await change(0, { power: true });
  expect(content.targets[0]).toMatchObject({ address: 0, position: 'lowered', online: true });
  await ask('POST', 'hubs/KTH-0001', { inRange: false, power: false });
  await ask('POST', 'reset');
  expect((await hubs())[0]).toMatchObject({ power: true, inRange: true });
  // Exactly five entries: besides clearing the jam and the lost power, the reset has removed the
  // added target.
  expect((await targets()).map(({ jam, online }) => [jam, online])).toEqual(Array(5).fill([false, true]));
});

// Unknown hubs and targets give 404; unknown names and values of the wrong type give 400. The last
// row shows that `at` is refused without a shot to aim.
it.each([
  ['hubs/KTH-0002', { power: true }, 404],
  ['hubs/KTH-0001/targets/77', { hit: true }, 404],
  ['hubs/KTH-0001', { explode: true }, 400],
  ['hubs/KTH-0001/targets/1', { hit: 'hard' }, 400],
  ['boards/PLX-0001', { at: 1 }, 400],
])('refuses %s %o', async (path, body, status) => {
  expect((await ask('POST', path, body)).status).toBe(status);
});
