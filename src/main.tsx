/*
 * Starts the console: it builds the platform, starts the runtime on it and renders the React app
 * into the `root` element. The app receives the very runtime that was started just before.
 */
import '@fontsource/martian-mono/700.css';
import '@fontsource/martian-mono/800.css';
import '@fontsource/pt-mono/400.css';
import { StrictMode } from 'react';
import { createRoot } from 'react-dom/client';
import { ApplicationRuntime } from '@/app/application-runtime';
import { KeloApp, loadWorkScreens } from '@/app/kelo-app';
import { registerBundledFontLicenses } from '@/core/licenses';
import { createWebPlatform } from '@/platform/web';
import { keepOnTablet } from '@/platform/web/installation';

registerBundledFontLicenses(async (path) => (await fetch(path)).text());

// The condition is fixed by the build: a release holds nothing of the simulated range.
const platform = import.meta.env.DEV
  ? (await import('@/platform/development')).createDevelopmentPlatform()
  : createWebPlatform();

const application = new ApplicationRuntime(platform, {
  loadWork: async () => {
    // Both loads run side by side. Only `beginWork` is handed on, but waiting for the screens too
    // means that they are loaded before work begins.
    const [{ beginWork }] = await Promise.all([import('@/app/begin-work'), loadWorkScreens()]);
    return beginWork;
  },
});
application.start();
if (!import.meta.env.DEV) keepOnTablet();

createRoot(document.getElementById('root') as HTMLElement).render(
  <StrictMode>
    <KeloApp application={application} />
  </StrictMode>,
);
