import { StateError } from '@/core/errors';
import { KeloSourceShotCapture, KeloSourceShotEvent } from '@/features/devices/domain';
import type { BufferedShot, ShotBuffer } from '@/platform/board-connection';
import type { BoardLink } from '../board-link';
import type { FleetContext } from '../context';
import type { FleetBoard } from '../fleet-board';
import { sessionOf } from './shot-journal';
import { eventOf, readMemoryStatus } from './shot-reading';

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
  if (board.journal.isSettled(board.knownSession)) return;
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

/** What is kept of a session, from that shot on. */
export async function leftShotsOf(
  fleet: FleetContext,
  board: FleetBoard,
  capture: KeloSourceShotCapture,
  from = capture.nextSequence,
): Promise<readonly KeloSourceShotEvent[]> {
  const left = (await fleet.leftShots.of(capture)).filter(({ sequence }) => sequence >= from);
  return left.map((shot, index) => {
    const next = (left[index - 1]?.sequence ?? from - 1) + 1;
    return new KeloSourceShotEvent({
      ...shot,
      transportDeviceId: board.id,
      missedBefore: shot.sequence - next || undefined,
    });
  });
}

/** What a gun has fired beyond `capture`, in a session that no game reads any more. Fails while it may still fire there. */
export async function readLeftShots(
  fleet: FleetContext,
  board: FleetBoard,
  capture: KeloSourceShotCapture,
): Promise<readonly KeloSourceShotEvent[]> {
  // Another console has begun its own game there, and the gun has forgotten the one before.
  if (!board.snapshot.takenElsewhere) await keepLeftSession(fleet, board, capture);
  return leftShotsOf(fleet, board, capture);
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
