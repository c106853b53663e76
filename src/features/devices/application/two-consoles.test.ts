/*
 * Sets two consoles against each other over one board and checks which of them may stop, block or
 * take the gun. The first one arms it with 20 shots before the second one is started, so the
 * second meets a game that it has not begun itself. The tests then break links, switch radios off
 * or end a console, and move a simulated clock on. They compare what a console says with the
 * limits on the board: 20 shots left mean that the game was respected, 0 that the gun was blocked.
 */
import { afterEach, beforeEach, expect, it } from 'vitest';
import { withFakeTime } from '../testing/fake-time';
import { outcome, passTime, SimulatedFleet, startSimulatedFleet, until } from '../testing/simulated-fleet';

withFakeTime();

/** Somebody plays on board 1 at this console. */
let playing: SimulatedFleet;
let other: SimulatedFleet;

beforeEach(async () => {
  playing = await startSimulatedFleet({ boards: [1] });
  // The game must run before the other console exists. Started earlier, that one could have met
  // the board while it was free.
  await playOn(playing, 1);
  other = new SimulatedFleet({ yard: playing.yard });
  await other.fleet.start();
});
afterEach(() => {
  playing.fleet.dispose();
  other.fleet.dispose();
});

it('gives the board of a running game back to its console when the link was lost for a moment', async () => {
  playing.radio.switchAdapter('off');
  // Long enough for the other console to hear the gun and to take it for somebody else's, as the
  // next check shows.
  await passTime(900);
  expect(other.device(1)).toMatchObject({ playedElsewhere: true, phase: 'reconnectWaiting', serialNumber: 'PLX-0001' });
  playing.radio.switchAdapter('on');
  await playing.ready(1);
  expect(playing.board(1).limits.shots).toBe(20);
  await passTime(5000);
  // Nobody here can tell what becomes of the game.
  expect(other.device(1).playedElsewhere).toBe(false);
  // Not awaited at once: the refusal comes only after some time, which the next line lets pass.
  const stoppingElsewhere = outcome(other.fleet.stopElsewhere(other.id(1)));
  await passTime(16_000);
  expect(await stoppingElsewhere).toBe('Плата на связи с другим планшетом. Остановите игру на нём');
  // The refused stop must not linger. If the other console still meant to carry it out, this gap
  // would be its chance, and the 20 shots would be gone.
  playing.board(1).dropLink();
  await playing.ready(1);
  expect(playing.board(1).limits.shots).toBe(20);
});

it('can stop the board when its console is gone, and finds it free once it was stopped there', async () => {
  playing.fleet.dispose();
  await passTime(2000);
  expect(other.device(1).playedElsewhere).toBe(true);
  // With its own console gone nobody holds the link, so the same call that is refused during a
  // running game gets through here.
  await other.fleet.stopElsewhere(other.id(1));
  expect(other.board(1).limits).toEqual({ shots: 0, timeSeconds: 0 });
  // Blocking and taking over are two steps: the limits are 0/0 first, and only then does the
  // console count the board as free and ready.
  await other.ready(1);
  expect(other.device(1)).toMatchObject({ hasCanonicalIdleLimits: true, playedElsewhere: false });
});

// The three delays let the link break at different points of a stop that is slowed down to 100 ms
// an answer.
it.each([650, 800, 1000])('stops the gun of a console that is gone though the link breaks after %i ms', async (ms) => {
  playing.fleet.dispose();
  await passTime(2000);
  other.board(1).faults.answerDelayMs = 100;
  const stoppingElsewhere = outcome(other.fleet.stopElsewhere(other.id(1)));
  await passTime(ms);
  other.board(1).dropLink();
  await passTime(5000);
  // The gun itself has to be blocked 5 s after the break. The caller may learn of it later, which
  // is why the outcome is read only after another 15 s.
  expect(other.board(1).limits.shots).toBe(0);
  await passTime(15_000);
  expect(await stoppingElsewhere).toBe('done');
});

// The start times lie close together so that the stop meets the other console's own look at the
// gun at different moments.
it.each([10.8, 11, 11.1, 11.2, 11.3])('stops it though it is just being looked at, after %s s', async (seconds) => {
  playing.fleet.dispose();
  await until(() => other.fleet.devices.some((board) => board.playedElsewhere), 'the gun');
  other.board(1).faults.answerDelayMs = 100;
  await passTime(seconds * 1000);
  const stoppingElsewhere = outcome(other.fleet.stopElsewhere(other.id(1)));
  await passTime(16_000);
  expect(await stoppingElsewhere).toBe('done');
});

/** The other console has heard the gun, and its own has it again. */
async function loseForAMoment(): Promise<void> {
  playing.radio.switchAdapter('off');
  await passTime(900);
  playing.radio.switchAdapter('on');
  await playing.ready(1);
}

it('looks at a gun anew that comes back: the game of which it knew may be over', async () => {
  await loseForAMoment();
  expect(other.device(1).playedElsewhere).toBe(true);
  // Ends the game while the first console holds the link, so what the other one knows of the gun
  // is out of date from here on.
  await playing.fleet.stopGame(playing.id(1));
  await passTime(5000);
  const said = new Set<boolean>();
  // Listens before the radio goes off and keeps each value it is told. One passing `true` would
  // remain in the set, so the old knowledge may not show even for a moment.
  other.fleet.listen(() => said.add(other.device(1).playedElsewhere));
  playing.radio.switchAdapter('off');
  await other.ready(1);
  expect([...said]).toEqual([false]);
});

it('stops nobody else with a stop that it owes, though the slow link breaks before it knows who plays', async () => {
  playing.radio.switchAdapter('off');
  await passTime(2000);
  // The radio is off, so the wish to block stays open until this console reaches the gun again. By
  // then somebody else plays with it.
  playing.fleet.blockWhenReached(playing.id(1));
  await other.fleet.stopElsewhere(other.id(1));
  await other.ready(1);
  // The stop before has blocked the gun, so the 20 shots checked at the end belong to this new
  // game and not to the first one.
  await playOn(other, 1);
  const board = other.board(1);
  board.faults.answerDelayMs = 600;
  // The radios swap roles: the player's console lets go, and the one that still owes a stop gets
  // the link.
  other.radio.switchAdapter('off');
  playing.radio.switchAdapter('on');
  await until(() => board.connected, 'the link');
  await passTime(4000);
  // Breaks the link while the answers still take 600 ms each. What was not read by then must not
  // be taken as leave to block.
  board.dropLink();
  await passTime(20_000);
  expect(board.limits.shots).toBe(20);
});

it('owes no stop after two people have wanted one that was not possible', async () => {
  await loseForAMoment();
  const first = outcome(other.fleet.stopElsewhere(other.id(1)));
  await passTime(5000);
  // Begins while the first wish is still waiting, so the two overlap. Both must end with the same
  // refusal, and neither may leave a stop behind.
  const second = outcome(other.fleet.stopElsewhere(other.id(1)));
  await passTime(20_000);
  expect(await first).toBe('Плата на связи с другим планшетом. Остановите игру на нём');
  expect(await second).toBe(await first);
  expect(other.device(1).requiresSafetyStop).toBe(false);
});

it('owes no stop to a gun that came too late for it', async () => {
  await loseForAMoment();
  const stoppingElsewhere = outcome(other.fleet.stopElsewhere(other.id(1)));
  await passTime(13_000);
  // The gun comes within reach only 13 s after the wish, and with slow answers, so too little time
  // is left to stop it.
  other.board(1).faults.answerDelayMs = 400;
  playing.fleet.dispose();
  await passTime(30_000);
  expect(await stoppingElsewhere).toBe('Плата на связи с другим планшетом. Остановите игру на нём');
  expect(other.device(1)).toMatchObject({ playedElsewhere: true, requiresSafetyStop: false });
  // The 30 s before would have been ample for a stop that was still owed; 20 shots show that there
  // was none.
  expect(other.board(1).limits.shots).toBe(20);
});

it.each(['current', 'countersOnly'] as const)(
  'takes a board that was switched on with some shots for a free one: %s',
  async (variant) => {
    playing.fleet.dispose();
    playing.board(1).fit(variant);
    playing.board(1).initialShots = 30;
    // Switching it off and on ends the game of 20 shots, and the gun comes back with its 30
    // initial ones. Shots on a gun are therefore no proof that somebody plays.
    playing.board(1).powerCycle();
    await other.ready(1);
    expect(other.device(1)).toMatchObject({ playedElsewhere: false, limits: { shots: 30, timeSeconds: 255 } });
  },
);

it('blocks a gun that has unlocked itself though it was out of reach when its stop was wanted', async () => {
  const gun = playing.board(1);
  playing.fleet.dispose();
  other.fleet.keepForGames({ all: new Set(), paused: new Set(), unread: new Set() });
  gun.initialShots = 30;
  gun.powerCycle();
  await until(
    () => other.isReady(1) && !gun.connected && other.device(1).limits?.shots === 30,
    'a live gun that rests',
  );
  gun.switchPower(false);
  const stopping = outcome(other.fleet.stopGame(other.id(1)));
  await passTime(12_000);
  // The wish fails for the caller but, unlike a refused `stopElsewhere`, remains owed.
  expect(await stopping).not.toBe('done');
  gun.switchPower(true);
  await passTime(5000);
  // The gun would come back with 30 shots by itself, so 0 can only mean that the owed stop was
  // carried out.
  expect(gun.limits.shots).toBe(0);
});

it('gives the board of a paused game back to its console, and takes one that nobody comes for', async () => {
  await playing.fleet.stopGame(playing.id(1));
  const read = playing.fleet.finishSourceShotCapture(playing.id(1));
  // The promise needs time to pass before it completes; awaited straight away it would hold up the
  // clock that it waits for.
  await passTime(2000);
  await read;
  const gun = new Set(['PLX-0001']);
  playing.fleet.keepForGames({ all: gun, paused: gun, unread: new Set() });
  for (const pause of [1, 2]) {
    await passTime(60_000);
    playing.board(1).dropLink();
    // Both consoles can reach for the gun after the break. The one with the paused game must win,
    // a minute into the pause and again a minute later.
    await until(() => playing.isReady(1), `the board in pause ${pause}`);
    expect(other.isReady(1)).toBe(false);
  }
  // Gives up the claim of the paused game. Only then, and with this console gone, is the board
  // free for the other one.
  playing.fleet.keepForGames({ all: new Set(), paused: new Set(), unread: new Set() });
  await passTime(2000);
  playing.fleet.dispose();
  await other.ready(1);
  expect(other.device(1)).toMatchObject({ hasCanonicalIdleLimits: true, playedElsewhere: false });
});

it('takes a board soon that is switched on later, and at once one that was its own all the time', async () => {
  await passTime(20_000);
  playing.fleet.dispose();
  playing.board(1).powerCycle();
  // A board that was another console's may take 8 s after switching on; one that this console has
  // used itself gets 3 s below.
  await passTime(8000);
  expect(other.isReady(1)).toBe(true);
  await other.fleet.prepareSourceShotCapture({ deviceId: other.id(1) });
  await other.fleet.stopGame(other.id(1));
  other.board(1).dropLink();
  await passTime(3000);
  expect(other.isReady(1)).toBe(true);
});

/** A game on the board, from its first session on. */
async function playOn(console_: SimulatedFleet, number: number): Promise<void> {
  // Neither stopped nor finished: the game goes on, and its 20 shots are the mark by which the
  // tests recognise it.
  const deviceId = console_.id(number);
  await console_.fleet.prepareSourceShotCapture({ deviceId });
  await console_.fleet.startGame({ deviceId, semiAutomaticOnly: false, shots: 20, timeSeconds: 255 });
}

it.each(['is dead meanwhile', 'has ended its game without the gun'])(
  'leaves the gun to the player who has bought a game at the other console since: the first one %s',
  async (state) => {
    const { yard, preferences } = playing;
    if (state === 'is dead meanwhile') playing.kill();
    else {
      playing.radio.switchAdapter('off');
      // The survivor carries an open wish to block the gun, while the dead console leaves only
      // what it has stored.
      playing.fleet.blockWhenReached(playing.id(1));
    }
    await until(
      () => other.fleet.devices.some(({ playedElsewhere }) => playedElsewhere),
      'the gun at the other console',
    );
    await other.fleet.stopElsewhere(other.id(1));
    await other.ready(1);
    await playOn(other, 1);

    // The new console gets the yard and the preferences of the dead one, so it starts with the old
    // claim to the gun and must find out that it no longer holds.
    const back = state === 'is dead meanwhile' ? new SimulatedFleet({ yard, preferences }) : playing;
    back.radio.switchAdapter('on');
    await back.fleet.start();
    for (const _ of [1, 2, 3]) {
      // Each round gives the first console 2 s alone with the gun. One round would not show a
      // claim that comes back later.
      other.radio.switchAdapter('off');
      await passTime(2000);
      other.radio.switchAdapter('on');
      await passTime(10_000);
      expect(other.board(1).limits.shots).toBe(20);
      await other.ready(1);
    }
    expect(back.device(1).requiresSafetyStop).toBe(false);
    back.fleet.dispose();
  },
);

it.each([true, false])('knows its own gun after a restart; the browser still knows the boards: %s', async (isKnown) => {
  const { yard, preferences, names } = playing;
  playing.kill();
  // Without `names` the console starts without what the browser knew of the boards; the stored
  // preferences alone must then do.
  const again = new SimulatedFleet({ yard, preferences, ...(isKnown && { names }) });
  await again.fleet.start();
  await until(() => again.fleet.devices.some(({ phase }) => phase === 'ready'), 'the gun');
  // The list must hold exactly one device: the gun must not turn up a second time under another
  // id.
  expect(again.fleet.devices).toMatchObject([{ playedElsewhere: false, limits: { shots: 20 } }]);
  await again.fleet.abandonArmedBoards();
  await until(() => again.board(1).limits.shots === 0, 'a blocked gun');
  again.fleet.dispose();
});

it('arms no gun before the tablet remembers it', async () => {
  const own = await startSimulatedFleet({ boards: [2] });
  own.preferences.refuseWrites = true;
  expect(await outcome(playOn(own, 2))).toBe('Память планшета заполнена. Освободите место.');
  // The claim is written before the gun is armed. The other way round, a full memory would leave a
  // live gun that nobody answers for after a restart.
  expect(own.board(2).limits.shots).toBe(0);
  own.preferences.refuseWrites = false;
  await playOn(own, 2);
  own.kill();
  const again = await startSimulatedFleet({ boards: [2], yard: own.yard, preferences: own.preferences });
  expect(again.device(2)).toMatchObject({ playedElsewhere: false, limits: { shots: 20 } });
  again.fleet.dispose();
});

it('does not stop the game of another console when it only learns which gun it has found', async () => {
  const isFound = () => other.fleet.devices.some(({ serialNumber }) => serialNumber === 'PLX-0001');
  // A game of before has ended here without its gun.
  const leave = other.fleet.listen(() => {
    if (!isFound()) return;
    // Stops listening before it asks for the block, so that notifications caused by the request do
    // not ask again.
    leave();
    // Comes at the first notification that names the gun, when the console has learned which one
    // it is but perhaps not whose game runs on it.
    void other.fleet.ensureBlocked(other.id(1));
  });
  playing.radio.switchAdapter('off');
  await until(isFound, 'the gun');
  await passTime(3000);
  expect([other.device(1).requiresSafetyStop, other.board(1).limits.shots]).toEqual([false, 20]);
});

it('leaves a paused game its gun though a start here has failed on it before', async () => {
  const { yard } = playing;
  other.preferences.refuseWrites = true;
  playing.fleet.dispose();
  playing.board(1).powerCycle();
  await other.ready(1);
  // `ArmedBoards` changes its entry in memory before it writes, so a refused write can leave a
  // trace of a game that did not come about.
  expect(await outcome(other.fleet.prepareSourceShotCapture({ deviceId: other.id(1) }))).toContain('заполнена');
  other.preferences.refuseWrites = false;
  await other.fleet.stopGame(other.id(1));
  await passTime(3000);
  // Takes this console out of the hall, so that it misses the game that is played and paused on a
  // third one.
  other.radio.switchAdapter('off');
  const resting = await startSimulatedFleet({ boards: [1], yard });
  await playOn(resting, 1);
  await resting.fleet.stopGame(resting.id(1));
  const read = resting.fleet.finishSourceShotCapture(resting.id(1));
  await passTime(2000);
  await read;
  const serials = new Set(['PLX-0001']);
  resting.fleet.keepForGames({ all: serials, paused: serials, unread: new Set() });
  await passTime(5000);
  other.radio.switchAdapter('on');
  // Now only the console with the stale trace can reach the gun. It must leave it alone, since the
  // paused game still needs it.
  resting.radio.switchAdapter('off');
  await passTime(3000);
  expect(other.isReady(1)).toBe(false);
  resting.fleet.dispose();
});
