import { afterEach, beforeEach } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import type { RangeGameOrchestrator, RangePlayPhase } from '../application/game/game-orchestrator';
import { done, GameTablet } from './game-tablet';

/** A console of its own for each test of the file, with the time in the test's hands and one game to play. */
export class GameStage {
  console_!: GameTablet;
  game!: RangeGameOrchestrator;

  static forEachTest(): GameStage {
    const played = new GameStage();
    withFakeTime();
    beforeEach(async () => {
      played.console_ = await GameTablet.open();
      played.game = played.console_.orchestrator();
    });
    afterEach(() => played.console_.dispose());
    return played;
  }

  start(options: Parameters<GameTablet['draft']>[0] = { shotLimit: 20 }) {
    return done(this.game.createAndStart(this.console_.draft(options)));
  }

  startLocal(options: Parameters<GameTablet['draft']>[0] = { shotLimit: 20 }) {
    return done(this.game.createAndStartOffline(this.console_.draft(options)));
  }

  /** The page is killed and the console takes its game back. */
  async restart(...boards: readonly number[]): Promise<void> {
    await this.console_.crash(...boards);
    this.game = this.console_.orchestrator();
    await done(this.game.restoreActiveGame());
  }

  async shoot(board: number, shots: number): Promise<void> {
    this.board(board).fire(shots, 200);
    await passTime(shots * 200 + 1000);
  }

  becomes(phase: RangePlayPhase): Promise<void> {
    return until(() => this.game.phase === phase, `the phase "${phase}"`);
  }

  /** The fleet has not read the board's limits, until the returned function is called. */
  hideLimits(board: number): () => void {
    const { fleet } = this.console_.boards;
    const id = this.console_.boards.id(board);
    const read = (): typeof fleet.devices => Reflect.get(Object.getPrototypeOf(fleet), 'devices', fleet);
    const hide = () => read().map((one) => (one.id === id ? one.copyWith({ limits: undefined }) : one));
    Object.defineProperty(fleet, 'devices', { configurable: true, get: hide });
    return () => Reflect.deleteProperty(fleet, 'devices');
  }

  /** The game has nothing to do any more. */
  settles(): Promise<void> {
    return until(() => !this.game.isBusy, 'the end of all operations');
  }

  board(number: number) {
    return this.console_.boards.board(number);
  }

  get onServer() {
    const game = this.console_.gamesOnServer.at(-1);
    if (!game) throw new Error('The server has no game.');
    return game;
  }

  /** Of the last game, as the server holds them. */
  get storedShots(): number {
    return this.console_.shotsOnServer(this.onServer.id).length;
  }

  /** What the console asks of the server while the work goes on, games' transitions only. */
  async transitionsDuring(work: () => Promise<unknown>): Promise<string[]> {
    const actions = await this.console_.tablet.actionsDuring(work);
    return actions.filter((action) => /^game\.(pause|resume|finish|cancel)$/.test(action));
  }
}
