import { ByteReader } from '@/core/bytes';
import { secureRandom } from '@/core/crypto';

/** 32 bits that name one start of a device; never 0. */
export function randomWord(): number {
  return new ByteReader(secureRandom(4)).u32() || 1;
}
