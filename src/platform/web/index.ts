import { boardsOnDemand } from '@/platform/boards/boards-on-demand';
import type { Platform } from '@/platform/ports';
import { webAppInfo, webLinks, webNetwork, webPermissions } from './application';
import { browserBluetooth } from './bluetooth/browser-bluetooth';
import { WebCentral } from './bluetooth/web-central';
import { WebClock } from './clock';
import { createFetchClient, type OriginMap } from './http';
import { ownFiles } from './installation';
import { WebLifecycle } from './lifecycle';
import { WebAudioOutput } from './media/audio';
import { webFilePicker } from './media/file-picker';
import { WebMicrophone } from './media/microphone';
import { webQrCamera } from './media/qr-camera';
import { createWebPreferences } from './storage/preferences';
import { WebSecureStore } from './storage/secure-store';
import { webSqlite } from './storage/sqlite';

/** Eight lanes and the target hub. A tablet whose radio holds fewer refuses the rest. */
const links = 9;

interface WebPlatformOptions {
  /** Where the development build finds the servers, by the origin that they have for the console. */
  readonly origins?: OriginMap;
}

/** Called once for the page. */
export function createWebPlatform({ origins }: WebPlatformOptions = {}): Platform {
  const ble = new WebCentral(browserBluetooth());
  return {
    ble,
    boards: boardsOnDemand(ble, links),
    http: createFetchClient(origins),
    clock: new WebClock(),
    secure: new WebSecureStore(),
    openPreferences: createWebPreferences(),
    sqlite: webSqlite,
    network: webNetwork,
    lifecycle: new WebLifecycle(),
    permissions: webPermissions,
    audio: new WebAudioOutput(),
    microphone: new WebMicrophone(),
    qr: webQrCamera,
    files: webFilePicker,
    links: webLinks,
    info: webAppInfo,
    ownFiles,
  };
}
