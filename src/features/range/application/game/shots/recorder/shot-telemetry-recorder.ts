import { SerialQueue, SharedTurn, type Work } from '@/core/async';
import { StateError } from '@/core/errors';
import { unawaited } from '@/core/log';
import type { KeloSourceShotCapture } from '@/features/devices/domain';
import { namesSourceSession, type RangeGameDetail, RangeShotTelemetryMode } from '@/features/range/domain';
import { CheckpointJournal, type CheckpointJournalOptions, type ShotSink } from './checkpoint-journal';
import { recordObservation, type ShotObservation } from './counted-shots';
import { type ShotReadings, sameCounters } from './counter-reading';
import { addExhaustedShots } from './exhausted-shots';
import { addSourceShot, bindCapture, type SourceShot } from './recorded-source-shots';

export type { RangeShotTelemetryReading } from './counter-reading';

type Refusal = { readonly error: unknown };

/**
 * Turns what the boards of a game tell into shots without gaps in their numbers, and hands each to the sink once it
 * can no longer be lost. One operation runs at a time; shots and readings that arrive meanwhile are recorded together.
 */
export class RangeShotTelemetryRecorder {
  private readonly queue = new SerialQueue();
  private readonly journal: CheckpointJournal;
  private readonly observations = this.sharedTurn((items: readonly ShotObservation[]) =>
    this.recordObservations(items),
  );
  private readonly sourceShots = this.sharedTurn((items: readonly SourceShot[]) => this.recordSourceShots(items));
  private failure: Refusal | undefined;
  /** The readings up to which everything is recorded. */
  private observed: ShotObservation | undefined;

  constructor(options: CheckpointJournalOptions) {
    this.journal = new CheckpointJournal(options);
  }

  /** There is a place for shots to go. */
  get isRecording(): boolean {
    return !this.journal.closed && this.journal.sink !== undefined;
  }

  /** Something could not be recorded, and nothing was since. */
  get hasFailed(): boolean {
    return this.failure !== undefined;
  }

  attachSink(sink: ShotSink): void {
    if (!this.journal.closed) this.journal.sink = sink;
  }

  dispose(): void {
    this.journal.closed = true;
  }

  // --- The game

  prepareGame({
    detail,
    readings,
  }: {
    readonly detail: RangeGameDetail;
    readonly readings: ShotReadings;
  }): Promise<void> {
    return this.inTurn(async () => {
      this.journal.requireOpen();
      await this.journal.prepare(detail, readings);
      this.observed = undefined;
      this.failure = undefined;
    });
  }

  /** In place of checkpoints that cannot be read. From here on the boards' counters tell of the shots. */
  async countAnew({ detail, readings }: { readonly detail: RangeGameDetail; readonly readings: ShotReadings }) {
    await this.inTurn(() => this.journal.beginAnew(detail, readings));
    for (const { deviceId } of detail.lanes) {
      await this.bindTelemetryMode({ detail, mode: 'legacyOdo', serverDeviceId: deviceId });
    }
  }

  /** Once decided, a lane keeps its mode. */
  bindTelemetryMode({
    detail,
    mode,
    serverDeviceId,
  }: {
    readonly detail: RangeGameDetail;
    readonly mode: RangeShotTelemetryMode;
    readonly serverDeviceId: string;
  }): Promise<void> {
    return this.inTurn(async () => {
      const lane = await this.journal.laneOf(detail, serverDeviceId);
      const { telemetryMode } = lane.next;
      if (telemetryMode !== undefined && telemetryMode !== mode) {
        const decided = RangeShotTelemetryMode.toWire(telemetryMode);
        throw new StateError(`Источник телеметрии рубежа уже зафиксирован как ${decided}.`);
      }
      if (mode === 'legacyOdo' && namesSourceSession(lane.next)) {
        throw new StateError('Рубеж с сохранённой RAM-сессией Palvex нельзя перевести на ODO.');
      }
      if (telemetryMode === undefined) lane.move({ telemetryMode: mode });
      await this.journal.commit();
    });
  }

  /** By server device, as they are stored. */
  loadTelemetryModes(gameId: string): Promise<ReadonlyMap<string, RangeShotTelemetryMode>> {
    return this.inTurn(async () => {
      this.journal.requireNotClosed();
      const lanes = await this.journal.load(gameId);
      return new Map(
        lanes.flatMap(({ deviceId, telemetryMode }) => (telemetryMode ? [[deviceId, telemetryMode] as const] : [])),
      );
    });
  }

  hasShots(gameId: string): Promise<boolean> {
    return this.inTurn(async () => (await this.journal.load(gameId)).some(({ nextShotIndex }) => nextShotIndex > 1));
  }

  /** Recorded of the lane, over the whole game that is open now. */
  shotsOf(serverDeviceId: string): number {
    return this.journal.shotsOf(serverDeviceId);
  }

  /** After a restart: hands over the shots that were on their way. */
  recoverPendingBatches(gameId: string): Promise<void> {
    return this.inTurn(async () => {
      this.journal.requireNotClosed();
      await this.journal.recover(gameId);
    });
  }

  /** The game has ended. Its checkpoints are deleted unless they hold shots that still cannot be handed over. */
  forgetGame(gameId: string): Promise<void> {
    return this.queue.run(() => this.journal.forget(gameId));
  }

  /** Completes when all that was asked for until now is durable; fails when something is not. */
  async drain(): Promise<void> {
    await this.inTurn(() => this.journal.save());
    if (this.failure) throw this.failure.error;
  }

  // --- Shots

  /** Completes at once. A failure shows in `hasFailed` and `drain`; the next reading makes up for it. */
  observe(observation: ShotObservation): void {
    if (this.isRecording && this.hasNews(observation)) {
      unawaited(this.observations.add(observation), 'record the counters of a game');
    }
  }

  /** Completes when the shot is durable, also when it was before. */
  async recordSourceShot(shot: SourceShot): Promise<void> {
    const refusal = await this.sourceShots.add(shot);
    if (refusal) throw refusal.error;
  }

  /** The session in the board's memory that the lane's shots come from, with the place in it that is durable. */
  loadSourceCapture({
    gameId,
    serverDeviceId,
  }: {
    readonly gameId: string;
    readonly serverDeviceId: string;
  }): Promise<KeloSourceShotCapture | undefined> {
    return this.inTurn(async () => {
      this.journal.requireNotClosed();
      const lanes = await this.journal.load(gameId);
      return lanes.find(({ deviceId }) => deviceId === serverDeviceId)?.sourceCapture;
    });
  }

  bindSourceCapture(binding: Parameters<typeof bindCapture>[1]): Promise<void> {
    return this.inTurn(async () => {
      await bindCapture(this.journal, binding);
      await this.journal.commit();
    });
  }

  /** Gives how many shots were missing. Refused where nobody can know: that loses no shot, and no game waits for it. */
  recoverExhaustedSourceTail(tail: Parameters<typeof addExhaustedShots>[1]): Promise<number> {
    return this.queue.run(async () => {
      const recovered = await this.whole(() => addExhaustedShots(this.journal, tail));
      await this.remembered(() => this.journal.commit());
      if (recovered > 0) this.failure = undefined;
      return recovered;
    });
  }

  /** Boards report far more often than their counters change. */
  private hasNews({ detail, readings }: ShotObservation): boolean {
    return (
      this.failure !== undefined ||
      this.observed?.detail.game.id !== detail.game.id ||
      !sameCounters(readings, this.observed.readings)
    );
  }

  private async recordObservations(observations: readonly ShotObservation[]): Promise<readonly undefined[]> {
    let followed = this.observed?.detail.game.id;
    for (const observation of observations) {
      const { id } = observation.detail.game;
      await recordObservation(this.journal, observation, { isFirst: followed !== id });
      followed = id;
    }
    await this.journal.commit();
    this.observed = observations.at(-1);
    this.failure = undefined;
    return [];
  }

  /** A refused shot does not take the others with it. */
  private async recordSourceShots(shots: readonly SourceShot[]): Promise<readonly (Refusal | undefined)[]> {
    const outcomes: (Refusal | undefined)[] = [];
    let recorded = false;
    for (const shot of shots) {
      try {
        recorded = (await addSourceShot(this.journal, shot)) || recorded;
        outcomes.push(undefined);
      } catch (error) {
        outcomes.push({ error });
      }
    }
    await this.journal.commit();
    if (recorded) this.failure = undefined;
    this.failure = outcomes.findLast((refusal) => refusal !== undefined) ?? this.failure;
    return outcomes;
  }

  private sharedTurn<In, Out>(work: (items: readonly In[]) => Promise<readonly Out[]>): SharedTurn<In, Out> {
    return new SharedTurn(this.queue, (items) => this.remembered(() => work(items)));
  }

  private inTurn<T>(work: Work<T>): Promise<T> {
    return this.queue.run(() => this.remembered(work));
  }

  private async remembered<T>(work: Work<T>): Promise<T> {
    try {
      return await this.whole(work);
    } catch (error) {
      this.failure = { error };
      throw error;
    }
  }

  /** Nothing of it is left when it fails. */
  private async whole<T>(work: Work<T>): Promise<T> {
    try {
      return await work();
    } catch (error) {
      this.journal.dropDrafts();
      throw error;
    }
  }
}
