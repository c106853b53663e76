import { logFailure, unawaited } from '@/core/log';
import { instantFromUs } from '@/core/time/instant';
import {
  type BoardConnection,
  isBlocked,
  isConnected,
  type KeloInitialShotsSettingSnapshot,
  type KeloLimitsSafetyCapability,
  type KeloLimitsSnapshot,
  showsZero,
} from '@/features/devices/domain';
import { BoardLinkError } from '@/platform/board-connection';
import type { BoardLink } from './board-link';
import { secureBoard } from './board-pairing';
import { BoardSession, isLinkLost, isUnfit } from './board-session';
import type { Connector } from './connector';
import { type FleetContext, logPrefix } from './context';
import { settleInstallation } from './firmware-install';
import type { FirmwareShelf } from './firmware-shelf';
import { isAsBefore, lookAfterIdle } from './idle-boards';
import { recoverSafety } from './limits/safety-stop';
import { belongsElsewhere } from './played-elsewhere';
import { isAtHand, reasonFor } from './reasons';
import { switchAutoOffOff } from './settings/auto-off';
import type { LaneNumbers } from './settings/lane-numbers';
import { probeShotMemory, readReportedShots, watchShotMemory } from './shots/shot-reading';
import { refreshStatistics } from './statistics';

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
export function welcomeBoard(
  fleet: FleetContext,
  parts: ArrivalParts,
  link: BoardLink,
  connection: BoardConnection,
): void {
  const session = new BoardSession(connection);
  link.session = session;
  connection.onClosed(() => {
    session.end();
    if (link.session !== session) return;
    link.session = undefined;
    link.unlinked();
    const nowUs = fleet.options.clock.monotonicUs();
    link.presence.linkEnded(nowUs);
    if (isConnected(link.snapshot)) link.oursUntilUs = nowUs;
    if (!fleet.disposed) parts.connector.lost(link);
  });
  unawaited(arrive(fleet, parts, link, session), `read ${link.id}`, logPrefix);
}

async function arrive(fleet: FleetContext, parts: ArrivalParts, link: BoardLink, session: BoardSession): Promise<void> {
  try {
    const isWanted = () => reasonFor(fleet, link) !== undefined;
    if (link.isStoppedFirst && isWanted()) return welcomeKnown(fleet, parts, link, session);
    // Whose it is, and which lane, has to be known also of one that cannot be paired, or is played elsewhere.
    const { serialNumber, firmwareUpdate } = link.snapshot;
    const isToTell = !serialNumber || firmwareUpdate.phase === 'handedOver';
    if (isToTell) await whereOffered(readIdentity(fleet, parts, link, session));
    if (!isWanted() || !(await secureBoard(fleet, link, session))) return session.hangUp();
    if (!isWanted()) return session.hangUp();
    if (await isAsBefore(fleet, link, session)) {
      return isWanted() ? welcomeKnown(fleet, parts, link, session) : session.hangUp();
    }
    if (await belongsElsewhere(fleet, link, session)) return session.hangUp();
    link.vainLooks = 0;
    await readEverything(fleet, parts, link, session);
    keepWatch(fleet, parts, link, session);
  } catch (error) {
    if (!isLinkLost(error)) logFailure(`read ${link.id}`, error, logPrefix);
    if (isUnfit(error)) link.update({ phase: 'failed', statusText: unfitText });
    session.hangUp();
  }
}

/** What does not matter at once is read later. */
function welcomeKnown(fleet: FleetContext, parts: ArrivalParts, link: BoardLink, session: BoardSession): void {
  followReports(fleet, link, session);
  showReady(link);
  recoverSafety(link);
  keepWatch(fleet, parts, link, session, true);
}

/** Limits first: until they are read nobody knows whether the board is armed. */
async function readEverything(
  fleet: FleetContext,
  parts: ArrivalParts,
  link: BoardLink,
  session: BoardSession,
): Promise<void> {
  const remembered = link.snapshot.limits;
  link.update({
    phase: 'readingInfo',
    statusText: undefined,
    limitsSafetyCapability: capabilities[session.connection.limitsAccess],
    // It may have been switched off and on since, and be unlocked now.
    limits: remembered && isBlocked(remembered) && !isAtHand(fleet, link) ? undefined : remembered,
  });
  followReports(fleet, link, session);
  recoverSafety(link);
  const initialShots = await readLimits(link, session);
  await readIdentity(fleet, parts, link, session);
  parts.lanes.adopt(link);
  await whereOffered(refreshStatistics(link, session));
  const battery = await whereOffered(session.run((board) => board.readBattery()));
  await probeShotMemory(fleet, link, session);
  link.update({
    batteryPercent: battery ?? link.snapshot.batteryPercent,
    initialShots: settingOf(initialShots),
  });
  link.readAtUs = fleet.options.clock.monotonicUs();
  showReady(link);
}

function showReady(link: BoardLink): void {
  link.connectFailures = 0;
  link.isStopOwed = false;
  link.update({ phase: 'ready', statusText: undefined });
}

/** A board that refuses to tell something is still a board; one that does not answer has to be linked anew. */
async function whereOffered<T>(reading: Promise<T>): Promise<T | undefined> {
  try {
    return await reading;
  } catch (error) {
    if (error instanceof BoardLinkError && (error.kind === 'rejected' || error.kind === 'malformed')) return undefined;
    throw error;
  }
}

async function readLimits(link: BoardLink, session: BoardSession): Promise<number | null> {
  if (session.connection.limitsAccess !== 'readWrite') return null;
  return session.run(async (board) => {
    const { limits, initialShots } = await link.limits.read(board);
    link.update({ limits });
    return initialShots;
  });
}

async function readIdentity(
  fleet: FleetContext,
  { firmware }: ArrivalParts,
  link: BoardLink,
  session: BoardSession,
): Promise<void> {
  const { chipId, model, serialNumber, firmwareVersion } = await session.run((board) => board.readIdentity());
  const { snapshot } = link;
  link.chipId = chipId?.trim() || undefined;
  link.update({
    model: model?.trim() || snapshot.model,
    serialNumber: serialNumber?.trim() || snapshot.serialNumber,
    firmwareVersion: firmwareVersion?.trim() || snapshot.firmwareVersion,
  });
  settleInstallation(fleet, firmware, link);
}

function settingOf(initialShots: number | null): KeloInitialShotsSettingSnapshot {
  return initialShots === null ? { phase: 'unavailable' } : { phase: 'ready', value: initialShots };
}

function followReports(fleet: FleetContext, link: BoardLink, session: BoardSession): void {
  const { connection } = session;
  connection.onLimits((limits) => {
    if (link.session === session) showReportedLimits(fleet, link, session, limits);
  });
  connection.onStatistics((statistics) => {
    if (link.session !== session) return;
    link.statisticsReports += 1;
    link.clock.heardTotal(statistics.totalShots, fleet.options.runningClock.nowUs);
    link.update({ statistics });
  });
  connection.onBattery((batteryPercent) => {
    if (link.session === session) link.update({ batteryPercent });
  });
}

/** The decrease is told before the change: the shot must be heard before any screen is drawn. */
function showReportedLimits(
  fleet: FleetContext,
  link: BoardLink,
  session: BoardSession,
  limits: KeloLimitsSnapshot,
): void {
  const previousShots = link.limits.report(limits);
  if (previousShots !== undefined) {
    fleet.shotLimitDecreaseEvents.emit({ deviceId: link.id, previousShots, shots: limits.shots });
    readSoon(fleet, link, session);
  }
  link.update({ limits });
}

/** One read that waits takes the shots of a whole burst. The watch over the memory tells of failures. */
function readSoon(fleet: FleetContext, link: BoardLink, session: BoardSession): void {
  if (link.journal.isOpen && link.reading.pending < 2) readReportedShots(fleet, link, session).catch(() => {});
}

function keepWatch(
  fleet: FleetContext,
  parts: ArrivalParts,
  link: BoardLink,
  session: BoardSession,
  isToRead = false,
): void {
  unawaited(watchShotMemory(fleet, link, session), `watch the shots of ${link.id}`, logPrefix);
  unawaited(lookAfterIdle(fleet, link, session), `look after ${link.id}`, logPrefix);
  unawaited(doTheRest(fleet, parts, link, session, isToRead), `do the rest for ${link.id}`, logPrefix);
}

/** Nobody waits for it. A game that begins, or ends over a slow link, comes first. */
async function doTheRest(
  fleet: FleetContext,
  parts: ArrivalParts,
  link: BoardLink,
  session: BoardSession,
  isToRead: boolean,
): Promise<void> {
  if (isToRead) {
    const isWaiting = () => !session.isAcquainted || (link.journal.isOpen && showsZero(link.snapshot));
    while (isWaiting() && session.open) await session.schedule.pause(lookMs);
    if (!session.open) return;
    await whereOffered(refreshStatistics(link, session));
    await whereOffered(session.run((board) => board.readBattery()));
  }
  unawaited(watchSignal(fleet, link, session), `watch the signal of ${link.id}`, logPrefix);
  unawaited(
    session.besides((board) => board.keepFirmware()),
    `confirm the firmware of ${link.id}`,
    logPrefix,
  );
  unawaited(parts.firmware.checkQuietly(link), `check the firmware of ${link.id}`, logPrefix);
  if (link.isKeptAvailable) unawaited(switchAutoOffOff(session), `keep Bluetooth available for ${link.id}`, logPrefix);
}

/** A linked board does not advertise: its signal has to be asked for. */
async function watchSignal(fleet: FleetContext, link: BoardLink, session: BoardSession): Promise<void> {
  while (session.open) {
    const rssi = await session.run((board) => board.readRssi()).catch(() => null);
    if (rssi !== null && session.open) link.update({ rssi, lastSeenAt: instantFromUs(fleet.options.clock.wallUs()) });
    await session.schedule.pause(signalPollMs);
  }
}
