import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { fakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { GameRuleOverrides, RangeGameDraft, RangeGameLaneDraft } from '@/features/range/domain';
import { duelOutcome } from '@/features/range/presentation/games/game-texts';
import { WholeConsole } from './whole-console';

let tablet: WholeConsole;

beforeEach(async () => {
  fakeTime();
  tablet = await WholeConsole.signedIn('operator');
  await tablet.withHub();
  for (const board of [1, 2]) await tablet.seen(board);
});
afterEach(async () => {
  await tablet.end();
  tablet.hub?.switchPower(false);
  vi.useRealTimers();
});

async function shoot(board: number, address?: number): Promise<void> {
  expect(tablet.board(board).pullTrigger()).toBe(true);
  const target = tablet.hub?.bus.targets.find((each) => each.address === address);
  setTimeout(() => target?.drive.hit(), 30);
  await passTime(1500);
}

it('a duel that was played without the server has its winner when the server knows it', async () => {
  tablet.play({ outage: true });
  await passTime(30_000);
  const { orchestrator } = tablet.location;
  const lanes = ['dev_1', 'dev_2'].map((deviceId) => new RangeGameLaneDraft({ deviceId }));
  const rules = new GameRuleOverrides({ shotLimit: 1 });
  void orchestrator.createAndStartOffline(new RangeGameDraft({ clientRequestId: 'duel', rules, lanes }));
  await until(() => orchestrator.phase === 'running', 'a running duel');
  await shoot(1, 1);
  await shoot(2);
  await until(() => orchestrator.phase === 'finished', 'the end of the duel');
  tablet.play({ outage: false });
  await passTime(90_000);
  await orchestrator.refreshActiveGameScoreboard();
  expect(duelOutcome(orchestrator.activeGame?.lanes ?? [])).toMatch(/ победил · 1 очков$/);
});
