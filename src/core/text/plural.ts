/** The Russian word form for a number: 1 выстрел, 2 выстрела, 5 выстрелов. */
export function plural(n: number, one: string, few: string, many: string): string {
  const size = Math.abs(n);
  // The teens are tested before the last digit, or 11 would take `one` and 112 `few`: 112 % 100 is
  // 12, so it takes `many`.
  if (size % 100 >= 11 && size % 100 <= 14) return many;
  if (size % 10 === 1) return one;
  // 0 and 5 to 9 fall through to `many`; 122 leaves 2 and takes `few`.
  return size % 10 >= 2 && size % 10 <= 4 ? few : many;
}

export function count(n: number, one: string, few: string, many: string): string {
  return `${n} ${plural(n, one, few, many)}`;
}

/**
 * The order is one, few, many, so that the tuple can be spread into `count`.
 */
export const shotsWord = ['выстрел', 'выстрела', 'выстрелов'] as const;
/** After "не более". */
export const ofShotsWord = ['выстрела', 'выстрелов', 'выстрелов'] as const;
export const hitsWord = ['попадание', 'попадания', 'попаданий'] as const;
export const locationsWord = ['точка', 'точки', 'точек'] as const;
export const boardsWord = ['привод', 'привода', 'приводов'] as const;
export const targetsWord = ['мишень', 'мишени', 'мишеней'] as const;
export const membersWord = ['сотрудник', 'сотрудника', 'сотрудников'] as const;
export const invitationsWord = ['приглашение', 'приглашения', 'приглашений'] as const;
