import { ChangeNotifier } from '@/core/state';
import { middleOf, type TimeSpan } from '@/core/time/device-clock';
import type { KeloSourceShotEvent } from '@/features/devices/domain';
import {
  type ClearHit,
  clearClocksUs,
  correlatorSettings,
  doubtOf,
  type KeptShot,
  longestDelayUs,
  RangeHabits,
  type ShotTargetCorrelation,
  ShotTargetCorrelator,
  TimedShot,
  type TimedTargetTransition,
  Timeline,
} from '../../domain';
import type { Settlement } from './settlement';

const { maximumDelayUs, ambiguousUncertaintyUs: slackUs } = correlatorSettings;
/** By then a target that was hit has fallen, however badly the times are known. */
const longestFallUs = maximumDelayUs + slackUs;

type Told = TimedShot | TimedTargetTransition;

/** The clocks may have become known more exactly since a shot or a fall was told. */
export interface KnownNow {
  firedBetween(event: KeloSourceShotEvent): TimeSpan | undefined;
  movement(told: TimedTargetTransition): TimedTargetTransition;
}

const asTold: KnownNow = { firedBetween: ({ firedBetween }) => firedBetween, movement: (told) => told };

/**
 * The shots and the falls of targets that may still have something to do with each other. Everything is found by its time,
 * so nothing costs more because much of it waits.
 */
export class HitEvidence extends ChangeNotifier {
  private readonly habits = new RangeHabits();
  private readonly shots = new Timeline<TimedShot>();
  private readonly falls = new Timeline<TimedTargetTransition>();
  private readonly shotsByKey = new Map<string, TimedShot>();
  private readonly events = new Map<string, KeloSourceShotEvent>();
  private readonly fallsByKey = new Map<string, TimedTargetTransition>();
  /** The shots of each game that are not settled, by their keys. */
  private readonly open = new Map<string, Map<string, KeptShot>>();
  /** They are settled without a hit, and may still stand in doubt with an open one. */
  private readonly rivals = new Set<string>();
  /** Perhaps no open shot has anything to do with them. */
  private readonly loose = new Set<Told>();
  private pairing: ShotTargetCorrelation | undefined;

  // --- What is known

  /** Those with open shots. */
  get games(): readonly string[] {
    return [...this.open.keys()];
  }

  holds(gameId: string): boolean {
    return this.open.has(gameId);
  }

  openShotsOf(gameId: string): readonly KeptShot[] {
    return [...(this.open.get(gameId)?.values() ?? [])];
  }

  /** When the first of its open shots was fired, as far as their times are known. */
  beganUs(gameId: string): number {
    const times = this.openShotsOf(gameId).flatMap(({ key }) => this.shotsByKey.get(key)?.timeUs || []);
    return times.reduce((first, us) => Math.min(first, us), Number.POSITIVE_INFINITY);
  }

  /** By then everything has happened that decides about the open shots of the game. */
  decidedByUs(gameId: string): number {
    const lastUs = this.openShotsOf(gameId).reduce((last, { key }) => {
      return Math.max(last, this.shotsByKey.get(key)?.timeUs ?? 0);
    }, 0);
    return lastUs + longestFallUs;
  }

  /** When a target fell that the shot has hit. */
  fallOf({ key }: KeptShot): TimeSpan {
    const { timeUs, uncertaintyUs } = this.shotsByKey.get(key) ?? {
      timeUs: 0,
      uncertaintyUs: Number.POSITIVE_INFINITY,
    };
    const doubtUs = Math.max(slackUs, uncertaintyUs);
    return { earliestUs: timeUs - doubtUs, latestUs: timeUs + maximumDelayUs + doubtUs };
  }

  get fallCount(): number {
    return this.falls.all.length;
  }

  /** How everything pairs that is held, for whoever looks after the hub. */
  get correlation(): ShotTargetCorrelation {
    this.pairing ??= this.correlate(this.shots.all, this.falls.all);
    return this.pairing;
  }

  // --- What comes

  /** A shot may come again: from its board, and from what the game has stored of it. */
  addShot(shot: KeptShot): void {
    const { key, gameId, event } = shot;
    if (this.shotsByKey.has(key)) return;
    const timed = timedShot(event, event.firedBetween);
    this.shotsByKey.set(key, timed);
    this.events.set(key, event);
    this.shots.add(timed);
    const ofGame = this.open.get(gameId) ?? new Map<string, KeptShot>();
    this.open.set(gameId, ofGame.set(key, shot));
    this.changed();
  }

  /** False: it is known. */
  addFall(fall: TimedTargetTransition): boolean {
    const { provenanceKey } = fall;
    if (provenanceKey === undefined || this.fallsByKey.has(provenanceKey)) return false;
    this.fallsByKey.set(provenanceKey, fall);
    this.falls.add(fall);
    this.loose.add(fall);
    this.changed();
    return true;
  }

  // --- What is usual here

  recall(hits: readonly ClearHit[]): void {
    for (const hit of hits) this.habits.learn(hit);
  }

  /** Gives the clear hits that are news. Every shot until `toldUs` is told. */
  learn(toldUs: number, known = asTold): readonly ClearHit[] {
    return this.falls
      .between(Number.NEGATIVE_INFINITY, toldUs)
      .flatMap((fall) => this.clearHit(fall, known) ?? [])
      .filter((hit) => this.habits.learn(hit));
  }

  private clearHit(fall: TimedTargetTransition, known: KnownNow): ClearHit | undefined {
    const { provenanceKey, targetUid } = fall;
    const [told, rival] = this.shots.between(fall.timeUs - longestDelayUs, fall.timeUs);
    if (!told || rival || provenanceKey === undefined || targetUid === undefined) return undefined;
    if (this.falls.between(told.timeUs, told.timeUs + longestDelayUs).length > 1) return undefined;
    const shot = this.timedNow(told, known);
    const { timeUs, uncertaintyUs } = known.movement(fall);
    if (shot.uncertaintyUs + uncertaintyUs > clearClocksUs) return undefined;
    return { key: provenanceKey, targetUid, delayUs: timeUs - shot.timeUs };
  }

  // --- What belongs together

  /**
   * Pairs the shots with the targets that they may have hit, in view of whoever else may have hit those, of what else those
   * may have hit, and so on.
   */
  pair(shots: readonly KeptShot[], known = asTold): ShotTargetCorrelation {
    const near = new Set(shots.flatMap(({ key }) => this.shotsByKey.get(key) ?? []));
    const falls = new Set<TimedTargetTransition>();
    // A set is walked to its end, whatever is added on the way.
    for (const { timeUs } of near) {
      for (const fall of this.falls.between(timeUs - slackUs, timeUs + longestFallUs)) {
        if (falls.has(fall)) continue;
        falls.add(fall);
        for (const rival of this.shots.between(fall.timeUs - longestFallUs, fall.timeUs + slackUs)) near.add(rival);
      }
    }
    return this.correlate(
      [...near].map((shot) => this.timedNow(shot, known)).sort(byTime),
      [...falls].map((fall) => known.movement(fall)).sort(byTime),
    );
  }

  private correlate(shots: readonly TimedShot[], falls: readonly TimedTargetTransition[]): ShotTargetCorrelation {
    return new ShotTargetCorrelator(this.habits.settings).correlate(shots, falls);
  }

  private timedNow(shot: TimedShot, known: KnownNow): TimedShot {
    const event = this.events.get(shot.captureKey);
    const firedBetween = event && known.firedBetween(event);
    return firedBetween && doubtOf(firedBetween) < shot.uncertaintyUs ? timedShot(event, firedBetween) : shot;
  }

  // --- What is settled

  /**
   * A hit takes its shot and its fall away. A shot that has hit nothing stays beside those that may stand in doubt with it:
   * what was not clear between the two of them does not become clear because one game ended first.
   */
  settle({ settled, hits, misses }: Omit<Settlement, 'tally'>): void {
    for (const { event } of misses) this.habits.noteShot(event.deviceIdentity, { hasHit: false });
    for (const { key, gameId } of settled) {
      const ofGame = this.open.get(gameId);
      ofGame?.delete(key);
      if (ofGame?.size === 0) this.open.delete(gameId);
      this.rivals.add(key);
      const { timeUs } = this.shotsByKey.get(key) ?? { timeUs: 0 };
      for (const one of this.around(timeUs)) this.loose.add(one);
    }
    for (const { shot, transition } of hits) {
      this.habits.noteShot(shot.deviceIdentity, { hasHit: true });
      this.dropShot(shot.captureKey);
      this.dropFall(transition.provenanceKey ?? '');
    }
    this.changed();
  }

  /** Drops what no open shot can have to do with. Until `toldUs` there will be no other shots. Gives the keys of the falls. */
  forgetUseless(toldUs: number): readonly string[] {
    const falls: string[] = [];
    for (const one of this.loose) {
      if (one.timeUs + longestFallUs >= toldUs) continue;
      this.loose.delete(one);
      // It is looked at again when that shot is settled.
      if (this.around(one.timeUs).some((other) => this.isOpen(other))) continue;
      if (one instanceof TimedShot) this.dropShot(one.captureKey);
      else falls.push(...this.dropFall(one.provenanceKey ?? ''));
    }
    this.changed();
    return falls;
  }

  private around(timeUs: number): readonly Told[] {
    const span = [timeUs - 2 * longestFallUs, timeUs + 2 * longestFallUs] as const;
    return [...this.shots.between(...span), ...this.falls.between(...span)];
  }

  private isOpen(one: Told): boolean {
    return one instanceof TimedShot && !this.rivals.has(one.captureKey);
  }

  private dropShot(key: string): void {
    const shot = this.shotsByKey.get(key);
    if (shot) this.shots.delete(shot);
    this.shotsByKey.delete(key);
    this.events.delete(key);
    this.rivals.delete(key);
  }

  private dropFall(key: string): readonly string[] {
    const fall = this.fallsByKey.get(key);
    if (!fall) return [];
    this.falls.delete(fall);
    this.fallsByKey.delete(key);
    return [key];
  }

  private changed(): void {
    this.pairing = undefined;
    this.notifySoon();
  }
}

function timedShot(event: KeloSourceShotEvent, firedBetween: TimeSpan | undefined): TimedShot {
  const { deviceIdentity, bootId, sessionId, sequence } = event;
  return new TimedShot({
    deviceIdentity,
    bootId,
    sessionId,
    sequence,
    timeUs: firedBetween ? middleOf(firedBetween) : 0,
    uncertaintyUs: firedBetween ? doubtOf(firedBetween) : Number.POSITIVE_INFINITY,
  });
}

function byTime(a: { readonly timeUs: number }, b: { readonly timeUs: number }): number {
  return a.timeUs - b.timeUs;
}
