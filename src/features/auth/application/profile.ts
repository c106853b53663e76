/*
 * Sends changed contact data to the server and takes the user it returns into the running session.
 * The answer must name the same user before anything here changes; then clock, session and state
 * follow, and the store comes last.
 */
import { dataOf } from '@/core/api';
import { FormatError } from '@/core/errors';
import { isObject } from '@/core/json';
import { RangeUser } from '../domain/user';
import { authorized, requireSameUser } from './authorized-calls';
import type { SessionContext } from './session-context';
import { authenticationRequired } from './session-errors';

export interface AccountProfile {
  readonly email: string;
  readonly phone: string;
  readonly currentPassword?: string;
}

export interface RangeAccountProfileUpdateResult {
  /** The new e-mail waits for its confirmation. */
  readonly emailChangeRequested: boolean;
  readonly emailSent: boolean;
}

export function updateAccountProfile(
  context: SessionContext,
  { email, phone, currentPassword }: AccountProfile,
): Promise<RangeAccountProfileUpdateResult> {
  return context.operation(async () => {
    const user = context.session?.user;
    if (!context.isSignedIn || !user) throw authenticationRequired();

    // An empty or absent password adds no field at all; a given one goes out untrimmed.
    const body = {
      email: email.trim(),
      phone: phone.trim(),
      ...(currentPassword && { current_password: currentPassword }),
    };
    const answer = await authorized(context, (credential) =>
      context.api.patch('account.profile.update', { credential, body }),
    );
    const data = dataOf(answer, 'account.profile.update');
    if (!isObject(data.user)) throw new FormatError('account.profile.update did not return a user.');
    const updated = RangeUser.fromJson(data.user);
    requireSameUser(user, updated, 'account.profile.update');

    context.observe(answer);
    // Copies the present session, not one read before the call, because `authorized` may have
    // renewed the tokens meanwhile. The grants are carried over from the known user.
    context.session = context.session?.copyWith({
      user: updated.withGrants(user.grants),
      serverClockSnapshot: context.serverClock.snapshot(),
    });
    context.state = 'signedIn';
    // Not `trySave`: a failed write reaches the caller, although the server and the session in
    // memory already have the change.
    await context.save();

    const change = isObject(data.email_change) ? data.email_change : {};
    return { emailChangeRequested: change.requested === true, emailSent: change.email_sent === true };
  });
}
