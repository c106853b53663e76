/*
 * Reads and writes binary fields and converts bytes to and from hexadecimal, base64url and UTF-8
 * text. The reader moves one offset through its input, and each read claims its bytes through the
 * same bounds check, so fields must be read in the order in which they lie. The writer collects
 * single bytes and builds the array at the end. The decoders report malformed input as a
 * FormatError.
 */
import { FormatError } from '@/core/errors';

/** Reads little-endian fields; a short or a longer input is a FormatError. */
export class ByteReader {
  private readonly view: DataView;
  private offset = 0;

  constructor(bytes: Uint8Array) {
    // The offset and length matter when `bytes` is a window into a larger buffer; without them the
    // view would begin at the start of that buffer.
    this.view = new DataView(bytes.buffer, bytes.byteOffset, bytes.byteLength);
  }

  get remaining(): number {
    return this.view.byteLength - this.offset;
  }

  u8(): number {
    return this.view.getUint8(this.take(1));
  }

  u16(): number {
    return this.view.getUint16(this.take(2), true);
  }

  u32(): number {
    return this.view.getUint32(this.take(4), true);
  }

  i64(): bigint {
    return this.view.getBigInt64(this.take(8), true);
  }

  /** An own copy. */
  bytes(count: number): Uint8Array {
    // `slice` counts from the start of the underlying buffer, so the offset of the view is added.
    const start = this.view.byteOffset + this.take(count);
    return new Uint8Array(this.view.buffer.slice(start, start + count) as ArrayBuffer);
  }

  end(): void {
    if (this.remaining !== 0) throw new FormatError(`${this.remaining} bytes too many.`);
  }

  private take(count: number): number {
    // Checked before the offset moves, so a failed read consumes nothing.
    if (this.remaining < count) throw new FormatError(`${count - this.remaining} bytes missing.`);
    const start = this.offset;
    this.offset += count;
    return start;
  }
}

/** Writes little-endian fields. */
export class ByteWriter {
  private readonly parts: number[] = [];

  u8(value: number): this {
    this.parts.push(value & 0xff);
    return this;
  }

  u16(value: number): this {
    // `u8` masks its argument, so the upper bits need no clearing here: 0x1234 is written as 34
    // 12.
    return this.u8(value).u8(value >>> 8);
  }

  u32(value: number): this {
    return this.u16(value).u16(value >>> 16);
  }

  i64(value: bigint): this {
    // Gives the two's complement as an unsigned number, so -1n is written as eight bytes ff and
    // `i64` of the reader restores it.
    const word = BigInt.asUintN(64, value);
    return this.u32(Number(word & 0xffffffffn)).u32(Number(word >> 32n));
  }

  bytes(bytes: Uint8Array): this {
    // Pushed one by one, as spreading a large array into one call can exceed the limit on
    // arguments.
    for (const byte of bytes) this.parts.push(byte);
    return this;
  }

  done(): Uint8Array {
    return Uint8Array.from(this.parts);
  }
}

/** Two lower-case digits a byte. */
export function hex(bytes: Uint8Array): string {
  return Array.from(bytes, (byte) => byte.toString(16).padStart(2, '0')).join('');
}

export function hexUpper(bytes: Uint8Array): string {
  return hex(bytes).toUpperCase();
}

export function bytesOfHex(text: string): Uint8Array {
  // Demands whole pairs of digits. Empty text passes and gives no bytes; `match` returns null for
  // it, hence the fallback below.
  if (!/^([0-9a-fA-F]{2})*$/.test(text)) throw new FormatError('Malformed hexadecimal text.');
  return Uint8Array.from(text.match(/../g) ?? [], (pair) => Number.parseInt(pair, 16));
}

/** base64url without padding. */
export function base64url(bytes: Uint8Array): string {
  // `btoa` expects one character per byte, with codes up to 255.
  const binary = Array.from(bytes, (byte) => String.fromCharCode(byte)).join('');
  return btoa(binary).replaceAll('+', '-').replaceAll('/', '_').replace(/=+$/, '');
}

export function bytesOfBase64url(text: string): Uint8Array {
  // Four characters carry three bytes. A single one left over holds only 6 bits, too few for a
  // byte, so that length is refused; `atob` itself accepts missing padding.
  if (!/^[A-Za-z0-9_-]*$/.test(text) || text.length % 4 === 1) throw new FormatError('Malformed base64url text.');
  const binary = atob(text.replaceAll('-', '+').replaceAll('_', '/'));
  return Uint8Array.from(binary, (char) => char.charCodeAt(0));
}

const encoder = new TextEncoder();
export function utf8(text: string): Uint8Array {
  return encoder.encode(text);
}

/** Malformed UTF-8 is a FormatError. */
export function textOfUtf8(bytes: Uint8Array): string {
  try {
    // Without `fatal`, malformed bytes would silently become replacement characters. A leading
    // byte order mark is dropped.
    return new TextDecoder('utf-8', { fatal: true }).decode(bytes);
  } catch {
    throw new FormatError('Malformed UTF-8.');
  }
}
