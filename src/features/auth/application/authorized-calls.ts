import { dataOf, isUnreachable, type RangeApiCredential, type RangeApiResponse } from '@/core/api';
import { FormatError } from '@/core/errors';
import { AuthSession } from '../domain/session';
import { RangeUser } from '../domain/user';
import type { SessionContext } from './session-context';
import { authenticationRequired, invalidatesSession } from './session-errors';

/**
 * Calls the server in the name of the signed-in user. No connection leaves the user signed in offline;
 * a session that the server refuses is over.
 */
export async function authorized(
  context: SessionContext,
  call: (credential: RangeApiCredential) => Promise<RangeApiResponse>,
  { countsWhenSuperseded = false } = {},
): Promise<RangeApiResponse> {
  if (!context.isSignedIn) throw authenticationRequired();
  const life = context.life();
  try {
    const answer = await call(credentialOf(context));
    if (!countsWhenSuperseded) context.requireLife(life);
    return answer;
  } catch (error) {
    if (life.live && isUnreachable(error)) context.goOffline();
    if (life.live && invalidatesSession(error)) await context.drop();
    throw error;
  }
}

/** The present session's token. It is renewed only for this session: a late call never acts in the name of the next. */
export function credentialOf(context: SessionContext): RangeApiCredential {
  if (!context.session) throw authenticationRequired('Сессия отсутствует.');
  const life = context.life();
  const { accessToken } = context.session;
  return {
    accessToken,
    async renew() {
      if (!life.live) return undefined;
      const current = context.session?.accessToken;
      return current === accessToken ? renewAccessToken(context) : current;
    },
  };
}

/** The new access token, or nothing when the session was replaced meanwhile. */
export function renewAccessToken(context: SessionContext): Promise<string | undefined> {
  return context.renewal.run(() => renewNow(context));
}

async function renewNow(context: SessionContext): Promise<string | undefined> {
  const life = context.life();
  try {
    const clientInfo = await context.clientInfo;
    const refreshToken = context.session?.refreshToken;
    if (!life.live || !refreshToken) return undefined;
    const answer = await context.api.post('auth.refresh', {
      body: { refresh_token: refreshToken, ...clientInfo.toJson() },
    });
    const previous = context.session;
    if (!life.live || !previous) return undefined;
    context.observe(answer);
    const session = AuthSession.fromLoginData(dataOf(answer, 'auth.refresh'), {
      now: context.timeOf(answer),
      previous,
    });
    requireSameUser(previous.user, session.user, 'auth.refresh');
    context.session = context.withCurrentClock(session);
    await context.trySave();
    if (!life.live) return undefined;
    context.notify();
    return session.accessToken;
  } catch (error) {
    const isOver = error instanceof FormatError || invalidatesSession(error);
    if (life.live && isOver) await context.drop();
    throw error;
  }
}

/** Reads who is signed in and with which rights. Saving it is the caller's decision. */
export async function loadCurrentUser(context: SessionContext): Promise<RangeUser> {
  const life = context.life();
  const answer = await context.api.get('me', { credential: credentialOf(context) });
  context.requireLife(life);
  context.observe(answer);
  const user = RangeUser.fromMeData(dataOf(answer, 'me'));
  requireSameUser(context.session?.user, user, 'me');
  context.session = context.session && context.withCurrentClock(context.session.copyWith({ user }));
  return user;
}

export function requireSameUser(known: RangeUser | undefined, named: RangeUser | undefined, action: string): void {
  if (known && named?.id !== known.id) throw new FormatError(`${action} returned another user.`);
}
