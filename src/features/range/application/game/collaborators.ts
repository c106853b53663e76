import type { Instant } from '@/core/time/instant';
import type { RangeServerClock } from '@/core/time/server-clock';
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import type { RangeOutboxService } from '@/features/offline/application/outbox-service';
import type { ClientIdGenerator, RangeActiveGameStores, RangeShotCheckpointStore } from '@/features/range/domain';
import type { Clock } from '@/platform/ports';
import type { RangeOperationsController } from '../operations-controller';
import type { RangeOfflineGameGateway } from './offline-game-gateway';
import type { RangeGameOperationGate } from './operation-gate';
import type { RetainTargetSourceShot } from './shots/recorder/shot-journal';

/*
 * What a game needs of the rest of the console.
 */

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

/** Hears of every change. */
export interface GameAudience {
  readonly disposed: boolean;
  notify(): void;
}
