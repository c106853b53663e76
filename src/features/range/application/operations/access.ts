import { RangeApiException } from '@/core/api';
import { RangeAccessPolicy, type RangeRole } from '@/features/auth/domain';
import type { RangeLocationScope } from '@/features/range/domain';
import type { RangeOperationsSession } from './session';

type LocationRight = 'canOperateGames' | 'canConfigureEquipment' | 'canEditGameModes' | 'canSeeLocation';

/** What the signed-in user may do at the location, asked anew each time. */
export class LocationAccess {
  private readonly session: RangeOperationsSession;
  private readonly scope: RangeLocationScope;

  constructor(session: RangeOperationsSession, scope: RangeLocationScope) {
    this.session = session;
    this.scope = scope;
  }

  may(right: LocationRight): boolean {
    return this.policy?.[right](this.scope.organizationId, this.scope.locationId) ?? false;
  }

  hasAnyRole(...roles: RangeRole[]): boolean {
    const { organizationId, locationId } = this.scope;
    return roles.some((role) => this.policy?.hasRole(role, organizationId, locationId));
  }

  requireVisibleLocation(): void {
    if (!this.policy) {
      throw new RangeApiException({
        code: 'authentication_required',
        message: 'Войдите в учётную запись.',
        statusCode: 401,
      });
    }
    requireRight(this.may('canSeeLocation'), 'Нет доступа к выбранной точке.');
  }

  requireOperator(): void {
    requireRight(this.may('canOperateGames'), 'Недостаточно прав для управления играми.');
  }

  requireEquipmentEditor(): void {
    requireRight(this.may('canConfigureEquipment'), 'Недостаточно прав для привязки оборудования.');
  }

  private get policy(): RangeAccessPolicy | undefined {
    const { state, user } = this.session;
    const isSignedIn = state === 'signedIn' || state === 'signedInOffline';
    return isSignedIn && user ? new RangeAccessPolicy(user) : undefined;
  }
}

export function requireRight(granted: boolean, message: string): void {
  if (!granted) throw new RangeApiException({ code: 'forbidden', message, statusCode: 403 });
}
