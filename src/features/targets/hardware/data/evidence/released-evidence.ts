/*
 * Turns two preference documents into the evidence that HitStore keeps in its tables.
 * HitStore.load calls load, writes the result as one change and then calls forget, which removes
 * both documents. One document yields shots, letters and done keys, the other the falls; tallies
 * and clear hits stay empty. A document that cannot be read is logged and gives empty lists,
 * without costing the other.
 */
import { FormatError, parseJson } from '@/core/errors';
import { Fields, isObject } from '@/core/json';
import { logFailure } from '@/core/log';
import { TargetHit } from '@/features/range/domain';
import type { OpenPreferences } from '@/platform/ports';
import { doneKeys, evidenceFamily, KeptShot, type Letter, TimedTargetTransition } from '../../domain';
import { fallIn, type StoredEvidence } from './hit-store';

/**
 * What the console's first release has kept, for each person apart, in two documents. Its times are the server's; since
 * then they are the console's own.
 */
export class ReleasedEvidence {
  private readonly openPreferences: OpenPreferences;
  private readonly keys: { readonly shots: string; readonly falls: string };
  private readonly runningTimeOf: (serverUs: number) => number;

  /** `scopeKey`: see `runtimeKey`. `runningTimeOf`: the console's running clock at a time of the server. */
  constructor(options: {
    readonly openPreferences: OpenPreferences;
    readonly scopeKey: string;
    readonly runningTimeOf: (serverUs: number) => number;
  }) {
    const { openPreferences, scopeKey, runningTimeOf } = options;
    this.openPreferences = openPreferences;
    this.keys = {
      shots: `kelo.target-source-evidence.v1.${scopeKey}`,
      falls: `kelo.target-falls.v1.${scopeKey}`,
    };
    this.runningTimeOf = runningTimeOf;
  }

  /** Nothing when there is nothing left of it. */
  async load(): Promise<StoredEvidence | undefined> {
    const preferences = await this.openPreferences();
    const [shots, falls] = [await preferences.get(this.keys.shots), await preferences.get(this.keys.falls)];
    // Either document alone is enough for a result. One that is there but unreadable counts too,
    // so undefined means that neither key holds text.
    if (typeof shots !== 'string' && typeof falls !== 'string') return undefined;
    return {
      ...nothing,
      ...(typeof shots === 'string' && this.readDocument(shots)),
      falls: typeof falls === 'string' ? this.readFalls(falls) : [],
    };
  }

  /**
   * Call it after the result of load is written, as HitStore does: if the console stops in
   * between, the documents are still there for the next load.
   */
  async forget(): Promise<void> {
    const preferences = await this.openPreferences();
    for (const key of Object.values(this.keys)) await preferences.remove(key);
  }

  private readDocument(text: string): Partial<StoredEvidence> {
    return readOr<Partial<StoredEvidence>>(nothing, () => {
      const json = parseJson(text);
      if (!isObject(json)) throw new FormatError('The evidence of target hits is no object.');
      const f = new Fields(json, evidenceFamily, 'document');
      const plan = f.objectOpt('active_finalization');
      // Shots of an unfinished plan count as settled too, because its hits become letters. With A
      // finalized, B in the plan and items A, B and C, the shots are C alone and done holds A and
      // B.
      const settled = new Set([...keysIn(f, 'finalized_source_shot_keys'), ...keysIn(plan, 'source_shot_keys')]);
      const moved = [...keysIn(f, 'finalized_transition_keys'), ...keysIn(plan, 'transition_provenance_keys')];
      const shots = f.list('items', (item) => KeptShot.fromJson(item.json));
      return {
        shots: shots.filter(({ key }) => !settled.has(key)).map((shot) => shot.timedBy(this.runningTimeOf)),
        letters: plan?.list('hits', letterOf) ?? [],
        done: [
          ...[...settled].map(doneKeys.shot),
          ...moved.flatMap((key) => [doneKeys.fall(key), doneKeys.movement(key)]),
        ],
      };
    });
  }

  /**
   * One fall for which fallIn throws gives up the whole list. Of the times only timeUs is
   * converted; the others stay as read.
   */
  private readFalls(text: string): readonly TimedTargetTransition[] {
    return readOr([], () => {
      const falls = parseJson(text);
      if (!Array.isArray(falls)) throw new FormatError('The falls of targets are no list.');
      return falls
        .map(fallIn)
        .map((fall) => new TimedTargetTransition({ ...fall, timeUs: this.runningTimeOf(fall.timeUs) }));
    });
  }
}

const nothing: StoredEvidence = { shots: [], falls: [], letters: [], done: [], tallies: [], clearHits: [] };

function letterOf(hit: Fields): Letter {
  return { kind: 'hit', gameId: hit.text('game_id'), hit: TargetHit.fromJson(hit.object('hit').json), foundAtUs: 0 };
}

function keysIn(f: Fields | undefined, name: string): readonly string[] {
  const list = f?.raw(name);
  return Array.isArray(list) ? list.map(String) : [];
}

/**
 * Catches only what is thrown while read runs, so read must not be asynchronous: a rejected
 * promise would slip through.
 */
function readOr<T>(otherwise: T, read: () => T): T {
  try {
    return read();
  } catch (error) {
    logFailure('read what the first release has kept for the hits of targets', error);
    return otherwise;
  }
}
