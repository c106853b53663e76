/*
 * Checks the management packets against fixed bytes, in both directions and when they arrive in
 * pieces.
 */
import { expect, it } from 'vitest';
import { bytesOfHex, hex } from '@/core/bytes';
import { ManagementPacket, ManagementReassembler } from '.';

it('writes and reads a management packet', () => {
  // The payload length 0x0011 covers the 17 bytes from `a2` on; `1903e8` is the 1000 of `off`.
  const bytes = '0200001100010701a2636f66661903e8646461746143010203';
  const packet = {
    operation: 2,
    group: 1,
    sequence: 7,
    command: 1,
    fields: { off: 1000, data: Uint8Array.of(1, 2, 3) },
  };
  expect(hex(ManagementPacket.encode(packet))).toBe(bytes);
  expect(ManagementPacket.decode(bytesOfHex(bytes))).toEqual(packet);
});

it('reads management packets in pieces, and maps without a length', () => {
  const whole = bytesOfHex('0300000c00010701bf62726300636f666618ffff');
  const reassembler = new ManagementReassembler();
  // Five bytes are less than a head, so nothing can come out yet.
  expect(reassembler.add(whole.subarray(0, 5))).toBeUndefined();
  expect(reassembler.add(whole.subarray(5))).toMatchObject({ sequence: 7, fields: { rc: 0, off: 255 } });
});
