import { BoundedMap, SerialQueue, sleep } from '@/core/async';
import { StateError } from '@/core/errors';
import type { Instant } from '@/core/time/instant';
import type { OpenPreferences } from '@/platform/ports';
import {
  evidenceKey,
  type TargetCorrelationFinalizationPlan,
  type TargetCorrelationRecoveryState,
  type TargetSourceShotEvidence,
} from '../../domain';
import {
  byAge,
  decodeEvidence,
  type EvidenceDocument,
  type EvidenceItems,
  emptyEvidence,
  encodeEvidence,
} from './evidence-document';

const capacity = 4096;
const mostCrowdedOut = 2 * capacity;
const maxFinalizedKeys = 8192;
/** Each group of shots costs a write of everything: the more there is, the longer the next group is collected. */
const restMsPerShot = 1 / 16;
const shortestRestMs = 10;

/** Shots that were given in one turn or while the store was busy: they are written together. */
interface Batch {
  readonly shots: TargetSourceShotEvidence[];
  /** Gives those for which there was no room. */
  readonly written: Promise<ReadonlySet<TargetSourceShotEvidence>>;
}

/**
 * Keeps the shots of one location until it is known which of them hit a target, and what is being settled, so that a
 * restart loses neither. It only helps the statistics: no shot and no game may depend on it.
 */
export class SharedPreferencesTargetSourceShotEvidenceStore {
  private readonly key: string;
  private readonly open: OpenPreferences;
  private readonly mayHaveHub: () => boolean;
  private readonly queue = new SerialQueue();
  private batch: Batch | undefined;
  private document: EvidenceDocument | undefined;
  private restsUntilMs = 0;
  /** Closed shots that gave way to newer ones. While the console runs they can still be settled. */
  private readonly crowdedOut = new BoundedMap<string, TargetSourceShotEvidence>(mostCrowdedOut);

  /** `mayHaveHub`: false once the location's targets are known and none hangs on a hub, so that nothing can be hit. */
  constructor(options: { scopeKey: string; open: OpenPreferences; mayHaveHub: () => boolean }) {
    this.key = `kelo.target-source-evidence.v1.${evidenceKey(options.scopeKey, 'scopeKey')}`;
    this.open = options.open;
    this.mayHaveHub = options.mayHaveHub;
  }

  async put(shot: TargetSourceShotEvidence): Promise<void> {
    if (!shot.event.serverClockAnchored) throw new StateError('Only server-clock-anchored shots may be retained');
    if (!this.mayHaveHub()) return;
    this.batch ??= this.startBatch();
    this.batch.shots.push(shot);
    const refused = await this.batch.written;
    if (refused.has(shot)) throw new StateError(`Target source-shot evidence capacity (${capacity}) is exhausted`);
  }

  async markSourceCaptureClosed(capture: {
    readonly gameId: string;
    readonly shotOwnershipKey: string;
    readonly closedAtUtc: Instant;
  }): Promise<void> {
    const shotOwnershipKey = evidenceKey(capture.shotOwnershipKey, 'shotOwnershipKey');
    const gameId = evidenceKey(capture.gameId, 'gameId');
    const isOpen = (shot: TargetSourceShotEvidence) =>
      shot.gameId === gameId &&
      shot.shotOwnershipKey === shotOwnershipKey &&
      shot.sourceCaptureClosedAtUtc === undefined;
    await this.inTurn(async (document) => {
      const shots = [...document.items.values()];
      if (!shots.some(isOpen)) return;
      const items = byAge(shots.map((shot) => (isOpen(shot) ? shot.closedAt(capture.closedAtUtc) : shot)));
      await this.write({ ...document, items });
    });
  }

  /** Known at once, or not yet. */
  sourceCaptureClosedAt(captureKey: string): Instant | undefined {
    const shot = this.document?.items.get(captureKey) ?? this.crowdedOut.get(captureKey);
    return shot?.sourceCaptureClosedAtUtc;
  }

  /** Some shot of the game may still turn out to be a hit. */
  holds(gameId: string): boolean {
    for (const shot of this.document?.items.values() ?? []) if (shot.gameId === gameId) return true;
    return false;
  }

  load(): Promise<readonly TargetSourceShotEvidence[]> {
    return this.inTurn(async ({ items }) => [...items.values()]);
  }

  loadCorrelationState(): Promise<TargetCorrelationRecoveryState> {
    return this.inTurn(async ({ plan, finalizedSourceShotKeys, finalizedTransitionKeys }) => ({
      pendingPlan: plan,
      finalizedSourceShotKeys: new Set(finalizedSourceShotKeys),
      finalizedTransitionKeys: new Set(finalizedTransitionKeys),
    }));
  }

  /** The same plan may be staged again. */
  stageFinalizationPlan(plan: TargetCorrelationFinalizationPlan): Promise<void> {
    return this.inTurn(async (document) => {
      if (document.plan?.id === plan.id) return;
      if (document.plan) throw new StateError('Another Target correlation finalization is pending');
      const missing = [...plan.sourceShotKeys].filter((key) => !document.items.has(key));
      const brought = missing.flatMap((key) => this.crowdedOut.get(key) ?? []);
      if (brought.length < missing.length) {
        throw new StateError('Finalization plan references missing source evidence');
      }
      const items = brought.length > 0 ? byAge([...document.items.values(), ...brought]) : document.items;
      await this.write({ ...document, items, plan });
    });
  }

  /** Its shots have served; they and its transitions are never taken in again. */
  completeFinalizationPlan(id: string): Promise<void> {
    return this.inTurn(async (document) => {
      const { plan } = document;
      if (plan?.id !== id) throw new StateError('Target correlation finalization plan changed');
      await this.write({
        items: new Map([...document.items].filter(([key]) => !plan.sourceShotKeys.has(key))),
        plan: undefined,
        finalizedSourceShotKeys: newest(document.finalizedSourceShotKeys, plan.sourceShotKeys),
        finalizedTransitionKeys: newest(document.finalizedTransitionKeys, plan.transitionProvenanceKeys),
      });
      for (const key of plan.sourceShotKeys) this.crowdedOut.delete(key);
    });
  }

  private startBatch(): Batch {
    const shots: TargetSourceShotEvidence[] = [];
    const written = this.queue.run(async () => {
      const restMs = this.restsUntilMs - performance.now();
      if (restMs > shortestRestMs) await sleep(restMs);
      this.batch = undefined;
      return this.retain(await this.read(), shots);
    });
    return { shots, written };
  }

  private async retain(document: EvidenceDocument, shots: readonly TargetSourceShotEvidence[]) {
    const items = new Map(document.items);
    const leaving: TargetSourceShotEvidence[] = [];
    const refused = new Set<TargetSourceShotEvidence>();
    const wanted = shots.filter(({ key }) => !document.finalizedSourceShotKeys.has(key));
    for (const shot of wanted) {
      const { key } = shot;
      const oldest = items.size < capacity || items.has(key) ? undefined : dispensable(items, document.plan);
      if (oldest) {
        items.delete(oldest.key);
        leaving.push(oldest);
      }
      const closedAt = this.sourceCaptureClosedAt(key);
      if (items.size < capacity || items.has(key)) items.set(key, closedAt ? shot.closedAt(closedAt) : shot);
      else refused.add(shot);
    }
    if (wanted.length > refused.size) await this.write({ ...document, items: byAge(items.values()) });
    for (const shot of leaving) this.crowdedOut.set(shot.key, shot);
    return refused;
  }

  /** Later shots wait for their own turn, so that everything happens in the order of the calls. */
  private inTurn<T>(work: (document: EvidenceDocument) => Promise<T>): Promise<T> {
    this.batch = undefined;
    return this.queue.run(async () => work(await this.read()));
  }

  private async read(): Promise<EvidenceDocument> {
    if (this.document) return this.document;
    const stored = await (await this.open()).get(this.key);
    this.document = typeof stored === 'string' ? decodeEvidence(stored) : emptyEvidence;
    return this.document;
  }

  private async write(document: EvidenceDocument): Promise<void> {
    const isStored = await (await this.open()).set(this.key, encodeEvidence(document));
    if (!isStored) throw new StateError('Could not persist Target source-shot evidence');
    this.document = document;
    this.restsUntilMs = performance.now() + document.items.size * restMsPerShot;
  }
}

/** The oldest shot whose game is over and that is not being settled. */
function dispensable(items: EvidenceItems, plan: TargetCorrelationFinalizationPlan | undefined) {
  for (const shot of items.values()) {
    if (shot.sourceCaptureClosedAtUtc !== undefined && !plan?.sourceShotKeys.has(shot.key)) return shot;
  }
  return undefined;
}

function newest(known: ReadonlySet<string>, added: ReadonlySet<string>): ReadonlySet<string> {
  return new Set([...new Set([...known, ...added])].slice(-maxFinalizedKeys));
}
