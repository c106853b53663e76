/*
 * Checks that a catalogue state survives encoding and decoding, and that documents of other
 * versions or broken ones lead to a usable state. The round trip goes through both functions,
 * while the other cases feed hand-written JSON straight to `decodeCatalogue`. Its result is
 * compared as a state together with the `isOutdated` flag.
 */
import { describe, expect, it } from 'vitest';
import { GameCatalogue, GameProfile, neverSynchronized, seedProfiles, seedState } from '../domain';
import { decodeCatalogue, encodeCatalogue } from './stored-catalogue';

const legacy = { id: 'standard', name: 'Стандартная', shots: 10, timeSeconds: 60 };
const own = { id: 'own', name: '20 ВЫСТРЕЛОВ', shots: 7, timeSeconds: null, priceAmountMinor: 100 };
const seeds = seedProfiles.map((profile) => profile.toJson());

const games = (version: number, profiles: readonly object[], more: object = {}) =>
  JSON.stringify({ version, defaultProfileId: 'standard', profiles, ...more });

describe('games stored on the tablet', () => {
  it('come back with the edits that wait', () => {
    // The edited catalogue differs from the seed baseline, so a decoder that mixed up the two
    // would fail here.
    const edited = new GameCatalogue([new GameProfile({ ...own, timeSeconds: 9, isDuel: true })], 'own');
    const state = { ...seedState, catalogue: edited, serverVersion: 4, isFromServer: true, pendingRequestId: 'gpf_1' };
    expect(decodeCatalogue(encodeCatalogue(state))).toEqual({ state, isOutdated: false });
  });

  it.each([
    ['only the old standard game', [legacy], 'twenty-shots', ['twenty-shots', 'twenty-shots-30-seconds']],
    ['a game named like a new one', [legacy, own], 'own', ['own', 'twenty-shots-30-seconds']],
    ['a changed standard game', [{ ...legacy, shots: 9 }], 'standard', ['standard', ...seeds.map(({ id }) => id)]],
  ])('of the first consoles are taken over: %s', (_, stored, defaultId, ids) => {
    // `legacy` equals the built-in old game in every field and is dropped; with 9 shots it no
    // longer does and stays. '20 ВЫСТРЕЛОВ' matches the first seed's name regardless of case, so
    // `own` stands in for that seed and becomes the default.
    const { state, isOutdated } = decodeCatalogue(games(1, stored));
    expect(state.catalogue.profiles.map(({ id }) => id)).toEqual(ids);
    expect(state.catalogue.defaultProfileId).toBe(defaultId);
    expect([state, isOutdated]).toEqual([neverSynchronized(state.catalogue), true]);
  });

  it('of the second consoles have never met the server', () => {
    const { state, isOutdated } = decodeCatalogue(games(2, [legacy]));
    expect([state, isOutdated]).toEqual([neverSynchronized(state.catalogue), true]);
  });

  // Complete apart from the request id, so that its absence alone causes the refusal.
  const baseline = { serverBaselineDefaultProfileId: 'standard', serverBaselineProfiles: [legacy] };
  it.each([
    ['nothing', undefined],
    ['junk', '{'],
    ['a later version', games(4, [legacy])],
    ['a default game that does not exist', games(3, [own])],
    ['a price of null', games(3, [{ ...legacy, priceAmountMinor: null }])],
    ['edits without an id', games(3, [legacy], { sync: { serverVersion: 1, dirty: true, ...baseline } })],
  ])('give way to the first games when there is %s', (_, stored) => {
    expect(decodeCatalogue(stored)).toEqual({ state: seedState, isOutdated: false });
  });
});
