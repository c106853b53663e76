import type { Platform } from '@/platform/ports';
import {
  MemoryAppInfo,
  MemoryLifecycle,
  MemoryLinks,
  MemoryNetwork,
  MemoryOwnFiles,
  MemoryPermissions,
} from './application';
import { ManualClock } from './clock';
import { ServerHttp } from './http';
import { MemoryAudio, MemoryFiles, MemoryMicrophone, MemoryQrCamera } from './media';
import { MemorySqlite } from './sqlite';
import { MemoryPreferences, MemorySecureStore } from './stores';

export { ManualClock, MemoryPreferences, MemorySecureStore, MemorySqlite, ServerHttp };

function twins() {
  const preferences = new MemoryPreferences();
  return {
    http: new ServerHttp(),
    clock: new ManualClock(),
    secure: new MemorySecureStore(),
    preferences,
    openPreferences: preferences.open,
    sqlite: new MemorySqlite(),
    network: new MemoryNetwork(),
    lifecycle: new MemoryLifecycle(),
    permissions: new MemoryPermissions(),
    audio: new MemoryAudio(),
    microphone: new MemoryMicrophone(),
    qr: new MemoryQrCamera(),
    files: new MemoryFiles(),
    links: new MemoryLinks(),
    info: new MemoryAppInfo(),
    ownFiles: new MemoryOwnFiles(),
  };
}

export type MemoryPlatform = ReturnType<typeof twins>;

/**
 * A whole platform in memory, with a switch for each fault. What is given takes the place of a twin; the
 * radio has none here: `createMemoryPlatform({ ble, boards })` is a complete Platform.
 */
export function createMemoryPlatform<Own extends Partial<Platform> = Record<never, never>>(
  own: Own = {} as Own,
): Omit<MemoryPlatform, keyof Own> & Own {
  return { ...twins(), ...own };
}
