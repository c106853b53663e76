import { findChromium } from '../../scripts/chromium.js';
import type { TargetHubClient, TargetHubSession } from '../../src/features/targets/hardware/domain/index.ts';
import { expect, test } from '../range';
import { VirtualPeripheral } from './virtual-peripheral';

/** The page's own modules, by the paths under which the development server has them. */
const modules = {
  radio: '/src/platform/web/bluetooth/web-central.ts',
  transport: '/src/features/targets/hardware/data/transport/ble-target-hub-transport.ts',
  client: '/src/features/targets/hardware/data/client/ble-target-hub-client.ts',
  async: '/src/core/async/index.ts',
};

interface HubPage {
  client: TargetHubClient;
  session?: TargetHubSession;
  failure?: unknown;
  errors: string[];
}

const raise = 16;
const lower = 17;

test.use({ launchOptions: { executablePath: findChromium(), args: ['--enable-features=WebBluetooth'] } });
// The page loads each module by itself, on a machine that may be busy.
test.setTimeout(120_000);
test.skip(({ viewport }) => (viewport?.width ?? 0) < 600, 'The same radio serves both.');

test("a target obeys over the browser's own Bluetooth, also after the link was lost", async ({
  page,
  browser,
  range,
}) => {
  const hub = await VirtualPeripheral.show(browser, page, range.radioUrl, 'C4:5B:BE:00:10:01', 'Kelo Target KTH-0001');
  await range.openConsole();
  await page.evaluate(async (paths) => {
    const [{ WebCentral }, { BleTargetHubTransport }, { BleTargetHubClient }, { SerialQueue }] = await Promise.all(
      [paths.radio, paths.transport, paths.client, paths.async].map((path) => import(path)),
    );
    const ble = new WebCentral((navigator as { bluetooth?: unknown }).bluetooth);
    const transport = new BleTargetHubTransport({
      ble,
      isBoardPeripheral: () => false,
      hubSerialBindingRequired: () => true,
      resumeBoardFleet: () => ble.startScan(),
      pairingQuestions: new SerialQueue(),
    });
    const here = window as unknown as HubPage;
    here.client = new BleTargetHubClient(transport);
    here.errors = [];
    here.client.errors.listen((error) => here.errors.push(String(error)));
    // Browsers show their chooser only after a tap.
    document.addEventListener('click', () => void here.client.chooseHub(), { once: true });
  }, modules);
  await page.mouse.click(5, 5);

  const command = (code: number) =>
    page.evaluate(async (code) => {
      const here = window as unknown as HubPage;
      const session = here.client.session ?? (await here.client.connectAndHandshake());
      await session.command(1, code);
    }, code);
  const target = async () => (await range.hubs())[0]?.targets[0]?.position;
  await command(lower);
  await expect.poll(target).toBe('lowered');

  await range.hub({ dropLink: true });
  await expect.poll(() => page.evaluate(() => (window as unknown as HubPage).client.session === undefined)).toBe(true);
  await command(raise);
  await expect.poll(target).toBe('raised');
  expect(await page.evaluate(() => (window as unknown as HubPage).errors)).toEqual([]);
  hub.end();
});
