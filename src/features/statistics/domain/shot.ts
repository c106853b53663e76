import { type Family, Fields } from '@/core/json';
import type { Instant } from '@/core/time/instant';
import type { ShotEvent } from '@/features/range/domain';
import { statisticsFamily } from './summary';

/** One shot of a game, as the server tells it or as this tablet has kept it. */
export interface RangeShotStatistic {
  /** Of the server's row; below 0 for a shot that the server does not have. */
  readonly id: number;
  readonly clientEventId: string;
  /** Counts within the lane. */
  readonly shotIndex: number;
  readonly shotAt: Instant;
  readonly hit?: boolean;
  readonly score?: number;
  readonly targetZone?: string;
  readonly gameId: string;
  readonly gameLaneId: string;
  readonly serialNumber: string;
  readonly deviceDisplayName?: string;
  readonly targetId?: string;
}

const shotFamily: Family = {
  ...statisticsFamily,
  say: { ...statisticsFamily.say, time: () => 'shot_at is required.' },
};

const hits = new Map<unknown, boolean>([
  ...[true, 1, '1', 'true'].map((value) => [value, true] as const),
  ...[false, 0, '0', 'false'].map((value) => [value, false] as const),
]);

export function readShot({ json }: Fields): RangeShotStatistic {
  const f = new Fields(json, shotFamily, 'shot');
  const shotAt = f.time('shot_at');
  f.text('device_id');
  return {
    id: f.intOr('id', 0),
    clientEventId: f.text('client_event_id'),
    shotIndex: f.intOr('shot_index', 0),
    shotAt,
    hit: hits.get(f.raw('hit')),
    score: f.realOpt('score'),
    targetZone: f.textOpt('target_zone'),
    gameId: f.text('game_id'),
    gameLaneId: f.text('game_lane_id'),
    serialNumber: f.text('serial_number'),
    deviceDisplayName: f.textOpt('device_display_name'),
    targetId: f.textOpt('target_id'),
  };
}

interface ShotPlace {
  readonly id: number;
  readonly gameId: string;
  readonly serialNumber?: string;
  readonly deviceDisplayName?: string;
  readonly targetId?: string;
}

/** A shot that this tablet has kept, in the form of the server's rows. */
export function shotOfEvent(event: ShotEvent, { serialNumber, ...place }: ShotPlace): RangeShotStatistic {
  const { clientEventId, shotIndex, shotAt, hit, score, targetZone, gameLaneId, payload } = event;
  return {
    ...{ clientEventId, shotIndex, shotAt, hit, score, targetZone, gameLaneId },
    ...place,
    serialNumber: serialNumber ?? filledText(payload.source_device_identity) ?? 'Локальное событие',
  };
}

export function filledText(value: unknown): string | undefined {
  return typeof value === 'string' && value !== '' ? value : undefined;
}

/** The order of a game's shots. */
export function byShotTime(a: RangeShotStatistic, b: RangeShotStatistic): number {
  return a.shotAt - b.shotAt || a.shotIndex - b.shotIndex || a.id - b.id;
}
