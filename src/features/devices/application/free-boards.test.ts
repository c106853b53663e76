import { afterEach, beforeEach, expect, it } from 'vitest';
import { weathers } from '@/platform/sim/weather';
import { withFakeTime } from '../testing/fake-time';
import { passTime, SimulatedFleet, until } from '../testing/simulated-fleet';

withFakeTime();

const boards = [1, 2, 3];
let counter: SimulatedFleet;
let phone: SimulatedFleet;

beforeEach(async () => {
  counter = new SimulatedFleet({ weather: () => weathers.ordinary });
  await open(counter);
  await hasAll(counter);
  phone = new SimulatedFleet({ yard: counter.yard, weather: () => weathers.ordinary });
  await open(phone);
  await passTime(15_000);
});
afterEach(() => {
  counter.fleet.dispose();
  phone.fleet.dispose();
});

async function open({ fleet }: SimulatedFleet): Promise<void> {
  void fleet.start();
  await passTime(500);
}

function held(console_: SimulatedFleet): readonly number[] {
  return boards.filter((number) => console_.isReady(number));
}

function hasAll(console_: SimulatedFleet): Promise<void> {
  return until(() => held(console_).length === boards.length, 'all boards');
}

/** A game on each, which is over. */
async function playOnAll(console_: SimulatedFleet): Promise<void> {
  for (const number of boards) {
    const deviceId = console_.id(number);
    const request = { deviceId, semiAutomaticOnly: false, shots: 20, timeSeconds: 255 };
    await passing(console_.fleet.prepareSourceShotCapture({ deviceId }));
    await passing(console_.fleet.startGame(request));
    await passing(console_.fleet.stopGame(deviceId));
    await passing(console_.fleet.finishSourceShotCapture(deviceId));
  }
}

async function passing(work: Promise<unknown>): Promise<void> {
  let isOver = false;
  void work.finally(() => {
    isOver = true;
  });
  await until(() => isOver, 'the end of a command');
  await work;
}

it('free boards go back to the console that had them, whoever else looks at them', async () => {
  for (const pauseMs of [3000, 20_000, 45_000, 7000]) {
    for (const number of boards) counter.board(number).dropLink();
    await passTime(10_000);
    expect([held(counter), held(phone)]).toEqual([boards, []]);
    await passTime(pauseMs);
  }
});

it('whoever took the boards of another console while that was away gives them back', async () => {
  await playOnAll(counter);
  counter.radio.switchAdapter('off');
  await hasAll(phone);
  await passTime(30_000);
  counter.radio.switchAdapter('on');
  await hasAll(counter);
  await passTime(10_000);
  for (const number of boards) counter.board(number).powerCycle();
  await passTime(15_000);
  expect([held(counter), held(phone)]).toEqual([boards, []]);
});
