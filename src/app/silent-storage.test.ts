/*
 * Checks that live guns can still be found and stopped when the console cannot open as usual:
 * because its storage hangs, because the games of the location cannot be opened, or because no
 * workspace is known. The pattern is the same throughout: play on a lane, let the console die,
 * spoil one thing, start again, and stop the gun from whatever page appears. The spoiling comes
 * between the death and the new start, so that the game itself begins under ordinary conditions.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { done } from '@/features/range/testing/game-tablet';
import { WholeConsole } from './testing/whole-console';

let tablet: WholeConsole;

withFakeTime();
afterEach(() => tablet.end());

// Runs once for each of the two storages that SilentStorage asks, since it counts as silent while
// either of them hangs.
it.each(['secure', 'openPreferences'] as const)(
  'lets staff stop a gun that was live though the storage hangs at the start (%s), and then has the game on pause',
  async (part) => {
    tablet = await WholeConsole.signedIn();
    const { world } = tablet.wire.server;
    // The one shot of this test has to arrive exactly once in spite of the death and the hanging
    // storage, hence shotsBefore + 1 at the end.
    const shotsBefore = world.shots.length;
    await tablet.playOn(1);
    await tablet.shoot(1);
    await tablet.die();
    const answer = hang(part);
    tablet.start();
    // SilentStorage gives the storage 8000 ms before it looks for guns, so there are none right
    // after the start.
    await until(() => tablet.application.silentStorage.guns !== undefined, 'a storage that is known to hang');
    expect(tablet.screen).toBe('silentStorage');
    // A function, because the fleet and its devices are to be read anew at each look.
    const gun = () => tablet.application.silentStorage.guns?.devices.find(({ id }) => id === tablet.idOf(1));
    await until(() => gun()?.playedElsewhere === true, 'the live gun');
    expect(tablet.isBlocked(1)).toBe(false);
    await done(tablet.application.silentStorage.guns?.stopElsewhere(tablet.idOf(1)) ?? expect.fail('no guns'));
    expect(tablet.isBlocked(1)).toBe(true);

    // The storage answers now: SilentStorage drops the fleet it had found, and the console opens
    // the location as usual.
    answer();
    await tablet.atLocation('loc_arena');
    expect(tablet.application.silentStorage.guns).toBeUndefined();
    await until(() => tablet.buttonOf(1)?.testId === 'resume-game-button', 'a game that can go on');
    expect(tablet.isBlocked(1)).toBe(true);
    await done(tablet.location.laneGames.stop(await tablet.seen(1)));
    await passTime(5000);
    expect(world.shots).toHaveLength(shotsBefore + 1);
  },
);

it.each([
  ['closedLocation', loseGames],
  ['workspace', loseWorkspace],
])('finds a gun that was live though its location cannot be opened (%s)', async (screen, cause) => {
  tablet = await WholeConsole.signedIn('operator');
  await tablet.playOn(1);
  await tablet.die();
  tablet.showsEquipment = false;
  cause();
  tablet.start();
  await until(() => tablet.screen === screen, 'a page in its place');
  const { fleet } = tablet.user;
  // The gun is recognised by the 20 shots of its game, as its fleet was not the one that started
  // it.
  await until(() => fleet.devices.some(({ limits }) => limits?.shots === 20), 'the live gun');
  await done(fleet.stopGame(tablet.idOf(1)));
  expect(tablet.isBlocked(1)).toBe(true);
});

function loseGames(): void {
  const { sqlite } = tablet.platform;
  // Bound before the spy takes its place; calling sqlite.open inside the mock would lead back into
  // the mock. Files with other names still open through it.
  const open = sqlite.open.bind(sqlite);
  vi.spyOn(sqlite, 'open').mockImplementation((file, schema) =>
    file.startsWith('kelo_offline') ? Promise.reject(new Error('malformed')) : open(file, schema),
  );
}

/** Nobody knows where the person works, and the server cannot tell. */
function loseWorkspace(): void {
  const { values } = tablet.platform.preferences;
  for (const key of values.keys()) if (key.startsWith('kelo.range.workspace')) values.delete(key);
  tablet.play({ outage: true });
}

/** Until the returned function is called. */
function hang(part: 'secure' | 'openPreferences'): () => void {
  const { platform } = tablet;
  const { openPreferences, secure } = platform;
  const read = secure.read.bind(secure);
  // The Promise constructor runs its function at once, so by the time of the return this variable
  // holds the real resolver and not the empty function.
  let answer = () => {};
  const answered = new Promise<void>((resolve) => {
    answer = resolve;
  });
  // Reads made while it hangs are held back, not refused. Once answered they go on to the real
  // storage, and later ones pass through as well.
  if (part === 'secure') vi.spyOn(secure, 'read').mockImplementation((key) => answered.then(() => read(key)));
  else vi.spyOn(platform, 'openPreferences').mockImplementation(() => answered.then(openPreferences));
  return answer;
}
