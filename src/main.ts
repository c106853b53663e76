import { ApplicationRuntime } from '@/app/application-runtime';
import { sleep } from '@/core/async';
import { unawaited } from '@/core/log';
import { createWebPlatform } from '@/platform/web';
import { keepOnTablet } from '@/platform/web/installation';
import { loadDatabaseEngine } from '@/platform/web/sqlite';

const sessionKnownWithinMs = 300;

// The condition is fixed by the build: a release holds nothing of the simulated range.
const platform = import.meta.env.DEV
  ? (await import('@/platform/development')).createDevelopmentPlatform()
  : createWebPlatform();

const application = new ApplicationRuntime(platform, { loadWork });
application.start();
// Not awaited here: the window uses modules of this script, which would wait for it for ever.
unawaited(openWindow(), 'open the window');

/** Everything behind the sign-in. */
async function loadWork() {
  unawaited(loadDatabaseEngine(), 'load the database engine');
  const [{ beginWork }] = await Promise.all([import('@/app/begin-work'), import('@/app/work-screen')]);
  return beginWork;
}

/** The page shows the console's name until it is known who is signed in: another screen for a moment would only cost time. */
async function openWindow(): Promise<void> {
  const sessionKnown = Promise.race([application.session.initialize(), sleep(sessionKnownWithinMs)]);
  const [{ showConsole }] = await Promise.all([import('@/app/window'), sessionKnown]);
  showConsole(application);
  if (!import.meta.env.DEV) keepOnTablet();
}
