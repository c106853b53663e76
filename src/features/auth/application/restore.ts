import { logFailure, unawaited } from '@/core/log';
import type { AuthSession } from '../domain/session';
import { revalidate } from './confirmation';
import { eraseDeletedAccount } from './deletion';
import type { SessionContext } from './session-context';

/** Reads the stored session. The person can work at once; the server confirms it in the background. */
export async function restore(context: SessionContext): Promise<void> {
  context.notify();
  try {
    const session = await withoutDeletedAccounts(context, await context.store.load());
    if (!session) {
      context.forget();
      return;
    }
    context.serverClock.restore(session.serverClockSnapshot);
    context.session = session;
    context.state = 'signedInOffline';
    context.notify();
    unawaited(revalidate(context), 'confirm the restored session');
  } catch (error) {
    logFailure('restore the session', error);
    context.state = 'signedOut';
    context.notify();
  }
}

/** Finishes what was left of deleted accounts; such an account's session does not come back. */
async function withoutDeletedAccounts(
  context: SessionContext,
  session: AuthSession | undefined,
): Promise<AuthSession | undefined> {
  const deleted = await pendingCleanups(context);
  const isDeleted = session?.user !== undefined && deleted.has(session.user.id);
  if (isDeleted) await context.store.clear();
  for (const userId of deleted) await eraseDeletedAccount(context, userId);
  return isDeleted ? undefined : session;
}

/** An unreadable list must not sign the user out at every start; it stays for the next one. */
async function pendingCleanups(context: SessionContext): Promise<ReadonlySet<string>> {
  try {
    return await context.store.pendingDeletedUserCleanups();
  } catch (error) {
    logFailure('read the deleted accounts', error);
    return new Set();
  }
}
