import type { Platform } from '@/platform/ports';
import { webAppInfo, webLinks, webNetwork, webPermissions } from './application';
import { WebAudioOutput } from './audio';
import { WebClock } from './clock';
import { webFilePicker } from './file-picker';
import { createFetchClient, type OriginMap } from './http';
import { WebLifecycle } from './lifecycle';
import { WebMicrophone } from './microphone';
import { NoRadio } from './no-radio';
import { createWebPreferences } from './preferences';
import { webQrCamera } from './qr-camera';
import { WebSecureStore } from './secure-store';
import { webSqlite } from './sqlite';

export interface WebPlatformOptions {
  /** Where the development build finds the servers, by the origin that they have for the console. */
  readonly origins?: OriginMap;
}

/** Called once for the page. */
export function createWebPlatform({ origins }: WebPlatformOptions = {}): Platform {
  const radio = new NoRadio();
  return {
    ble: radio,
    boards: radio,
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
  };
}
