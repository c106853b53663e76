/*
 * Creates, mails, finds and redeems invitations, which live in world.invitations. A new one is
 * stored and mailed in one go; the token in its link later finds it again, and joining turns it
 * into a membership. Joining checks neither status nor expiry itself, so it relies on being given
 * an invitation that is still open.
 */
import { refuse } from '../kernel';
import type { Role, SimInvitation, SimMember, SimUser } from '../records';
import type { ServerWorld } from '../world';
import { letterToken, sendLetter } from './mail';

const LIFE_MS = 7 * 86_400_000;
/** The address that builds of the console know their server by; they read pasted links only from there. */
const API_ORIGIN = process.env.KELO_API_ORIGIN ?? 'https://range.invalid';

interface InvitationOffer {
  readonly organizationId: string;
  readonly email: string;
  readonly role: Role;
  readonly locationIds: readonly string[];
}

export function invite(world: ServerWorld, offer: InvitationOffer): SimInvitation {
  // Expiry and count start at zero because sendInvitation sets them: after the first letter the
  // count is 1 and the expiry lies a week ahead.
  const invitation: SimInvitation = {
    ...offer,
    id: world.newId('inv'),
    token: letterToken(),
    status: 'pending',
    version: 1,
    expiresAt: 0,
    sendCount: 0,
  };
  world.invitations.set(invitation.id, invitation);
  sendInvitation(world, invitation);
  return invitation;
}

/** Sends the letter, once more perhaps; the invitation is good for a week from now. */
export function sendInvitation(world: ServerWorld, invitation: SimInvitation): void {
  // A resend starts a full week from now instead of adding to what was left. The token stays the
  // same, so the link in an earlier letter works again too.
  invitation.expiresAt = world.now() + LIFE_MS;
  invitation.sendCount += 1;
  const { token, email } = invitation;
  const link = `${API_ORIGIN}/wp-content/api/rangeV1.php?action=invite.info&token=${token}`;
  sendLetter(world, { kind: 'invitation', address: email, token, link });
}

/** The invitation that somebody may still accept. */
export function openInvitation(world: ServerWorld, token: string): SimInvitation {
  const invitation = [...world.invitations.values()].find((entry) => entry.token === token);
  // The instant of expiry already counts as expired. Unknown, used, revoked and expired tokens get
  // the same answer.
  if (invitation?.status !== 'pending' || invitation.expiresAt <= world.now())
    return refuse(404, 'invitation_not_found', 'Приглашение не найдено или истекло.');
  return invitation;
}

export function joinByInvitation(world: ServerWorld, invitation: SimInvitation, user: SimUser): void {
  const { organizationId, role, locationIds } = invitation;
  // The role is part of the match: an active operator invited as technician gets a second
  // membership.
  const existing = [...world.members.values()].find(
    (member) =>
      member.userId === user.id &&
      member.organizationId === organizationId &&
      member.role === role &&
      member.status === 'active',
  );
  if (existing) {
    // The union drops duplicates: a, b joined with b, c gives a, b, c.
    existing.locationIds = [...new Set([...existing.locationIds, ...locationIds])];
    existing.version += 1;
  } else {
    const member: SimMember = {
      id: world.newId('mem'),
      organizationId,
      userId: user.id,
      role,
      locationIds: [...locationIds],
      status: 'active',
      version: 1,
    };
    world.members.set(member.id, member);
  }
  invitation.status = 'accepted';
  invitation.version += 1;
}

export function locationNames(world: ServerWorld, ids: readonly string[]): { id: string; name: string }[] {
  // An id without a location becomes an empty array, which flatMap drops, so the answer may be
  // shorter than the input.
  return ids.flatMap((id) => world.locations.get(id) ?? []).map(({ id, name }) => ({ id, name }));
}
