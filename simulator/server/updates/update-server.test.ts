/*
 * Tests the update server from outside, through serveUpdate alone. The catalogs are checked first,
 * then files they name are loaded and compared with the stated size or digest. The last two tests
 * take a package and a hub image apart byte by byte, recomputing checksums instead of calling the
 * builders.
 */
import { describe, expect, it } from 'vitest';
import { ByteReader, hex, textOfUtf8 } from '@/core/bytes';
import { crc32, sha256 } from '@/core/crypto';
import { type ReleaseGroup, serveUpdate } from './update-server';

const host = 'update.range.test';
/**
 * A path that is not served gives an empty array, so a missing file shows up as a failed
 * comparison or parse.
 */
const load = (path: string, newer: ReleaseGroup[] = []) => serveUpdate({ path, host, newer })?.body ?? new Uint8Array();
const catalog = (path: string, newer?: ReleaseGroup[]) => JSON.parse(textOfUtf8(load(path, newer)));
const targets = '/programm_update/firmware/targets/';

describe('update server', () => {
  it('names newer releases only when told to', () => {
    const app = '/programm_update/app/range/version.json';
    expect(catalog(app).applications[0]).toMatchObject({ app_id: 'kelo_range', last_version: '1.0.0' });
    expect(catalog(app, ['app']).applications[0]).toMatchObject({ last_version: '1.1.0', last_build_number: 2 });
    expect(catalog('/programm_update/firmware/boards/version.json', ['boards'])[0].last_version).toBe('10.8.0');
    // Two groups with an installed and a newer version each make four releases.
    expect(catalog(`${targets}version.json`, ['hub', 'targets']).releases).toHaveLength(4);
  });

  it('serves every file that a catalog names, with its size and digest', () => {
    for (const release of catalog(`${targets}version.json`, ['hub', 'targets']).releases) {
      // Links in this catalog are relative to its own folder, unlike the application's absolute
      // link below.
      const file = load(targets + release.url);
      expect({ size: file.length, digest: hex(sha256(file)) }).toEqual({
        size: release.size_bytes,
        digest: release.sha256,
      });
    }
    const [application] = catalog('/programm_update/app/range/version.json').applications;
    const link = new URL(application.versions[0].link);
    expect(link.host).toBe(host);
    expect(hex(sha256(load(link.pathname)))).toBe(application.versions[0].sha256);
  });

  it('builds a target package whose two images stand where their headers say', () => {
    const file = load(`${targets}t-1.17.0.fwpkg`);
    const read = new ByteReader(file);
    expect(textOfUtf8(read.bytes(4))).toBe('TFW1');
    // The version is stored as the bytes patch, minor, major, 0, so 1.17.0 read as a little-endian
    // number is 65536 + 4352 = 69888.
    expect([read.u16(), read.u16(), read.u32(), read.u32()]).toEqual([1, 128, file.length, (1 << 16) | (17 << 8)]);
    const headerCrc = read.u32();
    const header = file.slice(0, 128);
    // The CRC was taken with its own field at zero, so bytes 16 to 19 are cleared in the copy
    // before it is recomputed.
    header.fill(0, 16, 20);
    expect(headerCrc).toBe(crc32(header));
    expect(read.u32()).toBe(3);
    // Marks where the next image must begin. It starts right after the header and grows by each
    // stated size, so a gap, an overlap or trailing bytes would fail a check.
    let end = 128;
    for (const [slot, address] of [0x08003100, 0x08008100].entries()) {
      expect([read.u32(), read.u32(), read.u32()]).toEqual([slot, address, end]);
      const size = read.u32();
      const image = file.slice(end, end + size);
      expect([read.u32(), hex(read.bytes(32))]).toEqual([crc32(image), hex(sha256(image))]);
      end += size;
    }
    expect(end).toBe(file.length);
  });

  it('builds a hub image that closes with its checksum and digest', () => {
    const file = load(`${targets}h-2.1.26.bin`);
    const end = file.length - 32;
    // The segment's length stands at byte 28 and its data starts at 32, after the 24-byte header
    // and two 4-byte fields.
    const dataEnd = 32 + new ByteReader(file.slice(28)).u32();
    // The next multiple of 16 strictly above dataEnd: 8224 gives 8240, so there is room for the
    // checksum byte even without a remainder.
    expect(end).toBe((dataEnd + 16) & ~15);
    expect(file[end - 1]).toBe(file.slice(32, dataEnd).reduce((sum, byte) => sum ^ byte, 0xef));
    expect(hex(file.slice(end))).toBe(hex(sha256(file.slice(0, end))));
    expect(Buffer.from(file).includes('KELO_TARGET_HUB:esp32s3-n16r8:2.1.26\0')).toBe(true);
  });
});
