/*
 * Turns values into CBOR bytes and back, for the subset that the `Cbor` type describes. Both
 * directions recurse through lists and maps: `write` puts a head before each value, and `read`
 * takes a head apart to decide how to go on. The byte reader and writer hold the position and the
 * output, and the reader's own errors for short input pass through as they are.
 */
import { FormatError } from '@/core/errors';
import { ByteReader, ByteWriter, textOfUtf8, utf8 } from '.';

/** What the management protocol of boards is made of. */
export type Cbor = number | boolean | null | string | Uint8Array | readonly Cbor[] | { readonly [name: string]: Cbor };

/**
 * The upper three bits of a head byte; the lower five hold a small number or tell how many bytes
 * of it follow.
 */
const major = { unsigned: 0, negative: 1, bytes: 2, text: 3, list: 4, map: 5, simple: 7 } as const;
const openEnded = 31;
const end = 0xff;
const simple = { no: 20, yes: 21, nothing: 22 } as const;

export function encodeCbor(value: Cbor): Uint8Array {
  const writer = new ByteWriter();
  write(writer, value);
  return writer.done();
}

function write(writer: ByteWriter, value: Cbor): void {
  if (typeof value === 'number') {
    // Negative numbers are stored as their distance from -1: -500 becomes 499 and is written as 39
    // 01 f3.
    if (value >= 0) writeHead(writer, major.unsigned, value);
    else writeHead(writer, major.negative, -1 - value);
  } else if (typeof value === 'boolean') writeHead(writer, major.simple, value ? simple.yes : simple.no);
  else if (value === null) writeHead(writer, major.simple, simple.nothing);
  else if (typeof value === 'string') {
    const bytes = utf8(value);
    writeHead(writer, major.text, bytes.length);
    writer.bytes(bytes);
  } else if (value instanceof Uint8Array) {
    writeHead(writer, major.bytes, value.length);
    writer.bytes(value);
  } else if (Array.isArray(value)) {
    writeHead(writer, major.list, value.length);
    for (const item of value as readonly Cbor[]) write(writer, item);
  } else {
    const fields = Object.entries(value);
    writeHead(writer, major.map, fields.length);
    for (const [name, field] of fields) {
      write(writer, name);
      write(writer, field as Cbor);
    }
  }
}

/** Unlike everything else that devices send, its numbers begin with their highest byte. */
function writeHead(writer: ByteWriter, kind: number, value: number): void {
  // The shortest form is chosen: 10 fits into the head, 500 becomes 19 01 f4. The widest form has
  // 32 bits, so a number has to be whole and below 2^32 to survive.
  if (value < 24) writer.u8((kind << 5) | value);
  else if (value < 0x100) writer.u8((kind << 5) | 24).u8(value);
  else if (value < 0x10000)
    writer
      .u8((kind << 5) | 25)
      .u8(value >>> 8)
      .u8(value);
  else
    writer
      .u8((kind << 5) | 26)
      .u8(value >>> 24)
      .u8(value >>> 16)
      .u8(value >>> 8)
      .u8(value);
}

/** Malformed or unknown contents are a FormatError. */
export function decodeCbor(bytes: Uint8Array): Cbor {
  const reader = new ByteReader(bytes);
  const value = read(reader, reader.u8(), 0);
  // Bytes left over after the one outer value make the whole input malformed.
  reader.end();
  return value;
}

/**
 * Bounds the recursion, since a single byte of input can open another level. The outermost value
 * has depth 0, so a value inside eight lists is read and one inside nine is refused.
 */
const deepest = 8;

function read(reader: ByteReader, head: number, depth: number): Cbor {
  if (depth > deepest) throw new FormatError('CBOR is nested too deep.');
  const kind = head >> 5;
  const size = head & 0x1f;
  // Has to come before the length is read: for this kind the lower bits are the value itself.
  // Floating-point numbers share the kind and are refused there.
  if (kind === major.simple) return readSimple(size);
  // Infinity lets a list or map run until its end byte. Byte strings and texts of open length fail
  // in the reader, which never has that many bytes.
  const length = size === openEnded ? Infinity : readLength(reader, size);
  switch (kind) {
    case major.unsigned:
      return length;
    case major.negative:
      return -1 - length;
    case major.bytes:
      return reader.bytes(length);
    case major.text:
      return textOfUtf8(reader.bytes(length));
    case major.list:
      return readItems(reader, length, depth);
    case major.map: {
      // A map is read as a flat list of name, value, name, value, so the value of name number
      // `index` stands at 2 * index + 1.
      const items = readItems(reader, 2 * length, depth);
      const names = items.filter((_, index) => index % 2 === 0);
      return Object.fromEntries(names.map((name, index) => [String(name), items[2 * index + 1] ?? null]));
    }
    default:
      throw new FormatError(`CBOR of an unknown kind ${kind}.`);
  }
}

function readItems(reader: ByteReader, count: number, depth: number): Cbor[] {
  const items: Cbor[] = [];
  while (items.length < count) {
    const head = reader.u8();
    // In a list with a known count the end byte is not special; `read` then refuses it as an
    // unknown value.
    if (head === end && count === Infinity) break;
    items.push(read(reader, head, depth + 1));
  }
  return items;
}

function readSimple(value: number): Cbor {
  if (value === simple.no || value === simple.yes) return value === simple.yes;
  if (value === simple.nothing) return null;
  throw new FormatError(`CBOR with an unknown value ${value}.`);
}

function readLength(reader: ByteReader, size: number): number {
  if (size < 24) return size;
  // Sizes 24 to 27 mean 1, 2, 4 or 8 bytes; 28 would give 16 and is refused.
  const width = 2 ** (size - 24);
  if (width > 8) throw new FormatError('CBOR with an unknown length.');
  // Multiplies instead of shifting, because shifts work on 32 bits. The bytes 01 f4 give 1 * 256 +
  // 244 = 500.
  return reader.bytes(width).reduce((value, byte) => value * 256 + byte, 0);
}
