import { dayAndTimeText, oneDecimal } from '@/core/text';
import type { GameStatus, RangeServerGame, RangeServerGameLane } from '@/features/range/domain';
import type { RangePlayPhase } from '../../application/game/game-orchestrator';

export const statusWords: Readonly<Record<GameStatus, string>> = {
  created: 'создана',
  countdown: 'отсчёт',
  running: 'идёт',
  paused: 'пауза',
  finished: 'завершена',
  cancelled: 'отменена',
};

export const phaseLabels: Readonly<Record<RangePlayPhase, string>> = {
  idle: 'ПОДГОТОВКА',
  preflight: 'ПОДГОТОВКА',
  creating: 'ПОДГОТОВКА',
  blocking: 'ПОДГОТОВКА',
  countdown: 'ОТСЧЁТ',
  running: 'ИДЁТ',
  paused: 'ПАУЗА',
  finishing: 'ЗАВЕРШЕНИЕ',
  finished: 'ЗАВЕРШЕНА',
  error: 'ОСТАНОВЛЕНА',
};

export function laneName({ playerName, playerLabel, deviceDisplayName }: RangeServerGameLane): string {
  return playerName ?? playerLabel ?? deviceDisplayName;
}

/** The lane with more points than any other. */
export function soleLeader(lanes: readonly RangeServerGameLane[]): RangeServerGameLane | undefined {
  const top = Math.max(0, ...lanes.map((lane) => lane.scoreTotal));
  const [leader, ...others] = lanes.filter((lane) => lane.scoreTotal === top);
  return top > 0 && others.length === 0 ? leader : undefined;
}

/** In place of hits, score and winner. */
export const hitsAreCounted = 'попадания ещё считаются';

/** Who won; nothing for a game that is no duel. */
export function duelOutcome(lanes: readonly RangeServerGameLane[]): string | undefined {
  const [first, second] = lanes;
  if (!first || !second || lanes.length > 2) return undefined;
  if (first.scoreTotal === second.scoreTotal) return `Ничья · ${oneDecimal(first.scoreTotal)} очков у каждого`;
  const winner = first.scoreTotal > second.scoreTotal ? first : second;
  return `${laneName(winner)} победил · ${oneDecimal(winner.scoreTotal)} очков`;
}

interface LaunchTexts {
  readonly when: string;
  /** Who did it; nothing when the server does not say. */
  readonly actor: readonly [label: string, name: string] | undefined;
}

/** When the game was started, or made when it never was. */
export function launchTexts({ startedAt, createdAt, operatorName }: RangeServerGame): LaunchTexts | undefined {
  const at = startedAt ?? createdAt;
  if (at === undefined) return undefined;
  const [when, who] = startedAt === undefined ? ['Создана', 'Создал'] : ['Запущена', 'Запустил'];
  return {
    when: `${when}: ${dayAndTimeText(at, 'phone')}`,
    actor: operatorName === undefined ? undefined : [who, operatorName],
  };
}

/** The same in the one line that a row of the history has for it. */
export function launchLine({ startedAt, createdAt, operatorName }: RangeServerGame): string | undefined {
  const at = startedAt ?? createdAt;
  if (at === undefined) return undefined;
  const label = startedAt === undefined ? 'Создана' : 'Запуск';
  const line = `${label}: ${dayAndTimeText(at, 'phone')}`;
  return operatorName === undefined ? line : `${line} • ${operatorName}`;
}
