import { sleep } from '@/core/async';

/** The window that was reloaded lets go while the next page already starts. */
const letsGoWithinMs = 500;

/**
 * All windows of the console share one disk, one radio and one sign-in, so only one of them works. The others wait here
 * until it is closed or has crashed; `tell` is called when that may take long.
 */
export async function becomeOnlyWindow(tell: () => void): Promise<void> {
  const turn = new Promise<'mine'>((resolve, reject) => {
    const keepForGood = () => {
      resolve('mine');
      return new Promise(() => {});
    };
    navigator.locks.request('kelo-console', keepForGood).catch(reject);
  });
  if ((await Promise.race([turn, sleep(letsGoWithinMs)])) === 'mine') return;
  tell();
  await turn;
}
