import { count, dayAndTimeText, hitsWord, money, oneDecimal, shotsWord } from '@/core/text';
import {
  completeTally,
  type DuelResult,
  type GameStatus,
  type HitTally,
  isPaid,
  type RangeServerGame,
  type RangeServerGameLane,
} from '@/features/range/domain';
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

export function shotsOfLimit(shots: number, limit: number | undefined): string {
  return `${shots}/${limit ?? '∞'} выстрелов`;
}

/** In place of hits, score and winner. */
export const hitsAreCounted = 'попадания ещё считаются';

/** The server settles the score, and shots are counted here meanwhile. */
export const winnerIsKnownLater = 'Нет интернета. Победитель станет известен, когда связь вернётся.';

/** Who won; nothing while that is not known, and for a game that is no duel. */
export function duelOutcome(lanes: readonly RangeServerGameLane[], result: DuelResult): string | undefined {
  const [first, second] = lanes;
  if (!first || !second || lanes.length > 2) return undefined;
  switch (result.kind) {
    case 'counting':
      return undefined;
    case 'won':
      return `${laneName(result.winner)} победил · ${oneDecimal(result.winner.scoreTotal)} очков`;
    case 'drawn':
      return `Ничья · ${oneDecimal(first.scoreTotal)} очков у каждого`;
    case 'open':
      return 'Победитель не определён';
    case 'elsewhere':
      return scoreSoFar(first, second);
    case 'cancelled':
      return 'Игра отменена';
  }
}

/** Nobody has won for certain: the other console may know of hits that do not count. */
function scoreSoFar(first: RangeServerGameLane, second: RangeServerGameLane): string {
  const score = scoreText([first, second]);
  if (first.scoreTotal === second.scoreTotal) return `Счёт равный · ${score}`;
  return `Впереди ${laneName(first.scoreTotal < second.scoreTotal ? second : first)} · ${score}`;
}

/** "6 : 4", whoever has more first. */
function scoreText(lanes: readonly RangeServerGameLane[]): string {
  const scores = lanes.map(({ scoreTotal }) => scoreTotal).toSorted((a, b) => b - a);
  return scores.map(oneDecimal).join(' : ');
}

/** The same in short, with the score of both. */
export function duelHeadline(lanes: readonly RangeServerGameLane[], result: DuelResult): string {
  const score = scoreText(lanes).replaceAll(' ', '\u00A0');
  if (result.kind === 'won') return `${laneName(result.winner)} победил · ${score}`;
  if (result.kind === 'drawn') return `Ничья · ${score}`;
  return duelOutcome(lanes, result) ?? 'Попадания ещё считаются';
}

/** What a game that is over costs its players; nothing where no price is known. */
export function priceText(game: RangeServerGame): string | undefined {
  if (!game.finance) return undefined;
  if (!isPaid(game)) return 'без выстрелов не оплачивается';
  return money(game.finance.priceAmountMinor, game.finance.currency, { group: '\u00A0', free: 'бесплатно' });
}

/** Under such a score. */
export const countedElsewhere = 'Играли на другом планшете: там видно, все ли попадания засчитаны.';

/** Where nobody is named: what each has for certain. */
export function openScore(lanes: readonly RangeServerGameLane[]): string {
  return `Засчитано: ${lanes.map((lane) => `${laneName(lane)} — ${oneDecimal(lane.scoreTotal)}`).join(', ')}`;
}

/** Under what the score lacks, where somebody is named all the same. */
export const changesNothing = 'На результат это не влияет.';

/** What the score of a game lacks, and why. */
export function missingHits(tally: HitTally = completeTally): readonly string[] {
  const { nothingToHit, untold, unread, isHubAwaited, unplaced, refused, inDoubt, byOthers } = tally;
  return [
    ...(nothingToHit ? ['Попасть было нельзя: ни одна мишень не стояла.'] : []),
    ...(isHubAwaited
      ? ['Target Hub не на связи. Попадания засчитаются, когда он вернётся, если он не на другом планшете.']
      : []),
    ...(untold > 0 && !isHubAwaited
      ? [`Не проверено: ${count(untold, ...shotsWord)}. Target Hub был не на связи.`]
      : []),
    ...(unread > 0 ? ['Платы не было на связи: её последние выстрелы допишем, когда она появится.'] : []),
    ...(unplaced > 0 ? [`Ещё не засчитано: ${count(unplaced, ...hitsWord)}. Сервер не знает места мишени.`] : []),
    ...(refused.length > 0 ? [`Сервер не принял: ${count(refused.length, ...hitsWord)}.`] : []),
    ...(inDoubt > 0 ? [`Не засчитано: ${count(inDoubt, ...hitsWord)}. Выстрелы были почти одновременно.`] : []),
    ...(byOthers > 0 ? ['Мишени падали и от чужих выстрелов: попадания могли засчитаться не тому.'] : []),
  ];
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
