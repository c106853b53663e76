import { StateError } from '@/core/errors';
import { type Broadcast, ChangeNotifier, type Unsubscribe } from '@/core/state';
import type { KeloSourceShotEvent } from '@/features/devices/domain';
import { type ShotTargetCorrelation, ShotTargetCorrelator, TimedShot, type TimedTargetTransition } from '../../domain';
import type { HubNews } from './hub-news';

const mostHeld = 4096;
const mostHeldInVain = 2 * mostHeld;
const mostFinalizedShots = 4096;
const mostFinalizedTransitions = 8192;
const mostUncertainUs = 75_000;

/**
 * The shots and the movements of targets that are not settled yet, and which belong together. Of shots it tells by
 * itself: eight lanes fire twenty in a second, and nothing else of the hub is different then.
 */
export class ShotCorrelation extends ChangeNotifier {
  private readonly news: HubNews;
  /** False: the location's targets hang on no hub, so that nothing can be hit. */
  private readonly mayHaveHub: () => boolean;
  private readonly correlator = new ShotTargetCorrelator();
  private readonly shots = new Map<string, KeloSourceShotEvent>();
  private readonly timed = new Map<string, TimedShot>();
  private held: TimedTargetTransition[] = [];
  private readonly finalizedShots = new Set<string>();
  private readonly finalizedTransitions = new Set<string>();
  private result: ShotTargetCorrelation | undefined;
  private unsubscribe: Unsubscribe | undefined;

  constructor(news: HubNews, mayHaveHub: () => boolean) {
    super();
    this.news = news;
    this.mayHaveHub = mayHaveHub;
  }

  /** By the key of the shot, in the order of their arrival. */
  get sourceShotEvents(): ReadonlyMap<string, KeloSourceShotEvent> {
    return this.shots;
  }

  get transitions(): readonly TimedTargetTransition[] {
    return this.held;
  }

  get shotCorrelation(): ShotTargetCorrelation {
    this.result ??= this.correlator.correlate(
      [...this.timed.values()].sort((a, b) => a.timeUs - b.timeUs),
      this.held,
    );
    return this.result;
  }

  attach(events: Broadcast<KeloSourceShotEvent>): void {
    this.unsubscribe?.();
    this.unsubscribe = events.listen(
      (event) => this.addShot(event),
      (error) => this.news.fail(error),
    );
  }

  override dispose(): void {
    this.unsubscribe?.();
    super.dispose();
  }

  /** A shot may come again: from its board, and from what is stored of it. */
  addShot(event: KeloSourceShotEvent): void {
    const key = event.captureKey;
    if (this.finalizedShots.has(key)) return;
    this.shots.set(key, event);
    if (!this.timed.has(key)) {
      this.timed.set(key, timedShot(event));
      this.result = undefined;
    }
    this.dropUseless();
    if (this.shots.size > mostHeld) {
      const full =
        'Target correlation source capacity is exhausted; finish or recover the active games before continuing';
      this.news.fail(new StateError(full));
    }
    this.notify();
  }

  /** A hub may tell of a movement again, and a restart finds some of them on disk. */
  addTransition(transition: TimedTargetTransition): void {
    const key = transition.provenanceKey;
    const isKnown = () =>
      this.finalizedTransitions.has(key ?? '') || this.held.some((one) => one.provenanceKey === key);
    if (key !== undefined && isKnown()) return;
    if (this.held.length >= mostHeld) {
      const full = 'Target correlation transition capacity is exhausted; no unresolved event was discarded';
      this.news.fail(new StateError(full));
    }
    this.held = [...this.held, transition];
    this.result = undefined;
  }

  /** Something better became known of their times. */
  retime(better: (transition: TimedTargetTransition) => TimedTargetTransition): void {
    const retimed = this.held.map(better);
    if (retimed.every((transition, index) => transition === this.held[index])) return;
    this.held = retimed;
    this.result = undefined;
  }

  /** They are of no more use: no shot can have caused them. */
  dropTransitions(transitions: ReadonlySet<TimedTargetTransition>): void {
    if (transitions.size === 0) return;
    this.held = this.held.filter((one) => !transitions.has(one));
    this.result = undefined;
  }

  finalize(sourceShotKeys: ReadonlySet<string>, transitions: ReadonlySet<TimedTargetTransition>): void {
    const before = this.shots.size + this.held.length + this.finalizedShots.size;
    for (const key of sourceShotKeys) this.forgetShot(key);
    for (const { provenanceKey } of transitions) {
      if (provenanceKey !== undefined) this.finalizedTransitions.add(provenanceKey);
    }
    this.dropTransitions(transitions);
    const hasChanged = before !== this.shots.size + this.held.length + this.finalizedShots.size;
    keepNewest(this.finalizedShots, mostFinalizedShots);
    keepNewest(this.finalizedTransitions, mostFinalizedTransitions);
    if (!hasChanged) return;
    this.result = undefined;
    this.notify();
  }

  /** As a restart finds them. */
  restoreFinalized(sourceShotKeys: ReadonlySet<string>, transitionKeys: ReadonlySet<string>): void {
    for (const key of sourceShotKeys) this.forgetShot(key);
    for (const key of transitionKeys) this.finalizedTransitions.add(key);
    this.held = this.held.filter(({ provenanceKey: key }) => key === undefined || !transitionKeys.has(key));
    this.result = undefined;
  }

  /**
   * A console may run for weeks. Shots that no hit can belong to are never settled, and without its hub no shot is: then
   * the oldest leave, too.
   */
  private dropUseless(): void {
    for (const [key, { serverClockAnchored }] of this.shots) {
      if (this.shots.size <= mostHeld) return;
      if (this.shots.size <= mostHeldInVain && serverClockAnchored && this.mayHaveHub()) continue;
      this.shots.delete(key);
      this.timed.delete(key);
      this.result = undefined;
    }
  }

  private forgetShot(key: string): void {
    this.finalizedShots.add(key);
    this.shots.delete(key);
    this.timed.delete(key);
  }
}

/** A shot whose time is not known well enough belongs to no hit. */
function timedShot(event: KeloSourceShotEvent): TimedShot {
  const { deviceIdentity, bootId, sessionId, sequence, occurredAt, clockUncertaintyUs } = event;
  const isTimed = event.serverClockAnchored && clockUncertaintyUs <= mostUncertainUs;
  return new TimedShot({
    deviceIdentity,
    bootId,
    sessionId,
    sequence,
    timeUs: occurredAt,
    uncertaintyUs: isTimed ? clockUncertaintyUs : Number.POSITIVE_INFINITY,
  });
}

function keepNewest(keys: Set<string>, most: number): void {
  for (const key of keys) {
    if (keys.size <= most) return;
    keys.delete(key);
  }
}
