/*
 * Turns the values of the statistics into Russian text for cards, list rows and screen readers.
 * The functions keep no state and leave number formats and plural forms to the shared text
 * helpers. Where a text has optional parts, each part that does not apply becomes a falsy value
 * and is filtered out before joining, so no separator is left hanging.
 */
import { allowance, count, money, plural, shooting, shotsWord } from '@/core/text';
import { colours } from '@/core/theme/app-theme';
import type { GameStatus, RangeServerGame } from '@/features/range/domain';
import { isAdjusted, type RangeStatisticsGame } from '../domain';

/**
 * Groups of digits are parted by U+2009, a thin space.
 */
export const moneyText = (amountMinor: number, currency: string) => money(amountMinor, currency, { group: '\u2009' });

const quiet = 'rgba(255, 255, 255, 0.54)';

/**
 * The Record type demands an entry for every GameStatus, so a lookup by status needs no fallback
 * and a new status will not compile until it has a word and a colour.
 */
export const statusMarks: Readonly<Record<GameStatus, { readonly word: string; readonly colour: string }>> = {
  created: { word: 'СОЗДАНА', colour: quiet },
  countdown: { word: 'ОТСЧЁТ', colour: colours.accent },
  running: { word: 'ИДЁТ', colour: colours.accent },
  paused: { word: 'ПАУЗА', colour: colours.amber },
  finished: { word: 'ЗАВЕРШЕНА', colour: quiet },
  cancelled: { word: 'ОТМЕНЕНА', colour: colours.red },
};

/** What was given by hand; nothing when the list is empty. */
function given(shots: number, timeMs: number, write: { shots: string; time: string }): string {
  // 3 shots and 1500 ms give "+3 выстрела · +1,5 сек" when the caller writes the time without a
  // suffix. An amount of zero or less turns into false and drops out; with both gone the result is
  // an empty string, which each caller replaces with its own words.
  const parts = [shots > 0 && `+${write.shots}`, timeMs > 0 && `+${write.time}`];
  return parts.filter(Boolean).join(' · ');
}

/** Добавлено +5 выстрелов · +1 мин 30 сек времени */
export function addedLimitsLabel({ extraShotsGranted, extraTimeGrantedMs }: RangeServerGame): string {
  const added = given(extraShotsGranted, extraTimeGrantedMs, {
    shots: count(extraShotsGranted, ...shotsWord),
    time: `${allowance(extraTimeGrantedMs)} времени`,
  });
  return added ? `Добавлено ${added}` : 'Лимит игры изменён вручную';
}

/** +2 выстрела · +1 мин 30 сек */
export function allowanceAmount(shots: number, timeMs: number, { compact = false } = {}): string {
  // The shortened word is the same for every number, so only the full form needs the plural rules.
  const words = compact ? `${shots} выстр.` : count(shots, ...shotsWord);
  return given(shots, timeMs, { shots: words, time: allowance(timeMs) }) || '—';
}

/** 2 минуты, 45 секунд; anything between in short: 1 мин 30 сек */
export function metricAllowance(ms: number): string {
  const minutes = ms / 60_000;
  const seconds = ms / 1000;
  // Whole minutes are tried first, so 60 000 ms is one minute and not 60 seconds. 45 000 ms is
  // 0.75 minutes and falls to the seconds below; 90 000 ms is 1.5 minutes and 90 seconds, fits
  // neither and goes to allowance, as do zero and less.
  if (ms > 0 && Number.isInteger(minutes)) return count(minutes, 'минута', 'минуты', 'минут');
  if (ms > 0 && seconds < 60 && Number.isInteger(seconds)) return count(seconds, 'секунда', 'секунды', 'секунд');
  return allowance(ms);
}

/** 7 из 21 выстрела */
export function ratioText({ hits, shots }: { readonly hits: number; readonly shots: number }): string {
  // After "из" the noun is in the genitive, so only numbers like 1 and 21 take "выстрела", and the
  // other two forms are the same word.
  return shots === 0 ? 'Нет выстрелов' : `${hits} из ${shots} ${plural(shots, 'выстрела', 'выстрелов', 'выстрелов')}`;
}

/** What a screen reader says of a game in the list. */
export function spokenGame(
  { game, ...row }: RangeStatisticsGame,
  durationMs: number | undefined,
  isCounting = false,
): string {
  const { extraShotsGranted: shots, extraTimeGrantedMs: timeMs } = game;
  // A duration of 0 is still spoken; only undefined leaves it out. While hits are being counted,
  // their number gives way to a remark. The last entry speaks one sync state at most:
  // needsAttention wins over pendingUpload when both are set.
  const parts = [
    game.title ?? 'Игра',
    statusMarks[game.status].word,
    `${game.shotsCount} выстрелов`,
    isCounting ? 'попадания ещё считаются' : `${game.hitsCount} попаданий`,
    durationMs !== undefined && `длительность ${shooting(durationMs)}`,
    isAdjusted(game) && 'игра изменена вручную',
    shots > 0 && `добавлено ${shots} выстрелов`,
    timeMs > 0 && `добавлено ${allowance(timeMs)} времени`,
    row.needsAttention ? 'нужно проверить синхронизацию' : row.pendingUpload && 'ожидает синхронизации',
  ];
  return parts.filter(Boolean).join(', ');
}
