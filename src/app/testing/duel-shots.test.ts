/*
 * Plays one duel per case on a whole console against the simulated server and fires three volleys:
 * before, during and after a spell of trouble. The test assigns the shared tablet, and the helpers
 * read it, so signing in has to come before startDuel, shoot or setRole. The verdict is read from
 * the server's own game record, not from what the console shows.
 */
import { afterEach, expect, it } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime } from '@/features/devices/testing/simulated-fleet';
import { GameRuleOverrides, RangeGameDraft, RangeGameLaneDraft } from '@/features/range/domain';
import { done } from '@/features/range/testing/game-tablet';
import { WholeConsole } from './whole-console';

withFakeTime();
let tablet: WholeConsole;
afterEach(() => tablet.end());

async function startDuel(): Promise<string> {
  const { orchestrator, operations } = tablet.location;
  const serials = [(await tablet.seen(1)).serialNumber, (await tablet.seen(2)).serialNumber];
  // Board ids come from the list in operations, matched by serial number, because a lane draft
  // needs the id and not the serial.
  const boards = operations.devices.filter(({ serialNumber }) => serials.includes(serialNumber));
  const draft = new RangeGameDraft({
    clientRequestId: 'duel-1',
    rules: new GameRuleOverrides({ shotLimit: 30, countdownMs: 0 }),
    lanes: boards.map(({ id }) => new RangeGameLaneDraft({ deviceId: id })),
  });
  return (await done(orchestrator.createAndStart(draft))).game.id;
}

async function shoot(): Promise<void> {
  for (const number of [1, 2]) tablet.board(number).fire(3, 200);
  await passTime(10_000);
}

function setRole(role: string): void {
  // Changes the member record inside the simulated server in place, so the console is not told of
  // it here.
  Object.assign(tablet.wire.server.world.members.get('mem_operator') ?? {}, { role });
}

it.each([
  {
    trouble: 'the clock of the server is set back',
    begin: () => tablet.play({ clock: -3_600_000 }),
    end: () => tablet.play({ clock: 0 }),
  },
  {
    trouble: 'its operator has another role',
    begin: () => setRole('technician'),
    end: () => setRole('operator'),
  },
])('the server gets every shot of a duel though $trouble meanwhile', async ({ begin, end }) => {
  tablet = await WholeConsole.signedIn('operator');
  const gameId = await startDuel();
  await shoot();
  begin();
  await passTime(31_000);
  await shoot();
  end();
  await done(tablet.user.reconnect());
  await shoot();
  await done(tablet.location.orchestrator.finish());
  await passTime(600_000);
  const { lanes = [] } = tablet.wire.server.world.games.get(gameId) ?? {};
  // Three volleys of 3 make 9 for each lane, well below the shot limit of 30, so the duel cannot
  // reach its limit before finish is called.
  expect(lanes.map(({ shotsCount }) => shotsCount)).toEqual([9, 9]);
});
