import { ByteWriter } from '@/core/bytes';
import type { BoardStatistics } from '@/platform/board-connection';
import { openRecord, sealRecord } from './record';

/** 32 bits each, in this order. A new one goes to the end, and boards made before it do not tell it. */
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

/** What every board tells: the first twelve. */
const leastLength = 48;

export const BoardStatisticsRecord = {
  encode(statistics: BoardStatistics): Uint8Array {
    const fields = new ByteWriter();
    for (const counter of counters) fields.u32(statistics[counter]);
    return sealRecord(fields.done());
  },

  decode(value: Uint8Array): BoardStatistics {
    const fields = openRecord(value, leastLength);
    const told = counters.slice(0, fields.remaining / 4);
    return Object.fromEntries(told.map((counter) => [counter, fields.u32()])) as unknown as BoardStatistics;
  },
};
