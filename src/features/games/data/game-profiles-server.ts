/*
 * Translates between the game catalogue of the domain and the JSON of the range server. Both calls
 * name the same organization and location and read their answer through `readSnapshot`, so a fetch
 * and an upload give the caller the same kind of snapshot. Nothing is kept between calls; errors,
 * conflicts included, pass on to the caller.
 */
import type { RangeServerCalls } from '@/core/api';
import { FormatError } from '@/core/errors';
import { type Family, Fields, profileFamily } from '@/core/json';
import { GameProfile, GameProfilesRemoteSnapshot, type GameProfilesScope, type SentCatalogue } from '../domain';

/** The games of a location at the range server. */
export class RangeApiGameProfilesRemoteDataSource {
  private readonly server: RangeServerCalls;
  private readonly place: { readonly organization_id: string; readonly location_id: string };

  constructor(server: RangeServerCalls, { organizationId, locationId }: GameProfilesScope) {
    this.server = server;
    this.place = { organization_id: organizationId, location_id: locationId };
  }

  async fetch(): Promise<GameProfilesRemoteSnapshot> {
    return readSnapshot((await this.server.authorizedGet('gameProfile.list', this.place)).data);
  }

  /** Gives the catalogue as the server now holds it. */
  async replace({ catalogue, baseVersion, requestId }: SentCatalogue): Promise<GameProfilesRemoteSnapshot> {
    // The whole catalogue goes up, not a difference. `base_version` tells which version the edits
    // were built on, and a repeat must carry the same `client_request_id` so that the server knows
    // it again.
    const answer = await this.server.authorizedPost('gameProfile.replace', {
      ...this.place,
      base_version: baseVersion,
      client_request_id: requestId,
      default_profile_id: catalogue.defaultProfileId,
      profiles: catalogue.profiles.map(writeProfile),
    });
    return readSnapshot(answer.data);
  }
}

/**
 * Limits that are not set go out as null, because JSON would leave out an undefined key
 * altogether.
 */
function writeProfile(profile: GameProfile) {
  return {
    id: profile.id,
    name: profile.name,
    shots: profile.shots ?? null,
    time_seconds: profile.timeSeconds ?? null,
    price_amount_minor: profile.priceAmountMinor,
    currency: profile.currency,
    semi_automatic_only: profile.semiAutomaticOnly,
    is_duel: profile.isDuel,
  };
}

const catalogueFamily: Family = {
  numberText: true,
  noZone: 'utc',
  nameOf: (key) => (key === 'default_profile_id' ? 'default' : key),
  say: {},
};

function readSnapshot(data: unknown): GameProfilesRemoteSnapshot {
  const catalogue = new Fields(data, catalogueFamily, 'data').object('catalog');
  const profiles = catalogue.raw('profiles');
  // `raw` gives an unknown value, so it has to be proved a list before `map`. An empty list passes
  // this check.
  if (!Array.isArray(profiles)) throw new FormatError('catalog.profiles must be a list.');
  return new GameProfilesRemoteSnapshot(
    profiles.map(readProfile),
    catalogue.text('default_profile_id'),
    catalogue.int('version'),
  );
}

function readProfile(json: unknown): GameProfile {
  const fields = new Fields(json, profileFamily, 'profile');
  // `is_duel` may be missing and then means false, whereas `semi_automatic_only` is read without
  // such a fallback.
  return new GameProfile({
    id: fields.text('id'),
    name: fields.text('name'),
    shots: fields.intOpt('shots'),
    timeSeconds: fields.intOpt('time_seconds'),
    priceAmountMinor: fields.int('price_amount_minor'),
    currency: fields.text('currency'),
    semiAutomaticOnly: fields.flag('semi_automatic_only'),
    isDuel: fields.raw('is_duel') !== undefined && fields.flag('is_duel'),
  });
}
