import { isUnreachable, type RangeServerCalls } from '@/core/api';
import { logError, unawaited } from '@/core/log';
import { ChangeNotifier, type Unsubscribe } from '@/core/state';
import type { Instant } from '@/core/time/instant';
import type { RangeServerClock } from '@/core/time/server-clock';
import type { RangeSessionState, RangeUser } from '@/features/auth/domain';
import type { RangeGamesSource } from '@/features/range/application/games-source';
import type { HitCounting } from '@/features/range/application/hit-counting';
import type { RangeLocation } from '@/features/workspace/domain';
import { StatisticsRequests } from '../data/statistics-requests';
import {
  mergeOfflineShots,
  type RangeOfflineStatisticsSource,
  type RangeShotStatistic,
  type RangeStatisticsCalendarInterval,
  type RangeStatisticsCalendarPeriod,
  type RangeStatisticsGame,
  type RangeStatisticsSummary,
} from '../domain';
import { GameShots } from './game-shots';
import { IntervalLoader, type OfflineGames, type StatisticsOutbox, type StatisticsPicture } from './interval-loader';
import { explain, type Failure, isChoice, isSameWish, type Load, type LoadKind, NextTry, type Wish } from './loads';
import { PictureCache, questionKey } from './picture-cache';
import { RefusedGames } from './refused-games';
import { type StatisticsQuestion, StatisticsServer } from './statistics-server';
import { type StatisticsWorkspace, VisiblePlaces } from './visible-places';

/** `error`: the last load failed; what was on screen before stays there. */
export type RangeStatisticsState = 'idle' | 'loading' | 'ready' | 'error';

interface StatisticsSession extends RangeServerCalls {
  readonly state: RangeSessionState;
  readonly user: RangeUser | undefined;
  readonly serverClock: Pick<RangeServerClock, 'nowUtc'>;
  listen(listener: () => void): Unsubscribe;
}

/** So late a day that is left open may notice its end. */
const looksAtCalendarEveryMs = 30_000;

export interface StatisticsNeeds {
  readonly session: StatisticsSession;
  readonly workspace: StatisticsWorkspace;
  readonly games: RangeGamesSource;
  readonly offline?: RangeOfflineStatisticsSource;
  readonly outbox?: StatisticsOutbox;
  readonly hits?: HitCounting;
}

/** The statistics of one day, week or month, at one location or at all of them. */
export class RangeStatisticsController extends ChangeNotifier {
  /** Notifies by itself: what is found out of one game leaves the figures as they are. */
  readonly gameShots: GameShots;
  readonly refusedGames: RefusedGames;
  private readonly session: StatisticsSession;
  private readonly places: VisiblePlaces;
  private readonly server: StatisticsServer;
  private readonly loader: IntervalLoader;
  private readonly cache: PictureCache;

  private currentState: RangeStatisticsState = 'idle';
  private picture: StatisticsPicture | undefined;
  private pending: RangeStatisticsCalendarInterval | undefined;
  private failure: Failure | undefined;
  private locationId: string | undefined;
  private showsPresent = true;
  private lookers = 0;
  /** The newest load, until it ends. Only its result counts. */
  private load: Load | undefined;
  private readonly nextTry = new NextTry(() => this.tryAgain());
  private readonly silence: Unsubscribe;

  constructor({ session, workspace, games, offline, outbox, hits }: StatisticsNeeds) {
    super();
    this.session = session;
    this.places = new VisiblePlaces(workspace, session);
    const now = () => session.serverClock.nowUtc();
    const requests = new StatisticsRequests(session);
    this.server = new StatisticsServer(requests, games, now);
    this.loader = new IntervalLoader({ server: this.server, offline, now }, outbox);
    this.cache = new PictureCache(this.loader, now);
    const counted = () => unawaited(this.refreshForLookers(), 'load the hits of a game');
    this.gameShots = new GameShots({ requests, games, offline, hits, counted, picture: () => this.picture });
    this.refusedGames = new RefusedGames({ session, workspace, offline, changed: () => this.activate() });
    this.locationId = this.places.first;
    let wasAway = this.isServerAway;
    this.silence = session.listen(() => {
      if (this.isServerAway === wasAway) return;
      wasAway = this.isServerAway;
      unawaited(this.refreshForLookers(), 'load the statistics with or without the server');
    });
  }

  override dispose(): void {
    this.load = undefined;
    this.silence();
    this.nextTry.cancel();
    this.cache.close();
    this.gameShots.dispose();
    super.dispose();
  }

  attachOutbox(outbox: StatisticsOutbox): void {
    this.loader.outbox = outbox;
  }

  // --- On screen

  get state(): RangeStatisticsState {
    return this.currentState;
  }

  /** For the operator, of the last load when it failed. */
  get errorMessage(): string | undefined {
    return this.failure?.message;
  }

  get errorCode(): string | undefined {
    return this.failure?.code;
  }

  get summary(): RangeStatisticsSummary | undefined {
    return this.picture?.summary;
  }

  /** Newest first. */
  get games(): readonly RangeStatisticsGame[] {
    return this.picture?.games ?? [];
  }

  /** The first shots of the interval, and all that only this tablet has. */
  get shots(): readonly RangeShotStatistic[] {
    return this.picture ? mergeOfflineShots(this.picture.server.shots, this.picture.offlineGames) : [];
  }

  /** The server has more shots; they follow the one with this id. */
  get shotsNextAfterId(): number | undefined {
    return this.picture?.server.shotsNextAfterId;
  }

  get calendarInterval(): RangeStatisticsCalendarInterval | undefined {
    return this.picture?.question.interval;
  }

  /** The one that a person has leafed to and that is not there yet. */
  get pendingCalendarInterval(): RangeStatisticsCalendarInterval | undefined {
    return this.pending;
  }

  get period(): RangeStatisticsCalendarPeriod {
    return this.calendarInterval?.period ?? 'day';
  }

  get updatedAt(): Instant | undefined {
    return this.picture?.takenAt;
  }

  get isRefreshing(): boolean {
    return this.load !== undefined;
  }

  /** The server could not be asked: only the games of this tablet are shown, and what it had told before. */
  get hasConfirmedOfflineData(): boolean {
    return this.isOld && this.failure === undefined;
  }

  private get isOld(): boolean {
    return this.picture?.isOffline === true;
  }

  // --- Locations

  get availableLocations(): readonly RangeLocation[] {
    return this.places.locations;
  }

  /** Nothing: all locations together. */
  get selectedLocationId(): string | undefined {
    return this.locationId;
  }

  get selectedLocation(): RangeLocation | undefined {
    return this.places.find(this.locationId);
  }

  get canSelectAllLocations(): boolean {
    return this.places.includeAllTogether;
  }

  /** Nothing, or a blank id, means all locations. Does not change where the console works. */
  async selectLocation(locationId: string | undefined): Promise<void> {
    if (this.disposed) return;
    const id = locationId?.trim() || undefined;
    this.places.require(id);
    this.pending = undefined;
    await this.start({ locationId: id, period: this.period }, 'switch');
  }

  // --- Loading

  /** Somebody looks at the statistics, until the function that this gives is called. */
  look(): Unsubscribe {
    this.lookers += 1;
    unawaited(this.activate(), 'load the statistics');
    const calendar = setInterval(() => {
      if (this.isOver) unawaited(this.activate(), 'load the statistics of the new day');
    }, looksAtCalendarEveryMs);
    return () => {
      this.lookers -= 1;
      clearInterval(calendar);
    };
  }

  /** Something has changed. A busy month is thousands of games: they are read for those who look at them. */
  async refreshForLookers(): Promise<void> {
    // What is being read now may have been asked for before the change.
    if (this.lookers > 0) await this.load?.done;
    if (this.lookers > 0) await this.activate();
  }

  /** Brings what is shown up to date. */
  async activate(): Promise<void> {
    const wish = this.presentWish();
    const isUnderWay = this.load && (isChoice(this.load) || isSameWish(this.load.wish, wish));
    if (isUnderWay) return this.load?.done;
    await this.start(wish, this.picture && !this.pending ? 'background' : 'foreground');
  }

  /** Loads what is shown once more, or the present day, week or month. */
  async refresh({ period }: { readonly period?: RangeStatisticsCalendarPeriod } = {}): Promise<void> {
    if (period === undefined) {
      if (this.load && isChoice(this.load)) return this.load.done;
      return this.start(this.presentWish(), 'foreground');
    }
    this.pending = undefined;
    await this.start({ locationId: this.places.orFirst(this.locationId), period }, 'switch');
  }

  /** Repeats what has failed. */
  async retry(): Promise<void> {
    const wish = this.failure?.wish ?? { ...this.presentWish(), interval: this.calendarInterval };
    const isSwitch = wish.period !== this.period || wish.locationId !== this.places.orFirst(this.locationId);
    await this.start(wish, isSwitch ? 'switch' : 'foreground');
  }

  /** A day that was left open over midnight gives way to the new one; one that somebody has leafed to does not. */
  private get isOver(): boolean {
    return this.showsPresent && this.calendarInterval?.includes(this.now()) === false;
  }

  /** What is shown or was leafed to. */
  private presentWish(): Wish {
    const interval = this.pending ?? (this.isOver ? undefined : this.calendarInterval);
    return { locationId: this.places.orFirst(this.locationId), period: interval?.period ?? this.period, interval };
  }

  private start(wish: Wish, kind: LoadKind): Promise<void> {
    if (this.disposed || !this.places.at(wish.locationId)) return Promise.resolve();
    const load: Load = { wish, kind, done: Promise.resolve() };
    this.load = load;
    if (kind !== 'background') {
      this.currentState = 'loading';
      this.failure = undefined;
    }
    if (kind === 'foreground') this.server.renew();
    load.done = this.run(load);
    this.notify();
    return load.done;
  }

  private async run(load: Load): Promise<void> {
    let question: StatisticsQuestion | undefined;
    try {
      question = this.places.questionOf(load.wish, this.now());
      if (question) await this.fetch(load, question);
    } catch (error) {
      if (this.isCurrent(load)) this.fail(load, error, question);
    }
    if (!this.isCurrent(load)) return;
    this.load = undefined;
    if (this.currentState === 'ready') this.loadNeighbours();
    if (this.isOld && !this.isServerAway) this.nextTry.plan();
    else this.nextTry.cancel();
    this.notify();
  }

  private get isServerAway(): boolean {
    return this.session.state === 'signedInOffline';
  }

  /** While the server is known to be away, nothing is worked out anew: the session tells when it is back. */
  private tryAgain(): void {
    if (!this.isServerAway) unawaited(this.refreshForLookers(), 'load the statistics again');
  }

  /** While the server may still answer, the games of this tablet are not shown: they would pass for the whole. */
  private async fetch(load: Load, question: StatisticsQuestion): Promise<void> {
    const { loader } = this;
    const told = this.cache.find(question);
    if (told && isChoice(load)) this.show(told);
    const tablet = loader.offlineGames(question);
    const showTablet = async () => {
      const offlineGames = await tablet;
      if (offlineGames && this.isCurrent(load)) this.show(this.withoutServer(question, offlineGames));
      return offlineGames !== undefined;
    };
    if (this.isServerAway && (await showTablet())) return;
    // Who pulls the list down wants to have everything read again.
    const known = load.kind === 'foreground' ? undefined : told?.server;
    try {
      const picture = await loader.ofServer(question, { tablet, known, isWanted: () => this.isCurrent(load) });
      if (this.isCurrent(load)) this.show(picture);
    } catch (error) {
      // A refusal is no lost connection. It is said above what was there before, where nothing is missing that this
      // tablet knows.
      const isOutage = isUnreachable(error);
      const isShown = (isOutage || this.toldBefore(question) !== undefined) && (await showTablet());
      if (!isOutage || !isShown) throw error;
    }
  }

  private withoutServer(question: StatisticsQuestion, offlineGames: OfflineGames): StatisticsPicture {
    return this.loader.ofTablet(question, offlineGames, this.toldBefore(question));
  }

  private toldBefore(question: StatisticsQuestion): StatisticsPicture | undefined {
    return this.isShown(question) ? this.picture : this.cache.find(question);
  }

  private show(picture: StatisticsPicture): void {
    this.picture = picture;
    this.showsPresent = picture.question.interval.includes(this.now());
    this.locationId = picture.question.locationId;
    this.pending = undefined;
    this.failure = undefined;
    this.currentState = 'ready';
    this.gameShots.followPicture();
    this.cache.remember(picture);
  }

  private fail({ wish }: Load, error: unknown, question: StatisticsQuestion | undefined): void {
    logError('Refresh the statistics', error);
    this.currentState = 'error';
    this.failure = { wish: { ...wish, interval: question?.interval ?? wish.interval }, ...explain(error, question) };
  }

  private isCurrent(load: Load): boolean {
    return this.load === load;
  }

  private isShown(question: StatisticsQuestion): boolean {
    return this.picture !== undefined && questionKey(this.picture.question) === questionKey(question);
  }

  private now(): Instant {
    return this.session.serverClock.nowUtc();
  }

  // --- Leafing

  get canNavigateToPreviousInterval(): boolean {
    return this.leafable !== undefined;
  }

  /** The present day, week or month is the last one. */
  get canNavigateToNextInterval(): boolean {
    const { leafable } = this;
    return leafable !== undefined && leafable.endUtc <= this.now();
  }

  async showPreviousInterval(): Promise<void> {
    if (this.canNavigateToPreviousInterval) await this.leaf(-1);
  }

  async showNextInterval(): Promise<void> {
    if (this.canNavigateToNextInterval) await this.leaf(1);
  }

  private get leafable(): RangeStatisticsCalendarInterval | undefined {
    return this.load?.kind === 'switch' ? undefined : (this.pending ?? this.calendarInterval);
  }

  private async leaf(step: 1 | -1): Promise<void> {
    const interval = this.leafable?.shifted(step);
    if (!interval || this.disposed) return;
    const wish = { locationId: this.places.orFirst(this.locationId), period: interval.period, interval };
    const question = this.places.questionOf(wish, this.now());
    const known = question && this.cache.find(question);
    if (known) {
      this.show(known);
      this.loadNeighbours();
      await this.start(wish, 'background');
    } else {
      this.pending = interval;
      await this.start(wish, 'navigation');
    }
  }

  private loadNeighbours(): void {
    const { picture } = this;
    if (!picture || picture.isOffline) return;
    unawaited(this.cache.loadNeighbours(picture, this.now()), 'load the neighbouring statistics');
  }
}
