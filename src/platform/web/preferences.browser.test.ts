import { beforeAll } from 'vitest';
import { cdp } from 'vitest/browser';
import { preferencesContract, room } from '@/platform/contracts/preferences';
import { createWebPreferences } from './preferences';

// Before the first write: the browser remembers for a while how much room there was.
beforeAll(async () => {
  await cdp().send('Storage.overrideQuotaForOrigin', { origin: location.origin, quotaSize: room });
});

preferencesContract({ open: createWebPreferences() });
