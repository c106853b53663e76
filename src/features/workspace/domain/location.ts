/*
 * Holds a location as a record whose fields are not reassigned, read by one fromJson both from the
 * server's answers and from saved copies. toJson writes the same field names, which is what lets a
 * copy be read back. Each way of making a record ends in the constructor, so an edited one is
 * checked like a new one.
 */
import { Fields, workspaceFamily } from '@/core/json';
import { presentValue, textOrNothing } from '@/core/record';

interface RangeLocationInit {
  readonly id: string;
  readonly name: string;
  readonly timezone: string;
  readonly country?: string;
  readonly city?: string;
  readonly address?: string;
  readonly status: string;
  readonly deviceCount?: number;
  readonly targetCount?: number;
}

/** One physical range of an organisation. */
export class RangeLocation {
  readonly id: string;
  readonly name: string;
  readonly timezone: string;
  readonly country?: string;
  readonly city?: string;
  readonly address?: string;
  readonly status: string;
  readonly deviceCount: number;
  readonly targetCount: number;

  constructor(init: RangeLocationInit) {
    this.id = presentValue(init.id, 'id');
    this.name = presentValue(init.name, 'name');
    this.timezone = presentValue(init.timezone, 'timezone');
    this.country = textOrNothing(init.country);
    this.city = textOrNothing(init.city);
    this.address = textOrNothing(init.address);
    this.status = presentValue(init.status, 'status');
    this.deviceCount = init.deviceCount ?? 0;
    this.targetCount = init.targetCount ?? 0;
  }

  get addressLine(): string {
    // Filtering first avoids a stray comma: a city without an address gives the city alone, and
    // neither gives an empty text.
    return [this.city, this.address].filter(Boolean).join(', ');
  }

  /**
   * A blank status reads as 'active'. A count may come as text, ' 12 ' giving 12, but one that is
   * not whole, such as 12.5, reads as 0.
   */
  static fromJson(json: unknown): RangeLocation {
    const fields = new Fields(json, workspaceFamily, 'location');
    return new RangeLocation({
      id: fields.text('id'),
      name: fields.text('name'),
      timezone: fields.text('timezone'),
      country: fields.textOpt('country'),
      city: fields.textOpt('city'),
      address: fields.textOpt('address'),
      status: fields.textOr('status', 'active'),
      deviceCount: fields.intOr('device_count', 0),
      targetCount: fields.intOr('target_count', 0),
    });
  }

  /** An empty address removes the old one; what is not given stays. */
  edited(changes: { name: string; address: string; city?: string; timezone?: string }): RangeLocation {
    // Defaults replace only undefined, so an empty city takes the place of the old one, while a
    // city left out keeps it.
    const { name, address, city = this.city, timezone = this.timezone } = changes;
    // The spread carries over id, status and counts. addressLine is a getter of the class and is
    // not copied, so it follows the new address.
    return new RangeLocation({ ...this, name, address, city, timezone });
  }

  /**
   * Missing texts are written as null, which fromJson reads as missing again.
   */
  toJson() {
    return {
      id: this.id,
      name: this.name,
      timezone: this.timezone,
      country: this.country ?? null,
      city: this.city ?? null,
      address: this.address ?? null,
      status: this.status,
      device_count: this.deviceCount,
      target_count: this.targetCount,
    };
  }
}
