import { ByteReader } from '@/core/bytes';
import { fleetOperations } from './fleet-result';

/** Has the hub look after its targets by itself. */
export const automationRequest = Uint8Array.of(fleetOperations.automation, 1);

/** Keeps the hub's own traffic away from a target whose firmware is replaced. */
export interface TargetFirmwareLockRequest {
  readonly address: number;
  readonly locked: boolean;
}

export const TargetFirmwareLockRequest = {
  encode({ address, locked }: TargetFirmwareLockRequest): Uint8Array {
    return Uint8Array.of(fleetOperations.firmwareLock, address, locked ? 1 : 0);
  },

  decode(body: Uint8Array): TargetFirmwareLockRequest {
    const reader = new ByteReader(body);
    reader.u8();
    const request = { address: reader.u8(), locked: reader.u8() === 1 };
    reader.end();
    return request;
  },
};
