import { SerialQueue } from '@/core/async';
import { parseJson, StorageFullError } from '@/core/errors';
import { isObject } from '@/core/json';
import { logFailure, unawaited } from '@/core/log';
import type { BleId, OpenPreferences } from '@/platform/ports';

export const armedBoardsKey = 'kelo.armed_boards.v1';

const retryMs = 1000;

/** `playing`: the game it was armed for looks after it. `abandoned`: nobody does, it has to be blocked on sight. */
type Armed = 'playing' | 'abandoned';

/**
 * The boards that this console has armed, or has still to block, and not seen blocked since, by Bluetooth id. It outlives
 * sessions, runs of the console and people: a gun must not stay armed because whoever started its game is gone.
 */
export class ArmedBoards {
  private readonly openPreferences: OpenPreferences;
  private readonly storage = new SerialQueue();
  private retry: ReturnType<typeof setTimeout> | undefined;
  private armed: ReadonlyMap<BleId, Armed> | undefined;

  constructor(openPreferences: OpenPreferences) {
    this.openPreferences = openPreferences;
  }

  async load(): Promise<void> {
    await this.storage.run(async () => {
      if (this.armed) return;
      const preferences = await this.openPreferences();
      this.armed = decode(await preferences.get(armedBoardsKey));
    });
  }

  isArmed(id: BleId): boolean {
    return this.armed?.has(id) === true;
  }

  isAbandoned(id: BleId): boolean {
    return this.armed?.get(id) === 'abandoned';
  }

  get hasAbandoned(): boolean {
    return [...(this.armed?.values() ?? [])].includes('abandoned');
  }

  /** Told before the board is written to. Completes when it is stored, or the storage has failed. */
  async add(id: BleId): Promise<void> {
    if (this.armed?.get(id) !== 'playing') this.change(new Map(this.armed).set(id, 'playing'));
    await this.storage.idle();
  }

  delete(id: BleId): void {
    if (this.isArmed(id)) this.change(new Map([...(this.armed ?? [])].filter(([known]) => known !== id)));
  }

  /** It may shoot, and its game is over. Also one that was blocked before: it unlocks itself when it is switched on. */
  abandon(id: BleId): void {
    if (!this.isAbandoned(id)) this.change(new Map(this.armed).set(id, 'abandoned'));
  }

  /** Nobody plays with them any more. */
  async abandonAll(): Promise<void> {
    await this.load();
    const states = [...(this.armed ?? [])];
    if (states.some(([, state]) => state === 'playing')) {
      this.change(new Map(states.map(([id]) => [id, 'abandoned'])));
    }
  }

  private change(armed: ReadonlyMap<BleId, Armed>): void {
    this.armed = armed;
    this.store();
  }

  /** A tablet without room learns it as soon as there is some: after a restart the gun would pass for somebody else's. */
  private storeLater(): void {
    this.retry ??= setTimeout(() => {
      this.retry = undefined;
      this.store();
    }, retryMs);
  }

  private store(): void {
    unawaited(
      this.storage.run(async () => {
        const preferences = await this.openPreferences();
        const text = JSON.stringify(Object.fromEntries(this.armed ?? []));
        if (await preferences.set(armedBoardsKey, text)) return;
        this.storeLater();
        throw new StorageFullError();
      }),
      'remember which boards are armed',
    );
  }
}

function decode(value: unknown): ReadonlyMap<BleId, Armed> {
  if (typeof value !== 'string') return new Map();
  try {
    const document = parseJson(value);
    const entries = isObject(document) ? Object.entries(document) : [];
    return new Map(entries.filter((entry): entry is [BleId, Armed] => isState(entry[1])));
  } catch (error) {
    logFailure('decode the armed boards', error);
    return new Map();
  }
}

function isState(value: unknown): value is Armed {
  return value === 'playing' || value === 'abandoned';
}
