import { type Instant, instantFromUs } from '@/core/time/instant';
import { KeloDeviceSnapshot, serialKey } from '@/features/devices/domain';
import type { RangeDeviceRecord, RangeServerGameLane } from '@/features/range/domain';
import { bleId } from '@/platform/ports';
import { blockedSerials, resolutionsBySerial } from './bindings';
import type { DeviceList } from './device-list';

interface MergeSources {
  readonly liveBoards: readonly KeloDeviceSnapshot[];
  readonly records: readonly RangeDeviceRecord[];
  /** Boards that somebody else holds; they are listed without a record. */
  readonly blockedSerials: ReadonlySet<string>;
  /** The lanes whose game goes on though their board is no longer the location's. */
  readonly lanesInPlay?: readonly Pick<RangeServerGameLane, 'serialNumber' | 'laneNumber'>[];
  /** When the records were fetched, if they are from an earlier time. */
  readonly cachedAt?: Instant | undefined;
}

/** The boards of the location: those in reach with what the server knows of them, then the others. By lane and name. */
export function mergeDevices(sources: MergeSources): readonly KeloDeviceSnapshot[] {
  const { liveBoards, records, cachedAt } = sources;
  const recordOf = new Map(records.map((record) => [serialKey(record.serialNumber), record]));
  const playedOn = new Map(sources.lanesInPlay?.map((lane) => [serialKey(lane.serialNumber), lane]));
  const live = liveBoards.filter(({ serialNumber, phase }) => {
    const serial = serialKey(serialNumber);
    // One that could not be paired may tell nobody which it is: somebody has to help it all the same.
    if (serial === null) return phase === 'failed';
    return recordOf.has(serial) || playedOn.has(serial) || sources.blockedSerials.has(serial);
  });
  const inReach = new Set(live.map(({ serialNumber }) => serialKey(serialNumber)));
  const absent = records.filter(({ serialNumber }) => !inReach.has(serialKey(serialNumber)));
  const merged = [
    ...live.map((board) => {
      const serial = serialKey(board.serialNumber);
      const record = recordOf.get(serial);
      return mergeLiveDevice(board, record, (record ?? playedOn.get(serial))?.laneNumber);
    }),
    ...absent.map((record) => cachedDeviceSnapshot(record, cachedAt)),
  ];
  return Object.freeze(merged.sort(byLaneAndName));
}

function mergeLiveDevice(
  board: KeloDeviceSnapshot,
  record: RangeDeviceRecord | undefined,
  laneNumber: number | undefined,
): KeloDeviceSnapshot {
  return board.copyWith({
    model: board.model ?? record?.deviceType,
    firmwareVersion: board.firmwareVersion ?? record?.firmwareVersion,
    laneNumber,
    isCachedRecord: false,
  });
}

/** A board that the server knows and the console does not see. */
export function cachedDeviceSnapshot(record: RangeDeviceRecord, cachedAt?: Instant): KeloDeviceSnapshot {
  const seenAt = record.lastSeenAt ?? cachedAt ?? instantFromUs(0);
  return new KeloDeviceSnapshot({
    id: bleId(`cached:${record.id}`),
    name: record.displayName,
    phase: 'discovered',
    firstSeenAt: seenAt,
    lastSeenAt: seenAt,
    model: record.deviceType,
    serialNumber: record.serialNumber,
    firmwareVersion: record.firmwareVersion,
    laneNumber: record.laneNumber,
    isCachedRecord: true,
    statusText: 'Сохранённые данные точки. Плата сейчас не подключена по Bluetooth.',
  });
}

function byLaneAndName(a: KeloDeviceSnapshot, b: KeloDeviceSnapshot): number {
  const lanes = (a.laneNumber ?? Number.MAX_SAFE_INTEGER) - (b.laneNumber ?? Number.MAX_SAFE_INTEGER);
  if (lanes !== 0) return lanes;
  const [left, right] = [a.name.toLowerCase(), b.name.toLowerCase()];
  return left < right ? -1 : Number(left > right);
}

/** The boards as their cards show them. */
export function listedDevices({
  fleet,
  operations,
  laneGames,
}: Pick<DeviceList, 'fleet' | 'operations' | 'laneGames'>): readonly KeloDeviceSnapshot[] {
  return mergeDevices({
    liveBoards: fleet.devices,
    records: operations.devices,
    blockedSerials: blockedSerials(resolutionsBySerial(operations.pendingDeviceResolutions)),
    cachedAt: operations.devicesCachedAt,
    lanesInPlay: laneGames.lanesInPlay,
  });
}
