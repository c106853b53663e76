/*
 * Checks the firmware catalog from two sides. Some tests send the client through a simulated
 * update server that answers by path and can damage a file on its way, while others hand catalog
 * texts, packages and hub images straight to the domain parsers. Damaged input is mostly built so
 * that the checks before the one under test still pass, which is why sizes, digests and checksums
 * are recomputed after a change.
 */
import { hubImage } from '@sim/server/updates/hub-image';
import { targetPackage } from '@sim/server/updates/target-package';
import { serveUpdate } from '@sim/server/updates/update-server';
import { describe, expect, it } from 'vitest';
import { hex, utf8 } from '@/core/bytes';
import { crc32, sha256 } from '@/core/crypto';
import { UpdateServer } from '@/core/update/update-server';
import type { HttpAnswer } from '@/platform/ports';
import {
  parseTargetFirmwareCatalog,
  TargetCatalogVersion,
  TargetFirmwarePackage,
  TargetFirmwareRelease,
  validateTargetHubImage,
} from '../../domain';
import { TargetFirmwareCatalogClient } from './target-firmware-catalog-client';

const host = 'update.invalid';

/**
 * The change touches firmware files but leaves the catalog JSON alone, so a test can fetch a sound
 * catalog and then receive a damaged file for it.
 */
function client(change: (body: Uint8Array) => Uint8Array = (body) => body) {
  const send = async ({ url }: { readonly url: string }): Promise<HttpAnswer> => {
    const file = serveUpdate({ path: new URL(url).pathname, host, newer: ['hub', 'targets'] });
    const isCatalog = url.endsWith('.json');
    const body = file?.body ?? new Uint8Array();
    return { status: file ? 200 : 404, headers: new Map(), body: isCatalog ? body : change(body) };
  };
  return new TargetFirmwareCatalogClient(new UpdateServer({ send }, `https://${host}`));
}

describe('the firmware for hubs and targets', () => {
  it('is offered newest first and loaded whole', async () => {
    const catalog = await client().fetch();
    for (const kind of ['hub', 'target'] as const) {
      const [newest, older] = catalog.releasesFor(kind);
      // Versions compare by number, so 1.18.0 comes before 1.17.0; the first two places of the
      // list are what an operator would see as newest and previous.
      expect([newest?.version, older?.version]).toEqual(kind === 'hub' ? ['2.2.0', '2.1.26'] : ['1.18.0', '1.17.0']);
      if (newest) expect(await client().download(newest)).toHaveLength(newest.sizeBytes);
    }
    expect(catalog.releasesFor('hub', { hardware: 'esp32' })).toEqual([]);
  });

  // The shortened file fails on its length before its digest is looked at. The flipped bit keeps
  // the length, so it gets as far as the SHA-256 comparison.
  it.each([
    ['one byte less', (file: Uint8Array) => file.slice(1), 'Размер файла прошивки не совпадает'],
    ['one other bit', (file: Uint8Array) => file.with(900, (file[900] ?? 0) ^ 1), 'SHA-256 файла прошивки'],
  ])('is refused with %s', async (_, change, message) => {
    const [release] = (await client().fetch()).releasesFor('target');
    if (release) await expect(client(change).download(release)).rejects.toThrow(message);
    // Without this count the test would pass silently if the catalog offered no target release.
    expect.assertions(1);
  });

  it('is refused when the file holds another version than the catalog says', async () => {
    const other = { hub: hubImage('2.1.0'), target: targetPackage('1.2.4') };
    const catalog = await client().fetch();
    expect.assertions(2);
    for (const kind of ['hub', 'target'] as const) {
      const [release] = catalog.releasesFor(kind);
      const file = other[kind];
      // Size and digest are taken from the wrong file, so both of those checks pass and the
      // version inside the file is left as the reason to refuse.
      const forged =
        release && new TargetFirmwareRelease({ ...release, sizeBytes: file.length, sha256: hex(sha256(file)) });
      if (forged) await expect(client(() => file).download(forged)).rejects.toThrow('не совпадает с каталогом');
    }
  });
});

describe('the catalog', () => {
  const url = new URL(`https://${host}/programm_update/firmware/targets/version.json`);
  const entry = {
    kind: 'target',
    hardware: 'stm32g031-stepper-v1.1',
    version: '1.2.3',
    url: 'fw/target-1.2.3.fwpkg',
    size_bytes: 40_576,
    sha256: 'AB'.repeat(32),
    channel: 'stable',
    published_at: '2025-01-02T03:04:05+03:00',
  };
  const parse = (...entries: object[]) =>
    parseTargetFirmwareCatalog(JSON.stringify({ schema_version: 1, releases: entries }), url);

  it('is read as a whole', () => {
    const rc = { ...entry, version: '1.3.0-rc.1' };
    // Of four entries two come back below: the release candidate and the beta entry are not
    // offered, and 1.10.0 sorts before 1.2.3 because 10 is compared with 2 as a number.
    const catalog = parse(entry, { ...entry, version: '1.10.0' }, rc, { ...entry, version: '2.0.0', channel: 'beta' });
    // The relative address is resolved against the folder of the catalog, the digest becomes lower
    // case, and 03:04:05 at +03:00 becomes 00:04:05 UTC, counted in microseconds, hence the factor
    // 1000.
    expect(catalog.releases[0]).toMatchObject({
      url: `https://${host}/programm_update/firmware/targets/fw/target-1.2.3.fwpkg`,
      sha256: 'ab'.repeat(32),
      description: '',
      publishedAt: Date.UTC(2025, 0, 2, 0, 4, 5) * 1000,
    });
    expect(catalog.releasesFor('target').map(({ version }) => version)).toEqual(['1.10.0', '1.2.3']);
  });

  // One bad entry beside a good one refuses the whole catalog. Most rows also repeat version
  // 1.2.3, yet the fault of the field is what gets reported. The last row differs from the good
  // entry in build metadata alone, which gives no order between the two and so counts as
  // ambiguous.
  it.each([
    [{ kind: 'Hub' }, 'Неизвестный тип прошивки'],
    [{ hardware: ' stm32' }, 'Неверное поле hardware в каталоге прошивок'],
    [{ hardware: 'stm32' }, 'Прошивка предназначена для другого оборудования'],
    [{ version: '01.2.3' }, 'Неверная версия или канал прошивки'],
    [{ version: '1.256.0' }, 'Версия STM32 не помещается в формат TFW1'],
    [{ size_bytes: 40_577 }, 'Неверный размер или SHA-256 прошивки'],
    [{ size_bytes: '5' }, 'size_bytes должен быть целым числом'],
    [{ url: 'target.bin' }, 'Неверное расширение файла прошивки'],
    [{ published_at: '2025-01-02T03:04:05' }, 'Неверная дата публикации прошивки'],
    [{ version: '1.2.3+2' }, 'Версия прошивки неоднозначна в каталоге'],
  ])('with %j is refused', (fault, message) => {
    expect(() => parse(entry, { ...entry, ...fault })).toThrow(message);
  });

  it('must not lead to another server', async () => {
    const body = utf8(
      JSON.stringify({ schema_version: 1, releases: [{ ...entry, url: 'https://elsewhere.invalid/a.fwpkg' }] }),
    );
    const server = new UpdateServer(
      { send: async () => ({ status: 200, headers: new Map(), body }) },
      `https://${host}`,
    );
    await expect(new TargetFirmwareCatalogClient(server).fetch()).rejects.toThrow('на сервере каталога');
  });
});

it('versions have one order, and some are none', () => {
  // Numeric pre-release parts compare as numbers (2 before 11) and come before words, a longer
  // list follows its own prefix, and the finished 1.2.3 follows all its pre-releases.
  const ordered = '1.2.3-2 1.2.3-11 1.2.3-alpha 1.2.3-alpha.1 1.2.3-alpha.beta 1.2.3-beta 1.2.3 1.9.9 1.10.0'.split(
    ' ',
  );
  const versions = ordered.flatMap((text) => TargetCatalogVersion.tryParse(text) ?? []);
  // Sorting starts from the reverse order, because a stable sort would hide a comparison that
  // wrongly returns 0 if the list were already in order.
  expect(versions.toReversed().sort((a, b) => a.compareTo(b))).toEqual(versions);
  expect(versions).toHaveLength(ordered.length);
  // Leading zeros and a missing third number are refused; the last text is well formed but 6 + 123
  // = 129 characters long.
  for (const text of ['01.2.3', '1.2', '1.2.3-01', `1.2.3-${'a'.repeat(123)}`]) {
    expect(TargetCatalogVersion.tryParse(text), text).toBeUndefined();
  }
});

describe('a package for targets', () => {
  const file = targetPackage('1.2.3', 512);
  /** With a valid checksum over the changed header. */
  const changed = (offset: number, value: number) => {
    const copy = file.slice();
    const view = new DataView(copy.buffer);
    view.setUint32(offset, value, true);
    // The header checksum covers its own field as zero, so the field is cleared before the CRC
    // over the first 128 bytes is computed. Otherwise a changed header would fail there and not at
    // the check a test aims at.
    view.setUint32(16, 0, true);
    view.setUint32(16, crc32(copy.subarray(0, 128)), true);
    return copy;
  };

  it('holds a build for each slot', () => {
    const { version, images } = TargetFirmwarePackage.decode(file);
    // The packed form has one byte per number: 1 × 65536 + 2 × 256 + 3 = 66051.
    expect([version.toString(), version.packed]).toEqual(['1.2.3', 66_051]);
    expect(images.map(({ slot, bytes }) => [slot, bytes.length])).toEqual([
      [0, 512],
      [1, 512],
    ]);
  });

  // The slot descriptors start at 24 and 76 and take 52 bytes each, which ends the header at 128.
  // Within a descriptor, 4 is the address, 8 the offset of the build, 16 its CRC32 and 20 its
  // SHA-256. Slot 1 belongs at 128 + 512, so 4 bytes further is refused.
  it.each([
    [file.slice(0, 127), 'TFW1: пакет короче 128 байт'],
    [changed(8, file.length + 1), 'TFW1: размер пакета не совпадает'],
    [changed(12, 0x0100_0000), 'TFW1: неверная версия'],
    [changed(76 + 8, 128 + 512 + 4), 'TFW1: неверный descriptor slot 1'],
    [changed(76 + 4, 0x08003100), 'TFW1: неверный descriptor slot 1'],
    [changed(24 + 16, 5), 'TFW1: CRC32 slot 0 не совпал'],
    [changed(24 + 20, 5), 'TFW1: SHA-256 slot 0 не совпал'],
  ])('is refused when it is not right (%#)', (damaged, message) => {
    expect(() => TargetFirmwarePackage.decode(damaged)).toThrow(message);
  });

  it('is refused with any single wrong byte', () => {
    for (let index = 0; index < file.length; index++) {
      const damaged = file.with(index, (file[index] ?? 0) ^ 0x10);
      expect(() => TargetFirmwarePackage.decode(damaged), `byte ${index}`).toThrow('TFW1');
    }
  });
});

describe('an image for the hub', () => {
  const image = hubImage('2.1.0', 1024);
  // Puts a second version marker into the image and makes it consistent again: the old digest is
  // cut off, the XOR checksum over the 1024 segment bytes from offset 32 is renewed with seed
  // 0xef, and a new SHA-256 is appended.
  const marked = (text: string) => {
    const copy = image.slice(0, -32);
    copy.set(utf8(`KELO_TARGET_HUB:esp32s3-n16r8:${text}\0`), 600);
    const sum = copy.subarray(32, 32 + 1024).reduce((all, byte) => all ^ byte, 0xef);
    copy[copy.length - 1] = sum;
    return Uint8Array.from([...copy, ...sha256(copy)]);
  };

  it('tells its version', () => {
    expect(validateTargetHubImage(image)).toBe('2.1.0');
    // A second marker does no harm when it repeats the same version or holds no acceptable one,
    // such as a blank or a text of 49 characters. A different valid version makes the image
    // ambiguous.
    for (const harmless of ['2.1.0', ' ', `2.1.1-${'a'.repeat(43)}`]) {
      expect(validateTargetHubImage(marked(harmless))).toBe('2.1.0');
    }
    expect(() => validateTargetHubImage(marked('2.1.1'))).toThrow('В образе неоднозначная версия Target Hub');
    expect(() => validateTargetHubImage(image, { hardware: 'esp32' })).toThrow('Модель или версия Target Hub');
    expect(() => validateTargetHubImage(image, { expectedVersion: '2.1.0+1' })).toThrow('Модель или версия');
  });

  it('is refused with any single wrong byte, and when it is cut', () => {
    for (let index = 0; index < image.length; index++) {
      expect(() => validateTargetHubImage(image.with(index, (image[index] ?? 0) ^ 0x10)), `byte ${index}`).toThrow();
    }
    // The segment runs from 32 to 1056, so a cut at 700 falls inside it.
    expect(() => validateTargetHubImage(image.slice(0, 700))).toThrow('Сегмент ESP32-S3 обрезан');
  });
});
