/*
 * Loses the session between a request for a duel and its answer. The server makes the game
 * although the console that wanted it is back at the sign-in screen, and the next sign-in has to
 * find and cancel it.
 */
import { afterEach, expect, it } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { GameRuleOverrides, RangeGameDraft, RangeGameLaneDraft } from '@/features/range/domain';
import { done } from '@/features/range/testing/game-tablet';
import { WholeConsole } from './whole-console';

withFakeTime();
let tablet: WholeConsole;
afterEach(() => tablet.end());

it('a duel that the server makes while the session ends is cancelled by the next sign-in', async () => {
  tablet = await WholeConsole.signedIn();
  const { orchestrator, operations } = tablet.location;
  const serials = [(await tablet.seen(1)).serialNumber, (await tablet.seen(2)).serialNumber];
  const boards = operations.devices.filter(({ serialNumber }) => serials.includes(serialNumber));
  const lanes = boards.map(({ id }) => new RangeGameLaneDraft({ deviceId: id }));
  tablet.play({ delay: { 'game.create': 1000 } });
  const rules = new GameRuleOverrides({ shotLimit: 30 });
  // Both this and the reconnect below may fail with the session, so their rejections are
  // swallowed; only the server's record counts.
  orchestrator.createAndStart(new RangeGameDraft({ clientRequestId: 'duel-1', rules, lanes })).catch(() => undefined);
  await passTime(100);
  tablet.play({ session: 'revoke' });
  tablet.user.reconnect().catch(() => undefined);
  await until(() => tablet.screen === 'signIn', 'the sign-in screen');
  // Longer than the delay of one second, so the game exists on the server before anybody signs in
  // again.
  await passTime(5000);
  await tablet.signIn('owner');
  await tablet.atLocation('loc_arena');
  await done(tablet.user.reconnect());
  await passTime(10_000);
  // The newest game of the world, which is the duel.
  expect([...tablet.wire.server.world.games.values()].at(-1)?.status).toBe('cancelled');
});
