/*
 * Turns a target's movement into a state record, and a match of shot and movement into a
 * `TargetHit`. Both carry the same block of evidence about the hub, the target and its clock,
 * built in one place. Their ids are derived from the keys of the shot and the movement, so telling
 * either again repeats its id.
 */
import { formatUtcMilliseconds, type Instant } from '@/core/time/instant';
import { ClientIdGenerator, physicalShotId, TargetHit } from '@/features/range/domain';
import {
  bootIdHex,
  correlationAlgorithm,
  type KeptShot,
  type ShotTargetMatch,
  type TimedTargetTransition,
} from '../../domain';

/** The same movement gives the same ids each time it is told, so nothing is counted twice. */
export function stateRecord(
  transition: TimedTargetTransition,
  at: Instant,
  target: { readonly id: string; readonly previousValue: string },
) {
  // Neither `at` nor the previous value goes into the id. A movement whose time is worked out anew
  // therefore keeps it.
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

/**
 * `shot` must be the kept form of `match.shot`: the ids and the lane are taken from it, the delay
 * and the confidence from the match, and nothing here compares the two.
 */
interface HitParts {
  readonly match: ShotTargetMatch;
  readonly shot: KeptShot;
  readonly targetId: string;
  readonly at: Instant;
}

/**
 * The delay is given twice, in whole milliseconds and in whole microseconds: 30,400 µs becomes 30
 * and 30400. The confidence is passed on as the match has it. `isCertain` doubles that of an
 * ambiguous match only for its own comparison, so 0.4 may count as 0.8 there and is still recorded
 * as 0.4.
 */
export function hitOf({ match, shot: { event, gameLaneId }, targetId, at }: HitParts): TargetHit {
  const { transition, delayUs, correlationConfidence } = match;
  const sourceShotKey = event.captureKey;
  const shotClientEventId = physicalShotId(event);
  return new TargetHit({
    clientEventId: ClientIdGenerator.stableEventId('kelo.target-hub.hit.v1', [sourceShotKey, transition.provenanceKey]),
    targetId,
    gameLaneId,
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
}

/**
 * Serial, journal epoch and firmware version are left out when unknown, since spreading `false`
 * adds no key. A missing boot id is written as that of 0 instead. The uncertainty is rounded up,
 * so that it is never stated smaller than it is: 55,000.2 µs becomes 55,001.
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
