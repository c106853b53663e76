import type { Instant } from '@/core/time/instant';
import type { RangeServerClock } from '@/core/time/server-clock';
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import type {
  ClientIdGenerator,
  RangeActiveGameStores,
  RangeServerGame,
  RangeServerGameLane,
  RangeShotCheckpointStore,
  ShotEvent,
} from '@/features/range/domain';
import type { Clock } from '@/platform/ports';
import type { RangeOperationsController } from '../operations-controller';
import type { RangeOfflineGameGateway } from './offline-game-gateway';
import type { RangeGameOperationGate } from './operation-gate';
import type { RetainTargetSourceShot } from './shots/recorder/checkpoint-journal';

/*
 * What a game needs of the rest of the console.
 */

export type GameFleet = Pick<
  MultiKeloFleetController,
  | 'devices'
  | 'listen'
  | 'reach'
  | 'isInDoubt'
  | 'startGame'
  | 'stopGame'
  | 'blockWhenReached'
  | 'blockAfterRestart'
  | 'ensureBlocked'
  | 'stopElsewhere'
  | 'isHeard'
  | 'mayBeElsewhere'
  | 'addLimitAllowance'
  | 'sourceShotEvents'
  | 'prepareSourceShotCapture'
  | 'currentSourceShotCapture'
  | 'drainSourceShotBuffer'
  | 'pendingSourceShotEvents'
  | 'confirmSourceShotProcessed'
  | 'finishSourceShotCapture'
  | 'abandonSourceShotCapture'
  | 'shotsStoredUntilUs'
  | 'readLeftShots'
  | 'keepForGames'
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
  | 'mayBeOnline'
  | 'pendingResolutionForSerial'
  | 'createGame'
  | 'startGame'
  | 'pauseGame'
  | 'resumeGame'
  | 'finishGame'
  | 'cancelGame'
  | 'loadGameDetail'
  | 'loadGameDetailInBackground'
  | 'showEndedGame'
>;

/** A change that the server learns of later; `clientId` lets it recognise a repeat. */
export interface QueuedTransition {
  readonly action: string;
  readonly clientId: string;
  readonly eventAt: Instant;
  readonly body: Readonly<Record<string, unknown>>;
}

interface QueuedShot {
  readonly organizationId: string;
  readonly locationId: string;
  readonly gameId: string;
  readonly event: ShotEvent;
}

/** The durable queue towards the server. What was enqueued is on disk and arrives in the order of its game. */
export interface GameOutbox {
  enqueueShot(shot: QueuedShot): Promise<unknown>;
  enqueueRequest(request: QueuedTransition): Promise<{ readonly id: number }>;
  /** Delivers what waits and tells by their ids what the server has now. */
  synchronize(): Promise<{ readonly deliveredIds: ReadonlySet<number>; readonly duplicateIds: ReadonlySet<number> }>;
  hasPendingTransition(game: Omit<QueuedShot, 'event'>): Promise<boolean>;
  /** Shots that the server will never take. */
  countRefusedShots(game: Omit<QueuedShot, 'event'>): Promise<number>;
  /** The request, when the server has refused it. */
  findNeedsAttentionRequest(
    request: Pick<QueuedTransition, 'action' | 'clientId'>,
  ): Promise<{ readonly id: number; readonly lastErrorCode?: string } | undefined>;
  discardNeedsAttention(ids: readonly number[]): Promise<void>;
  /** `lacksRight`: the person had no right to end the game. */
  refusedEnds(
    location: Pick<QueuedShot, 'organizationId' | 'locationId'>,
  ): Promise<readonly { readonly id: number; readonly gameId: string; readonly lacksRight: boolean }[]>;
  /** Hands refused requests over once more. */
  sendAgain(ids: readonly number[]): Promise<void>;
}

/** It is away, and may still hold shots of the game that is about to be over. */
export interface UnreadGun {
  readonly game: RangeServerGame;
  readonly lane: RangeServerGameLane;
  /** Under which the game has stored how far the shots were read. */
  readonly ownershipKey: string;
  readonly found: (shots: number) => void;
}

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
  readonly retainTargetSourceShot: RetainTargetSourceShot;
  /** Completes when it is on disk. */
  readonly keepUnreadGun?: (gun: UnreadGun) => Promise<void>;
  readonly idGenerator?: ClientIdGenerator;
  /** Refuses by failing while boards must stay blocked. */
  readonly hardwareArmGuard?: (() => void) | undefined;
}

/** Hears of every change. */
export interface GameAudience {
  readonly disposed: boolean;
  notify(): void;
}
