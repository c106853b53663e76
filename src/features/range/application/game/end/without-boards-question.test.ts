/*
 * Cuts a running game off from its board and checks what the question says will happen once that
 * board is back.
 */
import { expect, it } from 'vitest';
import { passTime } from '@/features/devices/testing/simulated-fleet';
import { GameStage } from '@/features/range/testing/game-stage';
import { withoutBoardsQuestion } from './without-boards-question';

const on = GameStage.forEachTest();

// The full stop in the second promise matters: the longer sentence goes on after the same word, so
// it would not match.
it.each([
  ['current', 'Когда плата появится, мы её заблокируем и допишем остальные.'],
  ['countersOnly', 'Когда плата появится, мы её заблокируем.'],
] as const)('promises last shots only of a board that remembers them: %s', async (variant, promise) => {
  on.board(1).fit(variant);
  await passTime(1000);
  await on.console_.boards.ready(1);
  await on.start();
  on.board(1).moveInRange(false);
  await on.becomes('error');
  expect(withoutBoardsQuestion(on.game, []).text).toContain(promise);
});
