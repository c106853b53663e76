import { addMs, type Instant } from '@/core/time/instant';
import type { RangeServerClockQuality } from '@/core/time/server-clock';
import { RangeAccessPolicy, type RangeUser } from '@/features/auth/domain';
import type { RangeVerifiedOfflineBootstrap } from './bootstrap';
import type { RangeOfflineScope } from './scope';

/** Longer than a game: none may outlive the grant it was started under. */
const endingMs = 600_000;

/** The last moment in which a grant lets a game start. */
export function lastStart({ expiresAt }: RangeVerifiedOfflineBootstrap['grant']): Instant {
  return addMs(expiresAt, -endingMs);
}

export const noOfflineAccess = 'Нет подтверждённого офлайн-доступа. Подключитесь к интернету.';

/** The tablet was off, and its clock shows an earlier time than then. */
const wrongClock = 'На планшете неверные дата или время. Исправьте их или подключитесь к интернету.';

export const deviceMayNotStart = 'Для этого устройства офлайн-запуск запрещён.';

export interface OfflineStartCheck {
  readonly bootstrap: RangeVerifiedOfflineBootstrap | undefined;
  readonly user: RangeUser | undefined;
  readonly scope: RangeOfflineScope | undefined;
  readonly clockQuality: RangeServerClockQuality;
  readonly deviceId: string;
  readonly at: Instant;
}

/** Why a board may not start a game without the server; nothing when it may. Asked for every board at every redraw. */
export function offlineStartBlockedReason(check: OfflineStartCheck): string | undefined {
  const { bootstrap, user, scope, clockQuality, deviceId, at } = check;
  if (!bootstrap) return noOfflineAccess;
  const { grant, snapshot } = bootstrap;
  if (grant.userId !== user?.id) return 'Офлайн-доступ выдан другому пользователю.';
  if (!scope || !grant.scope.equals(scope)) return 'Офлайн-доступ выдан для другой точки.';
  if (!new RangeAccessPolicy(user).canOperateGames(scope.organizationId, scope.locationId)) {
    return 'Ваша роль не разрешает запуск игр без интернета.';
  }
  // Without the time nothing can be said of the dates below.
  if (clockQuality === 'unavailable') return wrongClock;
  if (at < grant.notBefore) return 'Офлайн-доступ ещё не начал действовать.';
  if (at >= grant.expiresAt) return 'Срок офлайн-запуска истёк. Подключитесь к интернету.';
  if (at > lastStart(grant)) {
    return 'Срок офлайн-доступа скоро закончится. Подключитесь к интернету для обновления.';
  }
  if (snapshot.startableDevices.has(deviceId)) return undefined;
  return snapshot.devices.some(({ id }) => id === deviceId)
    ? deviceMayNotStart
    : 'Устройство отсутствует в подтверждённом снимке точки.';
}
