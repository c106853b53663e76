/*
 * Looks up an invitation and accepts it for a new person, for someone who signs in with the same
 * step, or for the person already signed in. Each runs as a context operation, so only one goes on
 * at a time, and cleans the given text through `tokenFrom` before it calls the server. An
 * acceptance counts only when `requireAccepted` finds `accepted` to be exactly true.
 */
import { dataOf, isUnreachable, RangeApiException, type RangeApiResponse } from '@/core/api';
import { FormatError } from '@/core/errors';
import { RangeInvitation } from '../domain/invitation';
import { normalizeInvitationToken } from '../domain/invitation-token';
import type { RangeUser } from '../domain/user';
import { authorized, credentialOf } from './authorized-calls';
import { confirmSession } from './confirmation';
import type { SessionContext } from './session-context';
import { authenticate, enter, type LoginData, newAccount, openSession, orDrop, type RegistrationData } from './sign-in';

/** The token as the letter has it, or the whole link. */
interface Invited {
  readonly token: string;
}

export function invitationInfo(context: SessionContext, token: string): Promise<RangeInvitation> {
  return context.operation(async () => {
    const answer = await context.api.get('invite.info', { query: { token: tokenFrom(context, token) } });
    await context.learnFrom(answer);
    return RangeInvitation.fromData(dataOf(answer, 'invite.info'));
  });
}

export function acceptInvitationAsNewUser(
  context: SessionContext,
  { token, ...person }: Omit<RegistrationData, 'email'> & Invited,
): Promise<RangeUser> {
  return context.operation(async () => {
    const body = { token: tokenFrom(context, token), ...newAccount(person) };
    const life = await openSession(context, 'invite.accept', body, requireAccepted);
    return orDrop(context, life, () => enter(context, life));
  });
}

/** Signs in and joins the team in one step; without the one there is no other. */
export function loginAndAcceptInvitation(context: SessionContext, data: LoginData & Invited): Promise<RangeUser> {
  return context.operation(async () => {
    const token = tokenFrom(context, data.token);
    const life = await authenticate(context, data);
    return orDrop(context, life, async () => {
      // Not through `authorized`: that demands a signed-in state, and a session that `open` has
      // just begun is still 'signedOut'.
      const credential = credentialOf(context);
      const answer = await context.api.post('invite.accept', { credential, body: { token } });
      context.requireLife(life);
      requireAccepted(answer);
      return enter(context, life);
    });
  });
}

export function acceptInvitationForCurrentUser(context: SessionContext, token: string): Promise<void> {
  return context.operation(async () => {
    const body = { token: tokenFrom(context, token) };
    try {
      const answer = await authorized(context, (credential) => context.api.post('invite.accept', { credential, body }));
      requireAccepted(await context.learnFrom(answer));
    } catch (error) {
      if (!(await wasAccepted(context, body.token, error))) throw error;
    }
    // Forgotten on success, so that a further try with the same token fails with the server's 404
    // instead of passing as accepted.
    context.unansweredInvitation = undefined;
    // The role is there. Should its rights not load now, they come with the next confirmation.
    await confirmSession(context);
  });
}

/** An invitation counts once. When the answer was lost, the next try finds the role instead of the invitation. */
async function wasAccepted(context: SessionContext, token: string, error: unknown): Promise<boolean> {
  const grants = context.session?.user?.grants ?? [];
  // `??=` keeps the grants from before the first lost answer. A later snapshot could already hold
  // the new role, and the comparison below would then find nothing new.
  if (isUnreachable(error)) context.unansweredInvitation ??= { token, grants };
  const unanswered = context.unansweredInvitation;
  const isGone = error instanceof RangeApiException && error.statusCode === 404;
  if (!isGone || unanswered?.token !== token) return false;
  await confirmSession(context);
  const known = context.session?.user?.grants ?? [];
  // With [operator] before and [operator, technician] now, technician matches no earlier grant, so
  // the invitation was accepted. If the confirmation failed, the grants are the old ones or none,
  // the result is false and the caller rethrows the 404.
  return known.some((grant) => !unanswered.grants.some((before) => before.equals(grant)));
}

function tokenFrom(context: SessionContext, text: string): string {
  return normalizeInvitationToken(text, context.api.endpoint);
}

function requireAccepted(answer: RangeApiResponse): void {
  if (dataOf(answer, 'invite.accept').accepted !== true) throw new FormatError('invite.accept was not accepted.');
}
