import { sleep } from '@/core/async';
import { parseJson, StateError } from '@/core/errors';
import { Fields } from '@/core/json';
import { logFailure } from '@/core/log';
import { GroupedWrites } from '@/core/sync/grouped-writes';
import type { HitTally } from '@/features/range/domain';
import type { SqlDatabase, SqliteFactory, SqlValue } from '@/platform/ports';
import { steps } from '@/platform/sqlite/steps';
import {
  type ClearHit,
  evidenceFamily,
  KeptShot,
  type Letter,
  letterId,
  letterIn,
  mostClearHits,
  TimedTargetTransition,
  writeLetter,
} from '../../domain';
import type { ReleasedEvidence } from './released-evidence';

/** So much is remembered as done: boards and hubs may tell of the last shots and movements again. */
const mostDone = 8192;
export const mostTallies = 1000;
/** What the disk refuses is tried again so soon. After so many refusals in a row nobody waits for it any more. */
const tryAgainMs = 200;
const mostRefusals = 10;

const schema = steps(
  [
    'CREATE TABLE shots (key TEXT PRIMARY KEY, body TEXT NOT NULL)',
    'CREATE TABLE falls (key TEXT PRIMARY KEY, body TEXT NOT NULL)',
    'CREATE TABLE letters (key TEXT PRIMARY KEY, body TEXT NOT NULL)',
    'CREATE TABLE done (place INTEGER PRIMARY KEY AUTOINCREMENT, key TEXT NOT NULL UNIQUE)',
  ],
  ['CREATE TABLE tallies (key TEXT PRIMARY KEY, body TEXT NOT NULL)'],
  ['CREATE TABLE clear_hits (key TEXT PRIMARY KEY, body TEXT NOT NULL)'],
);

/** What the score of a game lacks for good, if anything. */
interface GameTally {
  readonly gameId: string;
  readonly tally: HitTally;
}

/** All that a location keeps of its shots and targets until every hit is with the server. */
export interface StoredEvidence {
  readonly shots: readonly KeptShot[];
  readonly falls: readonly TimedTargetTransition[];
  readonly letters: readonly Letter[];
  /** Keys that are never taken in again, the oldest first. */
  readonly done: readonly string[];
  /** Of the latest games whose hits were counted here, the oldest first. */
  readonly tallies: readonly GameTally[];
  /** The latest, the oldest first. */
  readonly clearHits: readonly ClearHit[];
}

/** Keys of what has served. */
interface Served {
  readonly shots?: readonly string[];
  readonly falls?: readonly string[];
  readonly letters?: readonly string[];
}

interface EvidenceChange extends Partial<StoredEvidence> {
  readonly without?: Served;
}

type Statement = readonly [sql: string, args: readonly SqlValue[]];

/** One row for each shot and each fall: what a change costs does not depend on how much waits. */
export class HitStore {
  private readonly sqlite: SqliteFactory;
  private readonly file: string;
  private readonly released: ReleasedEvidence;
  private readonly writes = new GroupedWrites((changes: readonly EvidenceChange[]) => this.commit(changes));
  private opening: Promise<SqlDatabase> | undefined;
  private isClosed = false;
  private owed: readonly EvidenceChange[] = [];
  private refusals = 0;
  private paying: Promise<void> | undefined;

  constructor(options: {
    readonly sqlite: SqliteFactory;
    readonly place: string;
    readonly released: ReleasedEvidence;
  }) {
    this.sqlite = options.sqlite;
    this.file = `kelo_hits_${options.place.replace(/[^A-Za-z0-9_-]/g, '_')}.sqlite`;
    this.released = options.released;
  }

  async load(): Promise<StoredEvidence> {
    const database = await this.open();
    const released = await this.released.load();
    if (released) {
      await this.write(released);
      await this.released.forget();
    }
    const read = async <T>(table: string, decode: (json: unknown) => T) => {
      const rows = await database.all(`SELECT body FROM ${table} ORDER BY rowid`);
      return rows.flatMap(({ body }) => readable(() => decode(parseJson(String(body)))));
    };
    const done = await database.all('SELECT key FROM done ORDER BY place');
    return {
      shots: await read('shots', KeptShot.fromJson),
      falls: await read('falls', fallIn),
      letters: await read('letters', letterIn),
      done: done.map(({ key }) => String(key)),
      tallies: await read('tallies', tallyIn),
      clearHits: await read('clear_hits', clearHitIn),
    };
  }

  /** All of it, or nothing. */
  async write(change: EvidenceChange): Promise<void> {
    if (this.isClosed) throw new StateError('The evidence of target hits is closed.');
    await this.writes.add(change);
  }

  /**
   * Completes when it is on disk: boards and hubs may forget then what they have told. Never fails: a disk that goes on
   * refusing must not stop a game, and gets it with the next change.
   */
  async keep(change: EvidenceChange): Promise<void> {
    try {
      await this.write(change);
    } catch (error) {
      logFailure('keep what may be a hit', error);
      this.owed = [...this.owed, change];
      if (!this.isClosed) await this.payDebts();
    }
  }

  async close(): Promise<void> {
    this.isClosed = true;
    await this.writes.idle();
    this.refusals = 0;
    await this.payDebts();
    await (await this.opening?.catch(() => undefined))?.close();
  }

  private open(): Promise<SqlDatabase> {
    this.opening ??= this.sqlite.open(this.file, schema).catch((error) => {
      this.opening = undefined;
      throw error;
    });
    return this.opening;
  }

  private async commit(changes: readonly EvidenceChange[]): Promise<readonly undefined[]> {
    this.refusals += 1;
    const database = await this.open();
    const { owed } = this;
    await database.transaction(async (tx) => {
      for (const [sql, args] of [...owed, ...changes].flatMap(statementsOf)) await tx.run(sql, args);
    });
    this.refusals = 0;
    this.owed = this.owed.slice(owed.length);
    return [];
  }

  private payDebts(): Promise<void> {
    this.paying ??= this.tryAgain().finally(() => {
      this.paying = undefined;
    });
    return this.paying;
  }

  private async tryAgain(): Promise<void> {
    while (this.owed.length > 0 && this.refusals < mostRefusals) {
      await sleep(tryAgainMs);
      // Whatever is written takes along what is owed.
      await this.writes.add({}).catch((error) => logFailure('keep what may be a hit', error));
    }
  }
}

const trimDone: Statement = ['DELETE FROM done WHERE place <= (SELECT max(place) FROM done) - ?', [mostDone]];
/** What is replaced gets a new row, so the last rows are the latest. */
const trim = (table: string, most: number): Statement => [
  `DELETE FROM ${table} WHERE rowid <= (SELECT max(rowid) FROM ${table}) - ?`,
  [most],
];

function statementsOf(change: EvidenceChange): Statement[] {
  const { shots = [], falls = [], letters = [], done = [], tallies = [], clearHits = [], without = {} } = change;
  const add = (table: string, rows: readonly { readonly key: string; readonly body: unknown }[]) =>
    rows.map(({ key, body }): Statement => {
      return [`INSERT OR REPLACE INTO ${table} (key, body) VALUES (?, ?)`, [key, JSON.stringify(body)]];
    });
  const drop = (table: string, keys: readonly string[] = []): Statement[] =>
    keys.length === 0
      ? []
      : [[`DELETE FROM ${table} WHERE key IN (SELECT value FROM json_each(?))`, [JSON.stringify(keys)]]];
  const remember = done.map((key): Statement => ['INSERT OR IGNORE INTO done (key) VALUES (?)', [key]]);
  return [
    ...add(
      'shots',
      shots.map((shot) => ({ key: shot.key, body: shot.toJson() })),
    ),
    ...add(
      'falls',
      falls.map((fall) => ({ key: fall.provenanceKey ?? '', body: fall })),
    ),
    ...add(
      'letters',
      letters.map((letter) => ({ key: letterId(letter), body: writeLetter(letter) })),
    ),
    ...add(
      'tallies',
      tallies.map((one) => ({ key: one.gameId, body: one })),
    ),
    ...add(
      'clear_hits',
      clearHits.map((one) => ({ key: one.key, body: one })),
    ),
    ...drop('shots', without.shots),
    ...drop('falls', without.falls),
    ...drop('letters', without.letters),
    ...remember,
    ...(done.length > 0 ? [trimDone] : []),
    ...(tallies.length > 0 ? [trim('tallies', mostTallies)] : []),
    ...(clearHits.length > 0 ? [trim('clear_hits', mostClearHits)] : []),
  ];
}

/** What storage has damaged costs only itself. */
function readable<T>(read: () => T): readonly T[] {
  try {
    return [read()];
  } catch (error) {
    logFailure('read what is kept for the hits of targets', error);
    return [];
  }
}

function tallyIn(json: unknown): GameTally {
  const f = new Fields(json, evidenceFamily, 'tally');
  const tally = f.object('tally');
  const refused = tally.raw('refused');
  const lanes = tally.object('uncounted');
  const uncounted = Object.keys(lanes.json).map((lane) => [lane, lanes.int(lane)] as const);
  return {
    gameId: f.text('gameId'),
    tally: {
      nothingToHit: tally.flag('nothingToHit'),
      untold: tally.int('untold'),
      isHubAwaited: false,
      unread: 0,
      unplaced: tally.int('unplaced'),
      refused: Array.isArray(refused) ? refused.map(String) : [],
      inDoubt: tally.int('inDoubt'),
      byOthers: tally.intOr('byOthers', 0),
      uncounted: Object.fromEntries(uncounted),
    },
  };
}

function clearHitIn(json: unknown): ClearHit {
  const f = new Fields(json, evidenceFamily, 'clear hit');
  return { key: f.text('key'), targetUid: f.text('targetUid'), delayUs: f.real('delayUs') };
}

export function fallIn(json: unknown): TimedTargetTransition {
  const f = new Fields(json, evidenceFamily, 'fall');
  return new TimedTargetTransition({
    address: f.int('address'),
    sequence: f.int('sequence'),
    raised: f.flag('raised'),
    timeUs: f.real('timeUs'),
    uncertaintyUs: f.real('uncertaintyUs'),
    actuatorDriven: f.flag('actuatorDriven'),
    hubSerial: f.text('hubSerial'),
    hubBootId: f.int('hubBootId'),
    hubTimeUs: f.intOpt('hubTimeUs'),
    syncId: f.int('syncId'),
    targetLocalUs: f.int('targetLocalUs'),
    targetUid: f.text('targetUid'),
    targetId: f.textOpt('targetId'),
    targetSerial: f.textOpt('targetSerial'),
    firmwareVersion: f.textOpt('firmwareVersion'),
    cabinet: f.intOpt('cabinet'),
    shelf: f.intOpt('shelf'),
    position: f.intOpt('position'),
    journalEpoch: f.intOpt('journalEpoch'),
  });
}
