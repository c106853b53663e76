/*
 * Builds the records that tell the server of a target's movement and of a hit. Both take their ids
 * from stable keys and carry the same block of hardware evidence, so a hit can be traced to its
 * movement. Nothing here keeps state. The time is worked out first by `movedAt` and passed in, so
 * a caller can hold back a movement that has no usable time.
 */
import { formatUtcMilliseconds, type Instant, instantFromUs } from '@/core/time/instant';
import type { KeloSourceShotEvent } from '@/features/devices/domain';
import { ClientIdGenerator, physicalShotId, type RangeTarget, TargetHit } from '@/features/range/domain';
import {
  bootIdHex,
  correlationAlgorithm,
  type ShotTargetMatch,
  TargetCorrelationFinalizationHit,
  type TimedTargetTransition,
} from '../../domain';

/** The game and the lane that a board's shot was fired in. */
export interface TargetHardwareGameContext {
  readonly gameId: string;
  readonly gameLaneId?: string | undefined;
}

export interface TargetStateRecord {
  readonly client_event_id: string;
  readonly event_at: string;
  readonly [key: string]: unknown;
}

/** Undefined where the clocks give no usable time. */
export function movedAt({ timeUs, uncertaintyUs }: TimedTargetTransition): Instant | undefined {
  // The upper bound is the largest time that a JavaScript date can hold, 8.64e15 ms, in
  // microseconds. An infinite uncertainty rules out even a time that looks fine. Fractions are cut
  // off: 1500.7 becomes 1500.
  const isTime = Number.isFinite(timeUs) && Number.isFinite(uncertaintyUs) && timeUs >= 0 && timeUs < 8.64e18;
  return isTime ? instantFromUs(Math.floor(timeUs)) : undefined;
}

/** The same movement gives the same ids each time it is told, so nothing is counted twice. */
export function stateRecord(
  transition: TimedTargetTransition,
  at: Instant,
  target: { readonly id: string; readonly previousValue: string },
): TargetStateRecord {
  // The id rests on the provenance key alone, not on the time or the target. A movement whose time
  // is worked out differently later therefore keeps its id.
  return {
    client_event_id: ClientIdGenerator.stableEventId('kelo.target-hub.state.v1', [transition.provenanceKey]),
    target_id: target.id,
    state_type: 'mechanical_state',
    previous_value: target.previousValue,
    new_value: stateWord(transition),
    event_at: formatUtcMilliseconds(at),
    payload: {
      ...evidenceOf(transition),
      actuator_driven: transition.actuatorDriven,
      hit_eligible: transition.isHitEligible,
    },
  };
}

export function stateWord({ raised }: TimedTargetTransition): string {
  return raised ? 'raised' : 'lowered';
}

interface HitParts {
  readonly match: ShotTargetMatch;
  readonly event: KeloSourceShotEvent;
  readonly target: RangeTarget;
  readonly context: TargetHardwareGameContext;
  /**
   * Passed apart from the match, where it may be undefined: the caller has checked it, and the
   * time as well.
   */
  readonly provenanceKey: string;
  readonly at: Instant;
}

export function hitOf({
  match,
  event,
  target,
  context,
  provenanceKey,
  at,
}: HitParts): TargetCorrelationFinalizationHit {
  const { transition, delayUs, correlationConfidence } = match;
  const sourceShotKey = event.captureKey;
  const shotClientEventId = physicalShotId(event);
  // The id joins shot and movement, so handing the same pair over again repeats it. The latency is
  // rounded to milliseconds, while the payload keeps microseconds: a delay of 12345 gives 12 here
  // and 12345 there.
  const hit = new TargetHit({
    clientEventId: ClientIdGenerator.stableEventId('kelo.target-hub.hit.v1', [sourceShotKey, provenanceKey]),
    targetId: target.id,
    gameLaneId: context.gameLaneId,
    shotClientEventId,
    eventAt: at,
    correlationMethod: 'nearestTime',
    correlationLatencyMs: Math.round(delayUs / 1000),
    correlationConfidence,
    payload: {
      ...evidenceOf(transition),
      source_shot_key: sourceShotKey,
      source_shot_client_event_id: shotClientEventId,
      source_device_identity: event.deviceIdentity,
      source_clock_uncertainty_us: event.clockUncertaintyUs,
      correlation_delay_us: Math.round(delayUs),
      correlation_confidence: correlationConfidence,
      correlation_algorithm: correlationAlgorithm,
    },
  });
  const keys = { sourceShotKey, transitionProvenanceKey: provenanceKey };
  return new TargetCorrelationFinalizationHit({ ...keys, gameId: context.gameId, hit });
}

/**
 * Optional fields are left out when unknown, not sent as undefined. The clock uncertainty is
 * rounded up, 10.2 to 11, so that the record never claims to be more exact than the measurement.
 */
function evidenceOf(transition: TimedTargetTransition): Readonly<Record<string, unknown>> {
  const { targetSerial, journalEpoch, firmwareVersion } = transition;
  return {
    source: 'kelo_target_hub',
    hub_serial: transition.hubSerial,
    hub_boot_id: bootIdHex(transition.hubBootId ?? 0),
    target_uid: transition.targetUid,
    ...(targetSerial !== undefined && { target_serial: targetSerial }),
    target_address: transition.address,
    target_event_sequence: transition.sequence,
    ...(journalEpoch !== undefined && { target_journal_epoch: journalEpoch }),
    target_sync_id: transition.syncId,
    target_local_time_us: String(transition.targetLocalUs),
    target_clock_uncertainty_us: Math.ceil(transition.uncertaintyUs),
    ...(firmwareVersion !== undefined && { firmware_version: firmwareVersion }),
  };
}
