import { ArgumentError, requireInRange } from '@/core/errors';
import { serialPattern, TargetHubException, type TargetIdentity, type TargetPlacement } from '../../domain';
import type { HubParts } from '../hub/hub-parts';

const uidLength = 12;

/** 0 belongs to the board that comes from the factory next. */
export function requireAddress(address: number, name: string, reserved: string): void {
  if (address === 0) throw new TargetHubException(reserved);
  requireInRange(address, 1, 254, name);
}

export function requireUid(uid: Uint8Array): void {
  if (uid.length !== uidLength) throw new ArgumentError(`Must be ${uidLength}`, 'uid.length', uid.length);
}

export function requireSerial(serial: string): void {
  if (serialPattern.test(serial)) return;
  throw new ArgumentError('Use 1..32 printable ASCII characters without spaces', 'serialNumber', serial);
}

/** What is written to a board must have its place in the location's structure, or no hit would ever count there. */
export function requireStructurePlace({ options }: HubParts, placement: TargetPlacement): void {
  const refusal = options.placeRefusal(placement);
  if (refusal) throw new TargetHubException(refusal);
}

/** A board without a serial number of its own is named after its chip. */
export function commissioningSerial(identity: TargetIdentity): string {
  return identity.ownSerial ?? `STM32-${identity.uidHex.toUpperCase()}`;
}
