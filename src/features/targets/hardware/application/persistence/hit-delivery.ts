/*
 * Matches shots to target movements once play is over and hands over the resulting hits so that a
 * restart loses none. A pass first finishes a plan that is still open. Otherwise it goes from
 * barrier to fence to targets to plan, and a step that finds something missing ends the pass, so a
 * later pass starts again from the top. A plan is staged on disk, its hits are handed over, it is
 * completed on disk, and only then is the memory here and in the controller cleared. The restart
 * methods change the same maps as a pass, so the bridge runs both in one queue.
 */
import type { Instant } from '@/core/time/instant';
import type { KeloSourceShotEvent } from '@/features/devices/domain';
import { ClientIdGenerator } from '@/features/range/domain';
import {
  looseHardwareId,
  type ShotTargetMatch,
  TargetCorrelationFinalizationPlan,
  type TargetJournalFence,
  type TargetSourceShotEvidence,
  type TimedTargetTransition,
} from '../../domain';
import { FenceRequests } from './fence-requests';
import type { PersistenceOptions } from './hardware-persistence-bridge';
import { hitOf, movedAt, type TargetHardwareGameContext } from './hit-records';
import { isSameHardware, RecordedTargets } from './recorded-targets';
import type { StateDelivery } from './state-delivery';

/**
 * A match at exactly 0.7 still counts; one at 0.69 gives no hit, and its shot is settled as if
 * that match did not exist.
 */
const leastConfidence = 0.7;

/** All games are over, and these are their shots that are not settled yet. */
interface Barrier {
  /**
   * Built from the shot keys and their closing times, so another shot or another closing time
   * makes a new barrier, which needs a newer fence and starts the waiting time again.
   */
  readonly key: string;
  readonly shots: ReadonlyMap<string, KeloSourceShotEvent>;
}

/** What becomes of a match. `wait`: it is not proven yet. `unknown`: nobody knows the target, so waiting may be in vain. */
type Verdict =
  { readonly kind: 'none' | 'wait' | 'unknown' } | { readonly kind: 'hit'; readonly hit: ReturnType<typeof hitOf> };

/**
 * Settles which shots hit which targets, once no shot and no movement can be missing any more. What is settled is written
 * down before the first hit is handed over: a restart goes on where it was.
 */
export class HitDelivery {
  private readonly options: PersistenceOptions;
  private readonly states: StateDelivery;
  private readonly fences: FenceRequests;
  private readonly retained = new Set<string>();
  /**
   * Closing times read from disk, used when the session no longer knows when the capture of a shot
   * closed.
   */
  private readonly closedAt = new Map<string, Instant>();
  private readonly contexts = new Map<string, TargetHardwareGameContext>();
  private readonly settledShots = new Set<string>();
  private readonly settledMovements = new Set<string>();
  /** Shots at targets that the structure does not know: for them alone the hub is not searched again. */
  private inVain: ReadonlySet<string> = new Set();
  /**
   * Staged but not completed. While it is set, no other plan is made.
   */
  private plan: TargetCorrelationFinalizationPlan | undefined;

  constructor(options: PersistenceOptions, states: StateDelivery, changed: () => void) {
    this.options = options;
    this.states = states;
    this.fences = new FenceRequests(options, changed);
  }

  // --- What a restart finds

  resume(plan: TargetCorrelationFinalizationPlan | undefined): void {
    this.plan = plan;
  }

  /**
   * Marking the key as retained also protects its context: `captureContexts` would otherwise drop
   * it as long as the controller does not hold the shot.
   */
  restore(evidence: TargetSourceShotEvidence): void {
    const { key, gameId, gameLaneId, sourceCaptureClosedAtUtc } = evidence;
    this.retained.add(key);
    if (sourceCaptureClosedAtUtc !== undefined) this.closedAt.set(key, sourceCaptureClosedAtUtc);
    this.contexts.set(key, { gameId, gameLaneId });
  }

  dispose(): void {
    this.fences.reset();
  }

  // --- One pass

  async pass(): Promise<void> {
    const { controller } = this.options;
    this.captureContexts();
    // An open plan comes before the clock check and the barrier, because its hits are already
    // built and need neither. Planning anew beside it could settle the same shots in two plans.
    if (this.plan) {
      await this.settle(this.plan);
      return;
    }
    if (!controller.serverClockAvailable) return;
    const barrier = this.barrier();
    if (!barrier) {
      // Clears the timers too, so a barrier that comes back later gets its full waiting time and a
      // new fence.
      this.fences.reset();
      return;
    }
    const fence = this.fences.freshFor(barrier.key);
    if (!fence) {
      const isWorthwhile = [...barrier.shots.keys()].some((key) => !this.inVain.has(key));
      // Not awaited: the pass would otherwise keep its place in the queue while the hub is asked.
      // When the fence arrives, the `changed` callback starts another pass.
      if (isWorthwhile) void this.fences.request();
      return;
    }
    const targets = this.targetsWithin(fence);
    if (!targets) return;
    const plan = this.planFor(barrier, fence, targets);
    if (!plan) return;
    // If staging fails, `this.plan` stays unset and no hit has left yet, so the next pass simply
    // plans again.
    await this.options.evidenceStore.stageFinalizationPlan(plan);
    this.plan = plan;
    await this.settle(plan);
  }

  /** While the game is there: later nobody knows to whom a shot belonged. */
  private captureContexts(): void {
    const shots = this.options.controller.sourceShotEvents;
    for (const [key, event] of shots) {
      if (this.contexts.has(key)) continue;
      const context = this.options.resolveGameContext(event);
      if (context) this.contexts.set(key, context);
    }
    // Contexts of shots that the controller has dropped go too, or the map would grow with each
    // game.
    for (const key of this.contexts.keys()) {
      if (!shots.has(key) && !this.retained.has(key)) this.contexts.delete(key);
    }
  }

  private barrier(): Barrier | undefined {
    const { controller, sourcesTerminal, sourceCaptureClosedAt } = this.options;
    if (this.retained.size === 0 || !sourcesTerminal()) return undefined;
    const held = controller.sourceShotEvents;
    const shots = new Map<string, KeloSourceShotEvent>();
    const items: string[] = [];
    for (const key of this.retained) {
      const event = held.get(key);
      if (!event) {
        this.retained.delete(key);
        this.closedAt.delete(key);
        continue;
      }
      const closedAt = sourceCaptureClosedAt(event) ?? this.closedAt.get(key);
      // One shot whose capture has no closing time holds back the whole barrier, as its game could
      // still get shots.
      if (closedAt === undefined) return undefined;
      shots.set(key, event);
      // Sorted before joining, so the order in which shots were retained does not matter: a@1 and
      // b@2 give "a@1|b@2" either way.
      items.push(`${key}@${closedAt}`);
    }
    return shots.size > 0 ? { key: items.sort().join('|'), shots } : undefined;
  }

  /** Nothing while a target that may have been hit is missing from what the hub has told. A dead one is not waited for. */
  private targetsWithin(fence: TargetJournalFence): RecordedTargets | undefined {
    const { controller, authoritativeLayout } = this.options;
    const layout = authoritativeLayout();
    if (!layout) return undefined;
    const targets = new RecordedTargets(layout);
    const expected = targets.activeUids(fence.hubSerial);
    // With no active target recorded on this hub, "every target is covered" would be true of
    // nothing, so nothing is settled.
    if (expected.size === 0) return undefined;
    const isCovered = (uids: ReadonlySet<string>) => [...expected].every((uid) => uids.has(uid));
    if (isCovered(new Set([...fence.targetUids].map(looseHardwareId)))) return targets;
    // The missing targets are online and caught up by now, so the fence is merely too old. A newer
    // one is asked for instead of letting the patience run out.
    const heard = controller.orderedTargets.filter(({ online, journalCaughtUp }) => online && journalCaughtUp);
    if (isCovered(new Set(heard.map(({ identity }) => looseHardwareId(identity.uidHex))))) {
      this.fences.requireNewer();
      void this.fences.request();
      return undefined;
    }
    // Reading this getter also starts the timer that brings the next pass when the patience ends.
    // After that the plan is made without the targets still missing.
    return this.fences.isPatienceOver ? targets : undefined;
  }

  // --- What is settled

  private planFor(
    barrier: Barrier,
    fence: TargetJournalFence,
    targets: RecordedTargets,
  ): TargetCorrelationFinalizationPlan | undefined {
    const { controller } = this.options;
    const hits: ReturnType<typeof hitOf>[] = [];
    const heldShots = new Set<string>();
    const heldMovements = new Set<TimedTargetTransition>();
    const inVain = new Set<string>();
    for (const match of controller.shotCorrelation.matches) {
      const key = match.shot.captureKey;
      const verdict = this.judge(match, barrier, fence, targets);
      if (verdict.kind === 'hit') hits.push(verdict.hit);
      if (verdict.kind === 'unknown') inVain.add(key);
      // A held match keeps both its shot and its movement out of the plan, so that both are still
      // there for a later pass.
      if (verdict.kind === 'wait' || verdict.kind === 'unknown') {
        heldShots.add(key);
        heldMovements.add(match.transition);
      }
    }
    this.inVain = inVain;
    // Shots without any match stay in this list: they are settled as misses. If all shots are
    // held, there is no plan at all.
    const sourceShotKeys = [...barrier.shots.keys()].filter((key) => !heldShots.has(key));
    if (sourceShotKeys.length === 0) return undefined;
    const transitionProvenanceKeys = controller.transitions.flatMap((transition) => {
      const { provenanceKey } = transition;
      const isSettled =
        provenanceKey !== undefined &&
        this.states.isDelivered(provenanceKey) &&
        !heldMovements.has(transition) &&
        isWithin(fence, transition);
      return isSettled ? provenanceKey : [];
    });
    // The prefixes keep equal keys of different kinds apart, and sorting makes the id depend on
    // the contents alone. The same evidence planned again gives the same id.
    const parts = [
      ...sourceShotKeys.map((key) => `s:${key}`),
      ...transitionProvenanceKeys.map((key) => `t:${key}`),
      ...hits.map(({ hit }) => `h:${hit.clientEventId}`),
    ];
    const id = ClientIdGenerator.stableEventId('kelo.target-hub.finalization.v1', parts.sort());
    return new TargetCorrelationFinalizationPlan({ id, hits, sourceShotKeys, transitionProvenanceKeys });
  }

  /**
   * The order of the checks matters. Whatever rules a match out for good comes first and gives
   * `none`, which does not hold the shot. An unknown target comes next, then whatever time may
   * still bring: the fence, the delivered state, the context.
   */
  private judge(
    match: ShotTargetMatch,
    { shots }: Barrier,
    fence: TargetJournalFence,
    targets: RecordedTargets,
  ): Verdict {
    const { shot, transition, ambiguous, correlationConfidence } = match;
    const key = shot.captureKey;
    const event = shots.get(key);
    const isUncertain = ambiguous || correlationConfidence < leastConfidence || transition.actuatorDriven;
    if (!event || isUncertain) return { kind: 'none' };
    const target = targets.find(transition);
    if (!target) return { kind: 'unknown' };
    const { provenanceKey } = transition;
    const context = this.contexts.get(key);
    const isProven = event.serverClockAnchored && isWithin(fence, transition);
    if (provenanceKey === undefined || !context || !isProven || !this.states.isDelivered(provenanceKey)) {
      return { kind: 'wait' };
    }
    // The controller may still report a match whose shot or movement has already made a hit.
    // Neither may make a second one.
    if (this.settledShots.has(key) || this.settledMovements.has(provenanceKey)) return { kind: 'none' };
    const at = movedAt(transition);
    const isRecorded = this.retained.has(key) || this.options.sourceShotProcessed(event);
    if (!isRecorded || at === undefined) return { kind: 'wait' };
    return { kind: 'hit', hit: hitOf({ match, event, target, context, provenanceKey, at }) };
  }

  /** Each hit may be handed over again: the server knows it by its id. */
  private async settle(plan: TargetCorrelationFinalizationPlan): Promise<void> {
    const { controller, persistTargetHit, evidenceStore } = this.options;
    for (const { gameId, hit } of plan.hits) {
      // The plan stays open when a hit is refused, and the next pass starts again with its first
      // hit.
      if (!(await persistTargetHit(gameId, hit))) return;
    }
    // Completed on disk before anything is forgotten here. If this fails, the plan is still set
    // and is settled once more.
    await evidenceStore.completeFinalizationPlan(plan.id);
    for (const { sourceShotKey, transitionProvenanceKey } of plan.hits) {
      this.settledShots.add(sourceShotKey);
      this.settledMovements.add(transitionProvenanceKey);
    }
    for (const key of plan.sourceShotKeys) {
      this.retained.delete(key);
      this.closedAt.delete(key);
      this.contexts.delete(key);
    }
    this.plan = undefined;
    // The plan knows movements by key only, also after a restart, while the controller wants its
    // own transition objects.
    const settled = controller.transitions.filter(
      ({ provenanceKey }) => provenanceKey !== undefined && plan.transitionProvenanceKeys.has(provenanceKey),
    );
    controller.finalizeCorrelationEvidence(plan.sourceShotKeys, new Set(settled));
  }
}

/** Nothing that the hub has yet to tell can change what is known of this movement. */
function isWithin(fence: TargetJournalFence, transition: TimedTargetTransition): boolean {
  // A movement whose hub, boot or target is not known can never be shown to lie within a fence, so
  // its match keeps waiting.
  const { hubSerial, hubBootId, targetUid, provenanceKey } = transition;
  if (hubSerial === undefined || hubBootId === undefined || targetUid === undefined) return false;
  // A hub that has started anew does not come back to what was before, and a target that is gone tells no more.
  const isPast = hubBootId !== fence.hubBootId || !fence.targetUids.has(targetUid.toUpperCase());
  // Being past counts only for the fence's own hub. For example, a movement from boot 7 is within
  // a fence of boot 8 on the same hub, but one from another hub has to be covered by its key.
  return (
    (isPast && isSameHardware(hubSerial, fence.hubSerial)) ||
    (provenanceKey !== undefined && fence.covers({ hubSerial, hubBootId, targetUid, journalKey: provenanceKey }))
  );
}
