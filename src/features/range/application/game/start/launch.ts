import { refusal } from '@/core/api';
import { type EpochMark, sleep, tryAll, type Work } from '@/core/async';
import { messageOf, StateError } from '@/core/errors';
import type { Instant } from '@/core/time/instant';
import { type RangeGameDetail, type RangeGameDraft, StopwatchMonotonicClock } from '@/features/range/domain';
import type { BleId } from '@/platform/ports';
import type { GameRuntime } from '../game-runtime';
import { observeShotTelemetry, telemetryReadings } from '../shots/shot-telemetry';
import type { LaunchConfiguration } from '../state/game-boards';
import { refuseStart, StartCalledOff } from './start-refusals';

/*
 * The steps that every start shares, whether the game lives on the server or on this console.
 */

const countdownStepMs = 50;

/** The mark is live until the start fails or the game's controls are gone. */
export function beginLaunch(game: GameRuntime, draft: RangeGameDraft): EpochMark {
  requireHardwareArming(game);
  const launched = game.played.launch(draft);
  game.boards.forget();
  game.clock.forget();
  game.correction.reset();
  game.ends.allowAutomatic();
  game.recovery.retrySoon();
  return launched;
}

/** A free gun may have no link, and another console may just have taken it. */
export async function reachBoards({ collaborators }: GameRuntime, launch: LaunchConfiguration): Promise<void> {
  const { fleet, operations } = collaborators;
  const isNamed = launch.lanes.length > 1;
  const reach = async ([deviceId, bleId]: readonly [string, BleId]) => {
    try {
      await fleet.reach(bleId);
    } catch (error) {
      const device = operations.devices.find(({ id }) => id === deviceId);
      throw device && isNamed ? new StateError(`${device.displayName}: ${messageOf(error)}.`) : error;
    }
  };
  await Promise.all([...launch.bleIdsByDevice].map(reach));
}

/** Nothing of the game stays on the screen. */
export function dropGame({ played, boards, clock }: GameRuntime): void {
  boards.forget();
  clock.forget();
  played.forget();
}

export async function countDown(game: GameRuntime, durationMs: number, launched: EpochMark): Promise<void> {
  game.played.countDown(durationMs);
  const watch = new StopwatchMonotonicClock(game.collaborators.clock);
  for (let left = durationMs; left > 0 && launched.live; left = durationMs - watch.nowMilliseconds()) {
    game.played.countDown(left);
    requireBoards(game);
    await sleep(countdownStepMs);
  }
  requireLeave(game, launched);
  game.played.countDown(0);
}

/** Nobody counts down to a game that cannot begin. */
function requireBoards({ boards, played }: GameRuntime): void {
  const [absent] = boards.absent;
  if (absent === undefined) return;
  const lane = played.detail?.lanes.find(({ deviceId }) => deviceId === absent);
  throw refuseStart('boardLost', { board: lane?.deviceDisplayName });
}

/** Everything that arming needs, while the boards are still blocked. `store`: what a restart has to find of the start. */
export async function prepareArming(
  game: GameRuntime,
  { launch, launched, store }: { launch: LaunchConfiguration; launched: EpochMark; store?: Work<void> },
): Promise<void> {
  requireLeave(game, launched);
  const keep = async () => {
    await store?.();
    await prepareShotTelemetry(game, launch);
  };
  await sideBySide(() => game.captures.open(launch), keep);
}

/** Radio and disk do not wait for each other. Nothing is still under way when something has failed. */
export async function sideBySide(...work: readonly Work<void>[]): Promise<void> {
  const [failure] = await tryAll(work, 'parallel');
  if (failure !== undefined) throw failure;
}

export function requireHardwareArming(game: GameRuntime): void {
  game.collaborators.hardwareArmGuard?.();
}

/** Nobody has stopped the game or the whole location since it was to be armed. */
export function requireLeave(game: GameRuntime, launched: EpochMark): void {
  requireHardwareArming(game);
  if (!launched.live) throw new StartCalledOff();
}

/**
 * Every shot that the boards count from here on is recorded. `note`: what a restart has to know of the game, on disk before
 * a gun is live. Afterwards nothing is waited for: whoever stops the game then finds it running.
 */
export async function armLaunch(
  game: GameRuntime,
  { launch, launched, note }: { launch: LaunchConfiguration; launched: EpochMark; note: Work<void> },
): Promise<void> {
  const { captures, remainders } = game;
  await captures.bind(game.played.require());
  await sideBySide(() => remainders.beginLaunch(launch), note);
  captures.beginStoring();
  requireLeave(game, launched);
  game.counters.begin();
  await game.played.arming(() => armOrTellWhy(game, launch, launched));
  game.counters.trustBoards();
  requireLeave(game, launched);
  remainders.keepLaunched(launch);
}

/** A stop of everything reaches a board that is just being armed: then the board is not to blame. */
async function armOrTellWhy(game: GameRuntime, launch: LaunchConfiguration, launched: EpochMark): Promise<void> {
  try {
    await game.boards.arm(launch);
  } catch (error) {
    requireLeave(game, launched);
    throw error;
  }
}

async function prepareShotTelemetry(game: GameRuntime, launch: LaunchConfiguration): Promise<void> {
  const { records, captures } = game;
  const detail = game.played.require();
  if (!records.recorder || !records.isRecording) {
    if (!captures.readMemory) return;
    throw refusal('local_queue_unavailable', 'Локальная очередь точных выстрелов ещё не готова. Повторите запуск.');
  }
  await records.recorder.prepareGame({ detail, readings: telemetryReadings(game, detail, launch) });
  for (const { deviceId } of detail.lanes) {
    const mode = captures.modeOf(deviceId);
    if (!mode) throw new StateError('Источник телеметрии рубежа не зафиксирован');
    await records.recorder.bindTelemetryMode({ detail, mode, serverDeviceId: deviceId });
  }
}

/** The boards are armed: the game's time runs and its limits are watched. */
export function runLaunchedGame(
  game: GameRuntime,
  { running, startedAt }: { readonly running: RangeGameDetail; readonly startedAt: Instant | undefined },
): RangeGameDetail {
  game.played.update(running);
  game.clock.synchronize(running.game, startedAt);
  game.played.run();
  observeShotTelemetry(game);
  game.clock.start();
  return running;
}

/** The stored draft belongs to this game, so it can be resumed with it. */
export function draftMatchesDetail(draft: RangeGameDraft | undefined, { game, lanes }: RangeGameDetail): boolean {
  if (!draft) return false;
  if (game.clientRequestId !== undefined && game.clientRequestId !== draft.clientRequestId) return false;
  const wanted = new Set(draft.lanes.map(({ deviceId }) => deviceId));
  const played = new Set(lanes.map(({ deviceId }) => deviceId));
  return wanted.size === draft.lanes.length && played.size === wanted.size && [...played].every((id) => wanted.has(id));
}
