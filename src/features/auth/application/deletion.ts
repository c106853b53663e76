import { dataOf, refusal } from '@/core/api';
import { FormatError } from '@/core/errors';
import { logFailure } from '@/core/log';
import { authorized } from './authorized-calls';
import type { SessionContext } from './session-context';

/**
 * Deletes the account on the server, then its session and data here. Once the server has confirmed, nothing can undo
 * it: what fails here is finished at the next start.
 */
export function deleteAccount(context: SessionContext, currentPassword: string): Promise<void> {
  return context.operation(async () => {
    if (currentPassword === '') throw refusal('reauthentication_required', 'Введите текущий пароль.');
    const userId = context.session?.user?.id;
    if (!userId) throw refusal('unauthorized', 'Войдите в аккаунт.');

    const life = context.life();
    const body = { confirm: true, expected_user_id: userId, current_password: currentPassword };
    const answer = await authorized(context, (credential) => context.api.post('account.delete', { credential, body }), {
      countsWhenSuperseded: true,
    });
    if (dataOf(answer, 'account.delete').deleted !== true) {
      throw new FormatError('Account deletion was not confirmed.');
    }

    await context.storage
      .run(() => context.store.markDeletedUserCleanup(userId))
      .catch((error) => logFailure('mark the deleted account', error));
    if (life.live) {
      context.deletedAccountUserId = userId;
      await context.drop();
    }
    await eraseDeletedAccount(context, userId);
    if (context.deletedAccountUserId === userId) context.deletedAccountUserId = undefined;
  });
}

/** Erases the account's data on this machine. When that fails the account stays marked for the next start. */
export async function eraseDeletedAccount(context: SessionContext, userId: string): Promise<void> {
  if (!context.deletedAccountDataEraser) return;
  try {
    await context.deletedAccountDataEraser(userId);
    await context.storage.run(() => context.store.finishDeletedUserCleanup(userId));
  } catch (error) {
    logFailure('erase the data of a deleted account', error);
  }
}
