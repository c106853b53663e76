/*
 * Drives the games controller through whole consoles that share one signed-in tablet and its
 * simulated server. Before each test two consoles are opened; tests then edit on one or both,
 * disturb the wire or the disk, and let `settle` run until no edit waits before they compare the
 * lists. The races are staged by holding an answer or a write and letting it go at a chosen
 * moment, so the order of the awaits is part of each test.
 */
import { SeedRandom } from '@sim/server/seed/random';
import { beforeEach, describe, expect, it, vi } from 'vitest';
import { Tablet } from '@/features/auth/testing/tablet';
import { GameProfile } from '../domain';
import { GamesConsole } from '../testing/games-console';

let tablet: Tablet;
let here: GamesConsole;
let there: GamesConsole;

/**
 * Order matters: tests find the game `twenty-shots` at index 0 and cut off `trial`, the last one,
 * with `slice(0, 3)`.
 */
const seedNames = ['20 выстрелов', '20 выстрелов / 30 секунд', 'Дуэль 10', 'Пробная'];
const evening = { name: 'Вечерняя', shots: 30, priceAmountMinor: 90_000 };
/**
 * The copy keeps the id, so `updateProfile` meets the same game. Prices are in minor units: 55_000
 * shows as "550 RUB".
 */
const priced = (game: GameProfile, priceAmountMinor: number) => new GameProfile({ ...game, priceAmountMinor });

/** Until nothing waits any more, here and there. */
async function settle(...consoles: GamesConsole[]): Promise<void> {
  // A failed `expect` makes `waitFor` run the whole round again, so refreshes that fail because an
  // answer was lost are simply repeated.
  await vi.waitFor(async () => {
    for (const { games } of consoles) expect(await games.refreshFromServer()).toBe(true);
    expect(consoles.some(({ games }) => games.hasPendingChanges)).toBe(false);
  });
  // A console early in the last round may have asked before a later one uploaded. One more refresh
  // gives it that upload too.
  for (const { games } of consoles) await games.refreshFromServer();
}

/** Keeps everything from the disk until `release`; `begun` tells of the first write that waits. */
function holdDisk({ preferences }: GamesConsole): { begun: Promise<void>; release: () => void } {
  // The executor of a promise runs at once, so `release` is already the real resolver when it is
  // returned.
  let release = () => {};
  const released = new Promise<void>((resolve) => (release = resolve));
  const begun = new Promise<void>((resolve) => {
    // The replacement stays after `release`; later writes then get the resolved promise and pass
    // straight through.
    preferences.durable = () => {
      resolve();
      return released;
    };
  });
  return { begun, release };
}

const sent = (action: string) => tablet.wire.sent.filter((name) => name === action).length;

beforeEach(async () => {
  tablet = await Tablet.signedIn();
  here = await GamesConsole.open(tablet);
  there = await GamesConsole.open(tablet);
});

describe('two consoles', () => {
  it('that edit at once lose neither change', async () => {
    expect(here.names).toEqual(seedNames);
    // None of the four edits waits for another. They touch different things, so the joined result
    // has to show all of them on both consoles.
    await Promise.all([
      here.games.addProfile(evening),
      here.games.deleteProfile('trial'),
      there.games.updateProfile(priced(there.game('twenty-shots'), 55_000)),
      there.games.setDefaultProfile('duel-ten'),
    ]);
    await settle(here, there);
    for (const { names, games } of [here, there]) {
      expect(names).toEqual([...seedNames.slice(0, 3), 'Вечерняя']);
      expect(games.profiles[0]?.priceLabel).toBe('550 RUB');
      expect(games.defaultProfile?.id).toBe('duel-ten');
    }
  });

  it('keep an edit made while the games of the other are being stored', async () => {
    await there.games.addProfile(evening);
    await settle(there);
    // The disk is held before the refresh starts, so the write that `begun` reports is that of the
    // server's list. The deletion comes after it and must build on that list; built on the older
    // one, it would drop the evening game.
    const disk = holdDisk(here);
    const refresh = here.games.refreshFromServer();
    await disk.begun;
    const edit = here.games.deleteProfile('trial');
    disk.release();
    await Promise.all([refresh, edit]);
    await settle(here, there);
    expect(there.names).toEqual([...seedNames.slice(0, 3), 'Вечерняя']);
  });

  // The reverse of the race above: here the deletion is at the disk first and the server's list
  // arrives meanwhile. In the second row an edit already waits, so the list is the one fetched
  // after a conflict, to be joined with that edit.
  it.each([
    ['its list', async () => undefined],
    ['its refusal of an older edit', () => here.games.setDefaultProfile('duel-ten')],
  ])('keep an edit that is being stored when the server answers with %s', async (_, before) => {
    await there.games.addProfile(evening);
    await settle(there);
    const answer = tablet.wire.hold('gameProfile.list');
    const asked = sent('gameProfile.list');
    await before();
    const refresh = here.games.refreshFromServer();
    // Only once the request is on its way may the deletion start; otherwise the refresh could find
    // the deletion pending and upload instead of asking for the list.
    await vi.waitFor(() => expect(sent('gameProfile.list')).toBe(asked + 1));
    const disk = holdDisk(here);
    const edit = here.games.deleteProfile('trial');
    await disk.begun;
    answer();
    // Gives the refresh time to take the answer while the deletion is still being written.
    // Releasing at once could let the deletion finish first, and the two would not overlap.
    await new Promise((resolve) => setTimeout(resolve, 20));
    disk.release();
    await Promise.all([refresh, edit]);
    await settle(here, there);
    expect(there.names).toEqual([...seedNames.slice(0, 3), 'Вечерняя']);
  });

  it('do not bring back a game that was deleted after the answer to its upload was lost', async () => {
    // The upload arrives and only its answer is lost. If it is still unanswered at the deletion,
    // the repository must first ask what became of it, or the server's copy could pass for a game
    // added elsewhere.
    tablet.play({ lose: { 'gameProfile.replace': 1 } });
    const added = await here.games.addProfile(evening);
    await here.games.refreshFromServer();
    await here.restart();
    await here.games.deleteProfile(added.id);
    await settle(here, there);
    expect([here.names, there.names]).toEqual([seedNames, seedNames]);
  });

  it('end a busy day with slow disks, lost answers and restarts with the same games, and none missing', async () => {
    const numbers = new SeedRandom(7);
    const random = (below: number) => Math.floor(numbers.next() * below);
    // Name to last price. Each worker edits only games with its own prefix, so the right outcome
    // is known without working out how edits of several consoles join.
    const expected = new Map<string, number | undefined>();
    const slowly = () => new Promise<void>((resolve) => setTimeout(resolve, random(4)));
    const consoles = [here, there, await GamesConsole.open(tablet)];
    for (const { preferences } of consoles) preferences.durable = slowly;
    const work = async (console: GamesConsole, place: number) => {
      const own = () => console.games.profiles.filter(({ name }) => name.startsWith(`${place}-`));
      for (let step = 0; step < 40; step += 1) {
        const game = own()[random(own().length)];
        const price = random(1000);
        // New ids come from the clock. Without this step two consoles could give the same id to
        // different games, since `freeId` sees only the catalogue of its own console.
        tablet.platform.clock.advance(1);
        // Of ten draws, 0 restarts, 1 loses an answer, 2 to 4 add, 5 and 6 delete, and 7 to 9
        // change the price. With no game of its own a worker adds instead of deleting or
        // repricing.
        const kind = random(10);
        if (kind === 0) await console.restart();
        else if (kind === 1) tablet.play({ lose: { 'gameProfile.replace': 1 } });
        else if (kind < 5 || !game) {
          const added = await console.games.addProfile({ name: `${place}-${step}`, shots: 5, priceAmountMinor: price });
          expected.set(added.name, price);
        } else if (kind < 7) {
          await console.games.deleteProfile(game.id);
          expected.delete(game.name);
        } else {
          await console.games.updateProfile(priced(game, price));
          expected.set(game.name, price);
        }
        await slowly();
      }
    };
    await Promise.all(consoles.map(work));
    await settle(...consoles);
    for (const { games } of consoles) {
      // No worker touches the seed games, so they stay in front. The map leaves out the order of
      // the others, which depends on whose upload came first.
      const prices = games.profiles.slice(seedNames.length).map((game) => [game.name, game.priceAmountMinor] as const);
      expect(new Map(prices)).toEqual(expected);
    }
  });
});

describe('one console', () => {
  it('sells on without the server, keeps its edits over a restart and hands them over once', async () => {
    tablet.play({ outage: true });
    await here.games.addProfile(evening);
    await here.games.setDefaultProfile('trial');
    await here.restart();
    expect(here.games).toMatchObject({ hasPendingChanges: true, defaultProfile: { id: 'trial' } });
    expect(await here.games.refreshFromServer()).toBe(false);

    // The server takes the upload although the refresh reports false. The repeat carries the same
    // request id, so the version ends at 2 for both offline edits together.
    tablet.play({ outage: false, lose: { 'gameProfile.replace': 1 } });
    expect(await here.games.refreshFromServer()).toBe(false);
    await settle(here, there);
    expect(there.names).toEqual([...seedNames, 'Вечерняя']);
    expect(tablet.wire.server.world.presets.get('loc_arena')?.version).toBe(2);
  });

  it.each<[string, (console: GamesConsole) => Promise<unknown>]>([
    ['Игра с таким названием уже существует', ({ games }) => games.addProfile({ name: ' ПРОБНАЯ ', shots: 1 })],
    ['Игра больше не существует', ({ games }) => games.deleteProfile('gone')],
    ['Игра больше не существует', ({ games }) => games.setDefaultProfile('gone')],
    ['must contain exactly three Latin letters', ({ games }) => games.addProfile({ ...evening, currency: '€' })],
    ['Память планшета заполнена. Освободите место.', ({ games }) => games.addProfile(evening)],
  ])('refuses with "%s" and changes nothing', async (text, edit) => {
    // The edit of the last row is valid and fails only because the disk refuses it; the other rows
    // fail before anything is written.
    here.preferences.refuseWrites = text.startsWith('Память');
    await expect(edit(here)).rejects.toThrow(text);
    expect(here.names).toEqual(seedNames);
    expect(here.games.hasPendingChanges).toBe(false);
  });

  it('sells only what somebody has made here as long as the server has never told its games', async () => {
    tablet.play({ outage: true });
    const first = await GamesConsole.open(tablet);
    await first.games.addProfile({ name: 'Своя', shots: 5 });
    await first.restart();
    expect(first.games.forSale.map(({ name }) => name)).toEqual(['Своя']);
  });

  it('sells games for nothing that the server has never seen changed, also after a restart without it', async () => {
    // Version 0 stands for a list that nobody has changed. Its zero prices must still count as
    // known, and after the restart they can come only from the disk.
    tablet.wire.change('gameProfile.list', ({ data }) => {
      const { catalog } = data;
      const profiles = catalog.profiles.slice(0, 2).map((game: object) => ({ ...game, price_amount_minor: 0 }));
      Object.assign(catalog, { version: 0, profiles });
    });
    const untouched = await GamesConsole.open(tablet);
    tablet.play({ outage: true });
    await untouched.restart();
    expect(untouched.games.forSale.map(({ priceLabel }) => priceLabel)).toEqual(['Бесплатно', 'Бесплатно']);
  });

  it('gives every new game an id of its own and never loses the last or the default one', async () => {
    // The clock stands still between the two calls, so both start from the same id and the second
    // gets "-2" when its turn in the queue comes.
    const [first, second] = await Promise.all([
      here.games.addProfile(evening),
      here.games.addProfile({ ...evening, name: 'Ночная' }),
    ]);
    expect(second.id).toBe(`${first.id}-2`);
    // `slice` copies the list first, so deleting does not disturb the loop. The default game is
    // among those deleted, and the one left must take its place.
    for (const { id } of here.games.profiles.slice(0, -1)) await here.games.deleteProfile(id);
    expect(here.games.defaultProfile?.name).toBe('Ночная');
    await expect(here.games.deleteProfile(second.id)).rejects.toThrow('Нельзя удалить единственную игру');
  });

  it('saves a game that did not change without writing or asking the server', async () => {
    const before = tablet.wire.sent.length;
    // With writes refused, an attempt to store would reject; that the update resolves shows there
    // was none.
    here.preferences.refuseWrites = true;
    await here.games.updateProfile(here.game('trial'));
    expect(tablet.wire.sent.length).toBe(before);
  });

  it('does not go back to an older list of the server', async () => {
    await here.games.addProfile(evening);
    await settle(here);
    // This console already holds a newer version, so the answer with version 1 and a single game
    // must be turned down as a failed refresh.
    tablet.wire.change('gameProfile.list', ({ data }) =>
      Object.assign(data.catalog, { version: 1, profiles: data.catalog.profiles.slice(0, 1) }),
    );
    expect(await here.games.refreshFromServer()).toBe(false);
    expect(here.names).toEqual([...seedNames, 'Вечерняя']);
  });

  it('is silent once it is closed', async () => {
    const heard = vi.fn();
    here.games.listen(heard);
    // Holding the answer makes sure that the console is closed while its request is still running.
    const answer = tablet.wire.hold('gameProfile.list');
    const refresh = here.games.refreshFromServer();
    here.games.dispose();
    answer();
    await refresh;
    expect(await here.games.refreshFromServer()).toBe(false);
    expect(heard).not.toHaveBeenCalled();
  });
});

it.each([
  ['forbidden', 403],
  ['validation_failed', 422],
])('sells at the prices of the server again when it refuses an edit for good (%s)', async (code, status) => {
  // Exactly one refusal is expected, although `settle` refreshes several times: the refused edit
  // is dropped and not sent again.
  const told: unknown[] = [];
  here.games.refusedEdits.listen((refusal) => told.push(refusal.code));
  tablet.play({ fail: { 'gameProfile.replace': { status, code } } });
  await here.games.updateProfile(priced(here.game('twenty-shots'), 100));
  await settle(here);
  expect(here.game('twenty-shots').priceAmountMinor).toBe(there.game('twenty-shots').priceAmountMinor);
  expect(told).toEqual([code]);
});
