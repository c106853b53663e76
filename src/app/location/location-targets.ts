/*
 * Joins the targets' structure, the hub that moves them, the evidence of hits and the games of one
 * location. The constructor builds the parts in order of dependence and bridges their circles with
 * callbacks that read a field only when called. `connectGames` then wires the listeners, and
 * `start` loads the structure before it starts the hub. From there on, changes in the hub,
 * structure, games, fleet and equipment use drive the parts that follow them. `close` silences the
 * followers first and shuts the hub down last, within a time limit.
 */
import { withTimeout } from '@/core/async';
import { logFailure, unawaited } from '@/core/log';
import { UpdateServer } from '@/core/update/update-server';
import type { EquipmentUse } from '@/features/devices/application/equipment-use';
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import type { RangeOfflineCoordinator } from '@/features/offline/application/offline-coordinator';
import type { RangeOutboxService } from '@/features/offline/application/outbox-service';
import type { RangeGameOrchestrator } from '@/features/range/application/game/game-orchestrator';
import type { RangeLaneGamesController } from '@/features/range/application/game/lanes/lane-games-controller';
import type { RetainTargetSourceShot } from '@/features/range/application/game/shots/recorder/checkpoint-journal';
import { DuelTargets } from '@/features/targets/application/duel-targets';
import { hubBindingOf } from '@/features/targets/application/hub-binding';
import { LeftTargets } from '@/features/targets/application/left-targets';
import { OfferedHub } from '@/features/targets/application/offered-hub';
import { TargetManagementController } from '@/features/targets/application/target-management-controller';
import { TargetReports } from '@/features/targets/application/target-reports';
import { UntoldPlaces } from '@/features/targets/application/untold-places';
import { UntoldPlaceStore } from '@/features/targets/data/untold-place-store';
import { placeRefusal } from '@/features/targets/domain/structure-binding';
import { GamesInPlay } from '@/features/targets/hardware/application/hits/games-in-play';
import { LocationHits } from '@/features/targets/hardware/application/hits/location-hits';
import type { HubBinding } from '@/features/targets/hardware/application/hub/hub-options';
import { TargetHubController } from '@/features/targets/hardware/application/target-hub-controller';
import { BleTargetHubClient } from '@/features/targets/hardware/data/client/ble-target-hub-client';
import { HitStore } from '@/features/targets/hardware/data/evidence/hit-store';
import { ReleasedEvidence } from '@/features/targets/hardware/data/evidence/released-evidence';
import { TargetFirmwareCatalogClient } from '@/features/targets/hardware/data/firmware/target-firmware-catalog-client';
import { SharedPreferencesTargetDemoSettingsStore } from '@/features/targets/hardware/data/target-demo-settings-store';
import { SharedPreferencesTargetPlacementStore } from '@/features/targets/hardware/data/target-placement-store';
import { BleTargetHubTransport } from '@/features/targets/hardware/data/transport/ble-target-hub-transport';
import { KeptShot } from '@/features/targets/hardware/domain';
import type { FilePicker } from '@/platform/ports';
import type { RunScope } from '../run-scope';

/**
 * Covers the hub's shutdown and the closing of the hits together: after 15 s the wait ends.
 */
const closeWithinMs = 15_000;

interface TargetsNeeds {
  readonly run: RunScope;
  /** See `runtimeKey`. */
  readonly key: string;
  readonly organizationId: string;
  readonly locationId: string;
  readonly fleet: MultiKeloFleetController;
  readonly equipmentUse: EquipmentUse;
  readonly offline: Pick<RangeOfflineCoordinator, 'playedAs'>;
  readonly outbox: RangeOutboxService | undefined;
}

/** The targets of one location: their structure on the server, the hub that moves them, and the way of hits to the server. */
export class LocationTargets {
  readonly management: TargetManagementController;
  readonly hub: TargetHubController;
  readonly places: UntoldPlaces;
  readonly demoSettings: SharedPreferencesTargetDemoSettingsStore;
  /** Whether a game's result is final. */
  readonly hits: LocationHits;
  /**
   * Its `mayBeThere` decides whether a shot of a game is kept at all.
   */
  readonly toHit: DuelTargets;
  /**
   * While its `mayMove` holds, the offered hub counts as at work even without an active game.
   */
  readonly leaving: LeftTargets;
  /** Firmware may come from a file. */
  readonly files: FilePicker;
  private readonly needs: TargetsNeeds;
  private readonly binding: HubBinding;
  private readonly placements: SharedPreferencesTargetPlacementStore;
  private readonly offeredHub: OfferedHub;
  private readonly reports: TargetReports;
  /**
   * Undefined until `connectGames`, so callbacks that may run earlier have to do without it.
   */
  private games: RangeLaneGamesController | undefined;
  private readonly gamesInPlay: GamesInPlay;
  /**
   * Set by the first `close` and shared by later calls, so the shutdown runs once.
   */
  private closing: Promise<void> | undefined;
  /**
   * Replaced in `start` before its first await, so a `close` during loading already finds the
   * listeners to remove.
   */
  private leaveUse = () => {};

  constructor(needs: TargetsNeeds) {
    const { run, organizationId, locationId, outbox } = needs;
    const { platform, session } = run;
    // Has to be set early, because `createHub` and `createHits` read it.
    this.needs = needs;
    this.gamesInPlay = new GamesInPlay(needs.offline);
    this.reports = new TargetReports({
      ...needs,
      serverClock: session.serverClock,
      runningClock: run.runningClock,
      // `management` is created only below. Asking at each call also gives the layout of that
      // moment, not the one at construction.
      layout: () => this.management.layout,
    });
    this.files = platform.files;
    this.placements = new SharedPreferencesTargetPlacementStore(platform.openPreferences, locationId);
    this.management = new TargetManagementController({ ...platform, session, organizationId, locationId, outbox });
    this.binding = hubBindingOf(this.management);
    // `createHub` reads the binding and the placements at once, so both must be set by now. The
    // places and the offered hub may follow, as they are used only inside callbacks.
    this.hub = this.createHub();
    this.leaving = new LeftTargets({ hub: this.hub, store: this.placements, notice: run.leavingNotice });
    this.places = new UntoldPlaces({
      hub: this.hub,
      structure: this.management,
      store: new UntoldPlaceStore(platform.openPreferences, {
        organization_id: organizationId,
        location_id: locationId,
      }),
    });
    this.demoSettings = new SharedPreferencesTargetDemoSettingsStore(platform.openPreferences);
    // Comes after the hub and the reports, since the hub's journal and `runningTimeOf` are taken
    // from them right away.
    this.hits = this.createHits();
    this.offeredHub = new OfferedHub({
      hub: this.hub,
      hits: this.hits,
      equipmentUse: needs.equipmentUse,
      // Before the games are connected the chain gives undefined, which the comparison turns into
      // a plain false.
      isAtWork: () => this.leaving.mayMove || this.games?.hasActiveGames === true,
      gunsOfOthers: () => needs.fleet.gunsOfOthers,
    });
    this.toHit = new DuelTargets({ hub: this.hub, binding: this.binding, hits: this.hits });
  }

  /** What it keeps belongs to the location: whoever works here next goes on with it. */
  private createHits(): LocationHits {
    // The store's place leaves out the account: organization `org` and location `A` give `org_A`
    // for whoever is signed in. Released evidence is looked up by the place's own key instead.
    const { run, key: scopeKey, organizationId, locationId, fleet } = this.needs;
    const { openPreferences, sqlite } = run.platform;
    return new LocationHits({
      journal: this.hub.journal,
      clock: run.runningClock,
      store: new HitStore({
        sqlite,
        place: `${organizationId}_${locationId}`,
        released: new ReleasedEvidence({ openPreferences, scopeKey, runningTimeOf: this.reports.runningTimeOf }),
      }),
      firedBetween: (event) => fleet.firedBetween(event),
      games: this.gamesInPlay,
      reports: this.reports,
      layout: () => this.management.layout,
      readLayout: () => this.management.load(),
    });
  }

  private createHub(): TargetHubController {
    const { run, fleet } = this.needs;
    const { platform, runningClock, maintenanceGate, pairingQuestions } = run;
    const transport = new BleTargetHubTransport({
      ble: platform.ble,
      pairingQuestions,
      hubSerialBindingRequired: this.binding.hubSerialBindingRequired,
      // Searches the fleet at each call, so a board that joins later is recognized too.
      isBoardPeripheral: (id) => fleet.devices.some((board) => board.id === id),
      resumeBoardFleet: () => fleet.resume(),
      // `this.hub` is not assigned until this method has returned, so the transport may ask only
      // after construction. Among games, only those in the phase `running` count.
      isAtWork: () => this.hub.firmware.isAtWork || this.allGames.some(({ phase }) => phase === 'running'),
    });
    return new TargetHubController({
      ...this.binding,
      client: new BleTargetHubClient(transport),
      clock: runningClock,
      maintenanceGate,
      firmwareCatalog: new TargetFirmwareCatalogClient(new UpdateServer(platform.http, __UPDATE_ORIGIN__)),
      targetBootWord: __TARGET_BOOT_WORD__,
      placements: this.placements,
      placeRefusal: (placement) => placeRefusal(this.management.layout, placement),
      // `places` is built from the finished hub, so it can be reached only through a callback
      // here.
      placing: (board) => this.places.note(board),
      externalBleBusy: () => fleet.firmwareUpdateInProgress,
      isInUse: () => this.offeredHub.isInUse,
      recordTargetOperation: (event) => {
        // Comes before the recording, so the hub counts as used even if the event cannot be
        // recorded.
        this.offeredHub.used();
        return this.reports.record(event);
      },
    });
  }

  // --- Its life

  connectGames(games: RangeLaneGamesController): void {
    this.games = games;
    this.gamesInPlay.connect(games);
    // Reads `games.duel` anew each time, so a duel that takes the place of another is followed as
    // well.
    const followDuel = () => this.toHit.follow(games.duel);
    const changed = () => {
      // Serves changes of both the structure and the games. The hub comes first, as its binding is
      // derived from the structure.
      this.hub.notifyHubBindingChanged();
      this.hits.look();
      this.offeredHub.follow();
      followDuel();
    };
    this.hub.listen(followDuel);
    this.hub.listen(() => {
      // The order matters: the offered hub asks `leaving.mayMove`, which should already reflect
      // the hub's news.
      this.leaving.follow();
      this.offeredHub.follow();
    });
    for (const source of [this.management, games]) source.listen(changed);
  }

  async start(): Promise<void> {
    // Subscribed before the hub starts, so a pairing completed right after the start is not
    // missed.
    this.hub.pairingCompletedEvents.listen(this.needs.run.pairingNotices.add);
    this.hits.start();
    const followUse = () => this.hub.link.followUse();
    this.hits.listen(followUse);
    const { equipmentUse, fleet } = this.needs;
    // The equipment use and the fleet come from outside and are shared, so these two listeners
    // have to be removed on closing.
    const leave = [equipmentUse.listen(followUse), fleet.listen(() => this.offeredHub.follow())];
    this.leaveUse = () => {
      for (const end of leave) end();
    };
    await this.places.start();
    // The hits may already have caused a load through `readLayout`; then it is not repeated.
    if (this.management.state === 'idle') await this.management.load();
    // Comes last, because the hub's check of placements reads the layout that was asked for above.
    this.hub.start();
  }

  /** The games of an earlier run are back, as far as they can be: what belongs to no game any more is over. */
  gamesRestored(): void {
    // Told first, so that the hits look again with the restored games known.
    this.gamesInPlay.restored();
    this.hits.look();
  }

  attachOutbox(outbox: RangeOutboxService): void {
    // Reports and structure get the outbox before the hits look again, so that look can already
    // make use of it.
    this.reports.attachOutbox(outbox);
    this.management.attachOutbox(outbox);
    this.hits.look();
  }

  /** The server is there. Somebody else may have hung targets elsewhere meanwhile. */
  async refresh(): Promise<void> {
    this.hub.serverIsBack();
    // An idle structure has not been asked for yet. `start` loads it, so doing it here as well
    // would double the request.
    if (this.management.state === 'idle') return;
    await this.management.load();
    // Follows the load, so the places are told against the structure as it has just been read.
    await this.places.tell();
  }

  /** The console is in front again: perhaps the hub is, too. */
  resume(): void {
    // With a session open the link is left as it is.
    if (!this.hub.link.session) unawaited(this.hub.link.retryNow({ isTapped: false }), 'look for the target hub again');
  }

  /** Completes when the radio is free for another location's hub. */
  close(): Promise<void> {
    // Runs at each call of `close`, unlike the closing below, so it has to bear repetition.
    this.reports.end();
    this.closing ??= this.closeNow();
    return this.closing;
  }

  /** The hub may tell something to the last moment. */
  private async closeNow(): Promise<void> {
    // The followers go before the hub, so news during its shutdown does not set off new work in
    // them.
    this.leaveUse();
    this.offeredHub.dispose();
    this.places.dispose();
    this.management.dispose();
    try {
      // The hits close once the shutdown has ended, well or badly, since closing them earlier
      // would lose the hub's last reports. The shutdown is not told of the limit, so it may go on
      // after the wait is over.
      await withTimeout(
        this.hub.shutdown().finally(() => this.hits.close()),
        closeWithinMs,
      );
    } catch (error) {
      // Only logged, so a hub that fails or hangs does not keep the next location from opening.
      logFailure('fully close the previous Target Hub', error);
    }
  }

  // --- Games

  /** For the games: completes when the shot is kept. */
  readonly retainTargetSourceShot: RetainTargetSourceShot = async ({ event, gameId, gameLaneId }) => {
    // An arrow function, because the lane games receive it detached from this object. If no target
    // may be there, it completes without storing anything; otherwise a failure to keep the shot
    // reaches the game that waits for it.
    if (this.toHit.mayBeThere)
      await this.hits.keep(new KeptShot({ event, gameId, gameLaneId }).timedBy(this.reports.runningTimeOf));
  };

  private get allGames(): readonly RangeGameOrchestrator[] {
    // Gives an empty list before the games are connected, so the transport's question finds none
    // running.
    return this.games?.games ?? [];
  }
}
