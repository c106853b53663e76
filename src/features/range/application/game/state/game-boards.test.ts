/*
 * Runs a real GameRuntime with two lanes against a fleet whose boards do what each test tells
 * them. A test changes a board through the fleet, which notifies its listeners, and then looks at
 * what the runtime stored, called or refused. The cases cover blocking boards, working out what a
 * lane has left, and reacting to boards that change during and after a game.
 */
import { describe, expect, it, vi } from 'vitest';
import { ChangeNotifier } from '@/core/state';
import { type Instant, instantFromMs } from '@/core/time/instant';
import { KeloDeviceSnapshot, type KeloDeviceSnapshotFields } from '@/features/devices/domain';
import {
  RangeActiveGameDeviceRuntimeState,
  RangeGameDetail,
  RangeServerGame,
  RangeServerGameLane,
} from '@/features/range/domain';
import { bleId } from '@/platform/ports';
import type { GameCollaborators, GameOutbox } from '../collaborators';
import { watchFleet } from '../fleet-watch';
import { GameRuntime } from '../game-runtime';

/**
 * The server clock of the tests stands still at this instant.
 */
const at = instantFromMs(0) as Instant;

/** Boards whose answers the test writes. */
class ScriptedFleet extends ChangeNotifier {
  devices: KeloDeviceSnapshot[] = [];
  /**
   * By default a board obeys: it shows 0/0 as soon as it is stopped. Tests replace this to have it
   * fail or keep its shots.
   */
  readonly stopGame = vi.fn(async (id: string) => this.show(id, { limits: { shots: 0, timeSeconds: 0 } }));

  readonly blockWhenReached = vi.fn();
  readonly pendingSourceShotEvents = () => [];

  /**
   * Adds a board without notifying anybody, so it belongs before the game starts to follow its
   * boards. Fields in `more` win over the defaults, as they are spread last.
   */
  board(number: number, more: Partial<KeloDeviceSnapshotFields> = {}): void {
    const id = `ble_${number}`;
    this.devices.push(
      new KeloDeviceSnapshot({
        id: bleId(id),
        name: `Kelo ${number}`,
        phase: 'ready',
        serialNumber: `PLX-000${number}`,
        limits: { shots: 7, timeSeconds: 255 },
        firstSeenAt: at,
        lastSeenAt: at,
        ...more,
      }),
    );
  }

  /**
   * Puts a new snapshot into a new list before notifying, so listeners already see the change when
   * they are called.
   */
  show(id: string, change: Partial<KeloDeviceSnapshotFields>): void {
    this.devices = this.devices.map((board) => (board.id === id ? board.copyWith(change) : board));
    this.notify();
  }
}

/**
 * There are two lanes however many boards are given: `duel({})` leaves lane 2 without a board.
 * Board n gets the id ble_n and serves dev_n.
 */
function duel(...boards: readonly Partial<KeloDeviceSnapshotFields>[]) {
  const fleet = new ScriptedFleet();
  boards.forEach((board, index) => {
    fleet.board(index + 1, board);
  });
  const background = { emergencyStop: vi.fn(), checkLimits: vi.fn(), retryRecovery: vi.fn() };
  const game = new GameRuntime({
    collaborators: {
      fleet,
      serverClock: { nowUtc: () => at },
      operations: { scope: {} },
      ownershipKey: 'test',
      activeGameStore: { saveRuntimeState: async () => undefined },
    } as unknown as GameCollaborators,
    outbox: {} as GameOutbox,
    audience: { disposed: false, notify: () => undefined },
    background,
  });
  // The lanes' serials differ from those of the boards in case and by a leading space, so the
  // tests also need the two to be matched regardless of that.
  const detail = new RangeGameDetail({
    game: new RangeServerGame({ id: 'game_1', status: 'running', finishRule: 'firstLimit' }),
    lanes: [1, 2].map(
      (number) =>
        new RangeServerGameLane({
          id: `lane_${number}`,
          deviceId: `dev_${number}`,
          serialNumber: ` plx-000${number}`,
          deviceDisplayName: `Привод ${number}`,
          laneNumber: number,
          status: 'running',
        }),
    ),
  });
  game.played.take(detail, undefined);
  game.boards.follow();
  game.played.run();
  return { fleet, game, background };
}

describe('blocking the boards of a game', () => {
  it('blocks what is there, and does not count a lane without a board as stopped', async () => {
    const { fleet, game } = duel({});
    await expect(game.boards.lock()).rejects.toThrow(
      'Плата рубежа не найдена по Bluetooth. Серверная игра не завершена.',
    );
    expect(fleet.stopGame).toHaveBeenCalledWith('ble_1');
    // Only boards that are present count here, although lock() itself has rejected because of the
    // missing one.
    expect(game.boards.areLocked).toBe(true);
  });

  it('trusts only what the board reads back', async () => {
    const { fleet, game } = duel({}, {});
    // The call succeeds, yet the board shows 5/0: one counter above zero is enough to refuse the
    // confirmation.
    fleet.stopGame.mockImplementation(async (id) => fleet.show(id, { limits: { shots: 5, timeSeconds: 0 } }));
    await expect(game.boards.lock()).rejects.toThrow('Плата не подтвердила нулевые лимиты. Повторите остановку.');
    expect(game.boards.areLocked).toBe(false);
  });

  it('goes on with the others when one fails', async () => {
    const { fleet, game } = duel({}, {});
    fleet.stopGame.mockRejectedValueOnce(new Error('gone'));
    await expect(game.boards.lock()).rejects.toThrow('Не удалось безопасно заблокировать все платы.');
    // Index 1 is ble_2, which was still blocked after the first call had failed.
    expect(fleet.devices[1]?.limits?.shots).toBe(0);
    fleet.stopGame.mockRejectedValueOnce(new Error('gone'));
    await game.boards.tryStop([bleId('ble_1'), bleId('ble_2')]);
    // tryStop does not reject. The board that failed is left to be blocked when it is reached
    // again, and the one that obeyed is not.
    expect(fleet.blockWhenReached).toHaveBeenCalledExactlyOnceWith('ble_1');
  });
});

describe('what a lane has left', () => {
  const limits = (shots: number, timeSeconds = 60) => ({ limits: { shots, timeSeconds } });
  const away = { phase: 'reconnectWaiting' } as const;

  // Each row gives what ble_1 shows in turn and what its lane must have left, starting from 7
  // shots and 60 seconds. A board at 0/0 was blocked, so the 3/50 before it stands, whereas 0/50
  // is a real count. After a lost link its shots are not believed until it is read, but fewer
  // seconds are: 1/40 after 3/50 gives 3/40, and 1/255 leaves 3/50.
  it.each([
    ['it plays', [limits(3, 50)], [3, 50]],
    ['it ran out of shots', [limits(0, 50)], [0, 50]],
    ['it was blocked, whoever did it', [limits(3, 50), limits(0, 0)], [3, 50]],
    ['its link was lost', [limits(3, 50), away], [3, 50]],
    ['it has unlocked itself with more', [limits(3, 50), away, { phase: 'ready', ...limits(9, 255) }], [3, 50]],
    ['it has unlocked itself with less', [limits(3, 50), away, { phase: 'ready', ...limits(1, 255) }], [3, 50]],
    ['it was played on out of reach', [limits(3, 50), away, { phase: 'ready', ...limits(1, 40) }], [3, 40]],
  ] as const)('when %s', async (_, steps, [remainingShots, remainingTimeSeconds]) => {
    const { fleet, game } = duel(limits(7), limits(7));
    watchFleet(game);
    for (const deviceId of ['dev_1', 'dev_2']) game.captures.restore(deviceId, 'sourceRamV2', undefined);
    const lane = { shots: 7, timeSeconds: 60, semiAutomaticOnly: false };
    const bleIds = ['ble_1', 'ble_2'].map((id) => bleId(id));
    const bleIdsByDevice = new Map(bleIds.map((id, index) => [`dev_${index + 1}`, id]));
    // Stores 7/60 for both lanes as the known state from which keepFired later subtracts.
    await game.remainders.keepLaunched({ lanes: bleIds.map((id) => ({ bleId: id, ...lane })), bleIdsByDevice });
    // Has to come before the steps: it marks the boards as trusted, and a board not followed yet
    // would count as doubtful from its first change.
    game.counters.begin();
    for (const step of steps) fleet.show('ble_1', step);
    await game.remainders.keepFired();
    const left = (shots: number, seconds: number) =>
      new RangeActiveGameDeviceRuntimeState({ remainingShots: shots, remainingTimeSeconds: seconds });
    expect(Object.fromEntries(game.remainders.stored ?? [])).toEqual({
      dev_1: left(remainingShots, remainingTimeSeconds),
      dev_2: left(7, 60),
    });
  });
});

describe('watching the fleet', () => {
  it.each([
    ['a board that drops out', { phase: 'reconnectWaiting' }, 'device_disconnected'],
    ['a board whose shots cannot be read', { sourceShotCapability: 'error' }, 'shot_rpc_failure'],
  ] as const)('stops the game for %s', (_, change, reason) => {
    const { fleet, game, background } = duel({}, { sourceShotCapability: 'available' });
    // The two lanes differ in how shots are captured, which decides whether a failing shot source
    // matters.
    game.captures.restore('dev_1', 'legacyOdo', undefined);
    game.captures.restore('dev_2', 'sourceRamV2', undefined);
    watchFleet(game);
    // This board only counts, so the error leads to a check of the limits and not to a stop.
    fleet.show('ble_1', { sourceShotCapability: 'error' });
    expect(background.emergencyStop).not.toHaveBeenCalled();
    expect(background.checkLimits).toHaveBeenCalledTimes(1);
    fleet.show('ble_2', change);
    expect(background.emergencyStop).toHaveBeenCalledExactlyOnceWith(reason);
    // The promise stays pending, so the stop is still under way when the next change arrives and
    // must not be asked for twice.
    void game.recovery.stoppingNow(reason, () => new Promise(() => undefined));
    fleet.show('ble_2', { statusText: 'ещё раз' });
    expect(background.emergencyStop).toHaveBeenCalledTimes(1);
  });

  it('no longer counts for a finished game: its board may serve the next one', () => {
    const { fleet, game } = duel({}, {});
    const observe = vi.spyOn(game.records.requireRecorder(), 'observe').mockReturnValue();
    watchFleet(game);
    fleet.show('ble_1', { limits: { shots: 6, timeSeconds: 255 } });
    expect(observe).toHaveBeenCalledTimes(1);
    // The fleet is still watched after this; the next change of the board must simply no longer
    // reach the recorder.
    game.played.end(game.played.require());
    fleet.show('ble_1', { limits: { shots: 5, timeSeconds: 255 } });
    expect(observe).toHaveBeenCalledTimes(1);
  });
});
