import { createHash } from 'node:crypto';
import type { Fields } from './fields';
import type { Role, SimAuditEvent, SimLocation, SimMember, SimOrganisation, SimUser } from './records';
import { refuse } from './server-error';
import type { ServerWorld } from './world';

export { Fields } from './fields';
export { refuse, ServerError } from './server-error';

/** One request on its way through the server. */
export interface Call {
  readonly action: string;
  readonly fields: Fields;
  readonly world: ServerWorld;
  /** Null only for the actions that need no sign-in. */
  readonly user: SimUser | null;
  /** The access token as sent, for the actions that look at it themselves. */
  readonly bearer?: string;
  readonly requestId: string;
  /** Milliseconds of the server's clock. */
  readonly now: number;
}

/**
 * Carries an action out and gives `data`. Handlers run to their end without waiting, and check everything before
 * they change anything: a refusal leaves the world as it was.
 */
type ActionHandler = (call: Call) => object;

export type Actions = Readonly<Record<string, ActionHandler>>;

/** An instant as the protocol writes it. */
export function stamp(milliseconds: number): string;
export function stamp(milliseconds: number | undefined): string | undefined;
export function stamp(milliseconds: number | undefined): string | undefined {
  return milliseconds === undefined ? undefined : new Date(milliseconds).toISOString();
}

export function signedIn(call: Call): SimUser {
  return call.user ?? refuse(401, 'invalid_session', 'Сессия завершена. Войдите снова.');
}

// --- Rights -------------------------------------------------------------------------------------

const RIGHTS = {
  /** Statistics, lists and everything else that any grant at the location allows. */
  view: ['owner', 'technician', 'admin', 'operator'],
  operateGames: ['owner', 'admin', 'operator'],
  /** Resolve, bind, move, detach, update devices; create and bind the target structure. */
  equipment: ['owner', 'technician'],
  presets: ['owner', 'admin'],
  maintenance: ['owner', 'technician', 'admin'],
  audit: ['owner', 'admin'],
  staff: ['owner', 'admin'],
  editLocation: ['owner', 'admin'],
  /** Accept a handover, open new locations. */
  own: ['owner'],
} as const satisfies Record<string, readonly Role[]>;

export type Right = keyof typeof RIGHTS;

export interface Scope {
  readonly organizationId: string;
  readonly locationId: string;
  readonly organisation: SimOrganisation;
  readonly location: SimLocation;
}

interface RightPlace {
  readonly organizationId: string;
  readonly locationId?: string;
}

/** The user's roles that count at a location; without one, those for the whole organisation. */
function rolesAt(world: ServerWorld, user: SimUser, organizationId: string, locationId?: string): Role[] {
  return rolesAmong([...world.members.values()], user, { organizationId, locationId });
}

function rolesAmong(members: readonly SimMember[], user: SimUser, { organizationId, locationId }: RightPlace): Role[] {
  return members
    .filter(
      (member) =>
        member.userId === user.id &&
        member.organizationId === organizationId &&
        member.status === 'active' &&
        (member.role === 'owner' ||
          member.locationIds.length === 0 ||
          (locationId !== undefined && member.locationIds.includes(locationId))),
    )
    .map((member) => member.role);
}

export function hasRight(call: Call, right: Right, place: RightPlace): boolean {
  const allowed: readonly Role[] = RIGHTS[right];
  return rolesAt(call.world, signedIn(call), place.organizationId, place.locationId).some((role) =>
    allowed.includes(role),
  );
}

export function forbid(): never {
  return refuse(403, 'forbidden', 'Недостаточно прав для этого действия.');
}

/** The request's `organization_id` and `location_id`. */
export function scopeOf(call: Call): Scope {
  return locationScope(call, call.fields.id('organization_id'), call.fields.id('location_id'));
}

/** The same, where the signed-in user must have the right. */
export function requireRight(call: Call, right: Right): Scope {
  const scope = scopeOf(call);
  if (!hasRight(call, right, scope)) forbid();
  return scope;
}

/** What began while a person had the right is theirs to finish, whatever has become of the right since. */
export function requireRightSince(call: Call, right: Right, scope: Scope, began: number): void {
  const allowed: readonly Role[] = RIGHTS[right];
  const members = call.world.formerMembers.filter(({ until }) => began <= until);
  const hadRight = rolesAmong(members, signedIn(call), scope).some((role) => allowed.includes(role));
  if (!hadRight && !hasRight(call, right, scope)) forbid();
}

export function organisationOf(call: Call, organizationId: string): SimOrganisation {
  return (
    call.world.organisations.get(organizationId) ?? refuse(404, 'organization_not_found', 'Организация не найдена.')
  );
}

export function locationScope(call: Call, organizationId: string, locationId: string): Scope {
  const organisation = organisationOf(call, organizationId);
  const location = call.world.locations.get(locationId);
  if (location?.organizationId !== organizationId) return refuse(404, 'location_not_found', 'Точка не найдена.');
  return { organizationId, locationId, organisation, location };
}

// --- Repeats ------------------------------------------------------------------------------------

/** Equal for equal JSON content, whatever the order of the keys. */
export function contentDigest(content: unknown): string {
  return createHash('sha256')
    .update(JSON.stringify(sorted(content)) ?? '')
    .digest('hex');
}

function sorted(value: unknown): unknown {
  if (Array.isArray(value)) return value.map(sorted);
  if (typeof value !== 'object' || value === null) return value;
  return Object.fromEntries(
    Object.entries(value)
      .filter(([, entry]) => entry !== null && entry !== undefined)
      .sort(([a], [b]) => (a < b ? -1 : 1))
      .map(([key, entry]) => [key, sorted(entry)]),
  );
}

interface RepeatRule {
  /** What must be equal for a repeat; by default the whole request. */
  readonly content?: unknown;
  /** The first answer stands whatever the content of the repeat. */
  readonly anyContent?: boolean;
  /** False: what the first call made has changed since, so this one is new. */
  readonly stillHolds?: (answer: object) => boolean;
}

/**
 * Carries a change out once per organisation, action and client id. A repeat gets the first answer, with `duplicate`
 * true where the answer has that flag; the same id with other content is a conflict.
 */
export function once(
  call: Call,
  organizationId: string,
  clientId: string,
  change: () => object,
  rule: RepeatRule = {},
): object {
  const key = JSON.stringify([organizationId, call.action, clientId]);
  const content = contentDigest(rule.content ?? call.fields.raw);
  const known = call.world.remembered.get(key);
  if (known && (rule.stillHolds?.(known.answer) ?? true)) {
    if (known.content !== content && !rule.anyContent)
      refuse(409, 'idempotency_conflict', 'Запрос с этим номером уже выполнен с другими данными.');
    const answer = structuredClone(known.answer);
    return 'duplicate' in answer ? { ...answer, duplicate: true } : answer;
  }
  const answer = change();
  call.world.remembered.set(key, { content, answer: structuredClone(answer) });
  return answer;
}

// --- Audit --------------------------------------------------------------------------------------

type AuditEntry = Pick<
  SimAuditEvent,
  'action' | 'organizationId' | 'locationId' | 'entity' | 'deviceId' | 'payload'
> & { readonly actorId?: string };

/** The signed-in user is the actor unless the entry names another. */
export function audit(call: Call, entry: AuditEntry): void {
  call.world.audit.push({
    id: call.world.newId('aud'),
    requestId: call.requestId,
    createdAt: call.now,
    actorId: call.user?.id,
    ...entry,
  });
}

/** A person as records show one; a deleted account has no name any more. */
export function person(
  world: ServerWorld,
  userId: string | undefined,
): { id: string; display_name: string } | undefined {
  const user = userId === undefined ? undefined : world.users.get(userId);
  if (!user) return undefined;
  const name = [user.firstName, user.lastName].filter(Boolean).join(' ');
  return { id: user.id, display_name: user.deleted ? 'Удалённый пользователь' : name || user.email };
}

// --- Paging -------------------------------------------------------------------------------------

export interface Page<T> {
  readonly rows: T[];
  readonly pagination: {
    readonly limit: number;
    readonly offset: number;
    readonly has_more: boolean;
    readonly next_offset?: number;
  };
}

/** The page that `limit` (at most 100) and `offset` name. */
export function page<T>(call: Call, rows: readonly T[]): Page<T> {
  const limit = Math.min(call.fields.optionalInt('limit', { min: 1 }) ?? 50, 100);
  const offset = call.fields.optionalInt('offset', { min: 0 }) ?? 0;
  const end = offset + limit;
  const more = end < rows.length;
  return {
    rows: rows.slice(offset, end),
    pagination: { limit, offset, has_more: more, ...(more && { next_offset: end }) },
  };
}
