import { sleep, withTimeout } from '@/core/async';
import { logFailure, unawaited } from '@/core/log';
import { ChangeNotifier } from '@/core/state';
import { OutboxKeyReusedError } from '@/core/sync/entry';
import { parseUtcMilliseconds } from '@/core/time/instant';
import { UpdateServer } from '@/core/update/update-server';
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import type { KeloSourceShotEvent } from '@/features/devices/domain';
import type { RangeOutboxService } from '@/features/offline/application/outbox-service';
import type { RangeGameOrchestrator } from '@/features/range/application/game/game-orchestrator';
import type { RangeLaneGamesController } from '@/features/range/application/game/lanes/lane-games-controller';
import type { HitCounting } from '@/features/range/application/hit-counting';
import { ClientIdGenerator, type TargetHit } from '@/features/range/domain';
import { TargetManagementController } from '@/features/targets/application/target-management-controller';
import { UntoldPlaces } from '@/features/targets/application/untold-places';
import { UntoldPlaceStore } from '@/features/targets/data/untold-place-store';
import { resolveTargetOperationId } from '@/features/targets/domain/operation-target';
import type { HubBinding } from '@/features/targets/hardware/application/hub/hub-options';
import { TargetHardwarePersistenceBridge } from '@/features/targets/hardware/application/persistence/hardware-persistence-bridge';
import type {
  TargetHardwareGameContext,
  TargetStateRecord,
} from '@/features/targets/hardware/application/persistence/hit-records';
import { TargetHubController } from '@/features/targets/hardware/application/target-hub-controller';
import { BleTargetHubClient } from '@/features/targets/hardware/data/client/ble-target-hub-client';
import { SharedPreferencesTargetFallStore } from '@/features/targets/hardware/data/evidence/target-fall-store';
import { SharedPreferencesTargetSourceShotEvidenceStore } from '@/features/targets/hardware/data/evidence/target-source-shot-evidence-store';
import { TargetFirmwareCatalogClient } from '@/features/targets/hardware/data/firmware/target-firmware-catalog-client';
import { SharedPreferencesTargetDemoSettingsStore } from '@/features/targets/hardware/data/target-demo-settings-store';
import { SharedPreferencesTargetPlacementStore } from '@/features/targets/hardware/data/target-placement-store';
import { BleTargetHubTransport } from '@/features/targets/hardware/data/transport/ble-target-hub-transport';
import {
  hubSerial,
  type TargetOperationAuditEvent,
  TargetSourceShotEvidence,
  UtcMicrosecondClock,
} from '@/features/targets/hardware/domain';
import type { FilePicker } from '@/platform/ports';
import type { RunScope } from '../run-scope';

const closeWithinMs = 15_000;
const auditWaitsMs = [0, 40, 160];

interface TargetsNeeds {
  readonly run: RunScope;
  /** See `runtimeKey`. */
  readonly key: string;
  readonly organizationId: string;
  readonly locationId: string;
  readonly fleet: MultiKeloFleetController;
  readonly outbox: RangeOutboxService | undefined;
}

interface Games {
  readonly orchestrator: RangeGameOrchestrator;
  readonly laneGames: RangeLaneGamesController;
}

type RetainedShot = Pick<
  TargetSourceShotEvidence,
  'event' | 'gameId' | 'gameLaneId' | 'serverDeviceId' | 'shotOwnershipKey'
>;
type ClosedCapture = Parameters<SharedPreferencesTargetSourceShotEvidenceStore['markSourceCaptureClosed']>[0];

class GameHits extends ChangeNotifier implements HitCounting {
  readonly isCounting: (gameId: string) => boolean;

  constructor(isCounting: (gameId: string) => boolean) {
    super();
    this.isCounting = isCounting;
  }

  readonly changed = () => this.notifySoon();
}

/** The targets of one location: their structure on the server, the hub that moves them, and the way of hits to the server. */
export class LocationTargets {
  readonly management: TargetManagementController;
  readonly hub: TargetHubController;
  readonly places: UntoldPlaces;
  readonly demoSettings: SharedPreferencesTargetDemoSettingsStore;
  /** Whether a game's result is final. */
  readonly hits: HitCounting;
  /** Firmware may come from a file. */
  readonly files: FilePicker;
  private readonly needs: TargetsNeeds;
  private readonly evidence: SharedPreferencesTargetSourceShotEvidenceStore;
  private readonly bridge: TargetHardwarePersistenceBridge;
  private readonly ids = new ClientIdGenerator();
  private outbox: RangeOutboxService | undefined;
  private games: Games | undefined;
  private areGamesRestored = false;
  private closing: Promise<void> | undefined;

  constructor(needs: TargetsNeeds) {
    const { run, key, organizationId, locationId, fleet, outbox } = needs;
    const { platform, session } = run;
    this.needs = needs;
    this.outbox = outbox;
    this.files = platform.files;
    this.management = new TargetManagementController({ ...platform, session, organizationId, locationId, outbox });
    this.hub = this.createHub();
    this.places = new UntoldPlaces({
      hub: this.hub,
      structure: this.management,
      store: new UntoldPlaceStore(platform.openPreferences, {
        organization_id: organizationId,
        location_id: locationId,
      }),
    });
    this.demoSettings = new SharedPreferencesTargetDemoSettingsStore(platform.openPreferences);
    this.evidence = new SharedPreferencesTargetSourceShotEvidenceStore({
      scopeKey: key,
      open: platform.openPreferences,
      mayHaveHub: () => !this.management.layout || this.hubSerials().size > 0,
    });
    const hits = new GameHits((gameId) => this.evidence.holds(gameId));
    this.hits = hits;
    this.hub.correlationNews.listen(hits.changed);
    this.bridge = new TargetHardwarePersistenceBridge({
      controller: this.hub,
      evidenceStore: this.evidence,
      fallStore: new SharedPreferencesTargetFallStore({ scopeKey: key, open: platform.openPreferences }),
      authoritativeLayout: () => this.management.layout,
      resolveGameContext: (event) => this.gameOf(event),
      sourceShotProcessed: (event) => fleet.isSourceShotProcessed(event.transportDeviceId, event.captureKey),
      sourceCaptureClosedAt: ({ captureKey }) => this.evidence.sourceCaptureClosedAt(captureKey),
      sourcesTerminal: () => this.areAllGamesOver(),
      persistTargetState: (event) => this.queueState(event),
      persistTargetHit: (gameId, hit) => this.queueHit(gameId, hit),
    });
  }

  private createHub(): TargetHubController {
    const { run, fleet } = this.needs;
    const { platform, session, maintenanceGate, pairingQuestions } = run;
    const { serverClock } = session;
    const hubSerialBindingRequired = () => this.hubSerials().size > 0;
    const transport = new BleTargetHubTransport({
      ble: platform.ble,
      pairingQuestions,
      hubSerialBindingRequired,
      isBoardPeripheral: (id) => fleet.devices.some((board) => board.id === id),
      resumeBoardFleet: () => fleet.resume(),
    });
    return new TargetHubController({
      ...this.binding(),
      client: new BleTargetHubClient(transport),
      clock: new UtcMicrosecondClock(() => serverClock.nowUtc()),
      serverClockAvailable: () => serverClock.quality !== 'unavailable',
      serverClockUncertaintyUs: () => serverClock.estimatedUncertaintyUs ?? Number.POSITIVE_INFINITY,
      maintenanceGate,
      firmwareCatalog: new TargetFirmwareCatalogClient(new UpdateServer(platform.http, __UPDATE_ORIGIN__)),
      targetBootWord: __TARGET_BOOT_WORD__,
      placements: new SharedPreferencesTargetPlacementStore(platform.openPreferences),
      placing: (board) => this.places.note(board),
      externalBleBusy: () => fleet.firmwareUpdateInProgress,
      recordTargetOperation: (event) => this.queueOperation(event),
    });
  }

  /** Any structure of this location does, also while a newer one is being loaded or cannot be. */
  private binding(): HubBinding {
    const hubSerialBindingRequired = () => this.hubSerials().size > 0;
    return {
      hubSerialBindingRequired,
      hubBindingReady: () => this.management.layout !== undefined,
      hubBindingErrorText: () => {
        const { state, errorMessage = 'Повторите загрузку структуры.' } = this.management;
        return state === 'error' ? `Не удалось загрузить структуру мишеней этой точки. ${errorMessage}` : undefined;
      },
      reloadHubBinding: async () => {
        if (this.management.state !== 'loading') await this.management.load();
      },
      hubSerialAllowed: (serial) => !hubSerialBindingRequired() || this.hubSerials().has(hubSerial(serial)),
    };
  }

  private hubSerials(): ReadonlySet<string> {
    const cabinets = this.management.layout?.cabinets ?? [];
    return new Set(cabinets.map((cabinet) => hubSerial(cabinet.controllerReference)).filter((serial) => serial !== ''));
  }

  // --- Its life

  connectGames(games: Games): void {
    this.games = games;
    const changed = () => {
      this.hub.notifyHubBindingChanged();
      this.bridge.onEvidenceChanged();
    };
    for (const source of [this.management, games.orchestrator, games.laneGames]) source.listen(changed);
  }

  async start(): Promise<void> {
    const { fleet, run } = this.needs;
    this.hub.pairingCompletedEvents.listen(run.pairingNotices.add);
    this.hub.attachSourceShotEvents(fleet.sourceShotEvents);
    this.bridge.start();
    await this.restoreEvidence();
    await this.places.start();
    if (this.management.state === 'idle') await this.management.load();
    this.hub.start();
  }

  /** `succeeded`: from now on it can be said whether all games are over. */
  async gamesRestored(succeeded: boolean): Promise<void> {
    await this.restoreEvidence();
    this.areGamesRestored = succeeded;
    this.bridge.onEvidenceChanged();
  }

  attachOutbox(outbox: RangeOutboxService): void {
    this.outbox = outbox;
    this.management.attachOutbox(outbox);
    this.bridge.onEvidenceChanged();
  }

  /** The server is there. Somebody else may have hung targets elsewhere meanwhile. */
  async refresh(): Promise<void> {
    this.hub.serverIsBack();
    if (this.management.state === 'idle') return;
    await this.management.load();
    await this.places.tell();
  }

  /** The console is in front again: perhaps the hub is, too. */
  resume(): void {
    if (!this.hub.session) unawaited(this.hub.retryNow(), 'look for the target hub again');
  }

  /** Completes when the radio is free for another location's hub. */
  close(): Promise<void> {
    this.closing ??= this.closeNow();
    return this.closing;
  }

  private async closeNow(): Promise<void> {
    const settled = this.bridge.dispose();
    this.places.dispose();
    this.management.dispose();
    try {
      await withTimeout(Promise.all([this.hub.shutdown(), settled]), closeWithinMs);
    } catch (error) {
      logFailure('fully close the previous Target Hub', error);
    }
  }

  private async restoreEvidence(): Promise<void> {
    try {
      await this.bridge.restoreDurableEvidence();
    } catch (error) {
      logFailure('restore durable target correlation evidence', error);
    }
  }

  // --- What the games tell

  readonly evidenceOfGames = {
    retainTargetSourceShot: (shot: RetainedShot) => this.retain(shot),
    markTargetSourceCaptureClosed: (capture: ClosedCapture) => this.closeCapture(capture),
  };

  private async retain(shot: RetainedShot): Promise<void> {
    const savedAtUtc = this.needs.run.session.serverClock.nowUtc();
    await this.evidence.put(new TargetSourceShotEvidence({ ...shot, savedAtUtc, sourceCaptureClosedAtUtc: undefined }));
  }

  private async closeCapture(capture: ClosedCapture): Promise<void> {
    await this.evidence.markSourceCaptureClosed(capture);
    unawaited(
      this.restoreEvidence().then(() => this.bridge.onEvidenceChanged()),
      'settle the hits of a game',
    );
  }

  private gameOf({ transportDeviceId }: KeloSourceShotEvent): TargetHardwareGameContext | undefined {
    const board = this.needs.fleet.devices.find(({ id }) => id === transportDeviceId);
    const deviceId = board && this.games?.laneGames.serverDeviceFor(board)?.id;
    if (!board || deviceId === undefined) return undefined;
    for (const game of [this.games?.laneGames.gameForDevice(board), this.games?.orchestrator]) {
      const lane = game?.activeGame?.lanes.find((one) => one.deviceId === deviceId);
      if (game?.activeGame && lane) return { gameId: game.activeGame.game.id, gameLaneId: lane.id };
    }
    return undefined;
  }

  private areAllGamesOver(): boolean {
    const { games } = this;
    if (!this.areGamesRestored || !games) return false;
    const { phase, isBusy, isEmergencyStopRunning, isHardwareRecoveryPending } = games.orchestrator;
    const isStill = (phase === 'idle' || phase === 'finished') && !isBusy && !isEmergencyStopRunning;
    return isStill && !isHardwareRecoveryPending && !games.laneGames.hasActiveGames;
  }

  // --- What goes to the server

  private get scope() {
    const { organizationId, locationId } = this.needs;
    return { organizationId, locationId };
  }

  /** Where events go: none once the location is left. */
  private get queue(): RangeOutboxService | undefined {
    return this.closing ? undefined : this.outbox;
  }

  private queueState(event: TargetStateRecord): Promise<boolean> {
    const eventAt = parseUtcMilliseconds(event.event_at, 'event_at');
    const entry = { ...this.scope, clientEventId: event.client_event_id, event, eventAt };
    return this.queueOnce((queue) => queue.enqueueTargetState(entry));
  }

  private queueHit(gameId: string, hit: TargetHit): Promise<boolean> {
    return this.queueOnce((queue) => queue.enqueueTargetHit({ ...this.scope, gameId, hit }));
  }

  /** After a restart the hub tells its last movements again, and the clocks give them another time: they stand already. */
  private async queueOnce(enqueue: (queue: RangeOutboxService) => Promise<unknown>): Promise<boolean> {
    const { queue } = this;
    if (!queue) return false;
    await enqueue(queue).catch((error) => {
      if (!(error instanceof OutboxKeyReusedError)) throw error;
    });
    return true;
  }

  private async queueOperation(operation: TargetOperationAuditEvent): Promise<void> {
    const eventAt = this.needs.run.session.serverClock.nowUtc();
    const clientEventId = this.ids.nextEventId();
    const targetId = resolveTargetOperationId(this.management.layout, operation);
    const event = operation.toRequestJson({ clientEventId, eventAt, targetId });
    let failure: unknown;
    for (const waitMs of auditWaitsMs) {
      if (waitMs > 0) await sleep(waitMs);
      if (!this.queue) return;
      try {
        await this.queue.enqueueTargetOperation({ ...this.scope, clientEventId, event, eventAt });
        return;
      } catch (error) {
        failure = error;
      }
    }
    throw failure;
  }
}
