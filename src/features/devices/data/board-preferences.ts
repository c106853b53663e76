/*
 * Remembers which lane number belongs to which board, in one JSON document under a single
 * preferences key. Reads and changes pass through one queue, so two overlapping changes cannot
 * overwrite each other's result. The document is decoded once and then held in memory, where
 * lookups are answered without waiting. A change builds new maps from the held ones, writes the
 * whole document, and takes its place in memory after the write has succeeded.
 */
import { SerialQueue } from '@/core/async';
import { parseJson, StorageFullError } from '@/core/errors';
import { isObject } from '@/core/json';
import { logFailure } from '@/core/log';
import { serialKey } from '@/features/devices/domain';
import type { OpenPreferences } from '@/platform/ports';

export const boardPreferencesKey = 'kelo.board_preferences.v1';

type Lanes = ReadonlyMap<string, number>;

interface Stored {
  readonly byBoard: Lanes;
  /**
   * Keyed by what `serialKey` returns, so " ab1" and "AB1" share one entry.
   */
  readonly bySerial: Lanes;
  /** The serial number of each board in `byBoard`, as far as it was known: the lane of an absent board ends with it. */
  readonly serials: ReadonlyMap<string, string>;
}

export interface BoardKeys {
  readonly id: string;
  readonly serialNumber?: string;
}

/** The lane numbers that this console remembers, under the Bluetooth id and the serial number of each board. */
export class BoardPreferences {
  private readonly openPreferences: OpenPreferences;
  private readonly writes = new SerialQueue();
  /**
   * Undefined until the first read has finished; replaced as a whole, not edited in place.
   */
  private stored: Stored | undefined;

  constructor(openPreferences: OpenPreferences) {
    this.openPreferences = openPreferences;
  }

  get loaded(): boolean {
    return this.stored !== undefined;
  }

  async load(): Promise<void> {
    await this.writes.run(() => this.read());
  }

  /**
   * The Bluetooth id wins over the serial number, which helps when a known board turns up under a
   * new id. Before `load` has finished the answer is undefined, just as for a board without a
   * lane.
   */
  laneOf({ id, serialNumber }: BoardKeys): number | undefined {
    const serial = serialKey(serialNumber);
    return this.stored?.byBoard.get(id) ?? (serial === null ? undefined : this.stored?.bySerial.get(serial));
  }

  /**
   * An undefined lane removes the board from all three maps. With a lane but no serial number,
   * `bySerial` stays as it was and any serial number remembered for this id is dropped.
   */
  setLane({ id, serialNumber }: BoardKeys, lane: number | undefined): Promise<void> {
    const serial = serialKey(serialNumber);
    return this.change(({ byBoard, bySerial, serials }) => ({
      byBoard: withEntry(byBoard, id, lane),
      bySerial: serial === null ? bySerial : withEntry(bySerial, serial, lane),
      serials: withEntry(serials, id, lane === undefined ? undefined : (serial ?? undefined)),
    }));
  }

  /**
   * `serial` is compared as it stands, so it must already have the form that `serialKey` gives.
   */
  clearSerial(serial: string, boardIds: readonly string[]): Promise<void> {
    return this.change(({ byBoard, bySerial, serials }) => {
      // An entry stays only if its id is not listed and its remembered serial number differs; this
      // also reaches boards stored under an id that the caller did not list.
      const isOthers = ([id]: readonly [string, unknown]) => !boardIds.includes(id) && serials.get(id) !== serial;
      return {
        byBoard: new Map([...byBoard].filter(isOthers)),
        bySerial: withEntry(bySerial, serial, undefined),
        serials: new Map([...serials].filter(isOthers)),
      };
    });
  }

  private change(next: (stored: Stored) => Stored): Promise<void> {
    return this.writes.run(async () => {
      const changed = next(await this.read());
      const preferences = await this.openPreferences();
      if (!(await preferences.set(boardPreferencesKey, textOf(changed)))) {
        throw new StorageFullError();
      }
      // Last on purpose: if the write fails, memory still matches what was stored before.
      this.stored = changed;
    });
  }

  private async read(): Promise<Stored> {
    if (this.stored) return this.stored;
    const preferences = await this.openPreferences();
    const value = await preferences.get(boardPreferencesKey);
    let stored = decode(value);
    if (!stored) {
      await preferences.remove(boardPreferencesKey);
      stored = { byBoard: new Map(), bySerial: new Map(), serials: new Map() };
    }
    this.stored = stored;
    return stored;
  }
}

function withEntry<T>(entries: ReadonlyMap<string, T>, key: string, value: T | undefined): ReadonlyMap<string, T> {
  const changed = new Map(entries);
  if (value === undefined) changed.delete(key);
  else changed.set(key, value);
  return changed;
}

function textOf({ byBoard, bySerial, serials }: Stored): string {
  // `JSON.stringify` turns a Map into {}, hence the plain objects. `decode` reads the same three
  // property names.
  return JSON.stringify({
    boards: Object.fromEntries(byBoard),
    serials: Object.fromEntries(bySerial),
    serialOfBoard: Object.fromEntries(serials),
  });
}

/** Nothing when there is no document, or a damaged one: the lanes are then set anew. */
function decode(value: unknown): Stored | undefined {
  if (typeof value !== 'string') return undefined;
  try {
    const document = parseJson(value);
    if (!isObject(document)) return undefined;
    return {
      byBoard: entriesOf(document.boards, isLaneNumber),
      bySerial: entriesOf(document.serials, isLaneNumber),
      serials: entriesOf(document.serialOfBoard, (value): value is string => typeof value === 'string'),
    };
  } catch (error) {
    logFailure('decode the stored lane numbers', error);
    return undefined;
  }
}

function entriesOf<T>(value: unknown, isValid: (value: unknown) => value is T): ReadonlyMap<string, T> {
  if (!isObject(value)) return new Map();
  // Bad entries are dropped one by one: { a: 5, b: 1000 } keeps a as a lane and loses b.
  return new Map(Object.entries(value).filter((entry): entry is [string, T] => isValid(entry[1])));
}

export function isLaneNumber(value: unknown): value is number {
  return Number.isInteger(value) && Number(value) >= 1 && Number(value) <= 999;
}
