import { chosenWorld } from '@/platform/sim/world';

export const world = chosenWorld();

/** Asks the world that this page shows; fails when the development server gives no good answer. */
export async function ask<T>(path: string, change?: object): Promise<T> {
  const answer = await fetch(`/__range/${path}`, {
    method: change ? 'POST' : 'GET',
    headers: world ? { 'x-range-world': world } : {},
    body: change && JSON.stringify(change),
  });
  if (!answer.ok) throw new Error(`${path}: ${answer.status}`);
  return answer.json();
}

/** Repeats the work, one run after the other, and rests while nobody looks at the page. */
export function repeat(everyMs: number, work: () => Promise<void>): void {
  const run = async () => {
    if (!document.hidden) await work().catch(() => undefined);
    setTimeout(run, everyMs);
  };
  void run();
}
