/*
 * Checks the controls of the boards through requests to a whole range world, and in places looks
 * at the board objects behind them. Each test gets a new world, so changes to a board do not reach
 * the next one.
 */
import { beforeEach, expect, it } from 'vitest';
import { askWorld } from '../testing/ask-world';
import { RangeWorld } from '../worlds';

let world: RangeWorld;
beforeEach(() => {
  world = new RangeWorld('test');
});

const ask = (method: string, path: string, body?: object) => askWorld(world, method, path, body);

it('lists the eight boards of the seed world, four of them on', async () => {
  const { boards } = (await ask('GET', 'boards')).content;
  expect(boards.map(({ power }: { power: boolean }) => power)).toEqual([
    ...Array(4).fill(true),
    ...Array(4).fill(false),
  ]);
  expect(boards[7]).toMatchObject({ serial: 'PLX-0008', name: 'Kelo 8', inRange: true, connected: false, shots: 0 });
});

it('switches, breaks and fires a board in one request', async () => {
  world.boards.board('PLX-0005')?.switchPower(true);
  world.boards.board('PLX-0005')?.writeLimits({ shots: 5, timeSeconds: 255 }, false);
  const { content } = await ask('POST', 'boards/PLX-0005', { fire: 2, intervalMs: 0, loseAnswers: 1, inRange: false });
  expect(content).toMatchObject({ shots: 4, loseAnswers: 1, inRange: false });
});

// The name "toString" is inherited by plain objects, so a check with "in" would accept it; the
// fault must come from the known list.
it.each([
  ['boards/PLX-0001', { explode: true }, 400],
  ['boards/PLX-0001', { power: 'on' }, 400],
  ['boards/PLX-0001', { firmware: 'toString' }, 400],
  ['boards/PLX-0009', { power: true }, 404],
])('refuses %s %o', async (path, body, status) => {
  expect((await ask('POST', path, body)).status).toBe(status);
});

it('a reset brings the boards of the morning back', async () => {
  // Held from before the reset, which puts new objects in place: the old board stays off while the
  // new one with its serial number is on.
  const before = world.boards.board('PLX-0001');
  await ask('POST', 'boards/PLX-0001', { power: false });
  await ask('POST', 'reset');
  expect(before?.power).toBe(false);
  expect(world.boards.board('PLX-0001')?.power).toBe(true);
});
