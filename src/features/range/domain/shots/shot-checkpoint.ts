import { ArgumentError, FormatError } from '@/core/errors';
import { checkpointFamily, Fields, ifSet, isObject } from '@/core/json';
import { type Check, type InitOf, kept, list, rawId, record, withDefault } from '@/core/record';
import { formatUtcMilliseconds } from '@/core/time/instant';
import {
  KeloSourceShotCapture,
  type KeloSourceShotEvent,
  readSourceShot,
  writeSourceShot,
} from '@/features/devices/domain';
import { ShotEvent } from './shot-event';
import { checkSourceSession, positionFields, readPosition, writePosition } from './shot-position';

export const maxPendingShots = 10_000;

const pendingShots: Check<readonly ShotEvent[]> = (events, name) => {
  if (events.length >= 1 && events.length <= maxPendingShots) return Object.freeze([...events]);
  throw new ArgumentError(`must hold 1 to ${maxPendingShots} shots`, name, events.length);
};

/**
 * Shots that are made but not yet handed over, and where the lane stands once they are. Stored before the first of
 * them leaves, so that a crash in between hands over exactly the same again.
 */
export class RangeShotPendingBatch extends record({
  events: pendingShots,
  ...positionFields,
  /** What the board said of each shot, when they come from its memory. */
  sourceEvents: withDefault(list<KeloSourceShotEvent>(), []),
}) {
  static fromJson(json: unknown, version: number): RangeShotPendingBatch {
    const f = new Fields(json, checkpointFamily, 'pending_batch');
    const batch = new RangeShotPendingBatch({
      events: readPendingShots(f.raw('events')),
      ...readPosition(f, version),
      sourceEvents: version > 2 ? readSourceShots(f) : [],
    });
    checkSourceSession(batch, { mayLackIdentity: version === 1 });
    return batch;
  }

  toJson() {
    const sourceEvents = this.sourceEvents.map(writeSourceShot);
    return {
      events: this.events.map((event) => event.toJson()),
      ...writePosition(this),
      ...(sourceEvents.length > 1 ? { source_events: sourceEvents } : { source_event: sourceEvents[0] }),
      updated_at: formatUtcMilliseconds(this.updatedAt),
    };
  }
}

function readPendingShots(json: unknown): ShotEvent[] {
  if (!Array.isArray(json) || json.length < 1 || json.length > maxPendingShots) {
    throw new FormatError('pending events are invalid.');
  }
  return json.map((event) => {
    if (!isObject(event)) throw new FormatError('pending event is invalid.');
    return ShotEvent.fromJson(event);
  });
}

function readSourceShots(f: Fields): KeloSourceShotEvent[] {
  if (f.has('source_event')) return [readSourceShot(f.raw('source_event'))];
  return f.listOpt('source_events', ({ json }) => readSourceShot(json)) ?? [];
}

const CheckpointFields = record({
  gameId: rawId,
  gameLaneId: rawId,
  deviceId: rawId,
  ...positionFields,
  /** Shots on their way. */
  pendingBatch: kept<RangeShotPendingBatch | undefined>(),
});

/** Where the counting of one lane's shots stands. */
export class RangeShotCheckpoint extends CheckpointFields {
  static fromJson(json: unknown, version: number): RangeShotCheckpoint {
    const f = new Fields(json, checkpointFamily, 'checkpoint');
    const checkpoint = new RangeShotCheckpoint({
      gameId: readId(f, 'game_id'),
      gameLaneId: readId(f, 'game_lane_id'),
      deviceId: readId(f, 'device_id'),
      ...readPosition(f, version),
      pendingBatch: ifSet(f.objectOpt('pending_batch'), ({ json: batch }) =>
        RangeShotPendingBatch.fromJson(batch, version),
      ),
    });
    checkCheckpoint(checkpoint, { mayLackIdentity: version === 1 });
    return checkpoint;
  }

  toJson() {
    return {
      game_id: this.gameId,
      game_lane_id: this.gameLaneId,
      device_id: this.deviceId,
      ...writePosition(this),
      updated_at: formatUtcMilliseconds(this.updatedAt),
      pending_batch: this.pendingBatch?.toJson(),
    };
  }

  with(changes: Partial<InitOf<typeof CheckpointFields>>): RangeShotCheckpoint {
    return new RangeShotCheckpoint({ ...this, ...changes });
  }

  /** The lane once its pending shots are handed over. */
  withoutPendingBatch(): RangeShotCheckpoint {
    const batch = this.pendingBatch;
    if (!batch) return this;
    return new RangeShotCheckpoint({
      ...batch,
      gameId: this.gameId,
      gameLaneId: this.gameLaneId,
      deviceId: this.deviceId,
      telemetryMode: batch.telemetryMode ?? this.telemetryMode,
      lastSourceDeviceIdentity: batch.lastSourceDeviceIdentity ?? this.lastSourceDeviceIdentity,
    });
  }

  /** The session in the board's memory that the lane is read from; only when it is known exactly. */
  get sourceCapture(): KeloSourceShotCapture | undefined {
    const { lastSourceDeviceIdentity, lastSourceBootId, lastSourceSessionId, lastSourceSequence = 0 } = this;
    if (this.telemetryMode !== 'sourceRamV2' || !lastSourceDeviceIdentity || !lastSourceBootId) return undefined;
    if (lastSourceSessionId === undefined) return undefined;
    return new KeloSourceShotCapture({
      deviceIdentity: lastSourceDeviceIdentity,
      bootId: lastSourceBootId,
      sessionId: lastSourceSessionId,
      nextSequence: lastSourceSequence + 1,
    });
  }
}

function readId(f: Fields, key: string): string {
  const id = f.text(key);
  if (id.length > 20) throw f.fault('text', key);
  return id;
}

/** Checkpoints that may be stored together as those of one game. */
export function checkCheckpoints(checkpoints: readonly RangeShotCheckpoint[], gameId: string): void {
  if (checkpoints.length > maxCheckpoints || checkpoints.some((checkpoint) => checkpoint.gameId !== gameId)) {
    throw new FormatError('Shot checkpoint game is invalid.');
  }
  for (const key of ['gameLaneId', 'deviceId'] as const) {
    const isUnique = new Set(checkpoints.map((checkpoint) => checkpoint[key])).size === checkpoints.length;
    if (!isUnique) throw new FormatError('Shot checkpoint identity is duplicated.');
  }
}

export const maxCheckpoints = 10_000;

export function checkCheckpoint(
  checkpoint: RangeShotCheckpoint,
  options: { readonly mayLackIdentity: boolean } = { mayLackIdentity: false },
): void {
  const { pendingBatch: batch, telemetryMode, nextShotIndex } = checkpoint;
  checkSourceSession(checkpoint, options);
  if (!batch) return;
  checkSourceSession(batch, options);
  if (batch.telemetryMode && telemetryMode && batch.telemetryMode !== telemetryMode) {
    throw new FormatError('Pending shot batch changes the telemetry mode.');
  }
  if (batch.nextShotIndex < nextShotIndex) {
    throw new FormatError('Pending shot batch moves the shot cursor backwards.');
  }
  if (batch.sourceEvents.length > 0 && !tellsItsShots(batch)) {
    throw new FormatError('Pending Palvex evidence does not match its source checkpoint.');
  }
}

/** One word of the board for each shot, up to the last one that the batch records. */
function tellsItsShots({ sourceEvents, events, ...position }: RangeShotPendingBatch): boolean {
  const { lastSourceSequence = 0 } = position;
  return (
    position.telemetryMode === 'sourceRamV2' &&
    sourceEvents.length === events.length &&
    sourceEvents.every(
      (event, index) =>
        event.deviceIdentity === position.lastSourceDeviceIdentity &&
        event.bootId === position.lastSourceBootId &&
        event.sessionId === position.lastSourceSessionId &&
        event.sequence === lastSourceSequence - events.length + 1 + index,
    )
  );
}

/** The stored checkpoints of a game cannot be read. They stay: an index given twice would be worse. */
export class RangeShotCheckpointCorruptException extends Error {
  override readonly name = 'RangeShotCheckpointCorruptException';
  readonly gameId: string;
  override readonly cause: unknown;

  constructor({ gameId, cause }: { readonly gameId: string; readonly cause: unknown }) {
    super(`RangeShotCheckpointCorruptException(gameId: ${gameId}, cause: ${cause})`);
    this.gameId = gameId;
    this.cause = cause;
  }

  override toString(): string {
    return this.message;
  }
}

/** Keeps the checkpoints of each game of an owner. Promises resolve when the change is on disk. */
export interface RangeShotCheckpointStore {
  /** Fails with a RangeShotCheckpointCorruptException when what is stored makes no sense. */
  load(ownershipKey: string, gameId: string): Promise<readonly RangeShotCheckpoint[]>;
  replace(ownershipKey: string, gameId: string, checkpoints: readonly RangeShotCheckpoint[]): Promise<void>;
  delete(ownershipKey: string, gameId: string): Promise<void>;
}
