/*
 * Turns the request and the reply of SET_ADDRESS into payload bytes and back, both built around
 * the UID; the reply adds a leading status byte and the old address.
 */
import { ByteReader, ByteWriter } from '@/core/bytes';
import { accepted } from './commands';
import { uidLength } from './info';

/** SET_ADDRESS: only the target with this UID takes the new address. */
export interface TargetAddressRequest {
  readonly uid: Uint8Array;
  readonly newAddress: number;
}

export const TargetAddressRequest = {
  encode({ uid, newAddress }: TargetAddressRequest): Uint8Array {
    return new ByteWriter().bytes(uid).u8(newAddress).done();
  },

  decode(payload: Uint8Array): TargetAddressRequest {
    const reader = new ByteReader(payload);
    // The properties are evaluated in this order, so it must stay the order on the wire: UID
    // first, then the address.
    const request = { uid: reader.bytes(uidLength), newAddress: reader.u8() };
    reader.end();
    return request;
  },
};

export interface TargetAddressReply extends TargetAddressRequest {
  readonly oldAddress: number;
}

export const TargetAddressReply = {
  encode({ uid, oldAddress, newAddress }: TargetAddressReply): Uint8Array {
    return new ByteWriter().u8(accepted).bytes(uid).u8(oldAddress).u8(newAddress).done();
  },

  decode(payload: Uint8Array): TargetAddressReply {
    const reader = new ByteReader(payload);
    // Steps past the status byte, so that the UID starts at offset 1.
    reader.u8();
    const reply = { uid: reader.bytes(uidLength), oldAddress: reader.u8(), newAddress: reader.u8() };
    reader.end();
    return reply;
  },
};
