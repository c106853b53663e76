import { ByteReader, hex } from '@/core/bytes';
import { sha256 } from '@/core/crypto';

const IMAGE_MAGIC = 0x96f3b83d;
const TRAILER_MAGIC = 0x6907;
const SHA256_ENTRY = 0x10;

export interface BoardImage {
  readonly model: string;
  readonly version: string;
  /** 64 hexadecimal digits. */
  readonly hash: string;
}

/** Reads a firmware image as the board's bootloader does; fails on one that is damaged or not meant for a board. */
export function readBoardImage(image: Uint8Array): BoardImage {
  const header = new ByteReader(image);
  demand(header.u32() === IMAGE_MAGIC, 'no image');
  header.u32();
  const headerSize = header.u16();
  header.u16();
  const codeSize = header.u32();
  header.u32();
  const version = `${header.u8()}.${header.u8()}.${header.u16()}`;

  const end = headerSize + codeSize;
  const trailer = new ByteReader(image.subarray(end));
  demand(trailer.u16() === TRAILER_MAGIC, 'no trailer');
  trailer.u16();
  demand(trailer.u8() === SHA256_ENTRY, 'no digest');
  trailer.u8();
  const digest = trailer.bytes(trailer.u16());
  demand(hex(digest) === hex(sha256(image.subarray(0, end))), 'wrong digest');
  return { model: modelOf(image.subarray(headerSize, end), version), version, hash: hex(digest) };
}

/** The code begins with the model's name and the version, closed by a 0 byte. */
function modelOf(code: Uint8Array, version: string): string {
  const label = new TextDecoder().decode(code.subarray(0, code.indexOf(0)));
  demand(label.endsWith(` ${version}`), 'no model');
  return label.slice(0, -version.length - 1);
}

function demand(holds: boolean, problem: string): void {
  if (!holds) throw new Error(`Not a firmware image for a board: ${problem}.`);
}
