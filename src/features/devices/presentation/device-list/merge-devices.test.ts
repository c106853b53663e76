/*
 * Checks with one worked example how boards in reach and the server's records become a single
 * ordered list.
 */
import { expect, it } from 'vitest';
import { instantFromUs } from '@/core/time/instant';
import { KeloDeviceSnapshot } from '@/features/devices/domain';
import { RangeDeviceRecord } from '@/features/range/domain';
import { bleId } from '@/platform/ports';
import { mergeDevices } from './merge-devices';

const now = instantFromUs(0);

function live(serialNumber: string | undefined, name: string, laneNumber?: number): KeloDeviceSnapshot {
  const seen = { firstSeenAt: now, lastSeenAt: now };
  return new KeloDeviceSnapshot({ ...seen, id: bleId(`ble ${name}`), name, phase: 'ready', serialNumber, laneNumber });
}

function record(serial: string, name: string, lane?: number): RangeDeviceRecord {
  return RangeDeviceRecord.fromJson({ id: name, serial_number: serial, display_name: name, lane_number: lane });
}

it('lists the boards of the location once, by the lanes that the server knows', () => {
  // ' plx-1 ' and 'PLX-1' are one board, and the server's lane 10 replaces its own 99. PLX-9,
  // without a record, and the board without a serial number drop out; the blocked B stays but
  // loses lane 5.
  const merged = mergeDevices({
    liveBoards: [
      live(' plx-1 ', 'Kelo 1', 99),
      live('PLX-9', 'a neighbour'),
      live(undefined, 'new'),
      live('B', 'held', 5),
    ],
    records: [record('PLX-1', 'ten', 10), record('PLX-2', 'Two', 2), record('PLX-3', 'two b', 2), record('PLX-4', 'x')],
    blockedSerials: new Set(['B']),
  });
  const rows = merged.map(({ id, laneNumber }) => [id, laneNumber]);
  // Lanes sort as numbers, 2 before 10, and rows without a lane come last.
  expect(rows).toEqual([
    ['cached:Two', 2],
    ['cached:two b', 2],
    ['ble Kelo 1', 10],
    ['ble held', undefined],
    ['cached:x', undefined],
  ]);
});
