/*
 * Lists and replaces the game presets of a location, held as one catalogue with a version. A
 * location without a stored catalogue reads a shared first one, and its first replacement stores
 * its own. A client sends the whole list with the version it started from; the list is checked,
 * the version compared, and only then is anything stored and logged. Of two devices that edit the
 * same version, the second is refused.
 */
import { type Actions, audit, type Call, type Fields, once, refuse, requireRight } from '../kernel';
import type { ServerWorld } from '../world';
import type { SimPreset, SimPresetCatalogue } from './game-records';

export const presetsActions: Actions = {
  'gameProfile.list': (call) => ({
    catalog: catalogueJson(catalogueOf(call.world, requireRight(call, 'view').locationId)),
  }),
  'gameProfile.replace': replaceCatalogue,
};

/**
 * Prices are held in minor units: rubles(500) gives 50,000.
 */
const rubles = (amount: number) => ({ amountMinor: amount * 100, currency: 'RUB' });
/**
 * Spread before a preset's own flags, since the later key wins; after them it would turn the duel
 * back into a plain game.
 */
const plain = { semiAutomaticOnly: false, isDuel: false };

/** What every location begins with. */
const firstCatalogue: SimPresetCatalogue = {
  version: 1,
  defaultId: 'twenty-shots',
  presets: [
    { id: 'twenty-shots', name: '20 выстрелов', shots: 20, price: rubles(500), ...plain },
    {
      id: 'twenty-shots-30-seconds',
      name: '20 выстрелов / 30 секунд',
      shots: 20,
      timeSeconds: 30,
      price: rubles(600),
      ...plain,
    },
    { id: 'duel-ten', name: 'Дуэль 10', shots: 10, timeSeconds: 60, price: rubles(1000), ...plain, isDuel: true },
    { id: 'trial', name: 'Пробная', shots: 5, price: rubles(0), ...plain, semiAutomaticOnly: true },
  ],
};

/**
 * Reading stores nothing, and the first catalogue is one object shared by all locations. Callers
 * must store a changed copy and not alter what they get.
 */
export function catalogueOf(world: ServerWorld, locationId: string): SimPresetCatalogue {
  return world.presets.get(locationId) ?? firstCatalogue;
}

/** As if somebody else had saved every location's presets in the meantime. */
export function raisePresetVersions(world: ServerWorld): void {
  for (const { id } of world.locations.values()) {
    const catalogue = catalogueOf(world, id);
    // From then on a client that still holds version 1 is refused and told version 2.
    world.presets.set(id, { ...catalogue, version: catalogue.version + 1 });
  }
}

function replaceCatalogue(call: Call): object {
  const { fields, world } = call;
  const { organizationId, locationId } = requireRight(call, 'presets');
  return once(call, organizationId, fields.clientId('client_request_id'), () => {
    // Read inside once, so a repeated request gets its first answer. Compared again, it would meet
    // the version it had raised itself and be refused as a conflict.
    const { version } = catalogueOf(world, locationId);
    // The list is read before the versions are compared, so a malformed one is refused as such
    // even when its base is stale. Saving over version 1 gives version 2.
    const next = readCatalogue(fields, version + 1);
    if (fields.int('base_version', { min: 0 }) !== version)
      refuse(409, 'game_profiles_conflict', 'Список игр уже изменён на другом устройстве.', { version });
    world.presets.set(locationId, next);
    audit(call, {
      action: 'game_profile.replace',
      organizationId,
      locationId,
      entity: { type: 'game_profile_catalog', id: locationId },
      payload: { profile_count: next.presets.length, version: next.version },
    });
    return { catalog: catalogueJson(next) };
  });
}

function readCatalogue(fields: Fields, version: number): SimPresetCatalogue {
  const presets = fields.objects('profiles', { min: 1, max: 500 }).map(readPreset);
  const defaultId = fields.text('default_profile_id');
  // Names are compared without regard to case, so Trial and trial clash; ids must differ exactly.
  const names = presets.map(({ name }) => name.toLowerCase());
  if (new Set(names).size < names.length) fields.refuse('profiles', 'repeated name');
  if (new Set(presets.map(({ id }) => id)).size < presets.length) fields.refuse('profiles', 'repeated id');
  if (!presets.some(({ id }) => id === defaultId)) fields.refuse('default_profile_id');
  return { version, defaultId, presets };
}

function readPreset(fields: Fields): SimPreset {
  const limit = { min: 1, max: 254 };
  const preset = {
    id: fields.text('id').trim(),
    name: fields.text('name', { max: 32 }).trim(),
    shots: fields.optionalInt('shots', limit),
    timeSeconds: fields.optionalInt('time_seconds', limit),
    price: {
      amountMinor: fields.int('price_amount_minor', { min: 0, max: 1e12 }),
      currency: fields.text('currency', { pattern: /^[A-Z]{3}$/ }),
    },
    semiAutomaticOnly: fields.optionalFlag('semi_automatic_only') ?? false,
    isDuel: fields.optionalFlag('is_duel') ?? false,
  };
  // Checked after trimming, because a text of spaces only becomes empty then.
  if (preset.id === '' || preset.name === '') fields.refuse('name', 'blank');
  // Either limit will do and both may be set, but without one nothing would end the game.
  if (preset.shots === undefined && preset.timeSeconds === undefined) fields.refuse('shots', 'no limit');
  return preset;
}

/**
 * Absent limits are sent as null, since JSON would drop undefined keys.
 */
function catalogueJson({ version, defaultId, presets }: SimPresetCatalogue): object {
  return {
    version,
    default_profile_id: defaultId,
    profiles: presets.map((preset) => ({
      id: preset.id,
      name: preset.name,
      shots: preset.shots ?? null,
      time_seconds: preset.timeSeconds ?? null,
      price_amount_minor: preset.price.amountMinor,
      currency: preset.price.currency,
      semi_automatic_only: preset.semiAutomaticOnly,
      is_duel: preset.isDuel,
    })),
  };
}
