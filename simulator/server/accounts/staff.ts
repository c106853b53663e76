/*
 * Handles staff lists, memberships and invitations for owners and administrators. Members and
 * invitations share one row shape, so one rule decides who may manage either, and requireRow
 * applies it along with the version check before a stored row is changed. Membership changes end
 * in changeMember, which keeps the former state, raises the version and writes the audit entry.
 * Invitation changes raise the version in their own handlers and leave the letter to the
 * invitations module.
 */
import {
  type Actions,
  audit,
  type Call,
  forbid,
  hasRight,
  locationScope,
  once,
  organisationOf,
  refuse,
  requireRight,
  stamp,
} from '../kernel';
import { revokeGrants } from '../offline/offline-grants';
import type { SimInvitation, SimMember } from '../records';
import { invite, locationNames, sendInvitation } from './invitations';

type StaffRow = SimMember | SimInvitation;

/**
 * Owner is missing on purpose of the rule below: neither an invitation nor an update can hand out
 * that role.
 */
const STAFF_ROLES = ['technician', 'admin', 'operator'] as const;

export const staffActions: Actions = {
  'member.list': (call) => {
    const { organizationId, locationId } = staffScope(call);
    const members = [...call.world.members.values()];
    // An accepted invitation would show the same person twice, once more as a member. Revoked and
    // expired ones stay in the list.
    const invitations = [...call.world.invitations.values()].filter(({ status }) => status !== 'accepted');
    // Without a location the whole organisation is listed. With one, a row limited to other
    // locations drops out, while a row with no locations belongs to the whole organisation and
    // stays.
    const isListed = (row: StaffRow) =>
      row.organizationId === organizationId &&
      (locationId === undefined || row.locationIds.length === 0 || row.locationIds.includes(locationId));
    return {
      members: [
        ...members.filter(isListed).map((member) => memberJson(call, member)),
        ...invitations.filter(isListed).map((invitation) => invitationJson(call, invitation)),
      ],
    };
  },
  'member.invite': inviteMember,
  'member.update': updateMember,
  'member.suspend': (call) => changeStatus(call, ['active'], 'suspended'),
  'member.restore': (call) => changeStatus(call, ['suspended'], 'active'),
  'member.revoke': (call) => changeStatus(call, ['active', 'suspended'], 'revoked'),
  'invite.resend': resendInvitation,
  'invite.revoke': revokeInvitation,
};

/** An owner works in the whole organisation, an administrator at one location. */
function staffScope(call: Call): { readonly organizationId: string; readonly locationId?: string } {
  const { id: organizationId } = organisationOf(call, call.fields.id('organization_id'));
  // An owner gets no locationId back even if the request names one, so the list stays complete.
  if (hasRight(call, 'own', { organizationId })) return { organizationId };
  return requireRight(call, 'staff');
}

/** Administrators manage operators, and only those who work nowhere but at their own locations. */
function mayManage(call: Call, row: Pick<StaffRow, 'organizationId' | 'role' | 'locationIds'>): boolean {
  const { organizationId, role, locationIds } = row;
  // Comes before the check of the caller's rights, so owners can't change each other or themselves
  // here.
  if (role === 'owner') return false;
  if (hasRight(call, 'own', { organizationId })) return true;
  // The length check is needed because every() is true for an empty list, which would open
  // organisation-wide operators to an administrator. An operator at two locations needs the caller
  // to have the staff right at both.
  return (
    role === 'operator' &&
    locationIds.length > 0 &&
    locationIds.every((locationId) => hasRight(call, 'staff', { organizationId, locationId }))
  );
}

// --- Invitations --------------------------------------------------------------------------------

function inviteMember(call: Call): object {
  const { fields, world } = call;
  const { id: organizationId } = organisationOf(call, fields.id('organization_id'));
  const offer = {
    organizationId,
    email: fields.email('email'),
    role: fields.oneOf('role', STAFF_ROLES),
    locationIds: fields.texts('location_ids'),
  };
  if (offer.locationIds.length === 0) refuse(422, 'location_required', 'Для сотрудника выберите хотя бы одну точку.');
  for (const locationId of offer.locationIds) locationScope(call, organizationId, locationId);
  // The offer has the fields of a row, so nobody can invite a person whom they couldn't manage
  // afterwards.
  if (!mayManage(call, offer)) forbid();
  // The newcomer check belongs inside the callback. Once the first request has succeeded the
  // invitation exists, and a repeat checked outside would be refused as a duplicate.
  return once(call, organizationId, fields.clientId('client_request_id'), () => {
    requireNewcomer(call, organizationId, offer.email);
    const invitation = invite(world, offer);
    auditInvitation(call, invitation);
    return { email_sent: true };
  });
}

/**
 * A suspended member still counts as present, a revoked one may be invited again. An expired
 * invitation doesn't block a new one, as its computed status is no longer pending.
 */
function requireNewcomer(call: Call, organizationId: string, email: string): void {
  const { members, invitations, users } = call.world;
  const isMember = [...members.values()].some(
    (member) =>
      member.organizationId === organizationId &&
      member.status !== 'revoked' &&
      users.get(member.userId)?.email === email,
  );
  if (isMember) refuse(409, 'member_exists', 'Этот сотрудник уже есть в списке.');
  const isInvited = [...invitations.values()].some(
    (invitation) =>
      invitation.organizationId === organizationId &&
      invitation.email === email &&
      invitationStatus(call, invitation) === 'pending',
  );
  if (isInvited) refuse(409, 'invitation_exists', 'Приглашение на этот email уже отправлено.');
}

function resendInvitation(call: Call): object {
  const { organizationId } = staffScope(call);
  return once(call, organizationId, call.fields.clientId('client_request_id'), () => {
    // Looked up inside the callback for the same reason: the first run raises the version from 1
    // to 2, so a repeat that still expects 1 would conflict if checked outside.
    const invitation = invitationToChange(call, organizationId);
    sendInvitation(call.world, invitation);
    // Sending leaves the version alone, so it is raised here; otherwise a caller with the old list
    // could change the invitation unnoticed.
    invitation.version += 1;
    auditInvitation(call, invitation);
    return { invitation: invitationJson(call, invitation), email_sent: true };
  });
}

function revokeInvitation(call: Call): object {
  const invitation = invitationToChange(call, staffScope(call).organizationId);
  invitation.status = 'revoked';
  invitation.version += 1;
  auditInvitation(call, invitation);
  return { invitation: invitationJson(call, invitation) };
}

function invitationToChange(call: Call, organizationId: string): SimInvitation {
  const invitation = requireRow(call, organizationId, call.world.invitations.get(call.fields.id('invitation_id')));
  // Tests the stored status, which remains pending after expiry, so an expired invitation can
  // still be resent or revoked.
  if (invitation.status !== 'pending') refuse(409, 'invalid_invitation_state', 'Приглашение уже принято или отозвано.');
  return invitation;
}

function auditInvitation(call: Call, { id, organizationId, role, locationIds }: SimInvitation): void {
  // Spreading false adds no keys, so the entry for a revocation carries just the role.
  audit(call, {
    action: call.action,
    organizationId,
    locationId: onlyOne(locationIds),
    entity: { type: 'invitation', id },
    payload: { role, ...(call.action !== 'invite.revoke' && { email_sent: true }) },
  });
}

// --- Memberships --------------------------------------------------------------------------------

function updateMember(call: Call): object {
  const { fields, world } = call;
  const { id: organizationId } = organisationOf(call, fields.id('organization_id'));
  const member = requireRow(call, organizationId, world.members.get(fields.id('member_id')));
  const role = fields.oneOf('role', STAFF_ROLES);
  const locationId =
    fields.optionalId('location_id') ?? refuse(422, 'location_required', 'Для сотрудника выберите хотя бы одну точку.');
  locationScope(call, organizationId, locationId);
  // requireRow judged the member as they are, this judges them as they would become. An
  // administrator who may manage an operator is stopped here when making them a technician or
  // moving them to somebody else's location.
  if (!mayManage(call, { organizationId, role, locationIds: [locationId] })) forbid();
  if (member.status === 'revoked') refuse(409, 'invalid_member_state', 'Доступ сотрудника отозван.');
  // The list is replaced, not extended: a member at two locations ends up at the one named. The
  // status is kept, so a suspended member stays suspended.
  return changeMember(call, member, { role, locationIds: [locationId] });
}

/**
 * The from list holds the statuses that the step may start in. Revoked is in none of the lists
 * passed above, so a revoked membership can't be restored this way.
 */
function changeStatus(call: Call, from: readonly SimMember['status'][], status: SimMember['status']): object {
  const { organizationId } = staffScope(call);
  const member = requireRow(call, organizationId, call.world.members.get(call.fields.id('member_id')));
  if (!from.includes(member.status)) refuse(409, 'invalid_member_state', 'Доступ сотрудника уже изменён.');
  // Runs after the checks, so a refused request revokes nothing. It goes by user and organisation,
  // not by the single membership.
  if (status !== 'active') revokeGrants(call, member.userId, organizationId);
  return changeMember(call, member, { status });
}

function changeMember(
  call: Call,
  member: SimMember,
  change: Partial<Pick<SimMember, 'role' | 'locationIds' | 'status'>>,
): object {
  // Copied before the assignment below overwrites the member in place. A shallow copy is enough,
  // as a change brings a new locationIds array and leaves the old one untouched.
  const before = { ...member };
  call.world.formerMembers.push({ ...before, until: call.now });
  Object.assign(member, change, { version: member.version + 1 });
  // Written after the assignment, so the from values come from the copy and the to values from the
  // member. Suspending logs from_status active and to_status suspended, without any role or
  // location pair.
  audit(call, {
    action: call.action,
    organizationId: member.organizationId,
    locationId: onlyOne(member.locationIds),
    entity: { type: 'membership', id: member.id },
    payload: {
      ...(change.role && {
        from_role: before.role,
        to_role: member.role,
        from_location_id: onlyOne(before.locationIds),
        to_location_id: onlyOne(member.locationIds),
      }),
      ...(change.status && { from_status: before.status, to_status: member.status }),
    },
  });
  return { member: memberJson(call, member) };
}

// --- Rows ---------------------------------------------------------------------------------------

/** The row that a request names, in the version that it expects, if the caller may change it. */
function requireRow<T extends StaffRow>(call: Call, organizationId: string, row: T | undefined): T {
  // A missing row and one of another organisation get the same 404, so the answer doesn't reveal
  // that the id exists elsewhere. Rights come before the version, so a caller without them learns
  // nothing about it.
  if (row?.organizationId !== organizationId) return refuse(404, 'member_not_found', 'Сотрудник не найден.');
  if (!mayManage(call, row)) return forbid();
  if (call.fields.int('expected_version') !== row.version)
    refuse(409, 'version_conflict', 'Данные уже изменились. Обновите список.');
  return row;
}

/**
 * The send count is a fixed 0 to match the invitation rows in the same list.
 */
function memberJson(call: Call, member: SimMember): object {
  const user = call.world.users.get(member.userId);
  return {
    ...rowJson(call, member),
    kind: 'membership',
    email: user?.email,
    status: member.status,
    first_name: user?.firstName,
    last_name: user?.lastName,
    send_count: 0,
  };
}

function invitationJson(call: Call, invitation: SimInvitation): object {
  return {
    ...rowJson(call, invitation),
    kind: 'invitation',
    email: invitation.email,
    status: invitationStatus(call, invitation),
    expires_at: stamp(invitation.expiresAt),
    send_count: invitation.sendCount,
    email_sent: true,
  };
}

function rowJson(call: Call, row: StaffRow) {
  const { id, role, version, locationIds } = row;
  // can_manage depends on who asks: a technician's row is true for the owner and false for an
  // administrator.
  return { id, role, version, can_manage: mayManage(call, row), locations: locationNames(call.world, locationIds) };
}

/**
 * Expired is derived on reading and not written back, which is why a new expiry date alone makes
 * the invitation pending again. The exact instant of expiry counts as expired, as in
 * openInvitation.
 */
function invitationStatus(call: Call, { status, expiresAt }: SimInvitation): string {
  return status === 'pending' && expiresAt <= call.now ? 'expired' : status;
}

/**
 * An audit entry has room for one location. Two or none give undefined, so that no single location
 * is credited with a change that concerns several.
 */
function onlyOne(ids: readonly string[]): string | undefined {
  return ids.length === 1 ? ids[0] : undefined;
}
