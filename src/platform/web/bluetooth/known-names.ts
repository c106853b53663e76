import { logFailure } from '@/core/log';
import type { BrowserDevice } from './browser-bluetooth';

const prefix = 'kelo.bluetooth_name.';

/** A browser that still knows a device after its restart may have forgotten its name, by which boards and hubs are told apart. */
export function rememberName({ id, name }: Pick<BrowserDevice, 'id' | 'name'>): void {
  try {
    if (name) globalThis.localStorage?.setItem(prefix + id, name);
  } catch (error) {
    logFailure('remember the name of a Bluetooth device', error);
  }
}

export function nameOf({ id, name }: BrowserDevice): string {
  return name || (globalThis.localStorage?.getItem(prefix + id) ?? '');
}
