import { tryAll } from '@/core/async';
import { StateError } from '@/core/errors';
import { logFailure } from '@/core/log';
import type { Instant } from '@/core/time/instant';
import type { KeloSourceShotEvent } from '@/features/devices/domain';
import {
  type RangeGameDetail,
  type RangeServerGameLane,
  RangeShotCheckpoint,
  type RangeShotCheckpointStore,
  type ShotEvent,
} from '@/features/range/domain';
import type { ShotReadings } from './counter-reading';
import { LaneDraft } from './drafted-lane';

/** Completes when the shot is on disk. The same shot again is fine. */
export type ShotSink = (shot: {
  readonly organizationId: string;
  readonly locationId: string;
  readonly gameId: string;
  readonly event: ShotEvent;
}) => Promise<void>;

/** Keeps a shot for the targets' hits that may belong to it. */
export type RetainTargetSourceShot = (shot: {
  readonly event: KeloSourceShotEvent;
  readonly gameId: string;
  readonly gameLaneId: string;
  readonly serverDeviceId: string;
  readonly shotOwnershipKey: string;
}) => Promise<void>;

export interface CheckpointJournalOptions {
  readonly organizationId: string;
  readonly locationId: string;
  readonly shotOwnershipKey: string;
  readonly now: () => Instant;
  readonly checkpointStore: RangeShotCheckpointStore;
  readonly sink?: ShotSink | undefined;
  readonly retainTargetSourceShot: RetainTargetSourceShot;
}

/**
 * The checkpoints of one game, in memory and on disk. Shots are added to drafts and committed together: the disk first
 * gets the finished shots as pending batches, then the sink gets the shots. That they have left is written with the
 * next change only: until then a crash hands them over once more, which the sink knows.
 */
export class CheckpointJournal {
  sink: ShotSink | undefined;
  closed = false;
  private readonly options: CheckpointJournalOptions;
  private gameId: string | undefined;
  /** By lane id, in the order of the lanes. */
  private lanes: ReadonlyMap<string, RangeShotCheckpoint> = new Map();
  private readonly drafts = new Map<string, LaneDraft>();
  /** The disk is behind; nothing that matters after a crash is missing there. */
  private unsaved = false;

  constructor(options: CheckpointJournalOptions) {
    this.options = options;
    this.sink = options.sink;
  }

  now(): Instant {
    return this.options.now();
  }

  requireNotClosed(): void {
    if (this.closed) throw new StateError('Регистратор выстрелов уже закрыт.');
  }

  requireOpen(): void {
    if (this.closed || !this.sink) throw new StateError('Локальное хранилище статистики ещё не готово.');
  }

  // --- The game

  async open(detail: RangeGameDetail, readings: ShotReadings = new Map()): Promise<void> {
    this.requireOpen();
    if (this.gameId !== detail.game.id || this.lanes.size === 0) await this.prepare(detail, readings);
  }

  /** Lanes that were counted before go on where they stood. */
  async prepare(detail: RangeGameDetail, readings: ShotReadings): Promise<void> {
    const stored = new Map((await this.load(detail.game.id)).map((known) => [known.gameLaneId, known]));
    const checkpoints = detail.lanes.map((lane) => {
      const known = stored.get(lane.id);
      return known?.deviceId === lane.deviceId ? known : this.beginLane(detail, lane, readings);
    });
    await this.options.checkpointStore.replace(this.options.shotOwnershipKey, detail.game.id, checkpoints);
    this.adopt(detail.game.id, checkpoints);
  }

  async beginAnew(detail: RangeGameDetail, readings: ShotReadings): Promise<void> {
    await this.options.checkpointStore.delete(this.options.shotOwnershipKey, detail.game.id);
    await this.prepare(detail, readings);
  }

  /** After a restart: hands over what was on its way. */
  async recover(gameId: string): Promise<void> {
    const checkpoints = await this.load(gameId);
    if (!this.sink && checkpoints.some(({ pendingBatch }) => pendingBatch)) {
      throw new StateError('Локальное хранилище статистики недоступно для восстановления.');
    }
    this.adopt(gameId, checkpoints);
    for (const checkpoint of checkpoints) await this.handOver(checkpoint);
  }

  /** Fails, and keeps the document, when shots in it cannot be handed over. */
  async forget(gameId: string): Promise<void> {
    await this.recover(gameId);
    await this.options.checkpointStore.delete(this.options.shotOwnershipKey, gameId);
    this.adopt(undefined, []);
  }

  /** As the disk has them. */
  async load(gameId: string): Promise<readonly RangeShotCheckpoint[]> {
    await this.commit();
    await this.save();
    return this.options.checkpointStore.load(this.options.shotOwnershipKey, gameId);
  }

  private adopt(gameId: string | undefined, checkpoints: readonly RangeShotCheckpoint[]): void {
    this.gameId = gameId;
    this.lanes = new Map(checkpoints.map((checkpoint) => [checkpoint.gameLaneId, checkpoint]));
    this.unsaved = false;
  }

  private beginLane({ game }: RangeGameDetail, lane: RangeServerGameLane, readings: ShotReadings): RangeShotCheckpoint {
    const reading = readings.get(lane.deviceId);
    return new RangeShotCheckpoint({
      gameId: game.id,
      gameLaneId: lane.id,
      deviceId: lane.deviceId,
      nextShotIndex: lane.shotsCount + 1,
      telemetryMode: reading && (reading.sourceRamAvailable ? 'sourceRamV2' : 'legacyOdo'),
      lastTotalShots: reading?.odometer,
      lastRemainingShots: reading?.remainingShots,
      lastRemainingTimeSeconds: reading?.remainingTimeSeconds,
      updatedAt: this.now(),
    });
  }

  // --- Lanes

  /** The checkpoint of the lane that is played with the device, all its shots handed over. */
  async laneOf(detail: RangeGameDetail, serverDeviceId: string): Promise<LaneDraft> {
    await this.open(detail);
    const [lane, ...others] = detail.lanes.filter(({ deviceId }) => deviceId === serverDeviceId);
    const draft = lane && others.length === 0 ? await this.draft(lane.id) : undefined;
    if (!draft) throw new StateError('Устройство не связано ровно с одним рубежом этой игры.');
    return draft;
  }

  shotsOf(serverDeviceId: string): number {
    const lane = [...this.lanes.values()].find(({ deviceId }) => deviceId === serverDeviceId);
    return lane ? (lane.pendingBatch ?? lane).nextShotIndex - 1 : 0;
  }

  /** A lane to add shots to. Whatever it still had on its way leaves first. */
  async draft(laneId: string): Promise<LaneDraft | undefined> {
    const open = this.drafts.get(laneId);
    if (open) return open;
    const checkpoint = this.lanes.get(laneId);
    if (!checkpoint) return undefined;
    const draft = new LaneDraft(await this.handOver(checkpoint));
    this.drafts.set(laneId, draft);
    return draft;
  }

  /** The draft itself, or a new one when it cannot take so many more. */
  async withRoom(draft: LaneDraft, shots: number): Promise<LaneDraft> {
    if (draft.hasRoom(shots)) return draft;
    await this.commit();
    return (await this.draft(draft.next.gameLaneId)) ?? draft;
  }

  // --- Durability

  /** Completes when all drafted shots are durable. For all lanes together the checkpoints cost one write. */
  async commit(): Promise<void> {
    const drafts = [...this.drafts.values()].filter(({ hasChanged }) => hasChanged);
    this.drafts.clear();
    if (drafts.length === 0) return;
    const checkpoints = drafts.map((draft) => draft.checkpoint(this.now()));
    if (drafts.some(({ mustBeStored }) => mustBeStored)) await this.store(checkpoints);
    else this.note(checkpoints);
    const [failure] = await tryAll(
      checkpoints.map((checkpoint) => () => this.handOver(checkpoint)),
      'parallel',
    );
    if (failure) throw failure;
  }

  /** What was not committed is counted again from the boards. */
  dropDrafts(): void {
    this.drafts.clear();
  }

  /** Brings the disk up to date. */
  async save(): Promise<void> {
    if (this.unsaved) await this.store([]);
  }

  /** In memory only when it is on disk. */
  private async store(changed: readonly RangeShotCheckpoint[]): Promise<void> {
    if (this.gameId === undefined) return;
    const lanes = this.lanesWith(changed);
    await this.options.checkpointStore.replace(this.options.shotOwnershipKey, this.gameId, [...lanes.values()]);
    this.lanes = lanes;
    this.unsaved = false;
  }

  private note(changed: readonly RangeShotCheckpoint[]): void {
    this.lanes = this.lanesWith(changed);
    this.unsaved = true;
  }

  private lanesWith(changed: readonly RangeShotCheckpoint[]): ReadonlyMap<string, RangeShotCheckpoint> {
    const lanes = new Map(this.lanes);
    for (const checkpoint of changed) lanes.set(checkpoint.gameLaneId, checkpoint);
    return lanes;
  }

  /** Gives the lane without its pending shots. A failure leaves them where they are, for the next time. */
  private async handOver(checkpoint: RangeShotCheckpoint): Promise<RangeShotCheckpoint> {
    const { pendingBatch, gameId } = checkpoint;
    const { sink, options } = this;
    if (!pendingBatch || !sink) return checkpoint;
    const { organizationId, locationId } = options;
    // All at once and in their order, so that the sink can store them together.
    const [failure] = await tryAll(
      pendingBatch.events.map((event) => () => sink({ organizationId, locationId, gameId, event })),
      'parallel',
    );
    if (failure) throw failure;
    await this.retain(checkpoint, pendingBatch.sourceEvents);
    const done = checkpoint.withoutPendingBatch();
    this.note([done]);
    return done;
  }

  /** The shots themselves are safe by now: losing what belongs to the targets must not stop a game. */
  private async retain(
    { gameId, gameLaneId, deviceId }: RangeShotCheckpoint,
    events: readonly KeloSourceShotEvent[],
  ): Promise<void> {
    const { retainTargetSourceShot, shotOwnershipKey } = this.options;
    const failures = await tryAll(
      events.map(
        (event) => () =>
          retainTargetSourceShot({ event, gameId, gameLaneId, serverDeviceId: deviceId, shotOwnershipKey }),
      ),
      'parallel',
    );
    for (const failure of failures) logFailure('keep a shot for the hits of targets', failure);
  }
}
