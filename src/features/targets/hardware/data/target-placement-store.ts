/*
 * Keeps small facts about targets and their hub in the preferences, so that work interrupted by a
 * restart can be picked up again. The public methods hand their storage work to one helper, which
 * opens the preferences, logs a failure and answers undefined instead of throwing. Readers turn
 * that into an empty value where they promise one, and several writers express "nothing" by
 * removing the key. Callers therefore cannot tell a failed read from an absent value, nor a failed
 * write from a successful one.
 */
import { FormatError, parseJson } from '@/core/errors';
import { isObject } from '@/core/json';
import { logFailure } from '@/core/log';
import type { OpenPreferences, Preferences } from '@/platform/ports';
import {
  type HubHearing,
  hubHearingIn,
  type OwedTargetSettings,
  type PlacedBoard,
  TargetPlacement,
  type UnseenDemonstration,
} from '../domain';
import { readBoards, writeBoards } from './placed-boards';

const newBoardKey = 'kelo.target.new-board';
const movedBoardKey = 'kelo.target.moved-board';
const numberingKey = 'kelo.target.numbering';
const unconfirmedFirmwareKey = 'kelo.target.firmware.unconfirmed';
/**
 * Has the same form as the unconfirmed versions, but its own key, so writing one map leaves the
 * other as it was.
 */
const metFirmwareKey = 'kelo.target.firmware.met';
const owedSettingsKey = 'kelo.target.settings.owed';
/**
 * Each target has its own entry, so remembering or forgetting one place does not rewrite those of
 * the others.
 */
const keyOf = (uid: string) => `kelo.target.placement.${uid}`;

/**
 * Remembers where each target was last known to sit, for targets that cannot tell it themselves. It never fails: what a
 * board was told stands on the board.
 */
export class SharedPreferencesTargetPlacementStore {
  private readonly open: OpenPreferences;
  /**
   * This key and the two below carry the location, so what is known of one hall is not taken for
   * another. Places, numbering, firmware and owed settings have keys without it and are shared
   * between locations.
   */
  private readonly demonstrationKey: string;
  private readonly motionKey: string;
  private readonly hearingKey: string;

  constructor(open: OpenPreferences, locationId = '') {
    this.open = open;
    this.demonstrationKey = `kelo.target.demo.begun.${locationId}`;
    this.motionKey = `kelo.target.moving.${locationId}`;
    this.hearingKey = `kelo.target.hub.heard.${locationId}`;
  }

  /**
   * Gives undefined where nothing is stored and also where the stored text is damaged; the damage
   * is logged but stays in storage until the next write or remove.
   */
  read(uid: string): Promise<TargetPlacement | undefined> {
    return this.attempt('read the remembered place of a target', async (preferences) => {
      const stored = await preferences.get(keyOf(uid));
      return typeof stored === 'string' ? TargetPlacement.fromJson(parseJson(stored)) : undefined;
    });
  }

  async write(uid: string, placement: TargetPlacement): Promise<void> {
    const text = JSON.stringify(placement.toJson());
    await this.attempt('remember the place of a target', (preferences) => preferences.set(keyOf(uid), text));
  }

  async remove(uid: string): Promise<void> {
    await this.attempt('forget the place of a target', (preferences) => preferences.remove(keyOf(uid)));
  }

  readNewBoard(): Promise<string | undefined> {
    return this.readBoard(newBoardKey);
  }

  writeNewBoard(uid: string | undefined): Promise<void> {
    return this.writeBoard(newBoardKey, uid);
  }

  readMovedBoard(): Promise<string | undefined> {
    return this.readBoard(movedBoardKey);
  }

  writeMovedBoard(uid: string | undefined): Promise<void> {
    return this.writeBoard(movedBoardKey, uid);
  }

  /**
   * Serves both the new and the moved board. The UID is stored as plain text, not as JSON, so
   * there is nothing to parse.
   */
  private readBoard(key: string): Promise<string | undefined> {
    return this.attempt('read which target is being given an address', async (preferences) => {
      const uid = await preferences.get(key);
      return typeof uid === 'string' ? uid : undefined;
    });
  }

  /**
   * An undefined UID means that no board is waiting for an address any more, and removes the key.
   */
  private async writeBoard(key: string, uid: string | undefined): Promise<void> {
    await this.attempt('remember which target is being given an address', async (preferences) => {
      if (uid === undefined) await preferences.remove(key);
      else await preferences.set(key, uid);
    });
  }

  async readNumbering(): Promise<readonly PlacedBoard[]> {
    const read = (preferences: Preferences) => readBoards(preferences, numberingKey);
    // A damaged list makes readBoards throw, which the helper turns into undefined; the caller
    // then sees no shelf being numbered rather than part of one.
    return (await this.attempt('read which shelf was being numbered', read)) ?? [];
  }

  async writeNumbering(shelf: readonly PlacedBoard[]): Promise<void> {
    await this.attempt('remember which shelf is being numbered', (preferences) =>
      writeBoards(preferences, numberingKey, shelf),
    );
  }

  readUnconfirmedFirmware(): Promise<ReadonlyMap<string, string>> {
    return this.readVersions(unconfirmedFirmwareKey);
  }

  writeUnconfirmedFirmware(versions: ReadonlyMap<string, string>): Promise<void> {
    return this.writeVersions(unconfirmedFirmwareKey, versions);
  }

  readMetFirmware(): Promise<ReadonlyMap<string, string>> {
    return this.readVersions(metFirmwareKey);
  }

  writeMetFirmware(versions: ReadonlyMap<string, string>): Promise<void> {
    return this.writeVersions(metFirmwareKey, versions);
  }

  /**
   * Turns a stored object such as {"0A":"1.2.3"} into a map from UID to version. JSON that is no
   * object gives an empty map without a log entry, while broken JSON gives one after logging.
   */
  private async readVersions(key: string): Promise<ReadonlyMap<string, string>> {
    const read = async (preferences: Preferences) => {
      const stored = await preferences.get(key);
      const versions = typeof stored === 'string' ? parseJson(stored) : {};
      return new Map(
        Object.entries(isObject(versions) ? versions : {}).map(([uid, version]) => [uid, String(version)]),
      );
    };
    return (await this.attempt('read the firmware of targets', read)) ?? new Map();
  }

  private async writeVersions(key: string, versions: ReadonlyMap<string, string>): Promise<void> {
    await this.attempt('remember the firmware of targets', async (preferences) => {
      // An empty map removes the key. Otherwise the map goes through a plain object first, since
      // JSON.stringify would write a Map as {} and lose its entries.
      if (versions.size === 0) await preferences.remove(key);
      else await preferences.set(key, JSON.stringify(Object.fromEntries(versions)));
    });
  }

  /**
   * Settings that targets should get back after a trial, by UID. An unreadable record empties the
   * whole map, because the parser below throws on the first bad one.
   */
  async readOwedSettings(): Promise<ReadonlyMap<string, OwedTargetSettings>> {
    const read = async (preferences: Preferences) => {
      const stored = await preferences.get(owedSettingsKey);
      return new Map(typeof stored === 'string' ? owedSettingsIn(parseJson(stored)) : []);
    };
    return (await this.attempt('read which targets still have the settings of a trial', read)) ?? new Map();
  }

  async writeOwedSettings(owed: ReadonlyMap<string, OwedTargetSettings>): Promise<void> {
    await this.attempt('remember the settings that targets are to have again', async (preferences) => {
      if (owed.size === 0) await preferences.remove(owedSettingsKey);
      else await preferences.set(owedSettingsKey, JSON.stringify(Object.fromEntries(owed)));
    });
  }

  readHearing(): Promise<HubHearing | undefined> {
    return this.attempt('read what was heard of the hub', async (preferences) => {
      const stored = await preferences.get(this.hearingKey);
      return typeof stored === 'string' ? hubHearingIn(parseJson(stored)) : undefined;
    });
  }

  async writeHearing(hearing: HubHearing): Promise<void> {
    const text = JSON.stringify(hearing);
    await this.attempt('remember what was heard of the hub', (preferences) => preferences.set(this.hearingKey, text));
  }

  readDemonstration(): Promise<UnseenDemonstration | undefined> {
    return this.attempt('read whether a demonstration may still run', async (preferences) => {
      const stored = await preferences.get(this.demonstrationKey);
      // Only the two known words are accepted, so any other stored value reads as if no
      // demonstration had been noted.
      return stored === 'goesOn' || stored === 'stopsLater' ? stored : undefined;
    });
  }

  async writeDemonstration(demonstration: UnseenDemonstration | undefined): Promise<void> {
    await this.attempt('remember that a demonstration runs', async (preferences) => {
      if (demonstration === undefined) await preferences.remove(this.demonstrationKey);
      else await preferences.set(this.demonstrationKey, demonstration);
    });
  }

  /** Whether the location's targets moved when they were last heard of. */
  async readMotion(): Promise<boolean> {
    // Stored as a boolean and not as text. Standing still is the absence of the key, so false is
    // not written.
    const read = (preferences: Preferences) => preferences.get(this.motionKey);
    // The comparison with true folds an absent key, a value of another kind and a failed read into
    // "not moving".
    return (await this.attempt('read whether targets were left moving', read)) === true;
  }

  async writeMotion(areMoving: boolean): Promise<void> {
    await this.attempt('remember whether targets move', async (preferences) => {
      if (areMoving) await preferences.set(this.motionKey, true);
      else await preferences.remove(this.motionKey);
    });
  }

  private async attempt<T>(what: string, work: (preferences: Preferences) => Promise<T>): Promise<T | undefined> {
    try {
      // The await belongs inside the try: returning the bare promise would let a later rejection
      // pass the catch and reach the caller.
      return await work(await this.open());
    } catch (error) {
      logFailure(what, error);
      return undefined;
    }
  }
}

/**
 * Checks the stored settings before they can be sent to a board. The two times must be numbers;
 * the hub serial and the place are turned into text.
 */
function owedSettingsIn(json: unknown): readonly (readonly [string, OwedTargetSettings])[] {
  if (!isObject(json)) throw new FormatError('The owed settings must be an object.');
  return Object.entries(json).map(([uid, settings]) => {
    // A record that is no object is treated as empty, so it fails the number check just below with
    // the same error as a record without times.
    const { hallStabilizeMs, cycleAfterRaiseWaitMs, hubSerial, place } = isObject(settings) ? settings : {};
    const isWhole = typeof hallStabilizeMs === 'number' && typeof cycleAfterRaiseWaitMs === 'number';
    if (!isWhole) throw new FormatError('The settings of a target must be numbers.');
    return [uid, { hallStabilizeMs, cycleAfterRaiseWaitMs, hubSerial: String(hubSerial), place: String(place) }];
  });
}
