/*
 * Holds checksums, digests, signature checks and byte framing to fixed values, so that a changed
 * polynomial, byte order or alphabet shows at once.
 */
import { describe, expect, it } from 'vitest';
import { ByteReader, ByteWriter, base64url, bytesOfBase64url, bytesOfHex, hex, textOfUtf8, utf8 } from '@/core/bytes';
import { crc16, crc32, scopeDigest, sha256Hex } from '.';
import { ed25519Verify } from './signature';

describe('checks of bytes', () => {
  it('give their published values', () => {
    expect(crc32(utf8('123456789'))).toBe(0xcbf43926);
    expect(crc16(utf8('123456789'))).toBe(0x29b1);
    expect(sha256Hex('abc')).toBe('ba7816bf8f01cfea414140de5dae2223b00361a396177a9cb410ff61f20015ad');
    // Both calls hold the same letters; only the separator between the parts keeps "ab", "c" apart
    // from "a", "bc".
    expect(scopeDigest('ab', 'c')).not.toBe(scopeDigest('a', 'bc'));
  });

  it('take a signature of its key and message only', () => {
    const key = bytesOfHex('d75a980182b10ab7d54bfed3c964073a0ee172f3daa62325af021a68f707511a');
    const signature = bytesOfHex(
      'e5564300c360ac729086e2cc806e828a84877f1eb8e5d974d873e065224901555fb8821590a33bacc61e39701cf9b46bd25bf5f0595bbe24655141438e7a100b',
    );
    expect(ed25519Verify(key, new Uint8Array(), signature)).toBe(true);
    expect(ed25519Verify(key, utf8('x'), signature)).toBe(false);
    // A key of 31 bytes has to give false, not an exception.
    expect(ed25519Verify(key.slice(1), new Uint8Array(), signature)).toBe(false);
  });
});

describe('frames', () => {
  it('are read as they were written, from the middle of a buffer too', () => {
    const written = new ByteWriter().u8(0xff).u16(0x1234).u32(0xfedcba98).i64(-2n).bytes(Uint8Array.of(7, 8)).done();
    // Little-endian: 0x1234 becomes 34 12, and -2n becomes fe followed by seven ff.
    expect(hex(written)).toBe('ff341298badcfefeffffffffffffff0708');
    // The view starts at offset 1 of its buffer; a reader that ignored the offset would read the 0
    // first.
    const shifted = new Uint8Array([0, ...written]).subarray(1);
    const reader = new ByteReader(shifted);
    expect([reader.u8(), reader.u16(), reader.u32(), reader.i64()]).toEqual([0xff, 0x1234, 0xfedcba98, -2n]);
    // The refusal consumes nothing: the two bytes are still read below.
    expect(() => reader.end()).toThrow('2 bytes too many.');
    const copy = reader.bytes(2);
    // Overwriting the source shows that `bytes` gave a copy, not a view.
    shifted.fill(0);
    expect(copy).toEqual(Uint8Array.of(7, 8));
    expect(() => reader.u8()).toThrow('1 bytes missing.');
  });

  it('have texts that lead back, and refuse others', () => {
    // 251 and 255 yield the sextets 62 and 63, written "-" and "_" here; 251 also cannot occur in
    // UTF-8.
    const bytes = Uint8Array.of(251, 255, 0, 1);
    expect(base64url(bytes)).toBe('-_8AAQ');
    expect(bytesOfBase64url('-_8AAQ')).toEqual(bytes);
    expect(() => bytesOfBase64url('-_8AA=')).toThrow('Malformed base64url text.');
    expect(() => bytesOfHex('abc')).toThrow('Malformed hexadecimal text.');
    expect(() => textOfUtf8(bytes)).toThrow('Malformed UTF-8.');
  });
});
