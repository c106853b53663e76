import { sleep, withTimeout } from '@/core/async';
import { ArgumentError, StateError } from '@/core/errors';
import { logLine } from '@/core/log';
import { KeloSourceShotCapture, KeloSourceShotSessionLostException, showsZero } from '@/features/devices/domain';
import type { BleId } from '@/platform/ports';
import { type BoardLink, endsLink } from '../board-link';
import { becomes, type FleetContext, inWords, logPrefix, nextLinkMs, overNextLink } from '../context';
import type { FleetBoard } from '../fleet-board';
import { startFailures } from '../limits/game-limits';
import { blockBoard } from '../limits/safety-stop';
import { keepLeftShots, leftShotsOf } from './left-shots';
import { probeShotMemory, publishShot, readMemoryStatus, readNewShots, readOpenSession } from './shot-reading';

export interface PrepareSourceShotCaptureRequest {
  readonly deviceId: BleId;
  readonly resumeExistingSession?: boolean;
  readonly expectedCapture?: KeloSourceShotCapture;
}

/** Also over a very slow link. */
const readWithinMs = 30_000;
const settling = { everyMs: 500, reads: 8, withinMs: 15_000 };

/** Opens a new shot session, or goes on with exactly the expected one. False: the board keeps no shots. */
export async function prepareCapture(
  fleet: FleetContext,
  board: FleetBoard,
  { resumeExistingSession = false, expectedCapture }: PrepareSourceShotCaptureRequest,
): Promise<boolean> {
  // Its link may just have broken, or the board is still being read.
  await becomes(fleet, () => board.readyLink !== undefined, nextLinkMs);
  const link = linkForShots(board);
  if (resumeExistingSession !== (expectedCapture !== undefined)) {
    throw new ArgumentError('Cold recovery requires one exact expected Palvex RAM capture.');
  }
  const { shots } = link.connection;
  // A shot without a time could never be recorded.
  if (shots && !fleet.serverTime.known) {
    throw new StateError('Время сервера ещё не известно. Повторите через несколько секунд');
  }
  if (shots && expectedCapture) await board.reading.run(() => resumeSession(fleet, board, link, expectedCapture));
  else if (shots) {
    const open = (over: BoardLink) => board.reading.run(() => openSession(fleet, board, over));
    await overNextLink(fleet, board, link, open).catch((error) => {
      throw endsLink(error) ? inWords(error, startFailures) : error;
    });
  }
  await board.arming();
  fleet.changed();
  return Boolean(shots);
}

async function openSession(fleet: FleetContext, board: FleetBoard, link: BoardLink): Promise<void> {
  const { shots } = link.connection;
  const deviceIdentity = chipIdOf(board);
  if (!shots) return;
  await Promise.all([keepLeftShots(fleet, board, link, shots), board.opening()]);
  forget(board);
  await link.ask(() => shots.openSession());
  const { bootId, sessionId } = await readMemoryStatus(fleet, board, link, shots);
  if (sessionId === null) throw new KeloSourceShotSessionLostException('noSession');
  board.journal.open(new KeloSourceShotCapture({ deviceIdentity, bootId, sessionId, nextSequence: 1 }));
}

async function resumeSession(
  fleet: FleetContext,
  board: FleetBoard,
  link: BoardLink,
  expected: KeloSourceShotCapture,
): Promise<void> {
  board.journal.open(expected);
  try {
    await readOpenSession(fleet, board, link);
  } catch (error) {
    if (error instanceof KeloSourceShotSessionLostException) await publishLeftShots(fleet, board, expected);
    board.journal.drop();
    await findMemoryAgain(fleet, board, link, error);
    throw error;
  }
}

/** The board has begun another game since: what it had left then is on this tablet. */
async function publishLeftShots(
  fleet: FleetContext,
  board: FleetBoard,
  expected: KeloSourceShotCapture,
): Promise<void> {
  const left = await leftShotsOf(fleet, board, expected, board.journal.nextUnread);
  if (board.journal.capture?.sessionKey !== expected.sessionKey) return;
  for (const shot of left) publishShot(fleet, board, shot);
}

/** Only the session is lost: the board can take the next one at once. */
async function findMemoryAgain(fleet: FleetContext, board: FleetBoard, link: BoardLink, error: unknown): Promise<void> {
  if (!(error instanceof KeloSourceShotSessionLostException)) return;
  await probeShotMemory(fleet, board, link).catch(() => undefined);
}

function forget(board: FleetBoard): void {
  const { pending } = board.journal;
  if (pending.length > 0) logLine(`${logPrefix}${pending.length} shots of ${board.id} were read and never stored.`);
  board.journal.forget();
}

function linkForShots(board: FleetBoard): BoardLink {
  if (!board.readyLink) throw new StateError('RPC выстрелов Palvex сейчас недоступен');
  return board.readyLink;
}

function chipIdOf(board: FleetBoard): string {
  if (!board.chipId) throw new StateError('Плата не сообщила свой идентификатор');
  return board.chipId;
}

export function currentCapture(board: FleetBoard | undefined): KeloSourceShotCapture | undefined {
  const capture = board?.journal.capture;
  if (!capture && board?.link?.connection.shots) chipIdOf(board);
  return capture;
}

export async function drainCapture(fleet: FleetContext, board: FleetBoard): Promise<void> {
  if (board.journal.isOpen) await readNewShots(fleet, board, linkForShots(board));
}

/** Reads the last shots of a stopped board and ends the session. */
export async function finishCapture(fleet: FleetContext, board: FleetBoard): Promise<void> {
  if (!board.journal.isOpen) return;
  // It takes its stop while it is still being read.
  if (!board.readyLink) await becomes(fleet, () => !board.isLinked || board.readyLink !== undefined, readWithinMs);
  const link = linkForShots(board);
  const { capture } = board.journal;
  // Whoever waited may have given up since, and begun the next game.
  const isWanted = () => capture !== undefined && board.journal.capture?.sessionKey === capture.sessionKey;
  try {
    const reading = overNextLink(fleet, board, link, (over) => readToTheEnd(fleet, board, over, isWanted), isWanted);
    // Over a slow link each of its answers takes seconds.
    const withinMs = Math.max(settling.withinMs, settling.reads * link.connection.patienceMs);
    await withTimeout(reading, withinMs, 'Плата слишком долго передаёт выстрелы');
    if (isWanted()) board.journal.finish();
  } catch (error) {
    // Told once: what the board has forgotten must not keep its game from ever ending.
    if (error instanceof KeloSourceShotSessionLostException) board.journal.closeLost();
    await findMemoryAgain(fleet, board, link, error);
    throw error;
  } finally {
    fleet.changed();
  }
}

async function readToTheEnd(
  fleet: FleetContext,
  board: FleetBoard,
  link: BoardLink,
  isWanted: () => boolean,
): Promise<void> {
  let newest: number | undefined;
  let stoppedAgain = false;
  for (let read = 0; read < settling.reads; read += 1) {
    if (read > 0) await sleep(settling.everyMs);
    const status = await readNewShots(fleet, board, link);
    if (!status || !isWanted()) return;
    if (status.newestSequence === newest) {
      if (!status.active) return;
      if (stoppedAgain || !showsZero(board.snapshot)) {
        throw new StateError('Плата продолжает запись выстрелов после остановки');
      }
      // The session was opened on a blocked board that was never armed after it: only the next stop ends it.
      await blockBoard(board, link);
      stoppedAgain = true;
    }
    newest = status.newestSequence;
  }
  throw new StateError('Плата продолжает передавать новые выстрелы');
}

export function abandonCapture(fleet: FleetContext, board: FleetBoard): void {
  forget(board);
  fleet.changed();
}

export function confirmShot(fleet: FleetContext, board: FleetBoard, captureKey: string): void {
  board.journal.confirm(captureKey);
  fleet.changed();
}
