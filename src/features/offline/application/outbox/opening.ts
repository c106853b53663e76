import { RangeApiException } from '@/core/api';
import { StateError } from '@/core/errors';
import type { NetworkAvailability } from '@/core/network/availability';
import { Outbox } from '@/core/sync/outbox';
import { verdictOf } from '@/core/sync/refusals';
import type { RangeSessionController } from '@/features/auth/application/session-controller';
import type { Platform, Unsubscribe } from '@/platform/ports';
import { userFiles } from '../../data/user-files';
import { deliveryRules } from './delivery-rules';

/** What the outbox needs of the signed-in session. */
export type OutboxSession = Pick<
  RangeSessionController,
  'state' | 'user' | 'serverClock' | 'authorizedGet' | 'authorizedPost' | 'revalidate' | 'listen'
>;

export interface OutboxOpening {
  readonly platform: Pick<Platform, 'sqlite'>;
  readonly session: OutboxSession;
  readonly availability: NetworkAvailability;
}

export async function openOutbox({ platform, session, availability }: OutboxOpening): Promise<Outbox> {
  const userId = session.user?.id;
  if (userId === undefined) throw new StateError('An authenticated user is required.');
  return Outbox.open({
    sqlite: platform.sqlite,
    file: userFiles(userId).outbox,
    server: session,
    availability,
    onAnswerLost: (told) => whenOffline(session, told),
    rules: deliveryRules,
    serverNow: () => session.serverClock.nowUtc(),
    checkMayAdd: () => {
      // The last shots of a user who has just signed out still belong to that user.
      if (session.user && session.user.id !== userId) {
        throw new StateError('The outbox belongs to another authenticated user.');
      }
    },
    mayDeliver: () => isSignedIn(session, userId),
    probe: async () => isSignedIn(session, userId) && serverAnswers(session),
  });
}

function isSignedIn({ state, user }: OutboxSession, userId: string): boolean {
  return user?.id === userId && (state === 'signedIn' || state === 'signedInOffline');
}

/** Every unanswered call takes the session offline, and nobody may change equipment until it is confirmed again. */
function whenOffline(session: OutboxSession, told: () => void): Unsubscribe {
  let { state } = session;
  return session.listen(() => {
    const before = state;
    state = session.state;
    if (state === 'signedInOffline' && before === 'signedIn') told();
  });
}

/** Only a confirmed session ends the offline state; a successful call alone does not. */
async function serverAnswers(session: OutboxSession): Promise<boolean> {
  if (session.state === 'signedInOffline') return session.revalidate();
  try {
    await session.authorizedGet('health');
    return true;
  } catch (error) {
    const isBusy = error instanceof RangeApiException && error.code === 'rate_limit_exceeded';
    return isBusy || ['mayNot', 'refused'].includes(verdictOf(error));
  }
}
