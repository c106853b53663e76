import { requireText } from './texts';

/** What the server learns of this installation at a sign-in. */
export class RangeClientInfo {
  readonly deviceName: string;
  readonly platform: string;
  readonly appVersion: string;

  constructor(init: { deviceName: string; platform: string; appVersion: string }) {
    this.deviceName = requireText(init.deviceName, 'deviceName');
    this.platform = requireText(init.platform, 'platform');
    this.appVersion = requireText(init.appVersion, 'appVersion');
  }

  toJson() {
    return { device_name: this.deviceName, platform: this.platform, app_version: this.appVersion };
  }
}
