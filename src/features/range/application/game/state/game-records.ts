import { refusal } from '@/core/api';
import { StateError } from '@/core/errors';
import { logFailure, unawaited } from '@/core/log';
import { OutboxKeyReusedError } from '@/core/sync/entry';
import type { Instant } from '@/core/time/instant';
import { RangeOfflineGameError, type ShotEvent } from '@/features/range/domain';
import type { GameCollaborators, GameOutbox } from '../collaborators';
import { RangeShotTelemetryRecorder } from '../shots/recorder/shot-telemetry-recorder';

type Shot = Parameters<GameOutbox['enqueueShot']>[0] & { readonly event: ShotEvent };

/** Where the records of a game go: into this console's own store of games, or into the queue towards the server. */
export class GameRecords {
  private readonly collaborators: GameCollaborators;
  private queue: GameOutbox | undefined;
  /** Without an ownership key nothing can be stored, so there is no recorder and no game. */
  readonly recorder: RangeShotTelemetryRecorder | undefined;

  constructor(collaborators: GameCollaborators, outbox: GameOutbox | undefined, now: () => Instant) {
    this.collaborators = collaborators;
    this.queue = outbox;
    const { operations, ownershipKey, retainTargetSourceShot, shotCheckpointStore, offlineGameGateway } = collaborators;
    if (ownershipKey === undefined) return;
    const hasPlace = offlineGameGateway !== undefined || outbox !== undefined;
    this.recorder = new RangeShotTelemetryRecorder({
      ...operations.scope,
      shotOwnershipKey: ownershipKey,
      now,
      retainTargetSourceShot,
      checkpointStore: shotCheckpointStore,
      sink: hasPlace ? (shot) => this.store(shot) : undefined,
    });
  }

  get outbox(): GameOutbox | undefined {
    return this.queue;
  }

  /** Shots can be stored from now on. */
  attach(outbox: GameOutbox): void {
    this.queue = outbox;
    this.recorder?.attachSink((shot) => this.store(shot));
  }

  get isRecording(): boolean {
    return this.recorder?.isRecording === true;
  }

  requireRecorder(): RangeShotTelemetryRecorder {
    if (!this.recorder?.isRecording) throw new StateError('Локальная очередь выстрелов ещё не готова');
    return this.recorder;
  }

  /** The game lives on this console, the server does not know it yet. */
  isLocal(gameId: string): boolean {
    return this.collaborators.offlineGameGateway?.ownsGame(gameId) === true;
  }

  /** Somebody else may deliver the local game now; nobody waits for it. */
  announceLocal(): void {
    unawaited(this.collaborators.onLocalGameQueued(), 'start offline game synchronization');
  }

  /** A board that counts its sessions wrongly gives shots the ids of earlier ones. They must not hold up a game for ever. */
  private async store(shot: Shot): Promise<void> {
    try {
      await this.hand(shot);
    } catch (error) {
      if (!isOfAnotherShot(error)) throw error;
      logFailure('store a shot under the id of another one', error);
    }
  }

  private async hand(shot: Shot): Promise<void> {
    if (this.isLocal(shot.gameId)) {
      try {
        await this.collaborators.offlineGameGateway?.appendShot({ event: shot.event, gameId: shot.gameId });
        return;
      } catch (error) {
        // The server has got the game meanwhile, and knows it by this id, too.
        if (!isHandedOver(error)) throw error;
      }
    }
    if (!this.queue) {
      throw refusal('local_queue_unavailable', 'Локальная очередь статистики ещё не готова.');
    }
    await this.queue.enqueueShot(shot);
  }
}

function isOfAnotherShot(error: unknown): boolean {
  return (
    error instanceof OutboxKeyReusedError || (error instanceof RangeOfflineGameError && error.code === 'event_conflict')
  );
}

function isHandedOver(error: unknown): boolean {
  return error instanceof RangeOfflineGameError && error.code === 'game_not_recording';
}
