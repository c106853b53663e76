import { SingleFlight } from '@/core/async';
import { logFailure, unawaited } from '@/core/log';
import type { RangeGameOrchestrator } from '../game-orchestrator';
import { type LaneError, laneErrorText } from './lane-errors';
import type { LanesContext } from './lanes-context';

/** Takes back the games that ran before a restart, each as soon as its board is known to the location. */
export class GamesOfBefore {
  private readonly lanes: LanesContext;
  private hasBegun = false;
  private readonly refreshes = new SingleFlight<void>();
  /** By the game that looks for one of before. They never fail. */
  private readonly searches = new Map<RangeGameOrchestrator, Promise<void>>();
  /** They have looked at least once. */
  private readonly searched = new Set<RangeGameOrchestrator>();
  private readonly failures = new Map<RangeGameOrchestrator, LaneError>();

  constructor(lanes: LanesContext) {
    this.lanes = lanes;
  }

  isLookedFor(game: RangeGameOrchestrator): boolean {
    return this.searches.has(game);
  }

  /** It may come back in a moment, for the first time. */
  isAwaited(game: RangeGameOrchestrator): boolean {
    return this.searches.has(game) && !this.searched.has(game);
  }

  /** Completes when nothing is looked for any more. */
  async found(game: RangeGameOrchestrator): Promise<void> {
    while (game.isBusy && this.searches.has(game)) await this.searches.get(game);
  }

  /** Once. Games of known boards come back before the server has answered. */
  async initialize(): Promise<void> {
    if (this.hasBegun) return;
    this.hasBegun = true;
    this.followDevices();
    if (this.lanes.collaborators.operations.devices.length === 0) return this.refresh();
    await this.restoreAll();
    this.lanes.notify();
    unawaited(this.refresh(), 'refresh the lanes');
  }

  refresh(): Promise<void> {
    return this.refreshes.run(async () => {
      this.hasBegun = true;
      const { lanes } = this;
      const { operations, serverGate } = lanes.collaborators;
      await serverGate.run(() => operations.refresh());
      if (lanes.disposed) return;
      this.followDevices();
      await this.restoreAll();
      lanes.notify();
      await lanes.refusedEnds.tell();
    });
  }

  /** Follows the location's list of devices. One that is new may have been played on before. */
  followDevices(): void {
    if (this.lanes.disposed) return;
    const { operations } = this.lanes.collaborators;
    const added = this.lanes.games.follow(operations.devices);
    if (!this.hasBegun || operations.state !== 'ready') return;
    for (const game of added) unawaited(this.restore(game), 'restore a lane');
  }

  private async restoreAll(): Promise<void> {
    await Promise.all(this.lanes.games.all.map((game) => this.restore(game)));
  }

  /** A failure shows on its boards. */
  private restore(game: RangeGameOrchestrator): Promise<void> {
    const search = this.restoreNow(game).finally(() => {
      this.searched.add(game);
      if (this.searches.get(game) === search) this.searches.delete(game);
    });
    this.searches.set(game, search);
    return search;
  }

  private async restoreNow(game: RangeGameOrchestrator): Promise<void> {
    // It has begun before the server was heard, and may have missed that the game is over.
    await this.searches.get(game);
    try {
      await game.restoreActiveGame();
      if (this.failures.delete(game)) this.lanes.audience.notifySoon();
      if (game === this.lanes.games.duel) await game.recallResult();
    } catch (error) {
      logFailure('take a game of before back', error);
      this.showFailure(game, laneErrorText(error));
    }
  }

  private showFailure(game: RangeGameOrchestrator, text: string): void {
    const { boards, boardErrors, audience } = this.lanes;
    const failure: LaneError = { text, isOver: () => this.failures.get(game) !== failure };
    this.failures.set(game, failure);
    for (const board of boards) if (this.lanes.gameOf(board) === game) boardErrors.set(board.id, failure);
    audience.notifySoon();
  }
}
