/*
 * Checks the three-way merge on small catalogues written as text. The `catalogue` helper builds
 * the real domain objects from that notation, for the inputs as well as for the expected result,
 * so order, prices and default game are all compared.
 */
import { describe, expect, it } from 'vitest';
import { GameCatalogue } from './game-catalogue';
import { GameProfile } from './game-profile';
import { mergeGameProfileCatalogs } from './merge';

/** "a:Name=5 b:Other" are two games; the first is the default one unless another carries a star. */
function catalogue(text: string): GameCatalogue {
  const words = text.split(' ');
  const profiles = words.map((word) => {
    // Without '=5' the price group is empty and `Number` makes it 0. Blanks separate games, so a
    // name cannot contain one.
    const [, id = '', name = '', price] = /^\*?(\w+):([^=]+)=?(\d*)$/.exec(word) ?? [];
    return new GameProfile({ id, name, shots: 5, priceAmountMinor: Number(price) });
  });
  const starred = words.findIndex((word) => word.startsWith('*'));
  // `findIndex` gives -1 without a star, which `Math.max` turns into the first game.
  return new GameCatalogue(profiles, profiles[Math.max(0, starred)]?.id ?? '');
}

const merge = (baseline: string, current: string, remote: string) =>
  mergeGameProfileCatalogs(catalogue(baseline), catalogue(current), catalogue(remote));

describe('joining two consoles’ games', () => {
  // The columns are title, baseline, this console, server and result. With the same name twice,
  // 'mine' replaces 'theirs' and moves to the end, behind 'b'.
  it.each([
    ['renamed here, deleted there: goes', 'a:A b:B', 'a:A b:New', 'a:A', 'a:A'],
    ['deleted here, priced there: goes', 'a:A b:B', 'a:A', 'a:A b:B=7', 'a:A'],
    ['untouched here, deleted there: goes', 'a:A b:B', 'a:A b:B', 'a:A', 'a:A'],
    ['priced on both sides: this console’s price', 'a:A b:B', 'a:A b:B=5', 'a:A b:B=7', 'a:A b:B=5'],
    ['the order is the server’s', 'a:A b:B', '*a:A b:B c:C', 'b:B *a:A d:D', 'b:B *a:A d:D c:C'],
    ['the same name twice: this console’s game', 'a:A', 'a:A mine:X', 'a:A theirs:x b:B', 'a:A b:B mine:X'],
    ['another default game on both sides', 'a:A b:B c:C', 'a:A *b:B c:C', 'a:A b:B *c:C', 'a:A *b:B c:C'],
    ['the default game was deleted there', '*a:A b:B c:C', '*a:A b:B c:C', 'b:B *c:C', 'b:B *c:C'],
    ['the default games of both are gone', 'a:A b:B c:C', 'b:B *c:C', '*a:A b:B', 'b:B'],
    ['each has deleted what the other kept: never none', 'a:A b:B', 'a:A', 'b:B', 'b:B'],
  ])('%s', (_, baseline, current, remote, merged) => {
    expect(merge(baseline, current, remote)).toEqual(catalogue(merged));
  });
});
