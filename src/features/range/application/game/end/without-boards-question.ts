import { lanesText, onLanes } from '@/core/text';
import type { RangeGameOrchestrator } from '../game-orchestrator';
import { leftText, type PlayedLane } from '../lanes/played-lanes';

/** The board may come back, and its game go on: that is lost when the operator does not wait. */
export function withoutBoardsQuestion(game: RangeGameOrchestrator, lanes: readonly PlayedLane[]) {
  const left = game.isOnlyToEnd ? undefined : wouldGoOnWith(lanes);
  const whenBack = game.mayFindShots ? 'заблокируем и допишем остальные' : 'заблокируем';
  return {
    title: `Завершить игру ${onLanes(lanes)} без платы?`,
    text: [
      left,
      `Связи с платой нет. В результат войдут выстрелы, которые уже записаны. Когда плата появится, мы её ${whenBack}.`,
    ]
      .filter(Boolean)
      .join('\n\n'),
    cancel: 'Ждать плату',
    confirm: 'Завершить игру',
    confirmTestId: 'confirm-end-without-board',
    destructive: true,
  } as const;
}

/** Also with a new battery in the gun. */
function wouldGoOnWith(lanes: readonly PlayedLane[]): string | undefined {
  const known = lanes.flatMap((lane) => {
    const left = leftText(lane.left);
    return left ? [lanes.length > 1 ? `${lanesText([lane])}: ${left}` : left] : [];
  });
  return known.length > 0
    ? `Если дождаться платы или сменить батарею, игра продолжится. Осталось: ${known.join(', ')}.`
    : undefined;
}
