import { RangeApiException } from '@/core/api';
import { FormatError } from '@/core/errors';
import { loadCurrentUser, renewAccessToken } from './authorized-calls';
import type { SessionContext } from './session-context';
import { invalidatesSession } from './session-errors';

/** Asks the server whether the session still holds, unless something else is going on. */
export async function revalidate(context: SessionContext): Promise<boolean> {
  const { confirmation } = context;
  if (!context.isSignedIn || (context.isBusy && !confirmation.busy)) return false;
  return confirmation.run(() => context.alone(() => confirmSession(context)));
}

/**
 * Loads the user with the rights of this moment. True: the server confirmed the session. Only a server that refuses
 * the session ends it; every other failure leaves the user signed in offline.
 */
export async function confirmSession(context: SessionContext): Promise<boolean> {
  const life = context.life();
  try {
    const isExpired = context.session?.accessIsExpired(context.serverClock.nowUtc());
    if (isExpired && (await renewAccessToken(context)) === undefined) return false;
    await loadCurrentUser(context);
    await context.trySave();
    if (life.live) context.state = 'signedIn';
    return life.live;
  } catch (error) {
    if (!(error instanceof RangeApiException || error instanceof FormatError)) throw error;
    if (life.live && invalidatesSession(error)) await context.drop();
    else if (life.live) context.goOffline();
    return false;
  }
}
