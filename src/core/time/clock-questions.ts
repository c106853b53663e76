/** Before the tick. Timers are late, and a message has its own way. */
const marginsMs = [6, 12, 3];
/** Ticks closer together cost nothing, and none are further apart. */
const tickMs = { least: 8, most: 60 };
/** So often the ticks are measured while something else is on its way, too. */
const mostMeasurements = 4;

/**
 * Asks a device for its time until an answer tells most of it. A radio sends at its ticks only, and an answer comes with one:
 * who asks right after an answer waits from one tick to the next, and its answer takes as long again. So the second
 * question tells how far the ticks are apart, and the third can leave shortly before one. `ask` leaves so long after the last
 * answer, whoever got that, and gives how long it took from then on.
 */
export async function askBetweenTicks(ask: (pauseMs: number) => Promise<number>): Promise<void> {
  await ask(0);
  const betweenMs = await measureTicks(ask);
  if (betweenMs < tickMs.least || betweenMs > tickMs.most) return;
  for (const marginMs of marginsMs) {
    if ((await ask(Math.max(betweenMs - marginMs, 0))) < betweenMs + 2 * marginMs) return;
  }
}

async function measureTicks(ask: (pauseMs: number) => Promise<number>): Promise<number> {
  let betweenMs = Number.POSITIVE_INFINITY;
  for (let asked = 0; asked < mostMeasurements && betweenMs > tickMs.most; asked += 1) betweenMs = (await ask(0)) / 2;
  return betweenMs;
}
