/*
 * Provides a game, board shots and a recorder for shot recording, over a disk and a queue kept in
 * memory. A recorder's checkpoint writes, queued shots and evidence all pass through one step
 * counter, which can cut the run off at a chosen point. A test makes a recorder, sets the limit
 * with endAfter, waits for the death, then makes another recorder on the same bench to see what it
 * recovers.
 */
import { messageOf } from '@/core/errors';
import { sameJson } from '@/core/json';
import { type Instant, instantFromMs } from '@/core/time/instant';
import { KeloSourceShotCapture, KeloSourceShotEvent } from '@/features/devices/domain';
import { bleId } from '@/platform/ports';
import { MemoryPreferences } from '@/platform/sim/memory/stores';
import type { CheckpointJournalOptions } from '../application/game/shots/recorder/checkpoint-journal';
import {
  type RangeShotTelemetryReading,
  RangeShotTelemetryRecorder,
} from '../application/game/shots/recorder/shot-telemetry-recorder';
import { SharedPreferencesRangeShotCheckpointStore } from '../data/shot-checkpoint-store';
import { RangeGameDetail, RangeServerGame, RangeServerGameLane, type ShotEvent } from '../domain';

export const startedAt = instantFromMs(Date.UTC(2025, 0, 15, 9));
/**
 * Instants count microseconds: at(100) is startedAt plus 100,000.
 */
export const at = (ms: number) => (startedAt + ms * 1000) as Instant;

/** One game with a lane for each device. */
export function playedGame(devices: readonly string[] = ['d1'], lane: object = {}, id = '7'): RangeGameDetail {
  // Lanes are numbered in the order of the devices, so d1 and d2 get l1 and l2. The fields of lane
  // go last and into every lane, so an id given there would be shared by them all.
  return new RangeGameDetail({
    game: RangeServerGame.fromJson({
      id,
      status: 'running',
      finish_rule: 'first_limit',
      started_at: '2025-01-15T09:00Z',
    }),
    lanes: devices.map((deviceId, index) =>
      RangeServerGameLane.fromJson({
        id: `l${index + 1}`,
        lane_number: index + 1,
        status: 'running',
        device_id: deviceId,
        serial_number: `S-${deviceId}`,
        display_name: deviceId,
        ...lane,
      }),
    ),
  });
}

/** A board's memory as it is read: the instants are estimated anew after each restart of the console. */
export function sourceShot(sequence: number, own: Partial<KeloSourceShotEvent> = {}): KeloSourceShotEvent {
  // Shot 3 occurs 300 ms after the start and is received at 340 ms. Fields in own win, but nothing
  // is derived from them anew.
  return new KeloSourceShotEvent({
    transportDeviceId: bleId('ble-1'),
    deviceIdentity: 'CHIP-1',
    bootId: '00000000000000AB',
    sessionId: 3,
    sequence,
    deviceTicks: BigInt(sequence) * 1000n,
    tickHz: 1000,
    odoTotal: sequence,
    source: 'gearSensor',
    occurredAt: at(sequence * 100),
    receivedAt: at(sequence * 100 + 40),
    clockUncertaintyUs: 900,
    clockModelId: 1,
    serverClockAnchored: true,
    ...own,
  });
}

export const newSession = new KeloSourceShotCapture({ ...sourceShot(1), nextSequence: 1 });

/** A tablet's disk and queue, which outlive each recorder. Every step on them can be the last one of a run. */
export class ShotBench {
  readonly preferences = new MemoryPreferences();
  readonly shots: ShotEvent[] = [];
  readonly evidence: string[] = [];
  /** Fails the next calls of the sink. */
  sinkFailures = 0;
  evidenceFails = false;
  /**
   * Milliseconds after startedAt. The recorder's time moves only when this is changed.
   */
  nowMs = 0;
  steps = 0;
  private endsAfter = Number.POSITIVE_INFINITY;

  private died = () => {};

  /** The console dies after so many more steps. */
  endAfter(steps: number): Promise<void> {
    // Await the returned promise, not the recorder's work: work cut off by the limit never
    // settles.
    this.steps = 0;
    this.endsAfter = steps;
    return new Promise((resolve) => {
      this.died = resolve;
    });
  }

  recorder(own: Partial<CheckpointJournalOptions> = {}): RangeShotTelemetryRecorder {
    // This lifts the limit of the run before, so endAfter has to be called after it. Calls that
    // already hang stay so.
    this.endsAfter = Number.POSITIVE_INFINITY;
    const store = new SharedPreferencesRangeShotCheckpointStore(this.preferences.open);
    return new RangeShotTelemetryRecorder({
      organizationId: 'o',
      locationId: 'l',
      shotOwnershipKey: 'owner',
      now: () => at(this.nowMs),
      checkpointStore: {
        // Reads are not steps, so they neither count nor hang.
        load: (...of) => store.load(...of),
        replace: (...of) => this.step(() => store.replace(...of)),
        delete: (...of) => this.step(() => store.delete(...of)),
      },
      sink: ({ event }) => this.step(async () => this.take(event)),
      retainTargetSourceShot: ({ event }) =>
        this.step(async () => {
          // Unlike sinkFailures this does not run out: it fails each call until it is set back.
          if (this.evidenceFails) throw new Error('No room for evidence.');
          this.evidence.push(event.captureKey);
        }),
      ...own,
    });
  }

  /** Like the queue: the same again is fine, the same id with other content never. */
  private take(event: ShotEvent): void {
    // It throws before the shot is stored, so a repeated call finds no trace of the failed one.
    if (this.sinkFailures > 0) {
      this.sinkFailures -= 1;
      throw new Error('The disk is full.');
    }
    const known = this.shots.find(({ clientEventId }) => clientEventId === event.clientEventId);
    if (!known) this.shots.push(event);
    else if (!sameJson(known.toJson(), event.toJson())) throw new Error('The key was reused.');
  }

  /** Two ways to die at each step: before it takes effect, and before anybody hears of it. */
  private async step<T>(work: () => Promise<T>): Promise<T> {
    // With endAfter(0) the first work never runs. With endAfter(1) it runs, but its caller hears
    // nothing. Work that throws skips the second check and so counts once.
    if (this.isOver()) return this.never();
    const result = await work();
    return this.isOver() ? this.never() : result;
  }

  private isOver(): boolean {
    this.steps += 1;
    return this.steps > this.endsAfter;
  }

  private never(): Promise<never> {
    this.died();
    return new Promise(() => undefined);
  }

  get indexes(): readonly number[] {
    return this.shots.map(({ shotIndex }) => shotIndex);
  }
}

export function reading(own: Partial<RangeShotTelemetryReading>): RangeShotTelemetryReading {
  return { observedAt: startedAt, sourceRamAvailable: false, ...own };
}

export function failureText(work: Promise<unknown>): Promise<string | undefined> {
  return work.then(() => undefined, messageOf);
}
