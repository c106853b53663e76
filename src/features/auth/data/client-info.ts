/*
 * Reads the app version and the device's maker and model side by side; if either read fails, the
 * whole description fails.
 */
import type { AppInfo } from '@/platform/ports';
import { RangeClientInfo } from '../domain/client-info';

/** Describes this installation to the server. */
export async function loadClientInfo(info: AppInfo): Promise<RangeClientInfo> {
  const [{ version }, { manufacturer, model }] = await Promise.all([info.package(), info.device()]);
  return new RangeClientInfo({ deviceName: `${manufacturer} ${model}`, platform: 'android', appVersion: version });
}
