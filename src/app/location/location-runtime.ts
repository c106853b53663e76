/*
 * Builds the controllers that work for one location, connects them and ends them together. The
 * targets come first because the lane games take a callback from them; the games are then handed
 * back to the targets. Listeners carry changes onward: games mark the equipment as in play and
 * inform the shot sound, while boards that are bound or changed lead to a renewed offline access.
 * `start` takes up earlier games, `refresh` catches up with the server, and `dispose` ends the
 * controllers before it waits for the targets.
 */
import { tryAll } from '@/core/async';
import { StateError } from '@/core/errors';
import { logFailure, unawaited } from '@/core/log';
import type { EquipmentUse } from '@/features/devices/application/equipment-use';
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import type { GameProfilesController } from '@/features/games/application/game-profiles-controller';
import type { RangeOfflineCoordinator } from '@/features/offline/application/offline-coordinator';
import type { RangeOutboxService } from '@/features/offline/application/outbox-service';
import { RangeDeviceAutoBinder } from '@/features/range/application/binding/device-auto-binder';
import type { RangeGameOrchestrator } from '@/features/range/application/game/game-orchestrator';
import { RangeLaneGamesController } from '@/features/range/application/game/lanes/lane-games-controller';
import { RangeGameOperationGate } from '@/features/range/application/game/operation-gate';
import type { HitCounting } from '@/features/range/application/hit-counting';
import type { RangeOperationsController } from '@/features/range/application/operations-controller';
import { RangeOperationsRepository } from '@/features/range/data/operations-repository';
import type { RangeShotSoundController } from '@/features/settings/application/shot-sound-controller';
import { offlineStatistics } from '@/features/statistics/application/offline-statistics';
import { RangeStatisticsController } from '@/features/statistics/application/statistics-controller';
import { RangeMembersController } from '@/features/workspace/application/members-controller';
import type { RangeWorkspaceController } from '@/features/workspace/application/workspace-controller';
import type { RunScope } from '../run-scope';
import type { Place } from './current-location';
import { LocationTargets } from './location-targets';
import type { OpenedLocation } from './open-location';

interface LocationNeeds extends OpenedLocation {
  readonly run: RunScope;
  readonly place: Place;
  readonly workspace: RangeWorkspaceController;
  readonly fleet: MultiKeloFleetController;
  readonly equipmentUse: EquipmentUse;
  readonly offline: RangeOfflineCoordinator;
  /**
   * May be undefined at construction; `attachOutbox` then passes one on to the parts that use it.
   */
  readonly outbox: RangeOutboxService | undefined;
  /** Something waits for the server. */
  readonly reconnect: () => Promise<void>;
  /** A board was taken off or changed: the offline access and the counts of boards are old. */
  readonly refreshAfterChange: () => Promise<void>;
}

/** Everything that works for one location while one person is signed in. */
export class LocationRuntime {
  readonly key: string;
  readonly operations: RangeOperationsController;
  readonly gameProfiles: GameProfilesController;
  readonly laneGames: RangeLaneGamesController;
  readonly members: RangeMembersController;
  readonly statistics: RangeStatisticsController;
  readonly autoBinder: RangeDeviceAutoBinder;
  readonly targets: LocationTargets;
  readonly hits: HitCounting;
  /** The console was left in the middle of a game, or while targets moved. */
  readonly wasLeftInPlay: boolean;
  /**
   * Starts with the value from the opening. A newly bound board clears it, and nothing in this
   * class sets it again.
   */
  hasFreshOfflineAccess: boolean;
  private readonly equipmentUse: EquipmentUse;
  /**
   * Keeps `dispose` from ending the parts twice, and `start` from reporting restored games after
   * the end.
   */
  private disposed = false;
  /**
   * Does nothing until `followWithSound` replaces it, so `dispose` can call it without a check.
   */
  private silence = () => {};

  constructor(needs: LocationNeeds) {
    const { run, place, operations, workspace, fleet, reconnect } = needs;
    const { key } = place;
    const { session } = run;
    const { clock } = run.platform;
    // The place is spread into the needs because the targets expect the key and the ids at the top
    // level. This has to precede the lane games, whose options read `retainTargetSourceShot` at
    // once.
    this.targets = new LocationTargets({ ...needs, ...place });
    this.hits = this.targets.hits;
    this.laneGames = new RangeLaneGamesController({
      retainTargetSourceShot: this.targets.retainTargetSourceShot,
      activeGameStore: run.activeGameStore,
      shotCheckpointStore: run.shotCheckpointStore,
      fleet,
      offlineGameGateway: needs.offline,
      // `this.statistics` is assigned further down, so this must not be called before the
      // constructor is through. The promise of `reconnect` is returned, which lets the caller wait
      // for it.
      onLocalGameQueued: () => {
        this.refreshStatistics();
        return reconnect();
      },
      serverGate: new RangeGameOperationGate(),
      operations,
      outbox: needs.outbox,
      playedBefore: needs.playedBefore,
      serverClock: session.serverClock,
      // Whoever sets the tablet's clock takes no time from a game.
      clock: { monotonicUs: () => run.runningClock.nowUs },
      ownershipKey: key,
      ownershipKeyPrefix: `${key}:lane`,
    });
    this.key = key;
    this.equipmentUse = needs.equipmentUse;
    this.hasFreshOfflineAccess = needs.hasFreshOfflineAccess;
    this.wasLeftInPlay = needs.wasLeftInPlay;
    this.operations = operations;
    this.gameProfiles = needs.gameProfiles;
    // Until this call the targets know no games, although the games already hold a callback of the
    // targets.
    this.targets.connectGames(this.laneGames);
    // Each notification sets the use afresh from the games, so it goes off again once no game is
    // active.
    this.laneGames.listen(() => needs.equipmentUse.set('play', this.laneGames.hasActiveGames));
    // Passed as a function, so the games are asked at the moment of a change and those started
    // later count as well.
    operations.protectBoardsInPlay((device) => this.laneGames.isInPlay(device));
    this.members = new RangeMembersController({ session, workspace, clock });
    this.statistics = new RangeStatisticsController({
      session,
      workspace,
      games: new RangeOperationsRepository(session),
      offline: offlineStatistics(needs.offline, workspace, reconnect),
      outbox: needs.outbox,
      hits: this.hits,
    });
    this.autoBinder = new RangeDeviceAutoBinder({ fleet, operations });
    this.followWithSound(run.shotSound, fleet);
    operations.boundDevices.listen(() => {
      // What was downloaded for the opening does not name this board, and it may play only under a grant that does.
      this.hasFreshOfflineAccess = false;
      unawaited(reconnect(), 'refresh the offline access for a new board');
    });
    operations.deviceChanges.listen(() => {
      unawaited(needs.refreshAfterChange(), 'refresh what a changed board concerns');
    });
  }

  /** The game over two lanes. */
  get orchestrator(): RangeGameOrchestrator {
    return this.laneGames.duel;
  }

  /** Completes when another location may have the radio. */
  dispose(): Promise<void> {
    // A repeated call ends nothing twice; it gets the promise that the targets keep for their
    // closing.
    if (this.disposed) return this.targets.close();
    this.disposed = true;
    // The equipment use is shared beyond this location, so it must not stay marked by games that
    // end here.
    this.equipmentUse.set('play', false);
    // The sound goes first, because its callbacks read the lane games that are disposed next.
    this.silence();
    const { autoBinder, laneGames, operations, members, gameProfiles, statistics } = this;
    // None of these is awaited. The returned promise follows the targets alone, since they hold
    // the radio.
    for (const part of [autoBinder, laneGames, operations, members, gameProfiles, statistics]) part.dispose();
    return this.targets.close();
  }

  private followWithSound(shotSound: RangeShotSoundController, fleet: MultiKeloFleetController): void {
    const { laneGames } = this;
    shotSound.attachFleet(fleet, {
      acceptsLiveAcousticInput: () => laneGames.acceptsLiveAcousticInput,
      isActivelyRunningGameDevice: (boardId) => laneGames.isActivelyRunningGameDevice(boardId),
    });
    laneGames.listen(() => shotSound.refreshGameActivity());
    this.silence = () => shotSound.detachFleet();
  }

  /** Takes back the games that were running when the console was left. */
  async start(): Promise<void> {
    this.autoBinder.start();
    // Runs in the background, so slow loading of the targets does not hold up the games.
    unawaited(this.targets.start(), 'start the targets of the location');
    await this.restoreGames();
    // The location may have been left during the wait. After a failed restore this line is still
    // reached, because `restoreGames` swallows the error.
    if (!this.disposed) this.targets.gamesRestored();
  }

  private async restoreGames(): Promise<void> {
    try {
      await this.laneGames.initialize();
    } catch (error) {
      // Going on matters here: the targets wait to hear that restoring is over, even if no game
      // came back.
      logFailure('restore active games', error);
    }
  }

  /** The server is there. Whatever waited for it goes on. Fails when the location could not be read. */
  async refresh(): Promise<void> {
    const parts = [
      () => this.refreshGames(),
      () => this.gameProfiles.refreshFromServer(),
      () => this.targets.refresh(),
    ];
    // One part's failure does not replace the attempt at the others; the first one reported is
    // thrown afterwards.
    const [failure] = await tryAll(parts, 'parallel');
    if (failure !== undefined) throw failure;
    const { operations, gameProfiles } = this;
    // A controller may have stayed outdated without throwing, so the absence of a failure is not
    // enough to count as read.
    if (operations.isOutdated || gameProfiles.isOutdated) throw new StateError('The location could not be read.');
  }

  /** Others change them at any time, and nobody tells a console at which nothing happens. */
  async lookForChanges(): Promise<void> {
    const { gameProfiles, laneGames } = this;
    // Neither question is awaited, so the method completes at once and a failure does not reach
    // its caller.
    unawaited(gameProfiles.refreshFromServer(), 'ask for the prices of the games');
    unawaited(laneGames.lookForEnds(), 'ask whether games have ended elsewhere');
  }

  private async refreshGames(): Promise<void> {
    try {
      // The statistics are refreshed even if this fails, and the failure still travels on to
      // `refresh`.
      await this.laneGames.refreshAndRestore();
    } finally {
      this.refreshStatistics();
    }
  }

  private refreshStatistics(): void {
    unawaited(this.statistics.refreshForLookers(), 'refresh the statistics');
  }

  attachOutbox(outbox: RangeOutboxService): void {
    for (const part of [this.laneGames, this.statistics, this.targets]) part.attachOutbox(outbox);
  }
}
