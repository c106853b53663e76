import type { BoardYard } from '@sim/boards/board-yard';
import { SimulatedFleet } from '@/features/devices/testing/simulated-fleet';
import type { Weather } from '@/platform/sim/weather';
import { failureOf } from './game-tablet';
import type { WatchedWeapon } from './random-play';

/** Another tablet at the same counter. It takes boards that nobody plays on. */
export class AnotherConsole {
  private readonly boards: SimulatedFleet;

  constructor(yard: BoardYard, weather: () => Weather) {
    this.boards = new SimulatedFleet({ yard, weather });
  }

  start(): Promise<void> {
    return this.boards.fleet.start();
  }

  holds(number: number): boolean {
    return this.boards.isReady(number);
  }

  play(number: number, weapon: WatchedWeapon): Promise<void> {
    const { fleet } = this.boards;
    const deviceId = this.boards.id(number);
    return weapon.lend(async () => {
      await fleet.prepareSourceShotCapture({ deviceId });
      await fleet.startGame({ deviceId, semiAutomaticOnly: false, shots: 9, timeSeconds: 60 });
    });
  }

  /** It blocks the guns that it reaches. The others stay live until somebody takes them over. */
  async leave(numbers: readonly number[]): Promise<void> {
    for (const number of numbers.filter((each) => this.holds(each))) {
      await failureOf(this.boards.fleet.stopGame(this.boards.id(number)));
    }
    this.boards.fleet.dispose();
  }
}
