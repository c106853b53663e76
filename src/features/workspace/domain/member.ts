/*
 * Turns the server's staff entries, memberships and invitations alike, into one kind of record
 * that tells how to show a person and where they work. fromJson gives defaults to much of what is
 * absent but refuses an entry without a known role; the constructor then cleans the names and
 * lists. The getters use the cleaned values alone, so they hold however a record was made. In the
 * other direction, staffRoleWord gives the word that requests use for a role.
 */
import { FormatError } from '@/core/errors';
import { Fields, isObject, workspaceFamily } from '@/core/json';
import { presentValue, textOrNothing } from '@/core/record';
import { count, locationsWord, personName } from '@/core/text';
import { type Instant, parseIso } from '@/core/time/instant';
import { RangeRole } from '@/features/auth/domain';

export type RangeMemberKind = 'membership' | 'invitation';

interface RangeMemberInit {
  readonly id: string;
  readonly email: string;
  readonly role: RangeRole;
  readonly status: string;
  readonly kind?: RangeMemberKind;
  readonly version?: number;
  readonly canManage?: boolean;
  readonly expiresAt?: Instant;
  readonly sendCount?: number;
  readonly emailSent?: boolean;
  readonly firstName?: string;
  readonly lastName?: string;
  readonly locationIds?: readonly string[];
  readonly locationNames?: readonly string[];
  /** Count only when the lists are empty. */
  readonly locationId?: string;
  readonly locationName?: string;
}

/** Somebody of the staff, or an invitation that nobody has accepted yet. */
export class RangeMember {
  /** Of the membership or of the invitation. */
  readonly id: string;
  readonly email: string;
  readonly role: RangeRole;
  readonly status: string;
  readonly kind: RangeMemberKind;
  /** Every change names the version that it was made from. */
  readonly version: number;
  readonly canManage: boolean;
  readonly expiresAt?: Instant;
  readonly sendCount: number;
  /**
   * Undefined when the server said nothing about a letter, which is not the same as false.
   */
  readonly emailSent?: boolean;
  readonly firstName?: string;
  readonly lastName?: string;
  /** The two lists are made apart: they need not match each other entry by entry. */
  readonly locationIds: readonly string[];
  readonly locationNames: readonly string[];

  constructor(init: RangeMemberInit) {
    this.id = presentValue(init.id, 'id');
    this.email = presentValue(init.email, 'email');
    this.role = init.role;
    this.status = presentValue(init.status, 'status');
    this.kind = init.kind ?? 'membership';
    this.version = init.version ?? 1;
    // Without a clear yes a member counts as one that may not be managed.
    this.canManage = init.canManage ?? false;
    this.expiresAt = init.expiresAt;
    this.sendCount = init.sendCount ?? 0;
    this.emailSent = init.emailSent;
    this.firstName = textOrNothing(init.firstName);
    this.lastName = textOrNothing(init.lastName);
    this.locationIds = distinctTexts(init.locationIds, init.locationId);
    this.locationNames = distinctTexts(init.locationNames, init.locationName);
  }

  get displayName(): string {
    return personName(this.firstName, this.lastName) || this.email;
  }

  /**
   * The first of the cleaned ids; undefined when no location is known.
   */
  get locationId(): string | undefined {
    return this.locationIds[0];
  }

  get locationSummary(): string {
    // Goes by the names, not the ids: 'Арена' alone is shown as it is, 'Арена' and 'Север' become
    // '2 точки'. Without names only an owner is said to work everywhere; for others the location
    // counts as not given.
    const [first, ...others] = this.locationNames;
    if (first === undefined) return this.role === 'owner' ? 'Все точки' : 'Точка не указана';
    return others.length > 0 ? count(this.locationNames.length, ...locationsWord) : first;
  }

  static fromJson(json: unknown): RangeMember {
    const fields = new Fields(json, workspaceFamily, 'member');
    // Checked before the other fields, so an entry that also lacks an id still fails because of
    // its role.
    const role = RangeRole.tryParse(fields.raw('role'));
    if (!role) throw new FormatError('Unknown member role.');
    const emailSent = fields.raw('email_sent');
    // A date that cannot be read, such as 'soon', leaves the member without one instead of failing
    // the whole list.
    const expiresAt = parseIso(fields.textOr('expires_at', ''), 'local');
    // The kind is compared in lower case, so 'Invitation' counts; whatever else stands there, or
    // nothing, means a membership.
    return new RangeMember({
      role,
      id: fields.text('id'),
      email: fields.text('email'),
      status: fields.text('status'),
      kind: fields.textOpt('kind')?.toLowerCase() === 'invitation' ? 'invitation' : 'membership',
      version: fields.intOr('version', 1),
      canManage: yes.includes(fields.raw('can_manage')),
      expiresAt: expiresAt ?? undefined,
      sendCount: fields.intOr('send_count', 0),
      emailSent: typeof emailSent === 'boolean' ? emailSent : undefined,
      firstName: fields.textOpt('first_name'),
      lastName: fields.textOpt('last_name'),
      locationIds: textsOf(fields.raw('locations'), 'id'),
      locationNames: textsOf(fields.raw('locations'), 'name'),
      locationId: fields.textOpt('location_id'),
      locationName: fields.textOpt('location_name'),
    });
  }
}

/**
 * Compared without conversion: the number 1 and the text '1' mean yes, but 'TRUE' means no.
 */
const yes: readonly unknown[] = [true, 1, '1', 'true'];

/**
 * Skips entries that are not objects and values that are not texts. An entry { id: 'l2' }
 * therefore adds an id but no name, which is how the two lists come to differ.
 */
function textsOf(list: unknown, key: string): string[] {
  const items = Array.isArray(list) ? list.filter(isObject) : [];
  return items.map((item) => item[key]).filter((text) => typeof text === 'string');
}

/**
 * Cleans the texts before the Set compares them, so that the same id with blanks around it counts
 * once; the first occurrence keeps its place. `single` is used when nothing usable is left, not
 * just when the list is empty: [{}] with location_id 'l1' gives ['l1']. The result is frozen, as
 * the record shares it with its readers.
 */
function distinctTexts(list: readonly string[] = [], single?: string): readonly string[] {
  const usable = (texts: readonly (string | undefined)[]) =>
    texts.map(textOrNothing).filter((text) => text !== undefined);
  const listed = new Set(usable(list));
  return Object.freeze(listed.size > 0 ? [...listed] : usable([single]));
}

/** The word for a role in requests about the staff. */
export function staffRoleWord(role: RangeRole): string {
  // Only the administrator has another word there; the other roles go out under their own names.
  return role === 'administrator' ? 'admin' : role;
}
