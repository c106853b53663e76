import { hexUpper } from '@/core/bytes';
import { FormatError, requireInRange } from '@/core/errors';
import { isObject, readInt } from '@/core/json/values';
import type { Instant } from '@/core/time/instant';
import { TargetInfo, type TargetLighting, type TargetStatus } from '@/platform/hub-wire';

export {
  bootIdHex,
  TargetFault,
  TargetHubInfo,
  TargetLastResult,
  TargetLighting,
  TargetOperation,
  TargetStatus,
} from '@/platform/hub-wire';

export interface TargetIdentityFields extends TargetInfo {
  /** 0 for a target that was never given one. */
  readonly address: number;
  /** Read separately. */
  readonly serialNumber?: string;
}

export const serialPattern = /^[!-~]{1,32}$/;

/** Who a target is. The UID is empty when only the hub's inventory tells of it. */
export class TargetIdentity implements TargetIdentityFields {
  readonly address: number;
  readonly firmwareMajor: number;
  readonly firmwareMinor: number;
  readonly firmwarePatch: number;
  readonly revision: number;
  readonly capabilities: number;
  readonly uid: Uint8Array;
  readonly serialNumber?: string;
  readonly statusIndicationEnabled: boolean;

  constructor(fields: TargetIdentityFields) {
    this.address = fields.address;
    this.firmwareMajor = fields.firmwareMajor;
    this.firmwareMinor = fields.firmwareMinor;
    this.firmwarePatch = fields.firmwarePatch;
    this.revision = fields.revision;
    this.capabilities = fields.capabilities;
    this.uid = fields.uid.slice();
    this.serialNumber = fields.serialNumber;
    this.statusIndicationEnabled = fields.statusIndicationEnabled;
  }

  static fromInfoPayload(address: number, payload: Uint8Array): TargetIdentity {
    return new TargetIdentity({ ...TargetInfo.decode(payload), address });
  }

  get uidHex(): string {
    return hexUpper(this.uid);
  }

  /** None on a board that has still to be taken into use. */
  get ownSerial(): string | undefined {
    const serial = this.serialNumber?.trim() ?? '';
    return serialPattern.test(serial) && serial !== 'UNCONFIGURED' ? serial : undefined;
  }

  get firmwareVersion(): string {
    return `${this.firmwareMajor}.${this.firmwareMinor}.${this.firmwarePatch}`;
  }

  copyWith(changes: Partial<Pick<TargetIdentity, 'serialNumber' | 'statusIndicationEnabled'>>): TargetIdentity {
    return new TargetIdentity({
      ...this,
      serialNumber: changes.serialNumber ?? this.serialNumber,
      statusIndicationEnabled: changes.statusIndicationEnabled ?? this.statusIndicationEnabled,
    });
  }
}

/** Where a target sits. The server's own structure has tighter limits, checked where a place is bound to it. */
export class TargetPlacement {
  readonly cabinet: number;
  readonly shelf: number;
  readonly position: number;

  constructor(place: { cabinet: number; shelf: number; position: number }) {
    this.cabinet = requireInRange(place.cabinet, 1, 255, 'cabinet');
    this.shelf = requireInRange(place.shelf, 1, 255, 'shelf');
    this.position = requireInRange(place.position, 1, 255, 'position');
  }

  static fromJson(json: unknown): TargetPlacement {
    const field = (name: string) => {
      const value = isObject(json) ? readInt(json[name]) : undefined;
      if (typeof value !== 'number') throw new FormatError(`${name} must be an integer.`);
      return value;
    };
    return new TargetPlacement({ cabinet: field('cabinet'), shelf: field('shelf'), position: field('position') });
  }

  toJson() {
    return { cabinet: this.cabinet, shelf: this.shelf, position: this.position };
  }

  get key(): string {
    return `${this.cabinet}:${this.shelf}:${this.position}`;
  }

  compareTo(other: TargetPlacement): number {
    return this.cabinet - other.cabinet || this.shelf - other.shelf || this.position - other.position;
  }
}

/** A board with its address on the hub's bus and its place, as they are or are about to be. */
export interface PlacedBoard {
  /** 24 hexadecimal digits. */
  readonly uid: string;
  readonly address: number;
  readonly placement: TargetPlacement | undefined;
}

/** One target as the console holds and shows it. */
export interface TargetNode {
  readonly identity: TargetIdentity;
  readonly status?: TargetStatus;
  readonly placement?: TargetPlacement;
  /** Last known to be applied. */
  readonly lighting?: TargetLighting;
  /** Of the last inventory record, to notice a replaced target. */
  readonly inventorySerialHash?: number;
  /** It answers on the bus. */
  readonly online: boolean;
  readonly lastSeen?: Instant;
}

/** One event of a hub, with the session in which it came. */
export interface TargetHubEvent {
  readonly eventId: number;
  readonly code: number;
  readonly payload: Uint8Array;
  readonly sessionEpoch: number;
}

const targetHubConnectionPhases = [
  'idle',
  'scanning',
  'connecting',
  'handshaking',
  /** The session is up, the inventory is being read. */
  'discovering',
  'ready',
  'reconnecting',
  'failed',
] as const;
export type TargetHubConnectionPhase = (typeof targetHubConnectionPhases)[number];
