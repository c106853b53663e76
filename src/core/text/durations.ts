const two = (n: number) => String(n).padStart(2, '0');

/** A running clock: rounded up to whole seconds, hours only from one hour, at most 99:59:59. */
export function clockUp(ms: number): string {
  const total = Math.min(Math.max(0, Math.ceil(ms / 1000)), 99 * 3600 + 59 * 60 + 59);
  const hours = Math.floor(total / 3600);
  const rest = `${two(Math.floor(total / 60) % 60)}:${two(total % 60)}`;
  return hours > 0 ? `${two(hours)}:${rest}` : rest;
}

/** 0:05, 4:14 */
export function minSec(seconds: number): string {
  return `${Math.floor(seconds / 60)}:${two(seconds % 60)}`;
}

/** 45 сек, 2 мин, 4 мин 14 сек */
export function compact(seconds: number): string {
  const minutes = Math.floor(seconds / 60);
  const rest = seconds % 60;
  if (minutes === 0) return `${rest} сек`;
  return rest === 0 ? `${minutes} мин` : `${minutes} мин ${rest} сек`;
}

/** As `compact`; a duration that is no whole number of seconds is given in seconds alone: 90,5 сек */
export function allowance(ms: number): string {
  if (ms < 1) return compact(0);
  return ms % 1000 === 0 ? compact(ms / 1000) : `${(ms / 1000).toFixed(1).replace('.', ',')} сек`;
}

/** 59 сек., 1 мин., 1:30 мин. */
export function limitLabel(seconds: number): string {
  if (seconds < 60) return `${seconds} сек.`;
  return seconds % 60 === 0 ? `${seconds / 60} мин.` : `${minSec(seconds)} мин.`;
}

/** 0 мин 05 сек, 62 мин 05 сек */
export function shooting(ms: number): string {
  const seconds = Math.floor(Math.max(0, ms) / 1000);
  return `${Math.floor(seconds / 60)} мин ${two(seconds % 60)} сек`;
}

/** без паузы, 0,1 с, 3 с */
export function pauseLabel(ms: number): string {
  if (ms === 0) return 'без паузы';
  return `${ms % 1000 === 0 ? ms / 1000 : (ms / 1000).toFixed(1).replace('.', ',')} с`;
}

/** меньше 10 сек, ≈ 45 сек, ≈ 1 мин 5 сек: an estimate, in steps of five seconds */
export function remaining(seconds: number): string {
  const known = Math.min(Math.max(0, Math.floor(seconds)), 86_400);
  return known < 10 ? 'меньше 10 сек' : `≈ ${compact(Math.floor((known + 2) / 5) * 5)}`;
}

/** 1 сек, 59 сек, 2 мин: begun minutes count */
export function elapsed(seconds: number): string {
  return seconds > 59 ? `${Math.ceil(seconds / 60)} мин` : `${Math.max(1, Math.floor(seconds))} сек`;
}
