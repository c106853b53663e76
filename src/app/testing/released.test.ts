/*
 * Runs today's console and message codecs on data stored under ./released/1.0 and checks that they
 * still cope with it. install replays the SQL dumps into an in-memory SQLite. On top of it either
 * a whole console is restarted during an outage, or one database is opened and its schema compared
 * with that of a user who had none. Board messages need no database: each is decoded, compared
 * with its expected content and encoded again.
 */
import { sign } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { developmentKeys } from '@sim/keys';
import { beforeEach, expect, it, vi } from 'vitest';
import { bytesOfHex, hex } from '@/core/bytes';
import { OutboxStore } from '@/core/sync/outbox-store';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { until } from '@/features/devices/testing/simulated-fleet';
import { openOfflineDatabase } from '@/features/offline/data/offline-database';
import { userFiles } from '@/features/offline/data/user-files';
import { hearLog } from '@/features/range/testing/random-play';
import { SharedPreferencesTargetPlacementStore } from '@/features/targets/hardware/data/target-placement-store';
import {
  BoardLimitsChange,
  BoardLimitsRecord,
  BoardSettings,
  BoardStatisticsRecord,
  ShotAnswer,
  ShotRequest,
} from '@/platform/board-wire';
import { MemorySqlite } from '@/platform/sim/memory';
import { steps } from '@/platform/sqlite/steps';
import { WholeConsole } from './whole-console';

/**
 * The folder holds what release 1.0 has left on a tablet in the middle of its games, and what boards and console said to
 * each other. Such files are never edited. A release that stores or says something new gets a folder of its own.
 */
const left = (file: string) => readFileSync(new URL(`./released/1.0/${file}`, import.meta.url), 'utf8');
/**
 * Only the keys are used, so the user's name does not matter. Each key is also the name of a dump:
 * a database added to userFiles without its .sql file makes left throw.
 */
const files = Object.keys(userFiles('any')) as (keyof ReturnType<typeof userFiles>)[];

withFakeTime();

// A fixed moment, so that the stored data has the same age on whatever day the tests run.
beforeEach(() => {
  vi.setSystemTime(new Date('2026-12-31T12:10:00Z'));
});

async function install(sqlite: MemorySqlite): Promise<void> {
  for (const file of files) {
    // trimEnd takes the last line break away, so no empty statement is left over: the lines a; and
    // b; become a and b;. Inside a statement no line may end with a semicolon, or the statement is
    // cut in two.
    const statements = left(`${file}.sql`).trimEnd().split(/;\n/);
    await (await sqlite.open(userFiles('usr_owner')[file], steps(statements))).close();
  }
}

/** By the key of this machine's simulated server. */
function signedAnew(grant: string): string {
  // Everything before the last dot is signed: of a.b.c the content is a.b, and c is replaced.
  const content = grant.slice(0, grant.lastIndexOf('.'));
  return `${content}.${sign(null, Buffer.from(content), developmentKeys().signingKey).toString('base64url')}`;
}

it('a tablet goes on where the released console left it, without the server', async () => {
  const complaints: string[] = [];
  hearLog((line) => complaints.push(line));
  const tablet = new WholeConsole();
  tablet.play({ outage: true });
  // The files are put in place only when the first start has come to rest with nobody signed in;
  // the restart below then finds them as a later start would.
  await until(() => tablet.screen === 'signIn', 'a console without anybody');
  const { preferences, secure, sqlite } = tablet.platform;
  await install(sqlite);
  const documents = Object.entries<string | boolean>(JSON.parse(left('preferences.json')));
  for (const [key, value] of documents) preferences.values.set(key, value);
  for (const [key, value] of Object.entries<string>(JSON.parse(left('secure.json')))) {
    secure.entries.set(key, key.includes('offline_grant') ? signedAnew(value) : value);
  }
  // Has to be in place before the restart, or the reads of the start itself would be missing from
  // the list below.
  const read = vi.spyOn(preferences, 'get');
  await tablet.restart();
  await until(() => tablet.screen === 'shell', 'the location');

  const { location, user } = tablet;
  const { laneGames, orchestrator, targets } = location;
  const board = await tablet.seen(1);
  await until(() => laneGames.isPaused(board) && orchestrator.phase === 'paused', 'both games');
  expect(laneGames.gameForDevice(board)?.activeGame?.lanes).toMatchObject([{ shotsCount: 3, effectiveShotLimit: 25 }]);
  expect(orchestrator.activeGame?.lanes.map(({ deviceId }) => deviceId)).toEqual(['dev_2', 'dev_3']);
  expect(user.shotSound).toMatchObject({ enabled: true, acousticEnabled: true });
  await targets.demoSettings.read();
  const places = new SharedPreferencesTargetPlacementStore(preferences.open);
  expect(await places.read('4B454C4F0000000000000001')).toEqual({ cabinet: 1, shelf: 1, position: 1 });

  const keys = new Set(read.mock.calls.map(([key]) => key));
  // What remains are stored keys that nobody has asked for. A preference that was renamed without
  // reading its old key would be named here.
  expect(documents.map(([key]) => key).filter((key) => !keys.has(key))).toEqual([]);
  expect(complaints.filter((line) => /Format|Argument|Type|State|corrupt/.test(line))).toEqual([]);
  await tablet.end();
});

/** A database that is added has to be opened here, too. */
const open: Readonly<
  Record<(typeof files)[number], (sqlite: MemorySqlite, user: string) => Promise<{ close(): Promise<void> }>>
> = {
  offlineStore: openOfflineDatabase,
  outbox: (sqlite, user) => OutboxStore.open(sqlite, userFiles(user).outbox, 'https://range.example'),
};

it.each(files)('its database becomes what a new tablet has: %s', async (file) => {
  const sqlite = new MemorySqlite();
  await install(sqlite);
  // Lets the real opener do its work, then reads the schema over a plain connection. Sorting by
  // name and folding white space leave only real differences: a column added by a migration may
  // stand in the same place but be laid out differently.
  const schemaFor = async (user: string) => {
    await (await open[file](sqlite, user)).close();
    const database = await sqlite.open(userFiles(user)[file]);
    const parts = await database.all('SELECT name, sql FROM sqlite_schema ORDER BY name');
    await database.close();
    return parts.map(({ name, sql }) => `${name}: ${String(sql).replaceAll(/\s+/g, ' ')}`);
  };
  // install has written files for usr_owner only, so usr_new gets its database from nothing.
  expect(await schemaFor('usr_owner')).toEqual(await schemaFor('usr_new'));
});

const messages = {
  BoardLimitsChange,
  BoardLimitsRecord,
  BoardSettings,
  BoardStatisticsRecord,
  ShotAnswer,
  ShotRequest,
};

interface Message {
  readonly message: keyof typeof messages;
  readonly bytes: string;
  readonly says: object;
}

it.each<Message>(JSON.parse(left('board-messages.json')))(
  'its boards and today’s console understand: $message $says',
  ({ message, bytes, says }) => {
    const { encode, decode } = messages[message] as unknown as {
      encode(value: unknown): Uint8Array;
      decode(bytes: Uint8Array): object;
    };
    const told = decode(bytesOfHex(bytes));
    // JSON.stringify throws on a bigint, hence the conversion. toMatchObject lets later releases
    // add fields that the stored expectation does not name.
    expect(
      JSON.parse(JSON.stringify(told, (_, value) => (typeof value === 'bigint' ? Number(value) : value))),
    ).toMatchObject(says);
    // What later releases add stands at the end, where the boards of this one do not look.
    const fields = (record: string) => record.slice(8);
    // Eight hex digits, the first four bytes, are left out on both sides. The rest must begin with
    // the old bytes: 0102 may become 010203, but not 0302.
    expect(fields(hex(encode(told)))).toMatch(new RegExp(`^${fields(bytes)}`));
  },
);
