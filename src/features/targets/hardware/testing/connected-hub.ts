import { vi } from 'vitest';
import { TimeoutError } from '@/core/errors';
import { SimulatedHub } from './simulated-hub';

/** With a session. In faked time. */
export async function connectToSeedHub(): Promise<SimulatedHub> {
  const range = new SimulatedHub();
  const session = await outcome(range.client.connectAndHandshake());
  if (session !== range.client.session) throw new Error(`No session with the hub: ${session}`);
  return range;
}

/** Lets faked time pass until the work has ended, and tells how: with its result, or with the text of its failure. */
export async function outcome(work: Promise<unknown>, withinMs = 60_000): Promise<unknown> {
  let end: { readonly result: unknown } | undefined;
  work.then(
    (result) => {
      end = { result };
    },
    (error: Error) => {
      end = { result: error instanceof TimeoutError ? 'timeout' : error.message };
    },
  );
  for (let passedMs = 0; passedMs < withinMs && !end; passedMs += 10) await vi.advanceTimersByTimeAsync(10);
  return end ? end.result : 'still waiting';
}
