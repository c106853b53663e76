import { FormatError } from '@/core/errors';
import { type Family, Fields } from '@/core/json';
import { type Check, kept, record } from '@/core/record';
import { KeloSourceShotEvent, sourceShotIn, writeSourceShot } from '@/features/devices/domain';

const isOutside = (name: string) => `${name} is outside its range`;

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
const evidenceKey: Check<string> = (value, name) => {
  const key = value.trim();
  if (key.length < 1 || key.length > 190) throw new FormatError(isOutside(name));
  return key;
};

const shot = {
  event: kept<KeloSourceShotEvent>(),
  gameId: evidenceKey,
  gameLaneId: evidenceKey,
};

/** A board's shot that may still turn out to have hit a target, and the game in which it was fired. */
export class KeptShot extends record(shot) {
  static fromJson(json: unknown): KeptShot {
    const f = new Fields(json, evidenceFamily, 'item');
    return new KeptShot({ event: sourceShotIn(f), gameId: f.text('game_id'), gameLaneId: f.text('game_lane_id') });
  }

  toJson() {
    return { ...writeSourceShot(this.event), game_id: this.gameId, game_lane_id: this.gameLaneId };
  }

  get key(): string {
    return this.event.captureKey;
  }

  /** Shots that an earlier release has stored know the server's time only. */
  timedBy(runningTimeOf: (serverUs: number) => number): KeptShot {
    const { event } = this;
    if (event.firedBetween) return this;
    const middleUs = runningTimeOf(event.occurredAt);
    const { clockUncertaintyUs } = event;
    const firedBetween = { earliestUs: middleUs - clockUncertaintyUs, latestUs: middleUs + clockUncertaintyUs };
    return new KeptShot({ ...this, event: new KeloSourceShotEvent({ ...event, firedBetween }) });
  }
}
