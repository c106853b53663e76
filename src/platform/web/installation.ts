import { unawaited } from '@/core/log';

/** From the next start on the console needs no network, and a full disk costs none of its data. */
export function keepOnTablet(): void {
  unawaited(keepFiles(), 'keep the console for a start without the internet');
  unawaited(keepData(), 'ask the browser to keep the data');
}

async function keepFiles(): Promise<void> {
  await navigator.serviceWorker.register('/service-worker.js');
}

/** The browser says yes as soon as the console is installed, so it is asked at every start. */
async function keepData(): Promise<void> {
  if (!(await navigator.storage.persisted())) await navigator.storage.persist();
}
