/*
 * Turns the stored JSON of one board shot into a record and back. `fromJson` reads through
 * `evidenceFamily`, which holds the reading rules and the error texts, while `evidence` names the
 * check for each field. `toJson` writes the same names that `fromJson` reads, so the two must
 * change together. `closedAt` makes a changed copy and leaves the original as it was.
 */
import { FormatError } from '@/core/errors';
import { type Family, Fields, ifSet } from '@/core/json';
import { type Check, kept, record } from '@/core/record';
import { formatUtc, type Instant } from '@/core/time/instant';
import type { KeloSourceShotEvent } from '@/features/devices/domain';
import { sourceShotIn, writeSourceShot } from '@/features/range/domain';

const isOutside = (name: string) => `${name} is outside its range`;

/**
 * A missing field is reported in the same words as a key of the wrong length, because both go
 * through `isOutside`.
 */
export const evidenceFamily: Family = {
  noZone: 'local',
  microseconds: true,
  numberText: true,
  missingIsAbsent: true,
  say: {
    missing: isOutside,
    text: (name) => `${name} must be a string`,
    int: (name) => `${name} must be an integer`,
    time: (name) => `${name} must be a UTC date`,
    list: (name) => `${name} must be a list`,
    object: (name) => `${name} must be an object`,
  },
};

/** An id or a key. It is kept trimmed. */
export const evidenceKey: Check<string> = (value, name) => {
  // Trimmed before it is measured: a key of spaces alone fails as empty, and spaces around a key
  // of 190 characters do no harm.
  const key = value.trim();
  if (key.length < 1 || key.length > 190) throw new FormatError(isOutside(name));
  return key;
};

const evidence = {
  event: kept<KeloSourceShotEvent>(),
  gameId: evidenceKey,
  gameLaneId: evidenceKey,
  shotOwnershipKey: evidenceKey,
  serverDeviceId: evidenceKey,
  savedAtUtc: kept<Instant>(),
  /** From then on the game gets no more shots of this board. */
  sourceCaptureClosedAtUtc: kept<Instant | undefined>(),
};

/** A board's shot that may still turn out to have hit a target. */
export class TargetSourceShotEvidence extends record(evidence) {
  static fromJson(json: unknown): TargetSourceShotEvidence {
    const f = new Fields(json, evidenceFamily, 'item');
    return new TargetSourceShotEvidence({
      event: sourceShotIn(f),
      gameId: f.text('game_id'),
      gameLaneId: f.text('game_lane_id'),
      shotOwnershipKey: f.text('shot_ownership_key'),
      serverDeviceId: f.text('server_device_id'),
      savedAtUtc: f.time('saved_at_utc'),
      sourceCaptureClosedAtUtc: f.timeOpt('source_capture_closed_at_utc'),
    });
  }

  toJson() {
    return {
      ...writeSourceShot(this.event),
      game_id: this.gameId,
      game_lane_id: this.gameLaneId,
      shot_ownership_key: this.shotOwnershipKey,
      server_device_id: this.serverDeviceId,
      saved_at_utc: formatUtc(this.savedAtUtc),
      source_capture_closed_at_utc: ifSet(this.sourceCaptureClosedAtUtc, formatUtc),
    };
  }

  get key(): string {
    return this.event.captureKey;
  }

  /**
   * The new time stands after the spread and so replaces the old one; `undefined` takes an earlier
   * closing time away.
   */
  closedAt(sourceCaptureClosedAtUtc: Instant | undefined): TargetSourceShotEvidence {
    return new TargetSourceShotEvidence({ ...this, sourceCaptureClosedAtUtc });
  }
}
