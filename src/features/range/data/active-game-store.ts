/*
 * Stores one running game per owner as up to four preference entries: the game id under a bare
 * key, and a snapshot, a runtime state and a draft under the same key plus a suffix. The three
 * documents share saveDocument and loadDocument, which take their suffix, size limit and
 * conversions from an ActiveGameDocument. Access to an entry goes through inTurn, which queues
 * work per key, so different entries do not wait for each other. The preferences are asked for
 * anew at each access.
 */
import { SerialQueue, type Work } from '@/core/async';
import { ArgumentError, parseJson, StateError, StorageFullError } from '@/core/errors';
import { isObject } from '@/core/json';
import { logFailure } from '@/core/log';
import { publicId } from '@/core/record';
import type {
  RangeActiveGameRuntimeState,
  RangeActiveGameStores,
  RangeGameDetail,
  RangeGameDraft,
} from '@/features/range/domain';
import type { OpenPreferences } from '@/platform/ports';
import { type ActiveGameDocument, draftDocument, runtimeDocument, snapshotDocument } from './active-game-documents';

const prefix = 'kelo.range.active-game.v1.';
const schemaVersion = 1;
/**
 * The empty suffix is the game id entry. A new kind of document has to be added here too, or clear
 * would leave it behind.
 */
const suffixes = ['', snapshotDocument.suffix, runtimeDocument.suffix, draftDocument.suffix];

/** Keeps what is needed to pick a running game up again after a restart or without the server. */
export class SharedPreferencesRangeActiveGameStore implements RangeActiveGameStores {
  private readonly openPreferences: OpenPreferences;
  /**
   * Holds a queue only while its key has work; inTurn adds and removes the entries.
   */
  private readonly chains = new Map<string, SerialQueue>();

  constructor(openPreferences: OpenPreferences) {
    this.openPreferences = openPreferences;
  }

  async load(ownershipKey: string): Promise<string | undefined> {
    const key = entryKey(ownershipKey);
    const value = await this.inTurn(key, () => this.read(key));
    return value?.trim() || undefined;
  }

  async save(ownershipKey: string, gameId: string): Promise<void> {
    const key = entryKey(ownershipKey);
    // The id is checked before the work is queued, so a refused id leaves the stored one in place.
    const id = publicId(gameId, 'gameId');
    await this.inTurn(key, () => this.write(key, id));
  }

  async clear(ownershipKey: string): Promise<void> {
    const key = entryKey(ownershipKey);
    await Promise.all(suffixes.map((suffix) => this.inTurn(key + suffix, () => this.remove(key + suffix))));
  }

  loadSnapshot(ownershipKey: string): Promise<RangeGameDetail | undefined> {
    return this.loadDocument(ownershipKey, snapshotDocument);
  }

  saveSnapshot(ownershipKey: string, detail: RangeGameDetail): Promise<void> {
    return this.saveDocument(ownershipKey, snapshotDocument, detail);
  }

  loadDraft(ownershipKey: string): Promise<RangeGameDraft | undefined> {
    return this.loadDocument(ownershipKey, draftDocument);
  }

  saveDraft(ownershipKey: string, draft: RangeGameDraft): Promise<void> {
    return this.saveDocument(ownershipKey, draftDocument, draft);
  }

  loadRuntimeState(ownershipKey: string): Promise<RangeActiveGameRuntimeState | undefined> {
    return this.loadDocument(ownershipKey, runtimeDocument);
  }

  saveRuntimeState(ownershipKey: string, state: RangeActiveGameRuntimeState): Promise<void> {
    return this.saveDocument(ownershipKey, runtimeDocument, state);
  }

  async clearRuntimeState(ownershipKey: string): Promise<void> {
    const key = entryKey(ownershipKey) + runtimeDocument.suffix;
    await this.inTurn(key, () => this.remove(key));
  }

  private async saveDocument<T>(ownershipKey: string, kind: ActiveGameDocument<T>, value: T): Promise<void> {
    const key = entryKey(ownershipKey) + kind.suffix;
    // The text is made before queueing, so changes to the value while the save waits do not reach
    // the store.
    const text = JSON.stringify({ schema_version: schemaVersion, ...kind.write(value) });
    // The length counts UTF-16 units, not bytes. A text that is too long throws here, and the
    // earlier document stays.
    if (text.length > kind.maxLength) throw new StateError(kind.tooLarge);
    await this.inTurn(key, () => this.write(key, text));
  }

  /** A document that cannot be used is removed; one of another version belongs to somebody else and stays. */
  private async loadDocument<T>(ownershipKey: string, kind: ActiveGameDocument<T>): Promise<T | undefined> {
    const key = entryKey(ownershipKey) + kind.suffix;
    // Reading and removing share one turn. Otherwise a save could land between them and its new
    // document would be removed.
    return this.inTurn(key, async () => {
      const text = await this.read(key);
      if (!text || text.length > kind.maxLength) return undefined;
      try {
        const document = parseJson(text);
        if (!isObject(document) || document.schema_version !== schemaVersion) return undefined;
        return kind.read(document);
      } catch (error) {
        logFailure(`read the stored ${kind.name} of a game`, error);
      }
      // Reached only when parseJson or kind.read threw; the returns above leave the entry stored.
      await this.remove(key);
      return undefined;
    });
  }

  /** Calls for one document take effect in their order: a save that is still under way must not undo a later `clear`. */
  private async inTurn<T>(key: string, work: Work<T>): Promise<T> {
    // No await stands between looking up the queue and running the work, so calls line up in the
    // order they were made.
    const chain = this.chains.get(key) ?? new SerialQueue();
    this.chains.set(key, chain);
    try {
      return await chain.run(work);
    } finally {
      // The identity check keeps a newer queue under the same key from being dropped by an older
      // call that ends late.
      if (chain.pending === 0 && this.chains.get(key) === chain) this.chains.delete(key);
    }
  }

  private async read(key: string): Promise<string | undefined> {
    const value = await (await this.openPreferences()).get(key);
    return typeof value === 'string' ? value : undefined;
  }

  private async write(key: string, text: string): Promise<void> {
    const saved = await (await this.openPreferences()).set(key, text);
    // A write that is not confirmed becomes an error, so a caller never takes an unsaved game for
    // a saved one.
    if (!saved) throw new StorageFullError();
  }

  private async remove(key: string): Promise<void> {
    await (await this.openPreferences()).remove(key);
  }
}

/**
 * Trims the owner before measuring it: ' u1 ' gives 'kelo.range.active-game.v1.u1', while three
 * spaces have length 0 and are refused.
 */
function entryKey(ownershipKey: string): string {
  const owner = ownershipKey.trim();
  if (owner.length < 1 || owner.length > 160) {
    throw new ArgumentError('must contain 1 to 160 chars', 'ownershipKey', ownershipKey);
  }
  return prefix + owner;
}
