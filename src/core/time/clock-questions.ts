/** Before the tick. Timers are late, and a message has its own way. */
const marginsMs = [6, 12, 3];
/** Ticks closer together cost nothing, and none are further apart. */
const tickMs = { least: 8, most: 60 };

/**
 * Asks a device for its time until an answer tells most of it. A radio sends at its ticks only, and an answer comes with one:
 * who asks right after an answer waits from one tick to the next, and its answer takes as long again. So the second
 * question tells how far the ticks are apart, and the third can leave shortly before one. `ask` gives how long it took.
 */
export async function askBetweenTicks(
  ask: () => Promise<number>,
  pause: (ms: number) => Promise<unknown>,
): Promise<void> {
  await ask();
  const betweenMs = (await ask()) / 2;
  if (betweenMs < tickMs.least || betweenMs > tickMs.most) return;
  for (const marginMs of marginsMs) {
    await pause(Math.max(betweenMs - marginMs, 0));
    if ((await ask()) < betweenMs + 2 * marginMs) return;
  }
}
