/*
 * Converts a location to and from the request and reply bytes. The two forms mark a missing
 * location differently: the request has only its three zeros for it, while the reply carries a
 * flag of its own.
 */
import { FormatError } from '@/core/errors';
import { accepted } from './commands';

/** A target's place as the target holds it. Without one it sends and takes 0/0/0. */
export interface TargetLocation {
  readonly cabinet: number;
  readonly shelf: number;
  readonly position: number;
}

export const TargetLocation = {
  /** Request of SET_LOCATION. */
  toRequest(location: TargetLocation | undefined): Uint8Array {
    return Uint8Array.of(location?.cabinet ?? 0, location?.shelf ?? 0, location?.position ?? 0);
  },

  fromRequest(payload: Uint8Array): TargetLocation | undefined {
    const [cabinet = 0, shelf = 0, position = 0] = payload;
    if (payload.length !== 3) throw new FormatError('Invalid SET_LOCATION request');
    // One value other than zero is enough: 0/2/0 is a location, 0/0/0 is none.
    return cabinet || shelf || position ? { cabinet, shelf, position } : undefined;
  },

  /** Reply of GET_LOCATION and SET_LOCATION. */
  toReply(location: TargetLocation | undefined): Uint8Array {
    return Uint8Array.of(accepted, 1, location ? 1 : 0, ...TargetLocation.toRequest(location));
  },

  fromReply(payload: Uint8Array): TargetLocation | undefined {
    const [status, version, provisioned, cabinet = 0, shelf = 0, position = 0] = payload;
    if (payload.length !== 6 || status !== accepted || version !== 1)
      throw new FormatError('Invalid location response');
    // The flag alone decides: with it set, 0/0/0 comes back as a location of zeros, unlike in a
    // request.
    return provisioned ? { cabinet, shelf, position } : undefined;
  },
};
