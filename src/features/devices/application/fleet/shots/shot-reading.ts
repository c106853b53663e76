/*
 * Turns what a board's shot memory holds into shot events, which enter the board's journal and
 * then go out on `sourceShotEvents`. A full read asks the memory's status first, then fetches from
 * the journal's next unread sequence until the announced newest one is reached. Each status answer
 * also feeds the board's clock, since a shot carries only ticks and gets its time from there. A
 * session found lost stays in the journal as its loss, which stops further reading.
 */
import { StateError } from '@/core/errors';
import { logFailure } from '@/core/log';
import { halfWidthOf, middleOf } from '@/core/time/device-clock';
import {
  type KeloSourceShotCapabilityState,
  type KeloSourceShotCapture,
  KeloSourceShotEvent,
  KeloSourceShotSessionLostException,
  maxClockUncertaintyUs,
  normalizeKeloBootId,
  shotSourceFromWire,
} from '@/features/devices/domain';
import { BoardLinkError, type BufferedShot, type ShotBuffer, type ShotMemoryState } from '@/platform/board-connection';
import { type BoardLink, isUnfit } from '../board-link';
import type { FleetContext } from '../context';
import { logPrefix } from '../context';
import type { FleetBoard } from '../fleet-board';

/** Asks for the state of the board's shot memory, which also tells its clock. `pauseMs`: so long after the last answer. */
export function readMemoryStatus(
  fleet: FleetContext,
  board: FleetBoard,
  link: BoardLink,
  buffer: ShotBuffer,
  pauseMs = 0,
): Promise<ShotMemoryState & { readonly askedUs: number }> {
  const { runningClock } = fleet.options;
  return link.ask(async () => {
    if (pauseMs > 0) await link.schedule.pause(pauseMs);
    // Taken after the pause, so that only the question and its answer lie between the two clock
    // readings.
    const askedUs = runningClock.nowUs;
    const status = await buffer.status();
    const { ticks, tickHz } = status;
    const bootId = normalizeKeloBootId(status.bootId);
    const question = { askedUs, answeredUs: runningClock.nowUs };
    const checked = runningClock.check(question, board.clock.locate(bootId, ticks)?.between);
    if (checked) board.clock.observe({ bootId, ticks, tickHz, ...checked });
    // The board keeps the boot id as it was sent; callers get the normalized one, which
    // `requireSession` compares.
    board.memory = status;
    return { ...status, bootId, askedUs };
  });
}

/** Reads every shot that the board holds beyond those already read. Calls run one after another. */
export function readNewShots(
  fleet: FleetContext,
  board: FleetBoard,
  link: BoardLink,
): Promise<ShotMemoryState | undefined> {
  return board.reading.run(() => readOpenSession(fleet, board, link));
}

/** The board has just told of a shot: it is asked for at once, not whether there is one. */
export function readReportedShots(fleet: FleetContext, board: FleetBoard): Promise<void> {
  return board.reading.run(async () => {
    // Looked up inside the turn: the work before it may have moved `nextUnread`, closed the
    // session or found it lost.
    const { capture, nextUnread, isOpen, loss } = board.journal;
    const { readyLink: link } = board;
    const buffer = link?.connection.shots;
    if (!link || !buffer || !capture || !isOpen || loss) return;
    publish(fleet, board, capture, await link.ask(() => buffer.read(capture.sessionId, nextUnread)));
  });
}

/** For work that already holds the turn in `link.reading`. */
export async function readOpenSession(
  fleet: FleetContext,
  board: FleetBoard,
  link: BoardLink,
): Promise<ShotMemoryState | undefined> {
  const { journal } = board;
  const buffer = link.connection.shots;
  const capture = journal.capture;
  if (!buffer || !capture || !journal.isOpen) return undefined;
  // Thrown again without asking the board, until the journal opens a session or drops this one.
  if (journal.loss) throw journal.loss;
  try {
    const status = await readMemoryStatus(fleet, board, link, buffer);
    requireSession(board, capture, status);
    // With 5 unread and 9 the newest, an answer of 5 to 7 moves `nextUnread` to 8, and the next
    // read starts there. Shots fired after the status wait for a later call.
    while (journal.isOpen && journal.nextUnread <= status.newestSequence) {
      // The board may no longer hold the next unread shot: with 5 unread and 8 the oldest, reading
      // starts at 8 and `publish` reports three missed.
      const from = Math.max(journal.nextUnread, status.oldestSequence);
      const shots = await link.ask(() => buffer.read(capture.sessionId, from));
      publish(fleet, board, capture, shots);
    }
    // The time of the question, not of the answer: a shot fired in between may be absent from the
    // status.
    journal.readUntil(status.askedUs);
    return status;
  } catch (error) {
    // Other failures leave the journal as it is, so the next call goes on from the same shot.
    if (error instanceof KeloSourceShotSessionLostException) {
      journal.loss = error;
      showMemory(board, 'error');
    }
    throw error;
  }
}

function requireSession(board: FleetBoard, capture: KeloSourceShotCapture, status: ShotMemoryState): void {
  // Only the board's side is put in upper case, so the capture must already hold it that way. An
  // unknown chip id counts as a mismatch.
  if (board.chipId?.toUpperCase() !== capture.deviceIdentity) {
    throw new KeloSourceShotSessionLostException('physicalIdentityMismatch');
  }
  if (status.sessionId === null) throw new KeloSourceShotSessionLostException('noSession');
  // A session id counts only together with its boot id: the same number after a restart is another
  // session.
  if (status.bootId !== capture.bootId || status.sessionId !== capture.sessionId) {
    throw new KeloSourceShotSessionLostException('captureReplaced');
  }
}

function publish(
  fleet: FleetContext,
  board: FleetBoard,
  capture: KeloSourceShotCapture,
  shots: readonly BufferedShot[],
): void {
  // Given up since.
  if (!board.journal.isOpen) return;
  // Ascending order matters, because `add` sets the next unread sequence from the last shot it
  // gets. With 5 unread, 7, 4, 6 becomes 6, 7.
  const unread = shots
    .filter(({ sequence }) => sequence >= board.journal.nextUnread)
    .sort((a, b) => a.sequence - b.sequence);
  // Without this, `readOpenSession` would ask for the same sequence forever.
  if (unread.length === 0)
    throw new BoardLinkError('malformed', 'The board gives none of the shots that it announced.');
  for (const shot of unread) {
    board.clock.observeShot(capture.bootId, shot);
    // Compared afresh for each shot, since `publishShot` moves `nextUnread`. No gap gives 0, which
    // becomes undefined.
    const missedBefore = shot.sequence - board.journal.nextUnread || undefined;
    // If `eventOf` throws, the shot has not entered the journal and stays unread.
    publishShot(fleet, board, eventOf(fleet, board, capture, { ...shot, missedBefore }));
  }
}

/**
 * The journal comes first, so that a listener which confirms the shot at once finds it there.
 */
export function publishShot(fleet: FleetContext, { journal }: FleetBoard, event: KeloSourceShotEvent): void {
  journal.add(event);
  fleet.sourceShotEvents.emit(event);
}

export function eventOf(
  fleet: FleetContext,
  board: FleetBoard,
  capture: KeloSourceShotCapture,
  shot: BufferedShot & { readonly missedBefore?: number | undefined },
): KeloSourceShotEvent {
  // Ticks become an interval on the console's running clock, whose middle is then placed in server
  // time. The uncertainties add up: a half width of 200 and a server uncertainty of 150.5 give
  // 351, if the maximum allows it.
  const fired = board.clock.locate(capture.bootId, shot.ticks);
  const occurred = fired && fleet.serverTime.at(middleOf(fired.between));
  const received = fleet.serverTime.at(fleet.options.runningClock.nowUs);
  if (!fired || !occurred || !received) throw new StateError('Время сервера ещё не известно');
  return new KeloSourceShotEvent({
    transportDeviceId: board.id,
    deviceIdentity: capture.deviceIdentity,
    bootId: capture.bootId,
    sessionId: capture.sessionId,
    sequence: shot.sequence,
    deviceTicks: shot.ticks,
    tickHz: fired.tickHz,
    odoTotal: shot.odoTotal,
    source: shotSourceFromWire(shot.source),
    occurredAt: occurred.instant,
    receivedAt: received.instant,
    clockUncertaintyUs: Math.min(Math.ceil(halfWidthOf(fired.between) + occurred.uncertaintyUs), maxClockUncertaintyUs),
    clockModelId: fired.modelId,
    serverClockAnchored: true,
    firedBetween: fired.between,
    missedBefore: shot.missedBefore,
  });
}

/** Finds out whether the board keeps its shots. Only a lost link is a failure here, and a board that does not fit. */
export async function probeShotMemory(fleet: FleetContext, board: FleetBoard, link: BoardLink): Promise<void> {
  const buffer = link.connection.shots;
  if (!buffer) return board.update({ sourceShotCapability: 'absent' });
  try {
    await readMemoryStatus(fleet, board, link, buffer);
    if (!board.chipId) await readChipId(board, link);
    board.update({ sourceShotCapability: 'available' });
  } catch (error) {
    // Anything else only marks the memory as failed, and `watchShotMemory` probes it again later.
    if (!link.open || isUnfit(error)) throw error;
    logFailure(`read the shot memory of ${board.id}`, error, logPrefix);
    board.update({ sourceShotCapability: 'error' });
  }
}

/** Without it nobody can say whose shots these are. */
async function readChipId(board: FleetBoard, link: BoardLink): Promise<void> {
  const { chipId } = await link.run((connection) => connection.readIdentity());
  board.chipId = chipId?.trim() || undefined;
  // A blank id counts as none, and stays unset so that the next probe asks again.
  if (!board.chipId) throw new BoardLinkError('malformed', 'The board does not identify itself.');
}

/**
 * The watch calls this after successful reads too, so an unchanged state must not cause an update.
 */
export function showMemory(board: FleetBoard, sourceShotCapability: KeloSourceShotCapabilityState): void {
  if (board.snapshot.sourceShotCapability !== sourceShotCapability) board.update({ sourceShotCapability });
}
