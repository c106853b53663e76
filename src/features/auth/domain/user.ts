/*
 * Models an account with its contact data and its grants. `fromJson` accepts several spellings of
 * some keys and insists on an id and an email, the constructor tidies the optional texts, and
 * `toJson` writes a form that `fromJson` reads back. `fromMeData` only rearranges its input and
 * then takes the same path.
 */
import { FormatError } from '@/core/errors';
import { isObject } from '@/core/json';
import { presentValue, textOrNothing } from '@/core/record';
import { personName } from '@/core/text';
import { type RangeRoleGrant, readGrants } from './roles';
import { type Json, textOf } from './texts';

interface RangeUserInit {
  readonly id: string;
  readonly email: string;
  readonly pendingEmail?: string;
  readonly firstName?: string;
  readonly lastName?: string;
  readonly phone?: string;
  readonly locale?: string;
  readonly grants?: readonly RangeRoleGrant[];
}

/** An account and what it may do. */
export class RangeUser {
  readonly id: string;
  readonly email: string;
  /** A new address that waits for its confirmation. */
  readonly pendingEmail?: string;
  readonly firstName?: string;
  readonly lastName?: string;
  readonly phone?: string;
  readonly locale: string;
  readonly grants: readonly RangeRoleGrant[];

  constructor(init: RangeUserInit) {
    this.id = presentValue(init.id, 'id');
    this.email = presentValue(init.email, 'email');
    this.pendingEmail = textOrNothing(init.pendingEmail);
    this.firstName = textOrNothing(init.firstName);
    this.lastName = textOrNothing(init.lastName);
    this.phone = textOrNothing(init.phone);
    this.locale = textOrNothing(init.locale) ?? 'ru';
    // Copying before freezing leaves the caller's own array changeable and keeps later changes to
    // it out of this user.
    this.grants = Object.freeze([...(init.grants ?? [])]);
  }

  get displayName(): string {
    // `||` and not `??`, so that an empty name also gives way to the email.
    return personName(this.firstName, this.lastName) || this.email;
  }

  static fromJson(json: Json): RangeUser {
    const id = textOf(json, 'id', 'user_id', 'userId');
    const email = textOf(json, 'email');
    if (!id || !email) throw new FormatError('User id and email are required.');
    return new RangeUser({
      id,
      email,
      pendingEmail: textOf(json, 'pending_email', 'pendingEmail'),
      firstName: textOf(json, 'first_name', 'firstName'),
      lastName: textOf(json, 'last_name', 'lastName'),
      phone: textOf(json, 'phone'),
      locale: textOf(json, 'locale'),
      grants: readGrants(json),
    });
  }

  /** The answer of "me" lists the memberships beside the user. */
  static fromMeData(data: Json): RangeUser {
    if (!isObject(data.user)) throw new FormatError('The me response does not contain a user.');
    // Standing after the spread, this replaces a `memberships` list inside the user, even with
    // null, which `readGrants` passes over. The other grant lists of the user still count.
    return RangeUser.fromJson({ ...data.user, memberships: data.memberships ?? null });
  }

  withGrants(grants: readonly RangeRoleGrant[]): RangeUser {
    // The spread copies own fields only; `displayName` is a getter and is worked out anew.
    return new RangeUser({ ...this, grants });
  }

  /**
   * Absent texts become null, which `textOf` treats as not present, so they are undefined again
   * after reading.
   */
  toJson() {
    return {
      id: this.id,
      email: this.email,
      pending_email: this.pendingEmail ?? null,
      first_name: this.firstName ?? null,
      last_name: this.lastName ?? null,
      phone: this.phone ?? null,
      locale: this.locale,
      grants: this.grants.map((grant) => grant.toJson()),
    };
  }
}
