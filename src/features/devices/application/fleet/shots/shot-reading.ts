import { StateError } from '@/core/errors';
import { logFailure } from '@/core/log';
import { askBetweenTicks } from '@/core/time/clock-questions';
import { halfWidthOf, middleOf } from '@/core/time/device-clock';
import {
  type KeloSourceShotCapabilityState,
  KeloSourceShotCapture,
  KeloSourceShotEvent,
  KeloSourceShotSessionLostException,
  maxClockUncertaintyUs,
  normalizeKeloBootId,
  shotSourceFromWire,
  showsZero,
} from '@/features/devices/domain';
import { BoardLinkError, type BufferedShot, type ShotBuffer, type ShotMemoryState } from '@/platform/board-connection';
import { type BoardLink, isUnfit } from '../board-link';
import type { FleetContext } from '../context';
import { logPrefix } from '../context';
import type { FleetBoard } from '../fleet-board';

const pollMs = 500;
/** So that the questions do not always leave right after a tick of the radio. */
const pollStepMs = 7;
const pollSteps = 9;
const probeMs = 2000;
const failuresUntilError = 3;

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
    const askedUs = runningClock.nowUs;
    const status = await buffer.status();
    const { ticks, tickHz } = status;
    const bootId = normalizeKeloBootId(status.bootId);
    const question = { askedUs, answeredUs: runningClock.nowUs };
    const checked = runningClock.check(question, board.clock.locate(bootId, ticks)?.between);
    if (checked) board.clock.observe({ bootId, ticks, tickHz, ...checked });
    board.knownSession = sessionOf(status);
    board.isSessionOpen = status.active;
    return { ...status, bootId, askedUs };
  });
}

/** Nothing while the board has not been played with since it was switched on. */
export function sessionOf({ bootId, sessionId }: Pick<ShotMemoryState, 'bootId' | 'sessionId'>): string | undefined {
  return sessionId === null ? undefined : `${bootId}:${sessionId}`;
}

/**
 * Before the board forgets them for its next game: shots that nobody here has read may belong to the game of somebody
 * who comes back for it.
 */
export async function keepLeftShots(
  fleet: FleetContext,
  board: FleetBoard,
  link: BoardLink,
  buffer: ShotBuffer,
): Promise<void> {
  const { settledSession } = board.journal;
  if (!board.knownSession || (settledSession && sessionOf(settledSession) === board.knownSession)) return;
  const { bootId, sessionId, oldestSequence, newestSequence } = await readMemoryStatus(fleet, board, link, buffer);
  if (sessionId === null || newestSequence === 0 || !board.chipId) return;
  const left = new KeloSourceShotCapture({ deviceIdentity: board.chipId, bootId, sessionId, nextSequence: 1 });
  const shots: BufferedShot[] = [];
  let next = oldestSequence;
  while (next <= newestSequence) {
    const read = await link.ask(() => buffer.read(sessionId, next));
    const last = read.at(-1);
    // A board that gives less than it has announced must not keep everybody from playing.
    if (!last) break;
    shots.push(...read);
    next = last.sequence + 1;
  }
  await fleet.leftShots.keep(shots.map((shot) => eventOf(fleet, board, left, shot)));
}

/** The board has begun another game since: what it had left then is on this tablet. */
export async function publishLeftShots(
  fleet: FleetContext,
  { id, journal }: FleetBoard,
  capture: KeloSourceShotCapture,
): Promise<void> {
  for (const shot of await fleet.leftShots.of(capture)) {
    if (journal.capture?.sessionKey !== capture.sessionKey || shot.sequence < journal.nextUnread) continue;
    const missedBefore = shot.sequence - journal.nextUnread || undefined;
    const event = new KeloSourceShotEvent({ ...shot, transportDeviceId: id, missedBefore });
    journal.add(event);
    fleet.sourceShotEvents.emit(event);
  }
}

/** What a gun has fired beyond `capture`, in a session that no game reads any more. Fails while it may still fire there. */
export async function readLeftShots(
  fleet: FleetContext,
  board: FleetBoard,
  capture: KeloSourceShotCapture,
): Promise<readonly KeloSourceShotEvent[]> {
  // Another console has begun its own game there, and the gun has forgotten the one before.
  if (!board.snapshot.takenElsewhere) await keepLeftSession(fleet, board, capture);
  let next = capture.nextSequence;
  return (await fleet.leftShots.of(capture)).flatMap((shot) => {
    if (shot.sequence < next) return [];
    const missedBefore = shot.sequence - next || undefined;
    next = shot.sequence + 1;
    return new KeloSourceShotEvent({ ...shot, transportDeviceId: board.id, missedBefore });
  });
}

async function keepLeftSession(fleet: FleetContext, board: FleetBoard, capture: KeloSourceShotCapture): Promise<void> {
  const { readyLink: link } = board;
  const buffer = link?.connection.shots;
  if (!link || !buffer) throw new StateError('RPC выстрелов Palvex сейчас недоступен');
  await board.reading.run(async () => {
    const memory = await readMemoryStatus(fleet, board, link, buffer);
    if (sessionOf(memory) !== sessionOf(capture)) return;
    if (memory.active) throw new StateError('Плата ещё записывает выстрелы');
    await keepLeftShots(fleet, board, link, buffer);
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
export function readReportedShots(fleet: FleetContext, board: FleetBoard, link: BoardLink): Promise<void> {
  return board.reading.run(async () => {
    const { journal } = board;
    const { capture, nextUnread } = journal;
    const buffer = link.connection.shots;
    if (!buffer || !capture || !journal.isOpen || journal.loss) return;
    const shots = await link.ask(() => buffer.read(capture.sessionId, nextUnread));
    const isSameRun = shots.every(({ bootId }) => normalizeKeloBootId(bootId) === capture.bootId);
    // Whatever else has happened shows when the memory is asked for its state.
    const isExpected = isSameRun && shots[0]?.sequence === nextUnread;
    if (isExpected && journal.capture?.sessionKey === capture.sessionKey) publish(fleet, board, capture, shots);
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
  if (journal.loss) throw journal.loss;
  const isCurrent = () => journal.capture?.sessionKey === capture.sessionKey;
  try {
    if (!board.chipId) await readChipId(board, link);
    const status = await readMemoryStatus(fleet, board, link, buffer);
    if (isCurrent()) requireSession(board, capture, status);
    while (isCurrent() && journal.nextUnread <= status.newestSequence) {
      const from = Math.max(journal.nextUnread, status.oldestSequence);
      const shots = await link.ask(() => buffer.read(capture.sessionId, from));
      if (isCurrent()) publish(fleet, board, capture, shots);
    }
    if (isCurrent()) journal.readUntil(status.askedUs);
    return status;
  } catch (error) {
    if (isCurrent() && error instanceof KeloSourceShotSessionLostException) {
      journal.loss = error;
      show(board, 'error');
    }
    throw error;
  }
}

function requireSession(board: FleetBoard, capture: KeloSourceShotCapture, status: ShotMemoryState): void {
  if (board.chipId?.toUpperCase() !== capture.deviceIdentity) {
    throw new KeloSourceShotSessionLostException('physicalIdentityMismatch');
  }
  if (status.sessionId === null) throw new KeloSourceShotSessionLostException('noSession');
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
  const unread = shots
    .filter(({ sequence }) => sequence >= board.journal.nextUnread)
    .sort((a, b) => a.sequence - b.sequence);
  if (unread.length === 0)
    throw new BoardLinkError('malformed', 'The board gives none of the shots that it announced.');
  for (const shot of unread) {
    board.clock.observeShot(capture.bootId, shot);
    const missedBefore = shot.sequence - board.journal.nextUnread || undefined;
    const event = eventOf(fleet, board, capture, { ...shot, missedBefore });
    board.journal.add(event);
    fleet.sourceShotEvents.emit(event);
  }
}

function eventOf(
  fleet: FleetContext,
  board: FleetBoard,
  capture: KeloSourceShotCapture,
  shot: BufferedShot & { readonly missedBefore?: number | undefined },
): KeloSourceShotEvent {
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
    if (!link.open || isUnfit(error)) throw error;
    logFailure(`read the shot memory of ${board.id}`, error, logPrefix);
    board.update({ sourceShotCapability: 'error' });
  }
}

/** Without it nobody can say whose shots these are. */
async function readChipId(board: FleetBoard, link: BoardLink): Promise<void> {
  const { chipId } = await link.run((connection) => connection.readIdentity());
  board.chipId = chipId?.trim() || undefined;
  if (!board.chipId) throw new BoardLinkError('malformed', 'The board does not identify itself.');
}

/** Only hits need the times of shots so exactly: while a game begins every question would keep its gun waiting. */
async function learnClock(fleet: FleetContext, board: FleetBoard, link: BoardLink): Promise<void> {
  const { shots } = link.connection;
  // Over a slow link the answers tell less than is known, and keep back the last shots of a game.
  if (!shots || board.isStoppedFirst) return;
  const ask = async (pauseMs: number) => {
    const { askedUs } = await readMemoryStatus(fleet, board, link, shots, pauseMs);
    return (fleet.options.runningClock.nowUs - askedUs) / 1000;
  };
  await askBetweenTicks(ask).catch(() => undefined);
}

/** Reads the shots of an open session as long as the link stands, and finds a failed memory again. */
export async function watchShotMemory(fleet: FleetContext, board: FleetBoard, link: BoardLink): Promise<void> {
  let isClockKnown = false;
  let failures = 0;
  for (let reads = 0; link.open && link.connection.shots; reads += 1) {
    const { journal, snapshot, isFinishing } = board;
    if (isFinishing) {
      // Its last shots are being read already.
    } else if (journal.isOpen && !journal.loss) {
      if (!isClockKnown && !showsZero(snapshot)) {
        await learnClock(fleet, board, link);
        isClockKnown = true;
      }
      failures = (await readQuietly(fleet, board, link)) ? 0 : failures + 1;
      if (failures >= failuresUntilError) show(board, 'error');
      if (failures === 0) show(board, 'available');
    } else if (snapshot.sourceShotCapability === 'error') {
      failures = 0;
      await link.schedule.pause(probeMs);
      if (link.open) await probeShotMemory(fleet, board, link);
    }
    await link.schedule.pause(pollMs + pollStepMs * (reads % pollSteps));
  }
}

async function readQuietly(fleet: FleetContext, board: FleetBoard, link: BoardLink): Promise<boolean> {
  try {
    await readNewShots(fleet, board, link);
    return true;
  } catch (error) {
    if (link.open) logFailure(`read the shots of ${board.id}`, error, logPrefix);
    return false;
  }
}

function show(board: FleetBoard, sourceShotCapability: KeloSourceShotCapabilityState): void {
  if (board.snapshot.sourceShotCapability !== sourceShotCapability) board.update({ sourceShotCapability });
}
