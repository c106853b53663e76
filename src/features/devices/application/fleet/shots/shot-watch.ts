import { logFailure } from '@/core/log';
import { askBetweenTicks } from '@/core/time/clock-questions';
import { showsZero } from '@/features/devices/domain';
import type { BoardLink } from '../board-link';
import type { FleetContext } from '../context';
import { logPrefix } from '../context';
import type { FleetBoard } from '../fleet-board';
import { probeShotMemory, readMemoryStatus, readNewShots, showMemory } from './shot-reading';

const pollMs = 500;
/** So that the questions do not always leave right after a tick of the radio. */
const pollStepMs = 7;
const pollSteps = 9;
const probeMs = 2000;
const failuresUntilError = 3;

/** Only hits need the times of shots so exactly: neither a start nor the last shots of a blocked gun wait for that. */
async function learnClock(fleet: FleetContext, board: FleetBoard, link: BoardLink): Promise<void> {
  const { shots } = link.connection;
  if (!shots) return;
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
    const { journal, snapshot } = board;
    if (journal.isOpen && !journal.loss) {
      if (!isClockKnown && !showsZero(snapshot)) {
        await learnClock(fleet, board, link);
        isClockKnown = true;
      }
      failures = (await readQuietly(fleet, board, link)) ? 0 : failures + 1;
      if (failures >= failuresUntilError) showMemory(board, 'error');
      if (failures === 0) showMemory(board, 'available');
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
