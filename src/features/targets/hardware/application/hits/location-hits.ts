import { BoundedMap, Rerun, sleep } from '@/core/async';
import { logFailure, unawaited } from '@/core/log';
import { ChangeNotifier, type Unsubscribe } from '@/core/state';
import type { Instant } from '@/core/time/instant';
import type { RunningClock } from '@/core/time/running-clock';
import type { HitCounting } from '@/features/range/application/hit-counting';
import { completeTally, type HitTally, type TargetLayout } from '@/features/range/domain';
import type { ServerTimes, TargetReports } from '../../../application/target-reports';
import { type HitStore, mostTallies } from '../../data/evidence/hit-store';
import {
  doneKeys,
  type KeptShot,
  type Letter,
  letterId,
  type ShotTargetMatch,
  type TargetWhereabouts,
  type TimedTargetTransition,
} from '../../domain';
import type { HubJournal, HubReach } from '../hub/hub-journal';
import type { KnownNow } from './evidence';
import type { GamesInPlay } from './games-in-play';
import { hitOf } from './hit-records';
import { withUnplaced, withUnread } from './hit-tally';
import { Letters } from './letters';
import { Movements } from './movements';
import { RecordedTargets } from './recorded-targets';
import { settlementOf } from './settlement';
import { awaitedUntil, hubAwaitedUntilUs, isPatienceOver } from './what-a-shot-waits-for';

const mostDone = 16_384;
/** So soon there is another look while somebody is waited for, while hits are on their way, and so on. */
const lookAgainMs = { waiting: 250, delivering: 1000, playing: 2000, failed: 5000, hubAway: 5000 };
type LookAgain = keyof typeof lookAgainMs;
const readAgainMs = 500;
/** Stands in a hit whose target the structure does not know. */
const unknownTargetId = 'unknown';

interface HitsOptions {
  readonly journal: HubJournal;
  readonly clock: Pick<RunningClock, 'nowUs' | 'awakeUs'>;
  readonly store: HitStore;
  /** As well as the board's clock is known by now. */
  readonly firedBetween: KnownNow['firedBetween'];
  readonly games: GamesInPlay;
  /** The range's structure as the server knows it. */
  readonly layout: () => TargetLayout | undefined;
  /** Somebody may have hung a target elsewhere, from another console. */
  readonly readLayout: () => Promise<void>;
  readonly reports: TargetReports;
}

interface Settling {
  /** The hub has not told everything, and may still do so until then. */
  readonly hubUntilUs: number | undefined;
  readonly boardsToldUntilUs: number;
  /** The person may sign out meanwhile, and a hit that is found has its time all the same. */
  readonly serverTimes: ServerTimes;
}

/**
 * Finds out which shots have hit which targets, and tells the server. What it knows belongs to the location, whoever is
 * signed in, and lies on disk. `what-a-shot-waits-for.ts` says when a shot is settled.
 */
export class LocationHits extends ChangeNotifier implements HitCounting {
  private readonly options: HitsOptions;
  private readonly movements: Movements;
  private readonly letters: Letters;
  /** See `doneKeys`. */
  private readonly done = new BoundedMap<string, true>(mostDone);
  /** Of the latest games whose hits were counted here. */
  private readonly tallies = new BoundedMap<string, HitTally>(mostTallies);
  /** Told by the hub, and not taken in yet. */
  private heard: TimedTargetTransition[] = [];
  /** Games that are shown without the hub, which may tell of them until then. */
  private readonly late = new Map<string, number>();
  /** Since when the games of kept shots are known to be over, while the tablet was awake. */
  private readonly endedUs = new Map<string, number>();
  /** Their hits are on their way to the server. Nothing until those of an earlier run are known, and its other hits, too. */
  private delivering: ReadonlySet<string> | undefined;
  /** The server has their hits, and is asked for the result. Nobody waits for that: the hub goes on telling. */
  private readonly concluding = new Set<string>();
  /** Boards, with their places, for which the structure was read again. */
  private readonly missed = new Set<string>();
  private readonly passes = new Rerun(() => this.pass());
  private restored: Promise<void> | undefined;
  private seenTargets: RecordedTargets | undefined;
  private seenReach: HubReach = 'away';
  private timer: ReturnType<typeof setTimeout> | undefined;
  private leaveHub: Unsubscribe = () => {};

  constructor(options: HitsOptions) {
    super();
    this.options = options;
    this.movements = new Movements((us) => options.reports.serverTimes?.(us));
    this.letters = new Letters((letter) => options.reports.send(letter));
  }

  isCounting(gameId: string): boolean {
    return (
      this.delivering === undefined || [gameId, this.options.games.firstId(gameId)].some((id) => this.isOnItsWay(id))
    );
  }

  private isOnItsWay(gameId: string): boolean {
    const isDelivering = this.letters.gamesWithHits.has(gameId) || this.delivering?.has(gameId) === true;
    return this.isBeingSettled(gameId) || isDelivering || this.concluding.has(gameId);
  }

  /** Its shots wait for somebody who is expected soon. */
  private isBeingSettled(gameId: string): boolean {
    return this.options.journal.evidence.holds(gameId) && this.knownTally(gameId).untold === 0;
  }

  /** Without the hub there is no result yet. */
  get areWaitingForHub(): boolean {
    return this.options.journal.evidence.games.some((gameId) => this.isBeingSettled(gameId));
  }

  tallyOf(gameId: string): HitTally | undefined {
    const { games, journal } = this.options;
    const firstId = games.firstId(gameId);
    const tally = this.tallies.get(firstId);
    if (!tally) return undefined;
    const isHubAwaited = tally.untold > 0 && journal.evidence.holds(firstId);
    const placed = withUnplaced({ ...tally, isHubAwaited }, this.letters.unplacedOf(firstId));
    return withUnread(placed, games.unreadShotsOf(gameId));
  }

  private knownTally(gameId: string): HitTally {
    return this.tallies.get(gameId) ?? completeTally;
  }

  /** While the game was played, nothing stood that could have been hit. */
  async noteNothingToHit(gameId: string): Promise<void> {
    await this.restore();
    const tally = { ...this.knownTally(gameId), nothingToHit: true };
    this.tallies.set(gameId, tally);
    this.notifySoon();
    await this.options.store.keep({ tallies: [{ gameId, tally }] });
  }

  start(): void {
    this.leaveHub = this.options.journal.movements.listen((movement) => {
      this.heard.push(movement);
      this.look();
    });
    this.look();
  }

  /** Completes when the shot is on disk. */
  async keep(shot: KeptShot): Promise<void> {
    await this.restore();
    if (this.done.has(doneKeys.shot(shot.key))) return;
    this.options.journal.evidence.addShot(shot);
    await this.options.store.keep({ shots: [shot] });
  }

  /** Something that decides about hits may be different now. */
  readonly look = (): void => {
    if (!this.disposed) unawaited(this.passes.request(), 'settle the hits of targets', '[TargetHub] ');
  };

  /** After the hub's link: what it told last is kept, too. */
  async close(): Promise<void> {
    if (this.disposed) return;
    this.dispose();
    clearTimeout(this.timer);
    this.leaveHub();
    await this.passes.request().catch(() => undefined);
    await this.options.store.close();
  }

  // --- One look

  private async pass(): Promise<void> {
    clearTimeout(this.timer);
    try {
      await this.restore();
      await this.takeMovements();
      if (this.disposed) return;
      const reasons = await this.settleGames();
      if (await this.deliver()) reasons.add('delivering');
      if (this.restored === undefined) reasons.add('failed');
      this.lookAgain(reasons);
    } catch (error) {
      logFailure('settle the hits of targets', error, '[TargetHub] ');
      this.lookAgain(new Set(['failed']));
    }
  }

  private lookAgain(reasons: ReadonlySet<LookAgain>): void {
    clearTimeout(this.timer);
    if (this.disposed || reasons.size === 0) return;
    this.timer = setTimeout(this.look, Math.min(...[...reasons].map((reason) => lookAgainMs[reason])));
  }

  /** What cannot be read now is read with the next look. */
  private restore(): Promise<void> {
    this.restored ??= this.load().catch((error) => {
      logFailure('read what is kept for the hits of targets', error, '[TargetHub] ');
      this.restored = undefined;
    });
    return this.restored;
  }

  private async load(): Promise<void> {
    const { store, journal } = this.options;
    const { shots, falls, letters, done, tallies, clearHits } = await store.load();
    this.remember(done);
    for (const { gameId, tally } of tallies) this.tallies.set(gameId, tally);
    for (const shot of shots) journal.evidence.addShot(shot);
    for (const fall of falls) journal.evidence.addFall(fall);
    journal.evidence.recall(clearHits);
    this.letters.add(letters);
  }

  private remember(done: readonly string[]): void {
    for (const key of done) this.done.set(key, true);
  }

  // --- What the hub tells

  private get targets(): RecordedTargets | undefined {
    const layout = this.options.layout();
    return layout && RecordedTargets.in(layout);
  }

  private async takeMovements(): Promise<void> {
    const { journal, clock } = this.options;
    const { targets } = this;
    const { reach } = journal;
    const isNewView = targets !== this.seenTargets || (reach === 'here' && this.seenReach !== reach);
    this.seenReach = reach;
    if (this.heard.length === 0 && !isNewView) return;
    // Nobody plays: what fell before was no hit.
    if (journal.evidence.games.length === 0) await this.forgetUseless();
    const heard = this.heard.map((movement) => targets?.identify(movement) ?? movement);
    const isNews = ({ provenanceKey = '' }: TimedTargetTransition) => !this.done.has(doneKeys.movement(provenanceKey));
    const { letters, told } = this.movements.describe(heard.filter(isNews), targets);
    const falls = heard.filter(
      (one) =>
        one.isHitEligible && !this.done.has(doneKeys.fall(one.provenanceKey ?? '')) && journal.evidence.addFall(one),
    );
    for (const fall of falls) if (fall.targetId === undefined) this.readLayoutFor(fall);
    const find = (target: TargetWhereabouts) => targets?.find(journal.placedNow(target));
    const found = isNewView && targets ? this.letters.address(find, clock.nowUs) : { letters: [], lost: [] };
    this.heard.splice(0, heard.length);
    this.seenTargets = targets;
    this.letters.add(letters);
    const done = told.map(doneKeys.movement);
    this.remember(done);
    await this.options.store.keep({
      falls,
      letters: [...letters, ...found.letters],
      done,
      without: { letters: found.lost },
    });
  }

  /** Once for each place of a board: some are in no structure. */
  private readLayoutFor({ targetUid, cabinet, shelf, position }: TargetWhereabouts): void {
    const board = [targetUid, cabinet, shelf, position].join(' ');
    if (this.missed.has(board)) return;
    this.missed.add(board);
    unawaited(this.options.readLayout(), 'look for a target that fell', '[TargetHub] ');
  }

  // --- What is settled

  /** Why there has to be another look. A game that cannot be settled keeps no other one from it. */
  private async settleGames(): Promise<Set<LookAgain>> {
    const { journal, clock, games, reports } = this.options;
    const reasons = new Set<LookAgain>();
    for (const gameId of journal.evidence.games) {
      if (games.isActive(gameId)) {
        this.endedUs.delete(gameId);
        reasons.add('playing');
        if (journal.reach === 'here') unawaited(journal.marks.glance(), 'ask the hub whether it tells everything');
        continue;
      }
      if (journal.reach === 'away' && clock.nowUs < (this.late.get(gameId) ?? 0)) {
        reasons.add('hubAway');
        continue;
      }
      const endedUs = this.endedUs.get(gameId) ?? clock.awakeUs;
      this.endedUs.set(gameId, endedUs);
      const named = this.targets?.activeUids(journal.hubSerial) ?? new Set();
      const beganUs = journal.evidence.beganUs(gameId);
      const targetUids = journal.witnessesSince(beganUs, named);
      const boardsToldUntilUs = games.shotsStoredUntilUs({ gameId, beganUs });
      const witnesses = { boardsToldUntilUs, hub: journal, targetUids };
      const decidedUs = journal.evidence.decidedByUs(gameId);
      const awaited = awaitedUntil(decidedUs, witnesses);
      const { serverTimes } = reports;
      if (!serverTimes || !isPatienceOver(awaited, (clock.awakeUs - endedUs) / 1000)) {
        reasons.add('waiting');
        if (journal.reach === 'here') unawaited(journal.marks.ask(), 'ask the hub for its journal');
        continue;
      }
      try {
        const hubUntilUs = hubAwaitedUntilUs(decidedUs, awaited);
        await this.settle(gameId, { hubUntilUs, boardsToldUntilUs, serverTimes });
        if (this.late.has(gameId)) reasons.add(journal.reach === 'away' ? 'hubAway' : 'waiting');
      } catch (error) {
        logFailure('settle the hits of a game', error, '[TargetHub] ');
        reasons.add('failed');
      }
    }
    return reasons;
  }

  private async settle(gameId: string, { hubUntilUs, boardsToldUntilUs, serverTimes }: Settling): Promise<void> {
    const { journal, clock, store, firedBetween } = this.options;
    const { evidence } = journal;
    const open = evidence.openShotsOf(gameId);
    const knownNow = { firedBetween, movement: (told: TimedTargetTransition) => journal.retimed(told) };
    const clearHits = evidence.learn(boardsToldUntilUs, knownNow);
    if (clearHits.length > 0) await store.keep({ clearHits });
    const pairing = evidence.pair(open, knownNow);
    const known = this.knownTally(gameId);
    const hub = {
      mayStillTell: clock.nowUs < (hubUntilUs ?? 0),
      hasToldOf: (shot: KeptShot) => journal.wouldHaveTold(shot, hubUntilUs === undefined),
    };
    const settlement = settlementOf(open, pairing, { known, hub });
    const { hits, settled, tally } = settlement;
    if (hubUntilUs !== undefined && settled.length < open.length) this.late.set(gameId, hubUntilUs);
    else this.late.delete(gameId);
    if (settled.length === 0 && known.untold === tally.untold) return;
    const shots = new Map(settled.map((shot) => [shot.key, shot]));
    const letters = hits.flatMap((match) => {
      const shot = shots.get(match.shot.captureKey);
      return shot ? this.letterOf(match, shot, serverTimes(match.transition.timeUs)) : [];
    });
    const falls = hits.flatMap(({ transition }) => transition.provenanceKey ?? []);
    const done = [...[...shots.keys()].map(doneKeys.shot), ...falls.map(doneKeys.fall)];
    const isNews = known.untold > 0 || tally.untold > 0 || tally.inDoubt > 0 || !this.tallies.has(gameId);
    const tallies = isNews ? [{ gameId, tally }] : [];
    await store.write({ letters, done, tallies, without: { shots: [...shots.keys()], falls } });
    for (const one of tallies) this.tallies.set(gameId, one.tally);
    this.remember(done);
    this.letters.add(letters);
    evidence.settle(settlement);
    if (!evidence.holds(gameId)) this.endedUs.delete(gameId);
    this.notifySoon();
    await this.forgetUseless();
  }

  private async forgetUseless(): Promise<void> {
    const { journal, clock, games } = this.options;
    if (games.areShotsAwaited) return;
    const falls = journal.evidence.forgetUseless(Math.min(games.shotsStoredUntilUs(), clock.nowUs));
    if (falls.length > 0) await this.options.store.keep({ without: { falls } });
  }

  private letterOf(match: ShotTargetMatch, shot: KeptShot, at: Instant): Letter {
    const { journal, clock } = this.options;
    const { transition } = match;
    const targetId = transition.targetId ?? this.targets?.find(journal.placedNow(transition))?.id;
    const { hubSerial, targetUid, cabinet, shelf, position } = transition;
    return {
      kind: 'hit',
      gameId: shot.gameId,
      hit: hitOf({ match, shot, targetId: targetId ?? unknownTargetId, at }),
      unknownTarget: targetId !== undefined ? undefined : { hubSerial, targetUid, cabinet, shelf, position },
      foundAtUs: clock.nowUs,
    };
  }

  // --- What the server is told

  /** True while something is on its way. */
  private async deliver(): Promise<boolean> {
    if (this.delivering?.size === 0 && !this.letters.areWaiting) return false;
    const before = new Set([...(this.delivering ?? []), ...this.letters.gamesWithHits]);
    const wasKnown = this.delivering !== undefined;
    if (wasKnown) this.delivering = before;
    const delivered = await this.letters.deliver();
    if (delivered.length > 0) await this.options.store.keep({ without: { letters: delivered.map(letterId) } });
    const undelivered = await this.options.reports.gamesWithPendingHits();
    const left = new Set([...(undelivered ?? []), ...this.letters.gamesWithHits]);
    const counted = [...before].filter((gameId) => !left.has(gameId));
    for (const gameId of counted) unawaited(this.conclude(gameId), 'read the result of a game', '[TargetHub] ');
    this.delivering = undelivered && left;
    if (!wasKnown || left.size !== before.size) this.notifySoon();
    return left.size > 0 || this.letters.areWaiting;
  }

  private async noteRefused(gameId: string): Promise<void> {
    const refused = await this.options.reports.lanesOfRefusedHits(gameId);
    if (refused.length === this.knownTally(gameId).refused.length) return;
    const tally = { ...this.knownTally(gameId), refused };
    this.tallies.set(gameId, tally);
    await this.options.store.keep({ tallies: [{ gameId, tally }] });
  }

  private async conclude(gameId: string): Promise<void> {
    this.concluding.add(gameId);
    try {
      await this.noteRefused(gameId);
      while (!this.disposed && !(await this.options.games.showResult(gameId))) await sleep(readAgainMs);
    } finally {
      this.concluding.delete(gameId);
      this.notifySoon();
    }
  }
}
