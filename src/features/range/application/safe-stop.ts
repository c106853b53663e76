import { conflict, type RangeApiException } from '@/core/api';
import { pollUntil, tryAll } from '@/core/async';
import { logFailure } from '@/core/log';
import { lanesText, type NamedLane, onLanes } from '@/core/text';
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import { isConnected, type KeloDeviceSnapshot, mayBeArmed } from '@/features/devices/domain';
import type { RangeDeviceAutoBinder } from './binding/device-auto-binder';
import type { RangeLaneGamesController } from './game/lanes/lane-games-controller';
import { laneOfBoard } from './game/lanes/lanes-out-of-reach';
import type { StopReason } from './game/recovery';
import type { RangeOperationsController } from './operations-controller';

/*
 * Whoever leaves a location leaves no gun live there: when that is refused, and what is stopped for it.
 */

/** What may hold a gun armed. Without a location there are only boards. */
interface ArmedEquipment {
  readonly fleet: Pick<MultiKeloFleetController, 'devices' | 'stopGame'>;
  readonly location:
    | {
        readonly autoBinder: Pick<RangeDeviceAutoBinder, 'pauseAndDrain' | 'resume'>;
        readonly laneGames: Pick<
          RangeLaneGamesController,
          'hasActiveGames' | 'areGamesLookedFor' | 'duel' | 'emergencyStopAll' | 'lanesOutOfReach'
        >;
        readonly operations: Pick<RangeOperationsController, 'devices'>;
      }
    | undefined;
}

const lookingLimits = { everyMs: 50, withinMs: 30_000 };
const comingBack = { everyMs: 250, withinMs: 5000 };

export function needsSafetyStop({ fleet, location }: ArmedEquipment): boolean {
  return fleet.devices.some(mayBeArmed) || hasGames(location);
}

/** Stops everything, whatever fails on the way, and fails with what failed first. */
export async function stopSafely({ fleet, location }: ArmedEquipment, reason: StopReason): Promise<void> {
  // The binder may still wait for the server; the guns do not.
  const failures = await tryAll(
    [async () => location?.autoBinder.pauseAndDrain(), async () => location?.laneGames.emergencyStopAll(reason)],
    'parallel',
  );
  const block = () => blockBoards(fleet, fleet.devices.filter(mayBeArmed), 'Не удалось остановить все платы.');
  failures.push(...(await tryAll([block], 'series')));
  if (failures.length > 0) throw failures[0];
}

/**
 * Before a person signs out. Refused while a board may stay armed; what is known to refuse it does so before anybody's
 * game is ended.
 */
export async function stopForLogout(equipment: ArmedEquipment): Promise<void> {
  const { fleet } = equipment;
  const { lanesOutOfReach = [] } = equipment.location?.laneGames ?? {};
  if (lanesOutOfReach.length > 0) throw logoutRefused(lanesOutOfReach);
  try {
    await blockBoards(fleet, fleet.devices.filter(isInDoubt), 'Не удалось остановить все платы.');
    await stopSafely(equipment, 'user_logout');
  } catch (error) {
    logFailure('stop everything before a sign-out', error);
    const devices = equipment.location?.operations.devices ?? [];
    const armed = fleet.devices.filter(mayBeArmed).map((board) => laneOfBoard(board, devices));
    const absent = equipment.location?.laneGames.lanesOutOfReach ?? [];
    if (absent.length + armed.length > 0) throw logoutRefused(absent, armed);
    // The game of a board that is just coming back would keep that board from the next person.
    const stopAgain = () =>
      stopSafely(equipment, 'user_logout')
        .then(() => true)
        .catch(() => undefined);
    if (hasGames(equipment.location)) await pollUntil(stopAgain, comingBack).catch(() => undefined);
    // Anything else that has failed waits on this tablet for the same person.
  }
}

/** A gun that has died in a game may never answer: then only the end of its game leads out. */
function logoutRefused(absent: readonly NamedLane[], armed: readonly NamedLane[] = []): RangeApiException {
  const reasons = [
    `Не удалось отправить нулевые лимиты всем платам. Не отвечает: ${lanesText([...absent, ...armed])}.`,
    absent.length > 0
      ? `Подключите плату или завершите игру ${onLanes(absent)} в «Управлении».`
      : 'Проверьте подключение и повторите выход.',
  ];
  return conflict('hardware_stop_failed', reasons.join(' '));
}

/** Before an account is deleted: the server does not have the games that still run, and they would be erased with it. */
export function requireNoGames({ location }: ArmedEquipment): void {
  if (!hasGames(location)) return;
  throw conflict('active_game_exists', 'Сначала завершите активные игры, затем удалите аккаунт.');
}

/** Before another location is chosen. Refused while anybody plays here, or a board may stay armed. */
export async function stopForLocationChange({ fleet, location }: ArmedEquipment): Promise<void> {
  if (!location) return;
  try {
    await location.autoBinder.pauseAndDrain();
    const armed = fleet.devices.filter(mayBeArmed);
    await blockBoards(
      fleet,
      armed,
      'Не удалось остановить все платы. Точка не переключена из соображений безопасности.',
    );
    // The operator may have started a game while the boards were being stopped.
    await requireNobodyPlays({ location });
  } catch (error) {
    location.autoBinder.resume();
    throw error;
  }
}

/** Whoever only looks at another location ends nobody's game. */
export async function requireNobodyPlays({ location }: Pick<ArmedEquipment, 'location'>): Promise<void> {
  if (!location) return;
  const { laneGames } = location;
  const isDecided = () => laneGames.hasActiveGames || !laneGames.areGamesLookedFor;
  await pollUntil(() => isDecided() || undefined, lookingLimits).catch(() => undefined);
  if (!laneGames.hasActiveGames) return;
  if (laneGames.duel.hasActiveGame) {
    throw conflict('active_game_exists', 'Сначала завершите или отмените активную игру, затем смените точку.');
  }
  throw conflict('active_lane_games_exist', 'Сначала остановите игры на активных рубежах, затем смените точку.');
}

/** An earlier write to it was never confirmed. */
function isInDoubt(board: KeloDeviceSnapshot): boolean {
  return isConnected(board) && board.requiresSafetyStop;
}

export function hasGames(location: ArmedEquipment['location']): boolean {
  return location?.laneGames.hasActiveGames === true;
}

/** All at once: a board that does not answer must not keep the next one armed. */
async function blockBoards(
  fleet: ArmedEquipment['fleet'],
  boards: readonly KeloDeviceSnapshot[],
  refusedText: string,
): Promise<void> {
  const failures = await tryAll(
    boards.map(
      ({ id }) =>
        () =>
          fleet.stopGame(id),
    ),
    'parallel',
  );
  if (failures.length > 0) throw conflict('hardware_stop_failed', refusedText);
}
