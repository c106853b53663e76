import { RangeApiException } from '@/core/api';
import { Epoch, SerialQueue, SingleFlight, type Work } from '@/core/async';
import { StateError } from '@/core/errors';
import type { Instant } from '@/core/time/instant';
import type { RangeServerClock } from '@/core/time/server-clock';
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import type { KeloDeviceSnapshot, KeloSourceShotCapture, KeloSourceShotEvent } from '@/features/devices/domain';
import type { RangeOutboxService } from '@/features/offline/application/outbox-service';
import {
  ClientIdGenerator,
  type GameDisplayTimer,
  type RangeActiveGameRuntimeState,
  type RangeActiveGameStores,
  type RangeGameDetail,
  type RangeGameDraft,
  type RangeShotCheckpointStore,
  type RangeShotTelemetryMode,
} from '@/features/range/domain';
import type { Clock } from '@/platform/ports';
import type { RangeOperationsController } from '../operations-controller';
import type { RangeOfflineGameGateway } from './offline-game-gateway';
import { GameOperations, type RangeGameOperationGate } from './operation-gate';
import type { RetainTargetSourceShot } from './shots/recorder/shot-journal';
import type { RangeShotTelemetryRecorder } from './shots/recorder/shot-telemetry-recorder';

export type RangePlayPhase =
  | 'idle'
  | 'preflight'
  | 'creating'
  | 'blocking'
  | 'countdown'
  | 'running'
  | 'paused'
  | 'finishing'
  | 'finished'
  | 'error';

export function isLaunchPhase(phase: RangePlayPhase): boolean {
  return ['preflight', 'creating', 'blocking', 'countdown'].includes(phase);
}

/** What one board is armed with: 1 to 254, or 255 for no limit of that kind; never both 255. */
export interface HardwareLane {
  readonly bleId: string;
  readonly shots: number;
  readonly timeSeconds: number;
  readonly semiAutomaticOnly: boolean;
}

export interface LaunchConfiguration {
  /** In the order of the draft. */
  readonly lanes: readonly HardwareLane[];
  /** By the id of the server's device record. */
  readonly bleIdsByDevice: ReadonlyMap<string, string>;
}

export type GameFleet = Pick<
  MultiKeloFleetController,
  | 'devices'
  | 'listen'
  | 'startGame'
  | 'stopGame'
  | 'blockWhenReached'
  | 'addLimitAllowance'
  | 'sourceShotEvents'
  | 'prepareSourceShotCapture'
  | 'currentSourceShotCapture'
  | 'drainSourceShotBuffer'
  | 'pendingSourceShotEvents'
  | 'confirmSourceShotProcessed'
  | 'finishSourceShotCapture'
  | 'abandonSourceShotCapture'
>;

export type GameServer = Pick<
  RangeOperationsController,
  | 'scope'
  | 'state'
  | 'session'
  | 'devices'
  | 'isUsingCachedDevices'
  | 'activeMutation'
  | 'gameModes'
  | 'canOperateGames'
  | 'canPerformServerMutations'
  | 'pendingResolutionForSerial'
  | 'createGame'
  | 'startGame'
  | 'pauseGame'
  | 'resumeGame'
  | 'finishGame'
  | 'cancelGame'
  | 'loadGameDetail'
  | 'loadGameDetailInBackground'
>;

/** The durable queue towards the server. */
export type GameOutbox = Pick<
  RangeOutboxService,
  | 'enqueueShot'
  | 'enqueueRequest'
  | 'synchronize'
  | 'hasPendingTransition'
  | 'findNeedsAttentionRequest'
  | 'discardNeedsAttention'
>;

export type QueuedTransition = Parameters<GameOutbox['enqueueRequest']>[0];

export type MarkTargetSourceCaptureClosed = (capture: {
  readonly gameId: string;
  readonly shotOwnershipKey: string;
  readonly closedAtUtc: Instant;
}) => Promise<void>;

export interface GameCollaborators {
  readonly activeGameStore: RangeActiveGameStores;
  readonly shotCheckpointStore: RangeShotCheckpointStore;
  readonly fleet: GameFleet;
  /** Without one only the server's games can be played. */
  readonly offlineGameGateway?: RangeOfflineGameGateway | undefined;
  readonly onLocalGameQueued: () => Promise<void>;
  /** Shared by all games of the location. */
  readonly serverGate: RangeGameOperationGate;
  readonly operations: GameServer;
  /** Names all that the game stores; without one no game can start. */
  readonly ownershipKey?: string | undefined;
  readonly serverClock: Pick<RangeServerClock, 'nowUtc'>;
  readonly clock: Pick<Clock, 'monotonicUs'>;
  readonly markTargetSourceCaptureClosed: MarkTargetSourceCaptureClosed;
  readonly retainTargetSourceShot: RetainTargetSourceShot;
  readonly idGenerator?: ClientIdGenerator;
  /** Refuses by failing while boards must stay blocked. */
  readonly hardwareArmGuard?: (() => void) | undefined;
}

/**
 * Procedures that others start without waiting for them: a shot that cannot be stored stops the game, a stopped game
 * is retried. Tied together by the orchestrator, so that the modules need not import each other in circles.
 */
export interface BackgroundProcedures {
  /** Its failure is recorded as the game's error. */
  emergencyStop(reason: string): void;
  /** Finishes the game when its limits ran out. */
  checkLimits(): void;
  /** Retries a pending recovery once the game's boards are ready. */
  retryRecovery(): void;
}

export type RestoredTerminalAction = 'pause' | 'finish' | 'cleanup';

/** The shots that boards keep in their memory, and how far they were read. */
export class SourceShotState {
  /** By server device; fixed for the whole game. */
  readonly telemetryModes = new Map<string, RangeShotTelemetryMode>();
  /** Bluetooth ids of the boards whose shots are read from their memory. */
  readonly captureBoards = new Set<string>();
  /** By server device, as the checkpoints know them after a restart. */
  readonly expectedCaptures = new Map<string, KeloSourceShotCapture>();
  /** By server device, as last bound to the recorder. */
  readonly boundCaptures = new Map<string, KeloSourceShotCapture>();
  /** Sessions were opened on the boards and may need closing. */
  prepared = false;
  /** Arriving shots are stored. */
  active = false;
  /** The game is from an earlier run, and its boards may hold shots that nobody has read since. */
  isLeftUnread = false;
  /** Shots on their way to the disk, so that none is taken up twice. */
  readonly queuedKeys = new Set<string>();
  /** Those that the next write takes along. */
  readonly waiting: KeloSourceShotEvent[] = [];
  readonly writes = new SerialQueue();
  readonly retries = new SingleFlight<void>();

  forget(): void {
    this.telemetryModes.clear();
    this.captureBoards.clear();
    this.expectedCaptures.clear();
    this.boundCaptures.clear();
    this.prepared = false;
    this.active = false;
  }
}

/** Boards or the end of a game that still wait for a safe moment. */
export interface HardwareRecovery {
  pending: boolean;
  reason: string | undefined;
  /** A retry may run the next time all boards of the game are ready. */
  retryArmed: boolean;
  restoredAction: RestoredTerminalAction | undefined;
  /** After the clean-up nothing of the game stays on the screen. */
  forgetToIdle: boolean;
}

/** The time in which a one-lane game that ran out may still be corrected. */
export interface CorrectionWindow {
  deadline: Instant | undefined;
  timer: ReturnType<typeof setTimeout> | undefined;
  /** No window opens for this game. */
  closed: boolean;
}

/** The state of one game, which its procedures share. */
export class GameContext {
  readonly collaborators: GameCollaborators;
  readonly ids: ClientIdGenerator;
  readonly operations: GameOperations;
  /** A start's mark dies with the start or the orchestrator. */
  readonly launches = new Epoch();

  phase: RangePlayPhase = 'idle';
  /** A finished game stays until the next one begins. */
  activeGame: RangeGameDetail | undefined;
  activeDraft: RangeGameDraft | undefined;
  /** By the id of the server's device record, in the order of the lanes. */
  bleIdsByDevice: ReadonlyMap<string, string> = new Map();
  displayTimer: GameDisplayTimer | undefined;
  ticker: ReturnType<typeof setInterval> | undefined;
  countdownRemainingMs = 0;
  errorMessage: string | undefined;
  pauseRequested = false;
  emergencyStopRunning = false;
  /** The boards stand at 0/0 because this game stopped them: their counters say nothing about its limits. */
  boardsLocked = false;

  /** A start that failed with boards that may be armed: in this run the fleet blocks them. */
  startLeftToFleet: string | undefined;

  outbox: GameOutbox | undefined;
  recorder: RangeShotTelemetryRecorder | undefined;
  runtimeState: RangeActiveGameRuntimeState | undefined;
  readonly runtimeWrites = new SerialQueue();
  readonly sourceShots = new SourceShotState();
  readonly recovery: HardwareRecovery = {
    pending: false,
    reason: undefined,
    retryArmed: true,
    restoredAction: undefined,
    forgetToIdle: false,
  };
  readonly correction: CorrectionWindow = { deadline: undefined, timer: undefined, closed: false };
  readonly automaticFinish = { running: false, failed: false };
  openAllowanceEdits = 0;
  /** Its end is on its way: neither the local store nor the server will take anything else of this game. */
  endingGameId: string | undefined;
  /** Ends that the server has not confirmed, by game and action: a repeat sends the same again. */
  readonly unconfirmedEnds = new Map<string, QueuedTransition>();
  readonly scoreboardRefreshes = new SingleFlight<void>();
  readonly emergencyStops = new SingleFlight<void>();
  readonly restores = new SingleFlight<void>();
  readonly recoveryRetries = new SingleFlight<void>();

  readonly background: BackgroundProcedures;
  private readonly audience: { readonly disposed: boolean; notify(): void };

  constructor({
    collaborators,
    outbox,
    audience,
    background,
  }: {
    readonly collaborators: GameCollaborators;
    readonly outbox?: GameOutbox | undefined;
    readonly audience: { readonly disposed: boolean; notify(): void };
    readonly background: BackgroundProcedures;
  }) {
    this.collaborators = collaborators;
    this.ids = collaborators.idGenerator ?? new ClientIdGenerator();
    this.outbox = outbox;
    this.audience = audience;
    this.operations = new GameOperations(audience);
    this.background = background;
  }

  get disposed(): boolean {
    return this.audience.disposed;
  }

  /** Tells the screens. Silent after the end. */
  notify(): void {
    this.audience.notify();
  }

  /** Runs the body of an operation: one at a time, its failure shown and passed on. */
  exclusive<T>(work: Work<T>): Promise<T> {
    return this.operations.exclusive(async () => {
      this.errorMessage = undefined;
      this.notify();
      try {
        return await work();
      } catch (error) {
        this.recordError(error);
        this.notify();
        throw error;
      }
    });
  }

  /** A request to the range server, one at a time over all games of the location. */
  server<T>(request: Work<T>): Promise<T> {
    return this.collaborators.serverGate.run(request);
  }

  recordError(error: unknown): void {
    this.errorMessage = operatorMessage(error);
  }

  now(): Instant {
    return this.collaborators.serverClock.nowUtc();
  }

  /** A finished game only shows its result: its boards may serve the next one. */
  requireActiveGame(): RangeGameDetail {
    if (!this.activeGame || this.phase === 'finished') throw new StateError('Активная игра не найдена.');
    return this.activeGame;
  }

  requireCanOperateGames(): void {
    if (this.collaborators.operations.canOperateGames) return;
    throw new RangeApiException({
      code: 'forbidden',
      message: 'Недостаточно прав для управления игрой.',
      statusCode: 403,
    });
  }

  /** The game can only be ended, though its end has failed so far. */
  get isEnding(): boolean {
    return this.activeGame !== undefined && this.activeGame.game.id === this.endingGameId;
  }

  /** The game lives on this console, the server does not know it yet. */
  ownsOffline(gameId: string): boolean {
    return this.collaborators.offlineGameGateway?.ownsGame(gameId) === true;
  }

  board(bleId: string | undefined): KeloDeviceSnapshot | undefined {
    return this.collaborators.fleet.devices.find(({ id }) => id === bleId);
  }

  boardOf(serverDeviceId: string): KeloDeviceSnapshot | undefined {
    return this.board(this.bleIdsByDevice.get(serverDeviceId));
  }

  recoveryDone(): void {
    Object.assign(this.recovery, {
      pending: false,
      reason: undefined,
      retryArmed: true,
      restoredAction: undefined,
      forgetToIdle: false,
    } satisfies HardwareRecovery);
  }

  recoveryPending(reason: string, { retryArmed = false } = {}): void {
    Object.assign(this.recovery, { pending: true, reason, retryArmed });
  }
}

/** Errors of the system speak to the operator; all others are for the log. */
function operatorMessage(error: unknown): string {
  if (error instanceof RangeApiException || error instanceof StateError) return error.message;
  return 'Не удалось выполнить операцию с игрой.';
}
