import { unawaited } from '@/core/log';
import type { SessionContext } from './session-context';

/** Signs out at once, also over a running operation and without a connection; the server is told afterwards. */
export async function logout(context: SessionContext): Promise<void> {
  const accessToken = context.session?.accessToken;
  await context.occupy(() => context.clear());
  if (accessToken === undefined) return;
  // Without a renewal: by now another person's session may be the one that would be renewed.
  unawaited(context.api.post('auth.logout', { credential: { accessToken } }), 'revoke the session');
}
