/*
 * Builds a table of weighted, named faults for random play. Building it breaks nothing: the harm
 * is done, and the random values are drawn, only when a deed is called. Some deeds set switches of
 * the simulated server, others act on the storage, the Bluetooth adapter or the links.
 */
import type { SeedRandom } from '@sim/server/seed/random';
import { weathers } from '@/platform/sim/weather';
import type { GameTablet } from './game-tablet';
import { oneOf } from './random-play';

export type Deeds = readonly (readonly [weight: number, name: string, deed: () => unknown])[];

const serverActions = [
  'game.create',
  'game.start',
  'game.detail',
  'game.pause',
  'game.resume',
  'game.finish',
  'game.cancel',
  'shots.batch',
];

/** What goes wrong with the tablet itself, with its server and on the way there. */
export function tabletTroubles(console_: GameTablet, random: SeedRandom): Deeds {
  const { tablet, boards } = console_;
  const one = <T>(things: readonly T[]) => oneOf(random, things);
  const fail = (action: string, fault: { readonly status: number; readonly code?: string }) =>
    tablet.play({ fail: { [action]: { ...fault, times: 1 } } });
  return [
    [2, 'server', () => tablet.play({ outage: random.next() < 0.5 })],
    [2, 'lose answer', () => tablet.play({ lose: { [one(serverActions)]: 1 } })],
    [1, 'slow server', () => tablet.play({ delay: { '*': one([0, 0, 2000, 20_000]) } })],
    [2, 'fail', () => fail(one(serverActions), { status: 503, code: 'temporary_failure' })],
    // Not the server's own answer.
    [
      1,
      'a page of HTML',
      () => fail(one([...serverActions, 'device.list', 'game.list']), { status: one([200, 403, 500]) }),
    ],
    [1, 'fill storage', () => console_.fillStorage(random.between(500, 10_000))],
    [1, 'bluetooth', () => switchBluetoothOff(boards, random.between(100, 20_000))],
    [1, 'weak links', () => changeLinks(tablet)],
  ];
}

function switchBluetoothOff({ radio }: GameTablet['boards'], forMs: number): void {
  radio.switchAdapter('off');
  // Nobody waits for this timer, so other deeds happen while the adapter is off. If a second call
  // for 100 ms follows one for 20,000 ms, the adapter is on again after its 100 ms.
  setTimeout(() => radio.switchAdapter('on'), forMs);
}

/** From now on they break by themselves, or last. */
function changeLinks({ world }: GameTablet['tablet']): void {
  // Each call flips the weather: a set, nonzero `linkLastsMs` is left out, otherwise the value of
  // the storm is put in. A new object is assigned, so whoever holds the former one sees no change.
  const { linkLastsMs, ...lasting } = world.usualWeather;
  world.usualWeather = linkLastsMs ? lasting : { ...lasting, linkLastsMs: weathers.storm.linkLastsMs };
}
