const repeatAfterMs = 10_000;
const rememberedLines = 200;
const lastShown = new Map<string, number>();

function shownLately(line: string): boolean {
  const now = performance.now();
  const last = lastShown.get(line);
  if (last !== undefined && now >= last && now - last < repeatAfterMs) return true;
  lastShown.delete(line);
  lastShown.set(line, now);
  if (lastShown.size > rememberedLines) lastShown.delete(lastShown.keys().next().value ?? '');
  return false;
}

/** Writes a diagnostic line. The same line appears once in ten seconds. */
export function logLine(text: string, detail = ''): void {
  if (shownLately(text)) return;
  console.debug(detail ? `${text}\n${detail}` : text);
}

/** Writes "<what>: <error>" with the stack. Never pass tokens, bodies or passwords in `what`. */
export function logError(what: string, error: unknown): void {
  logLine(`${what}: ${error}`, error instanceof Error ? error.stack : undefined);
}

/** Writes "Could not <action>: <error>" with the stack. */
export function logFailure(action: string, error: unknown, prefix = ''): void {
  logError(`${prefix}Could not ${action}`, error);
}

/** Marks work that nobody waits for; its failure is logged instead of being lost. */
export function unawaited(work: Promise<unknown>, action: string, prefix = ''): void {
  work.catch((error) => logFailure(action, error, prefix));
}
