import { expect } from 'vitest';
import { unlimited } from '@/features/devices/domain';
import type { RangeGameOrchestrator } from '../application/game/game-orchestrator';
import type { RangeLaneGamesController } from '../application/game/lanes/lane-games-controller';
import type { AnotherConsole } from './another-console';
import type { GameTablet } from './game-tablet';

const longestMs = 40_000;

/**
 * A gun that nobody plays with is blocked soon. Some unlock themselves: those wait for the operator. After a restart
 * without the server nobody knows whose board it is: the player shoots on until somebody presses Stop.
 */
export class LiveGuns {
  private readonly console_: GameTablet;
  private readonly numbers: readonly number[];
  private readonly since = new Map<number, number>();

  constructor(console_: GameTablet, numbers: readonly number[]) {
    this.console_ = console_;
    this.numbers = numbers;
  }

  /** After a restart they come back one by one. */
  get areKnown(): boolean {
    const { boards } = this.console_;
    const seen = new Set(boards.fleet.devices.map(({ id }) => id));
    return this.numbers.every((number) => seen.has(boards.id(number)));
  }

  /** For every moment at which somebody looks. */
  check(lanes: RangeLaneGamesController, other: AnotherConsole | undefined): void {
    const { radio } = this.console_.boards;
    if (!this.areKnown || radio.adapter !== 'on' || !this.console_.operations.canPerformServerMutations) {
      this.since.clear();
      return;
    }
    for (const number of this.numbers) {
      const { limits, inRange, initialShots } = this.console_.boards.board(number);
      const isPlayed = other?.holds(number) || this.isPlayed(number, lanes);
      const isUnlocked = limits.timeSeconds === unlimited && limits.shots <= initialShots;
      if (isPlayed || !inRange || isUnlocked || !limits.shots || !limits.timeSeconds) {
        this.since.delete(number);
        continue;
      }
      const since = this.since.get(number) ?? performance.now();
      this.since.set(number, since);
      expect(performance.now() - since, `ms in which gun ${number} was live without a game`).toBeLessThan(longestMs);
    }
  }

  private isPlayed(number: number, lanes: RangeLaneGamesController): boolean {
    const device = this.console_.boards.device(number);
    const game = lanes.gameForDevice(device);
    return device.playedElsewhere || lanes.isBusy(device) || game?.phase === 'running' || isAwaitedByPlayers(game);
  }
}

/** After a restart the players go on while the console cannot take their game back yet: its card says why. */
function isAwaitedByPlayers(game: RangeGameOrchestrator | undefined): boolean {
  return game?.errorMessage?.startsWith('Не удалось восстановить RAM-буфер') === true;
}
