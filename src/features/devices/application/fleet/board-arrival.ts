import { logFailure, unawaited } from '@/core/log';
import { instantFromUs } from '@/core/time/instant';
import {
  type BoardConnection,
  isBlocked,
  isUpdating,
  type KeloInitialShotsSettingSnapshot,
  type KeloLimitsSafetyCapability,
  type KeloLimitsSnapshot,
  unlimited,
} from '@/features/devices/domain';
import { BoardLink, isLinkLost, isUnfit, whereOffered } from './board-link';
import { secureBoard } from './board-pairing';
import type { Connector } from './connector';
import { type FleetContext, logPrefix } from './context';
import { settleInstallation } from './firmware-install';
import type { FirmwareShelf } from './firmware-shelf';
import type { FleetBoard } from './fleet-board';
import { isAsBefore, lookAfterIdle } from './idle-boards';
import { readLimits, refreshStatistics } from './limits/limits-write';
import { hurryForStops, recoverSafety } from './limits/safety-stop';
import { belongsElsewhere } from './played-elsewhere';
import { reasonFor } from './reasons';
import { switchAutoOffOff } from './settings/auto-off';
import type { LaneNumbers } from './settings/lane-numbers';
import { probeShotMemory, readReportedShots } from './shots/shot-reading';
import { watchShotMemory } from './shots/shot-watch';
import { isAtHand } from './shown';

export interface ArrivalParts {
  readonly connector: Connector;
  readonly lanes: LaneNumbers;
  readonly firmware: FirmwareShelf;
}

const signalPollMs = 10_000;
const lookMs = 1000;
const unfitText = 'Плата не подходит: передаёт по Bluetooth слишком короткие пакеты';

const capabilities: Readonly<Record<BoardConnection['limitsAccess'], KeloLimitsSafetyCapability>> = {
  readWrite: 'verifiedReadback',
  writeOnly: 'firmwareUpdateRequired',
  none: 'unavailable',
};

/** A board is linked: it is secured, read, and kept under watch until the link ends. */
export function beginLink(
  fleet: FleetContext,
  parts: ArrivalParts,
  board: FleetBoard,
  connection: BoardConnection,
): void {
  const link = new BoardLink(connection);
  board.link = link;
  connection.onClosed(() => {
    const isLost = link.open;
    link.end();
    if (board.link !== link) return;
    board.link = undefined;
    board.unlinked(fleet.options.clock.monotonicUs(), isLost);
    if (!fleet.disposed) parts.connector.lost(board);
  });
  unawaited(arrive(fleet, parts, board, link), `read ${board.id}`, logPrefix);
  unawaited(hurryForStops(board, link), `hurry for the stops of ${board.id}`, logPrefix);
}

async function arrive(fleet: FleetContext, parts: ArrivalParts, board: FleetBoard, link: BoardLink): Promise<void> {
  try {
    followReports(fleet, board, link);
    if (!(await getToKnow(fleet, parts, board, link))) return link.hangUp();
    board.calls.forgive();
    board.update({ phase: 'ready', statusText: undefined });
    recoverSafety(board);
    unawaited(watchShotMemory(fleet, board, link), `watch the shots of ${board.id}`, logPrefix);
    unawaited(lookAfter(fleet, parts, board, link), `look after ${board.id}`, logPrefix);
  } catch (error) {
    if (!isLinkLost(error)) logFailure(`read ${board.id}`, error, logPrefix);
    // One answer may be cut off right after the link, and one that may be live is never given up.
    const isGivenUp = isUnfit(error) && board.calls.failures > 0 && !reasonFor(fleet, board)?.isUrgent;
    if (isGivenUp) board.update({ phase: 'failed', statusText: unfitText });
    link.hangUp();
  }
}

/** Until everything is known that a game needs. False: this console does not want it, or another one comes first. */
async function getToKnow(
  fleet: FleetContext,
  parts: ArrivalParts,
  board: FleetBoard,
  link: BoardLink,
): Promise<boolean> {
  const hasReason = () => reasonFor(fleet, board) !== undefined;
  if (board.contact === 'blocked' && hasReason()) return true;
  // Whose it is, and which lane, has to be known also of one that cannot be paired, or is played elsewhere.
  if (!board.snapshot.serialNumber) await whereOffered(readIdentity(fleet, parts, board, link));
  if (!hasReason() || !(await secureBoard(fleet, board, link)) || !hasReason()) return false;
  if (await isAsBefore(fleet, board, link)) return hasReason();
  if (await belongsElsewhere(fleet, board, link)) return false;
  await readEverything(fleet, parts, board, link);
  return true;
}

/** Limits first: until they are read nobody knows whether the board is armed. */
async function readEverything(
  fleet: FleetContext,
  parts: ArrivalParts,
  board: FleetBoard,
  link: BoardLink,
): Promise<void> {
  // Its player has so much left when he goes on: asked before anybody stops it. One that has not told the last time is
  // stopped first.
  board.owesCounters = !board.owesCounters;
  const asked = board.owesCounters ? readCounters(board, link) : undefined;
  const remembered = board.snapshot.limits;
  board.update({
    phase: 'readingInfo',
    statusText: undefined,
    limitsSafetyCapability: capabilities[link.connection.limitsAccess],
    // It may have been switched off and on since, and be unlocked now.
    limits: remembered && isBlocked(remembered) && !isAtHand(fleet, board) ? undefined : remembered,
  });
  recoverSafety(board);
  const initialShots = await (asked ?? readCounters(board, link));
  board.owesCounters = false;
  await readIdentity(fleet, parts, board, link);
  parts.lanes.adopt(board);
  await probeShotMemory(fleet, board, link);
  // Only they tell of its shots.
  if (board.snapshot.sourceShotCapability !== 'available') await whereOffered(refreshStatistics(board, link));
  board.update({ initialShots: settingOf(initialShots) });
  board.readAtUs = fleet.options.clock.monotonicUs();
}

async function readCounters(board: FleetBoard, link: BoardLink): Promise<number | null> {
  if (link.connection.limitsAccess !== 'readWrite') return null;
  return link.run(async (connection) => {
    const { limits, initialShots } = await readLimits(board, connection);
    // Nobody is in danger. One without a memory has still to tell its last shots.
    if (isBlocked(limits) && connection.shots && board.snapshot.requiresSafetyStop) board.blocked();
    return initialShots;
  });
}

async function readIdentity(
  fleet: FleetContext,
  { firmware }: ArrivalParts,
  board: FleetBoard,
  link: BoardLink,
): Promise<void> {
  const { chipId, model, serialNumber, firmwareVersion } = await link.run((connection) => connection.readIdentity());
  const { snapshot } = board;
  board.chipId = chipId?.trim() || undefined;
  board.update({
    model: model?.trim() || snapshot.model,
    // An answer that was cut off makes it no other gun.
    serialNumber: snapshot.serialNumber || serialNumber?.trim() || undefined,
    firmwareVersion: firmwareVersion?.trim() || snapshot.firmwareVersion,
  });
  settleInstallation(fleet, firmware, board);
}

function settingOf(initialShots: number | null): KeloInitialShotsSettingSnapshot {
  return initialShots === null ? { phase: 'unavailable' } : { phase: 'ready', value: initialShots };
}

function followReports(fleet: FleetContext, board: FleetBoard, link: BoardLink): void {
  const { connection } = link;
  connection.onLimits((limits) => {
    if (board.link === link) showReportedLimits(fleet, board, limits);
  });
  connection.onStatistics((statistics) => {
    if (board.link !== link) return;
    board.clock.heardTotal(statistics.totalShots, fleet.options.runningClock.nowUs);
    board.update({ statistics });
  });
  connection.onBattery((batteryPercent) => {
    if (board.link === link) board.update({ batteryPercent });
  });
}

/** The decrease is told before the change: the shot must be heard before any screen is drawn. */
function showReportedLimits(fleet: FleetContext, board: FleetBoard, limits: KeloLimitsSnapshot): void {
  const previousShots = board.snapshot.limits?.shots ?? unlimited;
  // While the console writes limits a lower counter is no shot.
  if (!board.busy && !isBlocked(limits) && previousShots !== unlimited && limits.shots < previousShots) {
    fleet.shotLimitDecreaseEvents.emit({ deviceId: board.id, previousShots, shots: limits.shots });
    readSoon(fleet, board);
  }
  board.update({ limits });
}

/** One read that waits takes the shots of a whole burst. The watch over the memory tells of failures. */
function readSoon(fleet: FleetContext, board: FleetBoard): void {
  if (board.journal.isOpen && board.reading.pending < 2) readReportedShots(fleet, board).catch(() => {});
}

/** Whoever has chosen the gun begins first: one that gets new firmware answers nothing else in time. */
async function lookAfter(fleet: FleetContext, parts: ArrivalParts, board: FleetBoard, link: BoardLink): Promise<void> {
  do await link.schedule.pause(lookMs);
  while (link.open && (board.busy || !link.isIdle || isUpdating(board.snapshot)));
  if (!link.open) return;
  await whereOffered(refreshStatistics(board, link));
  const batteryPercent = await whereOffered(link.run((connection) => connection.readBattery()));
  board.update({ batteryPercent: batteryPercent ?? board.snapshot.batteryPercent });
  unawaited(watchSignal(fleet, board, link), `watch the signal of ${board.id}`, logPrefix);
  unawaited(
    link.besides((connection) => connection.keepFirmware()),
    `confirm the firmware of ${board.id}`,
    logPrefix,
  );
  unawaited(parts.firmware.checkQuietly(board), `check the firmware of ${board.id}`, logPrefix);
  if (board.isKeptAvailable) unawaited(switchAutoOffOff(link), `keep Bluetooth available for ${board.id}`, logPrefix);
  await lookAfterIdle(fleet, board, link);
}

/** A linked board does not advertise: its signal has to be asked for. */
async function watchSignal(fleet: FleetContext, board: FleetBoard, link: BoardLink): Promise<void> {
  while (link.open) {
    const rssi = await link.run((connection) => connection.readRssi()).catch(() => null);
    if (rssi !== null && link.open) board.update({ rssi, lastSeenAt: instantFromUs(fleet.options.clock.wallUs()) });
    await link.schedule.pause(signalPollMs);
  }
}
