import type { BrowserContext, CDPSession, Page } from '@playwright/test';
import { bleId } from '@/platform/ports';
import { findChromium } from '../../scripts/chromium.js';
import { test as rangeTest } from '../range';
import { completeEmulation } from './page-side';
import { VirtualPeripheral } from './virtual-peripheral';

/** The Bluetooth of one run of a browser, and the person at its chooser. */
export class VirtualBluetooth {
  private readonly session: CDPSession;
  private readonly radioUrl: string;
  private readonly peripherals = new Map<string, VirtualPeripheral>();
  /** Pages know their devices by other names. */
  private readonly called = new Map<string, VirtualPeripheral>();
  private callingId = '';
  /** Of the device that the person chooses. */
  private wanted = '';

  private constructor(session: CDPSession, radioUrl: string) {
    this.session = session;
    this.radioUrl = radioUrl;
  }

  static async of(context: BrowserContext, page: Page, radioUrl: string): Promise<VirtualBluetooth> {
    const session = await context.browser()?.newBrowserCDPSession();
    if (!session) throw new Error('The browser has no Bluetooth to show.');
    const bluetooth = new VirtualBluetooth(session, radioUrl);
    await context.exposeFunction('radioCalls', (id: string) => bluetooth.calls(id));
    await context.exposeFunction('radioHangsUp', (id: string) => bluetooth.called.get(id)?.hangUp());
    await context.addInitScript(completeEmulation);
    await bluetooth.send('enable', { state: 'powered-on', leSupported: true });
    await bluetooth.answerChooser(page);
    return bluetooth;
  }

  private calls(deviceId: string): void {
    this.callingId = deviceId;
  }

  /** A device of the range can be heard. */
  bringNear(id: string): VirtualPeripheral {
    const known = this.peripherals.get(id);
    if (known) return known;
    const peripheral = new VirtualPeripheral(this.session, this.radioUrl, bleId(id));
    peripheral.onCalled = () => this.called.set(this.callingId, peripheral);
    this.peripherals.set(id, peripheral);
    return peripheral;
  }

  /** Somebody switches the tablet's Bluetooth off or on. The range ends the links. */
  async switch(isOn: boolean): Promise<void> {
    for (const peripheral of this.peripherals.values()) peripheral.isHeard = isOn;
    await this.send('setSimulatedCentralState', { state: isOn ? 'powered-on' : 'absent' });
  }

  /** The person will choose it. */
  async show(id: string, name: string): Promise<void> {
    await this.bringNear(id).list(name);
    this.wanted = id;
  }

  /** In place of the person at the browser's chooser, which tells of each device that it finds. */
  private async answerChooser(page: Page): Promise<void> {
    const session = await page.context().newCDPSession(page);
    await session.send('DeviceAccess.enable');
    const answered = new Set<string>();
    session.on('DeviceAccess.deviceRequestPrompted', async ({ id, devices }) => {
      if (answered.has(id) || !devices.some((device) => device.id === this.wanted)) return;
      answered.add(id);
      await session.send('DeviceAccess.selectPrompt', { id, deviceId: this.wanted });
    });
  }

  /** Comes before the browser's own end, and after that of the page that uses it: the browser would crash. */
  async end(): Promise<void> {
    for (const peripheral of this.peripherals.values()) peripheral.end();
    await this.send('disable', {});
  }

  private async send(method: string, parameters: object): Promise<void> {
    await this.session.send(`BluetoothEmulation.${method}` as never, parameters as never);
  }
}

/** The test's page finds this device of its range by the browser's own Bluetooth. */
export const test = rangeTest.extend<{ showDevice: (id: string, name: string) => Promise<void> }>({
  showDevice: async ({ page, context, range }, use) => {
    const bluetooth = await VirtualBluetooth.of(context, page, range.radioUrl);
    await use((id, name) => bluetooth.show(id, name));
    await page.close();
    await bluetooth.end();
  },
});

export const bluetoothBrowser = { executablePath: findChromium(), args: ['--enable-features=WebBluetooth'] };
