import { sleep, withTimeout } from '@/core/async';
import { ArgumentError, StateError } from '@/core/errors';
import { logLine, unawaited } from '@/core/log';
import { KeloSourceShotCapture, KeloSourceShotSessionLostException, showsZero } from '@/features/devices/domain';
import type { BleId } from '@/platform/ports';
import type { BoardLink } from '../board-link';
import { type BoardSession, isLinkLost } from '../board-session';
import { becomes, type FleetContext, knownBoard, logPrefix, nextLinkMs, nextSession } from '../context';
import { blockBoard } from '../limits/safety-stop';
import {
  keepLeftShots,
  probeShotMemory,
  publishLeftShots,
  readMemoryStatus,
  readNewShots,
  readOpenSession,
} from './shot-reading';

export interface PrepareSourceShotCaptureRequest {
  readonly deviceId: BleId;
  readonly resumeExistingSession?: boolean;
  readonly expectedCapture?: KeloSourceShotCapture;
}

/** Also over a very slow link. */
const readWithinMs = 30_000;
const settling = { everyMs: 500, reads: 8, withinMs: 15_000 };

/** Opens a new shot session, or goes on with exactly the expected one. False: the board keeps no shots. */
export async function prepareCapture(fleet: FleetContext, request: PrepareSourceShotCaptureRequest): Promise<boolean> {
  const { deviceId, resumeExistingSession = false, expectedCapture } = request;
  const link = knownBoard(fleet, deviceId);
  // Its link may have broken since the start was allowed.
  if (!expectedCapture) await becomes(fleet, () => link.readySession !== undefined, nextLinkMs);
  const session = sessionForShots(link);
  if (resumeExistingSession !== (expectedCapture !== undefined)) {
    throw new ArgumentError('Cold recovery requires one exact expected Palvex RAM capture.');
  }
  if (!session.connection.shots) {
    await link.arming();
    return false;
  }
  // A shot without a time could never be recorded.
  if (!fleet.serverTime.known) throw new StateError('Время сервера ещё не известно. Повторите через несколько секунд');
  if (expectedCapture) await link.reading.run(() => resumeSession(fleet, link, session, expectedCapture));
  else await openOverNextLink(fleet, link, session);
  // A resumed game plays on, whatever the storage says.
  if (expectedCapture) unawaited(link.arming(), `remember the session of ${link.id}`, logPrefix);
  else await link.arming();
  fleet.changed();
  return true;
}

/** Whoever has paid waits for it: one broken link is no reason to send him away. */
async function openOverNextLink(fleet: FleetContext, link: BoardLink, session: BoardSession): Promise<void> {
  try {
    await onceMore(fleet, link, session, (over) => link.reading.run(() => openSession(fleet, link, over)));
  } catch (error) {
    throw isLinkLost(error) ? new StateError('Плата отключилась во время запуска игры') : error;
  }
}

/** For a board that stands blocked: what its link did not live to see is done over the next one. */
async function onceMore(
  fleet: FleetContext,
  link: BoardLink,
  session: BoardSession,
  work: (over: BoardSession) => Promise<void>,
): Promise<void> {
  try {
    await work(session);
  } catch (error) {
    const next = isLinkLost(error) && (await nextSession(fleet, link, { after: session }));
    if (!next) throw error;
    await work(next);
  }
}

async function openSession(fleet: FleetContext, link: BoardLink, session: BoardSession): Promise<void> {
  const { shots } = session.connection;
  const deviceIdentity = chipIdOf(link);
  if (!shots) return;
  await Promise.all([keepLeftShots(fleet, link, session, shots), link.opening()]);
  forget(link);
  await session.ask(() => shots.openSession());
  const { bootId, sessionId } = await readMemoryStatus(fleet, link, session, shots);
  if (sessionId === null) throw new KeloSourceShotSessionLostException('noSession');
  link.journal.open(new KeloSourceShotCapture({ deviceIdentity, bootId, sessionId, nextSequence: 1 }));
}

async function resumeSession(
  fleet: FleetContext,
  link: BoardLink,
  session: BoardSession,
  expected: KeloSourceShotCapture,
): Promise<void> {
  link.journal.open(expected);
  try {
    await readOpenSession(fleet, link, session);
  } catch (error) {
    if (error instanceof KeloSourceShotSessionLostException) await publishLeftShots(fleet, link, expected);
    link.journal.drop();
    await findMemoryAgain(fleet, link, session, error);
    throw error;
  }
}

/** Only the session is lost: the board can take the next one at once. */
async function findMemoryAgain(
  fleet: FleetContext,
  link: BoardLink,
  session: BoardSession,
  error: unknown,
): Promise<void> {
  if (!(error instanceof KeloSourceShotSessionLostException)) return;
  await probeShotMemory(fleet, link, session).catch(() => undefined);
}

function forget(link: BoardLink): void {
  const { pending } = link.journal;
  if (pending.length > 0) logLine(`${logPrefix}${pending.length} shots of ${link.id} were read and never stored.`);
  link.journal.forget();
}

function sessionForShots(link: BoardLink): BoardSession {
  if (!link.readySession) throw new StateError('RPC выстрелов Palvex сейчас недоступен');
  return link.readySession;
}

function chipIdOf(link: BoardLink): string {
  if (!link.chipId) throw new StateError('Плата не сообщила свой идентификатор');
  return link.chipId;
}

export function currentCapture(link: BoardLink | undefined): KeloSourceShotCapture | undefined {
  const capture = link?.journal.capture;
  if (!capture && link?.session?.connection.shots) chipIdOf(link);
  return capture;
}

export async function drainCapture(fleet: FleetContext, deviceId: BleId): Promise<void> {
  const link = knownBoard(fleet, deviceId);
  if (link.journal.isOpen) await readNewShots(fleet, link, sessionForShots(link));
}

/** Reads the last shots of a stopped board and ends the session. */
export async function finishCapture(fleet: FleetContext, deviceId: BleId): Promise<void> {
  const link = knownBoard(fleet, deviceId);
  if (!link.journal.isOpen) return;
  // It takes its stop while it is still being read.
  if (!link.readySession) await becomes(fleet, () => !link.isLinked || link.readySession !== undefined, readWithinMs);
  const session = sessionForShots(link);
  link.isFinishing = true;
  try {
    const reading = onceMore(fleet, link, session, (over) => readToTheEnd(fleet, link, over));
    // Over a slow link each of its answers takes seconds.
    const withinMs = Math.max(settling.withinMs, settling.reads * session.connection.patienceMs);
    await withTimeout(reading, withinMs, 'Плата слишком долго передаёт выстрелы');
    link.journal.finish();
  } catch (error) {
    // Told once: what the board has forgotten must not keep its game from ever ending.
    if (error instanceof KeloSourceShotSessionLostException) link.journal.closeLost();
    await findMemoryAgain(fleet, link, session, error);
    throw error;
  } finally {
    link.isFinishing = false;
    fleet.changed();
  }
}

async function readToTheEnd(fleet: FleetContext, link: BoardLink, session: BoardSession): Promise<void> {
  const finished = link.journal.capture?.sessionKey;
  let newest: number | undefined;
  let stoppedAgain = false;
  for (let read = 0; read < settling.reads; read += 1) {
    if (read > 0) await sleep(settling.everyMs);
    const status = await readNewShots(fleet, link, session);
    // Whoever waited may have given up since, and begun the next game.
    if (!status || link.journal.capture?.sessionKey !== finished) return;
    if (status.newestSequence === newest) {
      if (!status.active) return;
      if (stoppedAgain || !showsZero(link.snapshot)) {
        throw new StateError('Плата продолжает запись выстрелов после остановки');
      }
      // The session was opened on a blocked board that was never armed after it: only the next stop ends it.
      await blockBoard(link, session);
      stoppedAgain = true;
    }
    newest = status.newestSequence;
  }
  throw new StateError('Плата продолжает передавать новые выстрелы');
}

export function abandonCapture(fleet: FleetContext, link: BoardLink): void {
  forget(link);
  fleet.changed();
}

export function confirmShot(fleet: FleetContext, link: BoardLink, captureKey: string): void {
  link.journal.confirm(captureKey);
  fleet.changed();
}
