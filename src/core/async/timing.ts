import { TimeoutError } from '@/core/errors';
import type { Work } from './serial-queue';

export function sleep(ms: number): Promise<void> {
  return new Promise((resolve) => setTimeout(resolve, ms));
}

const longestChain = 100;

/**
 * Lets whatever was begun go on until it waits for an answer or a timer: a command is on its way before anything is
 * drawn, and what is drawn now is still in the next picture.
 */
export async function letBegin(): Promise<void> {
  for (let step = 0; step < longestChain; step += 1) await undefined;
}

const longestHeadStartMs = 80;

/**
 * Commands that go to the guns leave before the screen is busy drawing, also those that wait for an earlier answer first.
 * That is so when they are through, or a radio's usual answer later.
 */
export async function headStart(commands: Promise<unknown> | undefined): Promise<void> {
  if (commands) await Promise.race([commands.catch(() => undefined), sleep(longestHeadStartMs)]);
}

/** The wait before the next try after so many failures; the last step repeats. */
export function delayAt(stepsMs: readonly number[], failures: number): number {
  return stepsMs[Math.min(Math.max(failures, 0), stepsMs.length - 1)] ?? 0;
}

export function withTimeout<T>(work: Promise<T>, ms: number, message = `No result within ${ms} ms.`): Promise<T> {
  return new Promise((resolve, reject) => {
    const timer = setTimeout(() => reject(new TimeoutError(message)), ms);
    work.then(resolve, reject).finally(() => clearTimeout(timer));
  });
}

/** Asks until the answer is there; a TimeoutError when it is not in time. */
export async function pollUntil<T>(
  ask: () => Promise<T | undefined> | T | undefined,
  { everyMs, withinMs }: { everyMs: number; withinMs: number },
): Promise<T> {
  const start = performance.now();
  for (;;) {
    const answer = await ask();
    if (answer !== undefined) return answer;
    if (performance.now() - start + everyMs > withinMs) throw new TimeoutError(`No result within ${withinMs} ms.`);
    await sleep(everyMs);
  }
}

/** Runs everything, whatever fails, and gives the failures, first in time first. */
export async function tryAll(steps: readonly Work<unknown>[], order: 'series' | 'parallel'): Promise<unknown[]> {
  const failures: unknown[] = [];
  const attempt = async (step: Work<unknown>) => {
    try {
      await step();
    } catch (error) {
      failures.push(error);
    }
  };
  if (order === 'parallel') await Promise.all(steps.map(attempt));
  else for (const step of steps) await attempt(step);
  return failures;
}

/** Stops waiting when the signal says so; the work itself goes on unheard. */
export function unlessAborted<T>(work: Promise<T>, signal: AbortSignal): Promise<T> {
  return new Promise((resolve, reject) => {
    const giveUp = () => reject(signal.reason);
    if (signal.aborted) giveUp();
    signal.addEventListener('abort', giveUp, { once: true });
    work.then(resolve, reject).finally(() => signal.removeEventListener('abort', giveUp));
  });
}
