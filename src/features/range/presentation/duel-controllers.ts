/*
 * Bundles the controllers that the duel panel and the duel pages share, so that they can be handed
 * on as one object and spread into a screen's props.
 */
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import type { GameProfilesController } from '@/features/games/application/game-profiles-controller';
import type { RangeGameOrchestrator } from '../application/game/game-orchestrator';
import type { RangeLaneGamesController } from '../application/game/lanes/lane-games-controller';
import type { HitCounting } from '../application/hit-counting';
import type { RangeOperationsController } from '../application/operations-controller';
import type { TargetsToHit } from '../application/targets-to-hit';

/** What a duel is set up, played and looked at with. */
export interface DuelControllers {
  readonly operations: RangeOperationsController;
  /** Runs the games over several lanes. */
  readonly orchestrator: RangeGameOrchestrator;
  readonly gameProfiles: GameProfilesController;
  readonly fleet: MultiKeloFleetController;
  /**
   * Also finds the server's device for a board, without which the setup page is not opened.
   */
  readonly laneGames: RangeLaneGamesController;
  readonly hits: HitCounting;
  /**
   * Handed to the setup page separately from the rest of its setup.
   */
  readonly targets: TargetsToHit;
}
