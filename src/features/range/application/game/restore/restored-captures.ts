import { StateError } from '@/core/errors';
import { KeloSourceShotSessionLostException } from '@/features/devices/domain';
import type { RangeGameDetail } from '@/features/range/domain';
import type { GameRuntime } from '../game-runtime';
import { throwCaptureFailures } from '../shots/shot-captures';

/*
 * After a restart the boards go on with the sessions that were opened before. The checkpoints tell which ones these
 * are, and up to which shot they are stored.
 */

/** `exact`: the game runs, so every session must be known to the shot. */
export async function loadRestoredSourceShotState(
  game: GameRuntime,
  detail: RangeGameDetail,
  { exact }: { readonly exact: boolean },
): Promise<void> {
  const { captures, records } = game;
  const { recorder } = records;
  if (!recorder) throw new StateError('Хранилище checkpoint выстрелов недоступно');
  const gameId = detail.game.id;
  await recorder.recoverPendingBatches(gameId);
  const modes = await recorder.loadTelemetryModes(gameId);
  captures.forget();
  for (const { deviceId: serverDeviceId } of detail.lanes) {
    const mode = modes.get(serverDeviceId);
    if (!mode) throw new StateError(`В checkpoint отсутствует источник телеметрии рубежа ${serverDeviceId}`);
    const capture = await recorder.loadSourceCapture({ gameId, serverDeviceId });
    captures.restore(serverDeviceId, mode, capture);
    if (exact && mode === 'sourceRamV2' && !capture) {
      throw new StateError(`В checkpoint отсутствует точная RAM-сессия рубежа ${serverDeviceId}`);
    }
  }
  captures.follow(detail);
}

/** Their boards need not be there. Without them nobody can say whose counters a board shows. */
export async function rememberSessions(
  { records, captures }: GameRuntime,
  { game, lanes }: Pick<RangeGameDetail, 'game' | 'lanes'>,
): Promise<void> {
  const { recorder } = records;
  const modes = await recorder?.loadTelemetryModes(game.id);
  for (const { deviceId: serverDeviceId } of lanes) {
    const mode = modes?.get(serverDeviceId);
    if (mode)
      captures.restore(serverDeviceId, mode, await recorder?.loadSourceCapture({ gameId: game.id, serverDeviceId }));
  }
}

/**
 * Goes on with exactly the stored sessions and stores what was fired meanwhile. Fails unless all boards are there, when
 * what the others hold is safe.
 */
export async function prepareRestoredSourceShotCaptures(game: GameRuntime): Promise<void> {
  const { captures, intake, played } = game;
  const { detail } = played;
  if (!detail) throw new StateError('Локальная очередь выстрелов ещё не готова');
  const failures = await captures.reopen(detail);
  if (failures.length > 0) await intake.idle();
  // A lost session is told once: it must not keep the game from ever ending.
  const isLost = (failure: unknown) => failure instanceof KeloSourceShotSessionLostException;
  if (failures.every(isLost)) captures.haveBeenRead();
  throwCaptureFailures(failures, captures.lanesInMemory(detail).length, 'Не удалось восстановить RAM-сессии Palvex');
  await intake.readBoards();
  await intake.requireStored();
  await captures.bind(detail);
  game.counters.trustBoards();
}

/** A restored game can be stopped before it was taken back. A game whose boards were never armed has no sessions. */
export async function readLeftSessions(game: GameRuntime): Promise<void> {
  const detail = game.played.require();
  if (!game.captures.mayBeLeftUnread || !(await mayHaveBeenArmed(game, detail.game.id))) return;
  const { captures } = game;
  // An attempt that broke off may have stored some of their shots.
  if (captures.haveBeenGivenUp) await rememberSessions(game, { ...detail, lanes: captures.lanesInMemory(detail) });
  else await loadRestoredSourceShotState(game, detail, { exact: true });
  if (captures.readMemory) await prepareRestoredSourceShotCaptures(game);
}

/** The checkpoints know how the shots of a board are read before it gets any limits. */
export async function mayHaveBeenArmed({ records: { recorder } }: GameRuntime, gameId: string): Promise<boolean> {
  if (!recorder) return true;
  const modes = await recorder.loadTelemetryModes(gameId);
  const remembering = [...modes.keys()].filter((deviceId) => modes.get(deviceId) === 'sourceRamV2');
  const sessions = await Promise.all(
    remembering.map((serverDeviceId) => recorder.loadSourceCapture({ gameId, serverDeviceId })),
  );
  return modes.size > 0 && !sessions.includes(undefined);
}
