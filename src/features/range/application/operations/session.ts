import type { RangeServerCalls } from '@/core/api';
import type { RangeServerClock } from '@/core/time/server-clock';
import type { RangeSessionState, RangeUser } from '@/features/auth/domain';

/** What the work of a location needs of the signed-in session. */
export interface RangeOperationsSession extends RangeServerCalls {
  readonly state: RangeSessionState;
  readonly user: RangeUser | undefined;
  readonly serverClock: RangeServerClock;
}
