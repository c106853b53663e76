import { sleep } from '@/core/async';
import { TimeoutError } from '@/core/errors';
import type { TargetHubSession } from '../../../data/client/hub-session';
import { TargetHubSessionEndedException } from '../../../domain';
import type { HubConnection } from '../hub-connection';
import { isPassing } from '../target-reader';

/**
 * How long each try waits. The first is shorter than what a target may move on for, and longer than a hub usually takes;
 * one that is only slow gets more time from then on.
 */
const triesMs = [250, 500, 1000, 2000, 3500];
const betweenTriesMs = 50;
const nextSessionMs = 10_000;

/**
 * Has something stand still, whatever gets lost on the way: a second order does no harm, and when the link ends over the
 * first, the next link brings it. `order` sends it, and gives it up after the given time.
 */
export async function haveStopped<T>(
  connection: HubConnection,
  order: (session: TargetHubSession, withinMs: number) => Promise<T>,
): Promise<T> {
  const [...patience] = triesMs;
  for (;;) {
    const session = await connection.awaitSession(nextSessionMs);
    const withinMs = patience.shift() ?? 0;
    try {
      return await session.run(() => order(session, withinMs));
    } catch (error) {
      const mayHelp =
        error instanceof TimeoutError || error instanceof TargetHubSessionEndedException || isPassing(error);
      if (!mayHelp || patience.length === 0) {
        connection.hubFailed(error, session);
        throw error;
      }
      if (session.open) await sleep(betweenTriesMs);
    }
  }
}
