/*
 * Turns the session's user into yes-or-no answers and refusals for one location. The require
 * methods go through `may`, which asks a policy built from the session at that moment, so a
 * sign-out counts from the next call on. Refusals are thrown, so callers place these checks before
 * the work they protect.
 */
import { refusal } from '@/core/api';
import { RangeAccessPolicy, type RangeRight } from '@/features/auth/domain';
import type { RangeLocationScope } from '@/features/range/domain';
import type { RangeOperationsSession } from './session';

/** What the signed-in user may do at the location, asked anew each time. */
export class LocationAccess {
  private readonly session: RangeOperationsSession;
  private readonly scope: RangeLocationScope;

  constructor(session: RangeOperationsSession, scope: RangeLocationScope) {
    this.session = session;
    this.scope = scope;
  }

  may(right: RangeRight): boolean {
    return this.policy?.may(right, this.scope.organizationId, this.scope.locationId) ?? false;
  }

  requireVisibleLocation(): void {
    // Separates 401 from 403: here a missing sign-in is named as such, while the other two checks
    // answer it with 403, because `may` is false without a policy.
    if (!this.policy) {
      throw refusal('authentication_required', 'Войдите в учётную запись.', 401);
    }
    requireRight(this.may('seeLocation'), 'Нет доступа к выбранной точке.');
  }

  requireOperator(): void {
    requireRight(this.may('operateGames'), 'Недостаточно прав для управления играми.');
  }

  requireEquipmentEditor(): void {
    requireRight(this.may('configureEquipment'), 'Недостаточно прав для привязки оборудования.');
  }

  private get policy(): RangeAccessPolicy | undefined {
    const { state, user } = this.session;
    const isSignedIn = state === 'signedIn' || state === 'signedInOffline';
    return isSignedIn && user ? new RangeAccessPolicy(user) : undefined;
  }
}

export function requireRight(granted: boolean, message: string): void {
  if (!granted) throw refusal('forbidden', message, 403);
}
