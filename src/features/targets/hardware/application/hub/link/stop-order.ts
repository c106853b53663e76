import { delayAt, sleep } from '@/core/async';
import type { TargetHubSession } from '../../../data/client/hub-session';
import { TargetCommandException } from '../../../domain';
import type { HubConnection } from '../hub-connection';
import { isPassing } from '../inventory/target-reader';

/**
 * How long each try waits. The first is shorter than what a target may move on for, and longer than a hub usually takes;
 * one that is only slow gets more time from then on.
 */
const triesMs = [200, 500, 1000, 2000, 3500];
const betweenTriesMs = 50;
/** Then the operator reads that it may still move. */
const mostMs = 15_000;

/**
 * Has something stand still, whatever gets lost on the way: a second order does no harm, and when the link ends over the
 * first, the next link brings it. `order` sends it, and gives it up after the given time.
 */
export async function haveStopped<T>(
  connection: HubConnection,
  order: (session: TargetHubSession, withinMs: number) => Promise<T>,
): Promise<T> {
  const endMs = performance.now() + mostMs;
  for (let tries = 0; ; tries += 1) {
    const session = await connection.awaitSession(endMs - performance.now());
    try {
      return await session.run(() => order(session, delayAt(triesMs, tries)));
    } catch (error) {
      const isRefused = error instanceof TargetCommandException && !isPassing(error);
      if (isRefused || performance.now() >= endMs) {
        connection.hubFailed(error, session);
        throw error;
      }
      if (session.open) await sleep(betweenTriesMs);
    }
  }
}
