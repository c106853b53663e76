import { ApplicationRuntime } from '@/app/application-runtime';
import { sleep } from '@/core/async';
import { logFailure, unawaited } from '@/core/log';
import { createWebPlatform } from '@/platform/web';
import { keepOnTablet } from '@/platform/web/installation';
import { becomeOnlyWindow } from '@/platform/web/only-window';
import { loadDatabaseEngine } from '@/platform/web/storage/sqlite';

const sessionKnownWithinMs = 300;
const loadAgainAfterMs = 2000;

// Seen by the page, which asks for this script until it has come.
document.documentElement.dataset.loaded = '';

// Not awaited here: the window uses modules of this script, which would wait for it for ever.
unawaited(openConsole(), 'open the console');

async function openConsole(): Promise<void> {
  await becomeOnlyWindow(tellOfOtherWindow);
  // The condition is fixed by the build: a release holds nothing of the simulated range.
  const platform = import.meta.env.DEV
    ? (await import('@/platform/development')).createDevelopmentPlatform()
    : createWebPlatform();
  const application = new ApplicationRuntime(platform, { loadWork });
  application.start();
  await openWindow(application);
}

/** On the page as it was loaded: nothing of the console has started. */
function tellOfOtherWindow(): void {
  const text = document.createElement('p');
  text.role = 'status';
  text.textContent = 'Пульт уже открыт в другом окне';
  document.getElementById('root')?.append(text);
}

/** Everything behind the sign-in. */
async function loadWork() {
  unawaited(loadDatabaseEngine(), 'load the database engine');
  const [{ beginWork }] = await Promise.all([import('@/app/begin-work'), import('@/app/screens/work-screen')]);
  return beginWork;
}

/** Known is who is signed in before the window occupies the browser: what a signed-in person needs is on its way by then. */
async function openWindow(application: ApplicationRuntime): Promise<void> {
  // A build without its keys starts nothing.
  if (!application.configurationError) {
    await Promise.race([application.session.initialize(), sleep(sessionKnownWithinMs)]);
  }
  const { showConsole } = await loadScreens();
  showConsole(application);
  if (!import.meta.env.DEV) keepOnTablet();
}

/** On a weak line a file may get lost on its way. */
async function loadScreens(): Promise<typeof import('@/app/screens/window')> {
  try {
    return await import('@/app/screens/window');
  } catch (error) {
    logFailure('load the first screens', error);
    await sleep(loadAgainAfterMs);
    return loadScreens();
  }
}
