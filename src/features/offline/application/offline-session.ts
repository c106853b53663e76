import type { RangeSessionController } from '@/features/auth/application/session-controller';

/** What games without the server need of the signed-in session. */
export type OfflineSession = Pick<RangeSessionController, 'user' | 'serverClock' | 'authorizedPost'>;
