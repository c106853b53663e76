/*
 * Describes, reads and writes the point up to which a lane's shots are counted. `readPosition`
 * turns a stored checkpoint of a given version into a plain position, and `writePosition` gives
 * back its wire keys. `checkSourceSession` tests how mode, identity, boot, session and sequence
 * fit together; reading does not call it, so a caller that needs this rule has to run it on the
 * result. Stored values that break a rule end in an error instead of being mended.
 */
import { FormatError } from '@/core/errors';
import { type Fields, ifSet, readInt, wireEnum } from '@/core/json';
import { instant, instantOpt, int, kept, type RecordValues } from '@/core/record';
import { formatUtcMilliseconds, parseUtcMilliseconds } from '@/core/time/instant';
import { normalizeKeloBootId, normalizeKeloDeviceIdentity } from '@/features/devices/domain';

/** How a lane's shots are read: one by one from the board's memory, or from what its counters lost. */
export type RangeShotTelemetryMode = 'sourceRamV2' | 'legacyOdo';
export const RangeShotTelemetryMode = wireEnum<RangeShotTelemetryMode>('Unknown shot telemetry mode: ', {
  sourceRamV2: 'source_ram_v2',
  legacyOdo: 'legacy_odo',
});

/**
 * The next index may be one above this: after shot 10,000,000 the position holds 10,000,001, which
 * still reads, though `ShotEvent` accepts no shot with that index.
 */
export const maxShotIndex = 10_000_000;
const maxUint32 = 0xffffffff;

const count = kept<number | undefined>();
const name = kept<string | undefined>();

/** How far the shots of a lane are counted, and from what the next ones follow. */
export const positionFields = {
  /** What the next shot gets: no index is ever given twice or left out. */
  nextShotIndex: int(1, maxShotIndex + 1),
  /** None until it is decided for the game. */
  telemetryMode: kept<RangeShotTelemetryMode | undefined>(),
  lastTotalShots: count,
  lastRemainingShots: count,
  lastRemainingTimeSeconds: count,
  lastEventAt: instantOpt,
  lastSourceDeviceIdentity: name,
  lastSourceBootId: name,
  lastSourceSessionId: count,
  /** None until the first shot of the session is recorded. */
  lastSourceSequence: count,
  updatedAt: instant,
};

export type RangeShotPosition = RecordValues<typeof positionFields>;

/** Without the time of the update. */
export function writePosition(position: RangeShotPosition) {
  // `readPosition` refuses a checkpoint without updated_at, so the caller must add that key before
  // this can be read back.
  return {
    next_shot_index: position.nextShotIndex,
    telemetry_mode: ifSet(position.telemetryMode, RangeShotTelemetryMode.toWire),
    last_total_shots: position.lastTotalShots,
    last_remaining_shots: position.lastRemainingShots,
    last_remaining_time_seconds: position.lastRemainingTimeSeconds,
    last_event_at: ifSet(position.lastEventAt, formatUtcMilliseconds),
    last_source_device_identity: position.lastSourceDeviceIdentity,
    last_source_boot_id: position.lastSourceBootId,
    last_source_session_id: position.lastSourceSessionId,
    last_source_sequence: position.lastSourceSequence,
  };
}

/** The first version knew neither the mode nor the identity of the board. */
export function readPosition(f: Fields, version: number): RangeShotPosition {
  // Checked here as well as in `positionFields`, because the result is a plain object that has not
  // been through a record. 10,000,001 passes, 10,000,002 does not.
  const nextShotIndex = f.int('next_shot_index');
  if (nextShotIndex < 1 || nextShotIndex > maxShotIndex + 1) {
    throw new FormatError('next_shot_index is outside its range.');
  }
  // Kept together because the presence of one of these values decides the mode of a first-version
  // checkpoint below.
  const session = {
    lastSourceBootId: readName(f, 'last_source_boot_id', normalizeKeloBootId, 'Palvex boot ID is invalid.'),
    lastSourceSessionId: readUint32(f, 'last_source_session_id'),
    lastSourceSequence: readUint32(f, 'last_source_sequence'),
  };
  // A first-version checkpoint with last_source_sequence 7 reads as sourceRamV2; with none of the
  // three values its mode stays undecided. Later versions take the stored mode alone, even when it
  // is missing.
  const readsMemory = Object.values(session).some((value) => value !== undefined);
  return {
    nextShotIndex,
    ...session,
    telemetryMode: version > 1 ? readMode(f) : readsMemory ? 'sourceRamV2' : undefined,
    lastTotalShots: readCounter(f, 'last_total_shots'),
    lastRemainingShots: readCounter(f, 'last_remaining_shots'),
    lastRemainingTimeSeconds: readCounter(f, 'last_remaining_time_seconds'),
    lastEventAt: f.has('last_event_at') ? parseUtcMilliseconds(f.raw('last_event_at'), 'checkpoint_date') : undefined,
    lastSourceDeviceIdentity:
      version > 1
        ? readName(f, 'last_source_device_identity', normalizeKeloDeviceIdentity, 'Palvex device identity is invalid.')
        : undefined,
    updatedAt: readUpdatedAt(f),
  };
}

function readUpdatedAt(f: Fields) {
  // Unlike last_event_at, this time is required, so its absence is an error and not undefined.
  if (!f.has('updated_at')) throw f.fault('missing', 'updated_at');
  return parseUtcMilliseconds(f.raw('updated_at'), 'checkpoint_date');
}

function readMode(f: Fields): RangeShotTelemetryMode | undefined {
  const word = f.textOpt('telemetry_mode');
  if (word === undefined) return undefined;
  // Searches the known wire words so that an unknown one is reported as a fault of this key. A
  // missing word means the mode is still undecided.
  const mode = RangeShotTelemetryMode.members.find((member) => RangeShotTelemetryMode.toWire(member) === word);
  if (!mode) throw f.fault('text', 'telemetry_mode');
  return mode;
}

function readName(f: Fields, key: string, normalize: (text: string) => string, refusal: string): string | undefined {
  if (!f.has(key)) return undefined;
  // A value that is no text and a text that `normalize` rejects end in the same message, since
  // both calls stand inside the try.
  try {
    return normalize(f.text(key));
  } catch {
    throw new FormatError(refusal);
  }
}

function readUint32(f: Fields, key: string): number | undefined {
  const value = readInt(f.raw(key), { numberText: true });
  if (value === undefined) return undefined;
  // The symbol test must come first: comparing a symbol with a number throws a TypeError. Zero is
  // refused here, so a present session id or sequence runs from 1 to 4,294,967,295.
  if (typeof value === 'symbol' || value < 1 || value > maxUint32) {
    throw new FormatError('Source uint32 value is invalid.');
  }
  return value;
}

function readCounter(f: Fields, key: string): number | undefined {
  const value = readInt(f.raw(key));
  if (value === undefined) return undefined;
  // Unlike the source numbers, a counter may be 0, as when no shots or seconds remain.
  if (typeof value === 'symbol' || value < 0 || value > maxUint32) throw new FormatError('Counter is invalid.');
  return value;
}

/** The session in the board's memory is named as a whole or not at all. */
export function checkSourceSession(position: RangeShotPosition, { mayLackIdentity }: { mayLackIdentity: boolean }) {
  const { telemetryMode, lastSourceDeviceIdentity, lastSourceBootId, lastSourceSessionId, lastSourceSequence } =
    position;
  // With nothing of a session named, there is nothing to match, whatever the mode is.
  if (!namesSourceSession(position)) return;
  if (telemetryMode === 'legacyOdo') throw new FormatError('Legacy ODO checkpoint contains Palvex capture state.');
  if (!telemetryMode) throw new FormatError('Palvex capture state has no source_ram_v2 telemetry mode.');
  const hasSession = lastSourceBootId !== undefined && lastSourceSessionId !== undefined;
  // A sequence counts within one session of one boot, so alone it would point nowhere.
  if (lastSourceSequence !== undefined && !hasSession) {
    throw new FormatError('Palvex sequence has no complete boot/session tuple.');
  }
  if (hasSession && (lastSourceDeviceIdentity !== undefined || mayLackIdentity)) return;
  throw new FormatError('Palvex capture tuple is incomplete.');
}

/**
 * One value is enough, even an incomplete set; whether the set is whole is for
 * `checkSourceSession` to decide.
 */
export function namesSourceSession(position: RangeShotPosition): boolean {
  return (
    position.lastSourceDeviceIdentity !== undefined ||
    position.lastSourceBootId !== undefined ||
    position.lastSourceSessionId !== undefined ||
    position.lastSourceSequence !== undefined
  );
}
