/*
 * Covers a board's change of hands from the claim to its history. RangeDeviceHandoverClaim is the
 * outgoing side: it is made from a typed code or from scanned text and written with toJson. The
 * other records come in through fromJson: the board as it stands after a change, and an ownership
 * event with its two sides and its actor. Locations are read by the class that device resolution
 * uses as well, and ownership states by the enum of the device record.
 */
import { FormatError } from '@/core/errors';
import { Fields, resolutionFamily } from '@/core/json';
import { freeText, kept, optional, presentValue, record } from '@/core/record';
import type { Instant } from '@/core/time/instant';
import { RangeDeviceOwnershipState } from './device';
import { RangeDeviceLocationReference } from './device-resolution';

/**
 * Blank input is treated in two ways. An id, code or token that is given but blank throws, while a
 * blank serial number or display name is dropped. So the code " c " is sent as "c", and " " is an
 * error.
 */
const claim = {
  handoverId: optional(presentValue),
  claimCode: optional(presentValue),
  claimToken: optional(presentValue),
  serialNumber: freeText,
  displayName: freeText,
};

/** What the new owner shows to receive a board: a typed code or a scanned token. */
export class RangeDeviceHandoverClaim extends record(claim) {
  static code(init: { handoverId: string; claimCode: string; serialNumber?: string; displayName?: string }) {
    return new RangeDeviceHandoverClaim(init);
  }

  /**
   * The token stands alone: a scanned claim carries neither a handover id nor a code.
   */
  static qr(payload: string, displayName?: string) {
    const claimToken = RangeDeviceHandoverClaim.claimTokenFromQrPayload(payload);
    return new RangeDeviceHandoverClaim({ claimToken, displayName });
  }

  /** A code of anything else is refused with a message for the operator. */
  static claimTokenFromQrPayload(payload: string): string {
    // The pattern is anchored at the start, so spaces around the scanned text must go first.
    const query = handoverQuery(payload.trim());
    // A text that is no handover link gives undefined, which also differs from "1"; one test
    // covers both the wrong link and the wrong version.
    if (query?.get('v') !== '1') throw new FormatError('QR-код не относится к передаче Kelo.');
    // URLSearchParams has decoded the value by now: "a%2Bb" arrives as "a+b", whereas a bare plus
    // sign would have become a space. A token of "%20" is blank after trimming and is refused
    // below.
    const token = query.get('token')?.trim();
    if (!token) throw new FormatError('QR-код не содержит токен передачи.');
    return token;
  }

  toJson() {
    // JSON.stringify leaves out undefined members, so a scanned claim without a name is sent as
    // claim_token alone.
    return {
      handover_id: this.handoverId,
      claim_code: this.claimCode,
      claim_token: this.claimToken,
      serial_number: this.serialNumber,
      display_name: this.displayName,
    };
  }
}

/** Not `URL`: older web views find no host under a scheme that they do not know. */
function handoverQuery(text: string): URLSearchParams | undefined {
  // Scheme and host match in either case, and a path may follow the host. Otherwise the question
  // mark must come right after it, which is why "device-claimer" fails. The captured query ends
  // before a "#".
  const match = /^kelo-range:\/\/device-claim(?:\/[^?#]*)?\?([^#]*)/i.exec(text);
  return match ? new URLSearchParams(match[1]) : undefined;
}

const mutation = {
  id: presentValue,
  serialNumber: freeText,
  organizationId: kept<string | undefined>(),
  locationId: kept<string | undefined>(),
  bindingState: kept<RangeDeviceOwnershipState | undefined>(),
  bindingVersion: kept<number | undefined>(),
};

/** The board as the server left it after a detach, a move or an accepted handover. */
export class RangeDeviceMutationSnapshot extends record(mutation) {
  static fromJson(json: unknown): RangeDeviceMutationSnapshot {
    const fields = new Fields(json, resolutionFamily, 'device');
    fields.intOpt('lane_number');
    // The key is looked for before the text is read, so a missing binding_state becomes undefined,
    // while an empty string reaches `text` and throws "binding_state is required."
    return new RangeDeviceMutationSnapshot({
      id: fields.text('id'),
      serialNumber: fields.textOpt('serial_number'),
      organizationId: fields.textOpt('organization_id'),
      locationId: fields.textOpt('location_id'),
      bindingState: fields.has('binding_state')
        ? RangeDeviceOwnershipState.fromWire(fields.text('binding_state'))
        : undefined,
      bindingVersion: fields.intOpt('binding_version'),
    });
  }
}

/** Exists only after the server has confirmed the detach. */
export class RangeDeviceDetachResult {
  /**
   * A readonly property set to true has the literal type `true`, so callers have no false case to
   * handle.
   */
  readonly detached = true;
}

const endpoint = {
  external: kept<boolean>(),
  location: kept<RangeDeviceLocationReference | undefined>(),
  laneNumber: kept<number | undefined>(),
};

/** One side of a change of hands. */
export class RangeDeviceOwnershipEndpoint extends record(endpoint) {
  static fromJson(json: unknown, key = 'to'): RangeDeviceOwnershipEndpoint {
    const fields = new Fields(json, resolutionFamily, key);
    fields.textOpt('organization_id');
    const location = fields.objectOpt('location');
    return new RangeDeviceOwnershipEndpoint({
      external: fields.flagOpt('external') ?? false,
      location: location && RangeDeviceLocationReference.fromJson(location.json),
      laneNumber: fields.intOpt('lane_number'),
    });
  }

  /**
   * The order of the tests decides: an external side hides its location and lane even if they were
   * sent, and a lane without a location is not shown.
   */
  get displayLabel(): string {
    if (this.external) return 'Другая организация';
    if (!this.location) return 'Без точки';
    // With the location "Арена", lane 3 gives "Арена · рубеж 3", and no lane gives just "Арена".
    const lane = this.laneNumber === undefined ? '' : ` · рубеж ${this.laneNumber}`;
    return this.location.name + lane;
  }
}

const actor = { external: kept<boolean>(), displayName: kept<string | undefined>() };

export class RangeDeviceOwnershipActor extends record(actor) {
  static fromJson(json: unknown): RangeDeviceOwnershipActor {
    const fields = new Fields(json, resolutionFamily, 'actor');
    fields.textOpt('id');
    return new RangeDeviceOwnershipActor({
      external: fields.flagOpt('external') ?? false,
      displayName: fields.textOpt('display_name'),
    });
  }
}

/**
 * The event type stays plain text rather than an enum, so a type that the app doesn't know can
 * still be read. Both sides and the actor may be missing, but the two binding versions may not.
 */
const ownershipEvent = {
  eventType: presentValue,
  createdAt: kept<Instant>(),
  reason: freeText,
  from: kept<RangeDeviceOwnershipEndpoint | undefined>(),
  to: kept<RangeDeviceOwnershipEndpoint | undefined>(),
  actor: kept<RangeDeviceOwnershipActor | undefined>(),
  beforeBindingVersion: kept<number>(),
  afterBindingVersion: kept<number>(),
};

export class RangeDeviceOwnershipEvent extends record(ownershipEvent) {
  static fromJson(json: unknown): RangeDeviceOwnershipEvent {
    const fields = new Fields(json, resolutionFamily, 'history');
    // The id isn't kept, yet an event without one is refused.
    fields.text('id');
    freeText(fields.textOpt('handover_id'), 'handoverId');
    const from = fields.objectOpt('from');
    const to = fields.objectOpt('to');
    const by = fields.objectOpt('actor');
    return new RangeDeviceOwnershipEvent({
      eventType: fields.text('event_type'),
      createdAt: fields.time('created_at'),
      reason: fields.textOpt('reason'),
      from: from && RangeDeviceOwnershipEndpoint.fromJson(from.json),
      to: to && RangeDeviceOwnershipEndpoint.fromJson(to.json),
      actor: by && RangeDeviceOwnershipActor.fromJson(by.json),
      beforeBindingVersion: fields.int('before_binding_version'),
      afterBindingVersion: fields.int('after_binding_version'),
    });
  }
}
