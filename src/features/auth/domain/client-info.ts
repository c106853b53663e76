/*
 * Holds three texts that describe an installation, each passed through `presentValue` under its
 * field name at construction, and writes them out with snake_case keys.
 */
import { presentValue } from '@/core/record';

/** What the server learns of this installation at a sign-in. */
export class RangeClientInfo {
  readonly deviceName: string;
  readonly platform: string;
  readonly appVersion: string;

  constructor(init: { deviceName: string; platform: string; appVersion: string }) {
    this.deviceName = presentValue(init.deviceName, 'deviceName');
    this.platform = presentValue(init.platform, 'platform');
    this.appVersion = presentValue(init.appVersion, 'appVersion');
  }

  toJson() {
    return { device_name: this.deviceName, platform: this.platform, app_version: this.appVersion };
  }
}
