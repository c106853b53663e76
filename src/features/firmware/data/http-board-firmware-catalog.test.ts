/*
 * Runs the firmware catalog against the simulated update server, without a network. The cases
 * follow a release from the catalog through the choice for a board to the download, then cover
 * damaged images, links to other places and the order of versions. `updateServer` stands in for
 * the HTTP client and can spoil each body it sends.
 */
import { serveUpdate } from '@sim/server/updates/update-server';
import { expect, it } from 'vitest';
import { UpdateServer } from '@/core/update/update-server';
import { compareFirmwareVersions, FirmwareRelease, releasesFor, updatesFor } from '@/features/firmware/domain';
import type { HttpAnswer, HttpClient } from '@/platform/ports';
import { HttpBoardFirmwareCatalog } from './http-board-firmware-catalog';

const origin = 'https://update.invalid';
/**
 * The installed version carries a build suffix that the comparison ignores, so 10.7.0 is no update
 * for this board and 10.8.0 is.
 */
const board = { name: 'Kelo 1', model: 'Palvex v3', firmwareVersion: '10.7.0+build5' };

/**
 * `change` is applied to every body, that of the catalog included.
 */
function updateServer(change: (body: Uint8Array) => Uint8Array = (body) => body): HttpClient {
  return {
    async send({ url }): Promise<HttpAnswer> {
      const { pathname, host } = new URL(url);
      const file = serveUpdate({ path: pathname, host, newer: ['boards'] });
      return { status: file ? 200 : 404, headers: new Map(), body: change(file?.body ?? new Uint8Array()) };
    },
  };
}

it('offers what the update server has for a board, and loads it whole', async () => {
  const catalog = new HttpBoardFirmwareCatalog(new UpdateServer(updateServer(), origin));
  const types = await catalog.load();
  // Newest first, and the installed version is offered too; `updatesFor` then gives 10.8.0 first.
  expect(releasesFor(types, board).map(({ version }) => version)).toEqual(['10.8.0', '10.7.0']);
  const [update] = updatesFor(types, board);
  expect(update).toMatchObject({ version: '10.8.0', catalogLastVersion: '10.8.0', isAboveCatalogLastVersion: false });
  expect((await catalog.download(update as FirmwareRelease, () => {})).length).toBeGreaterThan(16_000);
});

// The number is that of the releases offered: both or none. Case and extra spaces in a model do
// not matter, and "v30" is not taken for "v3". The name counts only when the model is blank or
// missing, as the second case shows: its name would fit, its model does not.
it.each([
  [{ model: ' palvex  V3', name: 'Kelo 1' }, 2],
  [{ model: 'Palvex v30', name: 'Kelo Palvex v3' }, 0],
  [{ model: ' ', name: 'Kelo Palvex v3 left' }, 2],
  [{ model: undefined, name: 'Kelo Palvex v30' }, 0],
])('offers a board only the firmware of its own model: %o', async (subject, count) => {
  const types = await new HttpBoardFirmwareCatalog(new UpdateServer(updateServer(), origin)).load();
  expect(releasesFor(types, subject)).toHaveLength(count);
});

it.each([
  ['a flipped bit', (image: Uint8Array) => image.with(5000, (image[5000] ?? 0) ^ 1)],
  ['a cut end', (image: Uint8Array) => image.slice(0, 9000)],
  ['a page instead of a file', () => new TextEncoder().encode('<html>please sign in to this network</html>')],
])('never hands out a damaged image: %s', async (_name, damage) => {
  // The release is chosen through an undamaged server. The damaged one would spoil the catalog as
  // well, and the test would fail before it came to the image.
  const [update] = updatesFor(
    await new HttpBoardFirmwareCatalog(new UpdateServer(updateServer(), origin)).load(),
    board,
  );
  const catalog = new HttpBoardFirmwareCatalog(new UpdateServer(updateServer(damage), origin));
  await expect(catalog.download(update as FirmwareRelease, () => {})).rejects.toThrow();
});

// The first three paths lie in the right folder, so it is the update server's own check of host,
// login and scheme that refuses them. The last has the right host and fails at the folder check.
it.each([
  ['https://elsewhere.invalid/programm_update/firmware/boards/x.bin', 'должен находиться на сервере каталога'],
  ['https://user@update.invalid/programm_update/firmware/boards/x.bin', 'должен использовать HTTPS без логина'],
  ['http://update.invalid/programm_update/firmware/boards/x.bin', 'должен использовать HTTPS без логина'],
  ['/programm_update/app/range/x.bin', 'leads elsewhere'],
])('loads firmware only from its own folder, not %s', async (uri, message) => {
  const catalog = new HttpBoardFirmwareCatalog(new UpdateServer(updateServer(), origin));
  const release = new FirmwareRelease({ version: '1', uri });
  await expect(catalog.download(release, () => {})).rejects.toThrow(message);
});

// Parts compare as numbers, so 10.10.0 is above 10.9.9. A missing part counts as 0, which makes
// "10.7" equal to "v10.7.0-rc".
it.each([
  ['10.6.1', '10.6', 1],
  ['10.10.0', '10.9.9', 1],
  ['v10.7.0-rc', ' 10.7 ', 0],
  ['10.7.0+9', '10.7.0+1', 0],
  ['', '0.1', -1],
])('compares versions as boards write them: %j and %j', (left, right, sign) => {
  expect(Math.sign(compareFirmwareVersions(left, right))).toBe(sign);
  // For equal versions `-sign` is -0, which `toBe` tells apart from 0; `|| 0` turns it into 0.
  expect(Math.sign(compareFirmwareVersions(right, left))).toBe(-sign || 0);
});
