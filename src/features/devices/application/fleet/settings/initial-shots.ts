import { StateError } from '@/core/errors';
import { logFailure } from '@/core/log';
import type { KeloInitialShotsSettingSnapshot } from '@/features/devices/domain';
import { compareFirmwareVersions } from '@/features/firmware/domain';
import { BoardLinkError } from '@/platform/board-connection';
import type { BleId } from '@/platform/ports';
import type { BoardLink } from '../board-link';
import type { BoardSession } from '../board-session';
import { anyUpdating, type FleetContext, knownBoard } from '../context';

const firstFirmware = '10.6.1';

function knowsSetting({ snapshot }: BoardLink): boolean {
  return (
    snapshot.firmwareVersion !== undefined && compareFirmwareVersions(snapshot.firmwareVersion, firstFirmware) >= 0
  );
}

function isRefreshing({ snapshot }: BoardLink): boolean {
  return snapshot.initialShots.phase === 'loading';
}

/** Reads the setting again. Never fails: the outcome shows in the snapshot. */
export async function refreshInitialShots(fleet: FleetContext, deviceId: BleId): Promise<void> {
  const link = fleet.links.get(deviceId);
  const session = link?.readySession;
  if (!link || !session || link.busy || isRefreshing(link) || !knowsSetting(link)) return;
  const { value } = link.snapshot.initialShots;
  if (session.connection.limitsAccess !== 'readWrite') return link.update({ initialShots: { phase: 'unavailable' } });
  link.update({ initialShots: { phase: 'loading', value } });
  try {
    const read = await readSetting(session);
    link.update({ initialShots: read === null ? { phase: 'unavailable' } : { phase: 'ready', value: read } });
  } catch (error) {
    logFailure(`refresh initial shots for ${deviceId}`, error);
    link.update({ initialShots: afterFailure(session, value, 'Не удалось обновить значение с платы') });
  }
}

/** The old value stays. Without a link it is not the setting that failed. */
function afterFailure(session: BoardSession, value: number | undefined, text: string): KeloInitialShotsSettingSnapshot {
  if (value === undefined) return { phase: 'unavailable' };
  return session.open ? { phase: 'failed', value, text } : { phase: 'ready', value };
}

async function readSetting(session: BoardSession): Promise<number | null> {
  return (await session.run((connection) => connection.readLimits())).initialShots;
}

/** How many shots the board allows after it is switched on; takes effect at the next power-on. */
export async function setInitialShots(fleet: FleetContext, deviceId: BleId, value: number): Promise<void> {
  if (!Number.isInteger(value) || value < 0 || value > 255) {
    throw new StateError('Количество выстрелов должно быть от 0 до 255');
  }
  const link = knownBoard(fleet, deviceId);
  const session = sessionForSetting(fleet, link);
  const before = link.snapshot.initialShots.value;
  await link.command(async () => {
    link.update({ initialShots: { phase: 'saving', value: before } });
    let written = false;
    try {
      await session.run((connection) => {
        written = true;
        return connection.writeInitialShots(value);
      });
      if ((await readSetting(session)) !== value) throw new BoardLinkError('rejected', 'The board kept another value.');
    } catch (error) {
      logFailure(`save initial shots for ${deviceId}`, error);
      link.update({ initialShots: afterFailure(session, before, 'Настройка не сохранена') });
      if (session.open) {
        throw new StateError('Настройка не сохранена. Проверьте подключение и попробуйте ещё раз.');
      }
      throw new StateError(written ? 'Плата отключилась во время сохранения' : 'Плата отключилась до сохранения');
    }
    const text = 'Сохранено. Настройка применится после следующего включения.';
    link.update({ initialShots: { phase: 'ready', value, text } });
  });
}

function sessionForSetting(fleet: FleetContext, link: BoardLink): BoardSession {
  if (anyUpdating(fleet)) throw new StateError('Настройка недоступна во время обновления прошивки');
  const session = link.readySession;
  if (!session) throw new StateError('Подключите плату по Bluetooth');
  if (!knowsSetting(link)) throw new StateError('Требуется прошивка 10.6.1 или новее');
  if (link.busy || isRefreshing(link)) throw new StateError('Команда для этой платы уже выполняется');
  if (link.snapshot.initialShots.value === undefined) {
    throw new StateError('Плата не подтвердила поддержку этой настройки');
  }
  if (session.connection.limitsAccess !== 'readWrite') {
    throw new StateError('Плата не поддерживает подтверждаемую настройку');
  }
  return session;
}
