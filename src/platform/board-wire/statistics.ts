import { ByteWriter } from '@/core/bytes';
import type { BoardStatistics } from '@/platform/board-connection';
import { openRecord, sealRecord } from './record';

/** 32 bits each, in this order. */
const counters = [
  'totalShots',
  'counter1Shots',
  'counter2Shots',
  'jams',
  'shortCircuits',
  'gearCount',
  'lowBatteryCount',
  'firstShotDelay',
  'fireRate',
  'semiFireRate',
  'batteryMv',
  'magazineLimit',
] as const satisfies readonly (keyof BoardStatistics)[];

export const BoardStatisticsRecord = {
  encode(statistics: BoardStatistics): Uint8Array {
    const fields = new ByteWriter();
    for (const counter of counters) fields.u32(statistics[counter]);
    return sealRecord(fields.done());
  },

  decode(value: Uint8Array): BoardStatistics {
    const fields = openRecord(value, 4 * counters.length);
    return Object.fromEntries(counters.map((counter) => [counter, fields.u32()])) as unknown as BoardStatistics;
  },
};
