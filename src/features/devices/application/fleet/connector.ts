import { delayAt } from '@/core/async';
import { logFailure, unawaited } from '@/core/log';
import { type BoardConnection, type KeloDevicePhase, playedElsewhereText, serialKey } from '@/features/devices/domain';
import type { BoardLink } from './board-link';
import type { FleetContext } from './context';
import { logPrefix } from './context';
import { isStillOurs, stopFirst } from './limits/safety-stop';
import { isLookDue, leavesGunsToOthers, missedUs } from './resting';

const connectTimeoutMs = 10_000;
/** Somebody waits for the board, or it may be live: what hangs once mostly works at the second try. */
const urgentTimeoutMs = 5000;
const retryDelaysMs = [1000, 2000, 4000, 8000, 15_000, 30_000];
/** A gun that may be live is wanted back at once; only one that refuses again and again has to wait a little. */
const liveRetryDelaysMs = [0, 0, 500, 1000];
/** Whoever is there has a link by then: the next board is tried, and the radio gives up the one that does not answer. */
const presentMs = 3000;
const silentRetryMs = 30_000;
const restartUs = 3e6;
const justHeardUs = 3e6;
const lookMs = 1000;
const hadBackUs = 3e6;
/** Others only look at a gun at rest for shorter than that: one that is silent for longer has been taken, or is off. */
const goneUs = 10e6;
/** Whoever stands there and waits for it does not wait that long. */
const takenUs = 5e6;
/** A browser may need so long to hear the guns again. When it does not, they keep their links for a while. */
const unheardUs = 20e6;
const unheardKeptUs = 600e6;
/** Another console may be faster, or another gun more urgent. */
const restFailures = 3;
const lookAgainUs = 60e6;
/** After so many failures, some four minutes, a lost board has to be heard first, as any other. */
const awaitedFailures = 5;
const onTheirWay: ReadonlySet<KeloDevicePhase> = new Set(['waitingForSlot', 'connecting', 'readingInfo']);

/**
 * Decides which board is connected next, as many as the radio holds, and only boards that are heard, so that an absent
 * board never keeps the radio from a present one. A board that may be armed goes first, and ends the try for one that is
 * not; when it is lost it is also tried unheard for a while, and finds its place still free.
 */
export class Connector {
  private readonly fleet: FleetContext;
  private readonly linked: (link: BoardLink, connection: BoardConnection) => void;
  private readonly queue: BoardLink[] = [];
  /** Lost boards whose delay is over, until they are heard. */
  private readonly silent = new Set<BoardLink>();
  /** The board whose link is being opened, as long as it may be there. */
  private trying: BoardLink | undefined;
  private heldElsewhere: ReadonlySet<string> = new Set();

  constructor(fleet: FleetContext, linked: (link: BoardLink, connection: BoardConnection) => void) {
    this.fleet = fleet;
    this.linked = linked;
  }

  /** The board advertises: it is there and has no link. */
  heard(link: BoardLink, isAssumed = false): void {
    const { phase } = link.snapshot;
    // Its failures say only that it was not there.
    const isBack = link.isAssumed && !isAssumed && phase === 'reconnectWaiting' && link.leftAloneMs === undefined;
    link.isAssumed = isAssumed;
    if (isBack) link.connectFailures = 0;
    if (!this.isDue(link)) return;
    if (isBack || phase === 'discovered' || this.silent.has(link) || this.mayBePairedAgain(link)) this.request(link);
  }

  /** A free gun is looked at once it is there for everybody, and again when somebody else may have played with it. */
  private isDue(link: BoardLink): boolean {
    if (this.fleet.use.needs(link) || link.snapshot.phase === 'failed') return true;
    const nowUs = this.fleet.options.clock.monotonicUs();
    if (link.isResting) return isLookDue(this.fleet, link) || !leavesGunsToOthers(this.fleet);
    const mayBeMissed = link.isNewcomer && !link.isHeld && leavesGunsToOthers(this.fleet);
    // One that unlocks itself when it is switched on may be live.
    if (link.snapshot.initialShots.value) return true;
    return !mayBeMissed || nowUs - link.advertisesSinceUs >= missedUs;
  }

  /** It needs no link as long as it is heard. */
  rests(link: BoardLink): void {
    link.update({ phase: 'discovered', statusText: undefined });
    this.watchResting(link, link.linkedUntilUs);
    this.connectNext();
  }

  private watchResting(link: BoardLink, sinceUs: number): void {
    this.fleet.schedule.after(lookMs, () => {
      if (!link.isResting || link.session || link.linkedUntilUs !== sinceUs) return;
      const nowUs = this.fleet.options.clock.monotonicUs();
      const silentForUs = link.linkedSinceUs === undefined ? nowUs - Math.max(link.heardAtUs, sinceUs) : 0;
      if (link.isAssumed && nowUs - sinceUs >= unheardUs) {
        // Nobody hears any more whether it is there: its link has to tell.
        link.usedAtUs = nowUs + unheardKeptUs;
        this.request(link);
      } else if (silentForUs >= (link.reaching.busy ? takenUs : goneUs)) link.rest(false);
      else this.watchResting(link, sinceUs);
    });
  }

  /** Whoever has chosen it stands there and waits: whatever it has failed at before, it is tried at once. */
  chosen(link: BoardLink): void {
    link.connectFailures = 0;
    link.isChosen = true;
    this.request(link, true);
  }

  /** The board needs somebody's help: it is tried again on demand, or when there is a sign that it was helped. */
  givenUp(link: BoardLink): void {
    const nowUs = this.fleet.options.clock.monotonicUs();
    link.heardAtUs = nowUs;
    link.givenUpAtUs = nowUs;
    link.rest(false);
    this.connectNext();
  }

  /** It was silent as while it is switched off. One that belongs to another phone is looked after: that asks nobody. */
  private mayBePairedAgain(link: BoardLink): boolean {
    if (link.snapshot.phase !== 'failed') return false;
    const nowUs = this.fleet.options.clock.monotonicUs();
    const isDue = link.pairingIssue?.reason === 'phoneBondMissing' && nowUs - link.givenUpAtUs >= lookAgainUs;
    return isDue || nowUs - link.heardAtUs >= restartUs;
  }

  request(link: BoardLink, first = link.mayBeArmed): void {
    if (!this.fleet.use.serves(link)) {
      this.dismiss(link);
      return;
    }
    this.silent.delete(link);
    if (link.session || isTried(link)) return;
    const waitsAt = this.queue.indexOf(link);
    if (waitsAt >= 0 && first) this.queue.splice(waitsAt, 1);
    if (waitsAt < 0 || first) this.queue.splice(first ? 0 : this.queue.length, 0, link);
    if (link.snapshot.phase !== 'waitingForSlot') {
      link.update({ phase: 'waitingForSlot', statusText: 'Ожидает свободный слот' });
    }
    this.connectNext();
  }

  /** Nobody here has use for those that wait: they are asked again when they are heard. */
  dismissUnused(): void {
    for (const link of [...this.queue]) if (!this.fleet.use.serves(link)) this.dismiss(link);
  }

  private dismiss(link: BoardLink): void {
    if (this.queue.includes(link)) this.queue.splice(this.queue.indexOf(link), 1);
    const { phase } = link.snapshot;
    if (phase === 'waitingForSlot' || phase === 'reconnectWaiting') {
      link.update({ phase: 'discovered', statusText: undefined });
    }
  }

  /** The board may belong to the game of another console, which looks for it too. */
  leftAlone(link: BoardLink, forMs: number): void {
    const leftAtUs = this.fleet.options.clock.monotonicUs();
    link.leftAloneAtUs = leftAtUs;
    const { playedElsewhere } = link.snapshot;
    const statusText = playedElsewhere ? playedElsewhereText : undefined;
    link.update({ phase: 'reconnectWaiting', statusText, limits: undefined });
    this.fleet.schedule.after(forMs, () => this.retry(link, leftAtUs));
    if (playedElsewhere) this.lookAfterPlayed(link, leftAtUs);
    this.connectNext();
  }

  /**
   * While it is silent its console has it, and nobody here can tell what becomes of the game. When it is there again for
   * longer than that console needs to have it back, it is looked at anew.
   */
  private lookAfterPlayed(link: BoardLink, leftAtUs: number): void {
    this.fleet.schedule.after(lookMs, () => {
      const isLeft = link.leftAloneAtUs === leftAtUs && link.snapshot.phase === 'reconnectWaiting';
      if (!isLeft || this.silent.has(link)) return;
      if (!this.isThere(link)) link.update({ playedElsewhere: false, statusText: undefined });
      const thereForUs = this.fleet.options.clock.monotonicUs() - Math.max(link.advertisesSinceUs, link.touchedAtUs);
      const mayBeOver = !link.snapshot.playedElsewhere || link.touchedAtUs > leftAtUs;
      if (mayBeOver && this.isThere(link) && thereForUs >= hadBackUs) this.request(link);
      else this.lookAfterPlayed(link, leftAtUs);
    });
  }

  /** Boards are there that have not told yet which they are. */
  get meetsBoards(): boolean {
    return [...this.fleet.links.values()].some((link) => {
      const { serialNumber, phase } = link.snapshot;
      const isOnItsWay = phase === 'discovered' ? this.isThere(link) : onTheirWay.has(phase);
      return isOnItsWay && serialNumber === undefined && link.connectFailures === 0 && this.fleet.use.serves(link);
    });
  }

  /** It has no link to anybody, and is in reach. */
  hears({ session, isAssumed, snapshot, heardAtUs }: BoardLink): boolean {
    if (session || (isAssumed && !snapshot.playedElsewhere)) return false;
    return this.fleet.options.clock.monotonicUs() - heardAtUs <= justHeardUs;
  }

  private isThere({ isAssumed, heardAtUs }: BoardLink): boolean {
    return isAssumed || this.fleet.options.clock.monotonicUs() - heardAtUs <= justHeardUs;
  }

  /** The link ended, or never came about. */
  lost(link: BoardLink): void {
    if (link.isResting && !link.reaching.busy) {
      link.connectFailures += 1;
      if (link.connectFailures <= restFailures) {
        this.rests(link);
        return;
      }
      link.rest(false);
    }
    const isWanted = link.mayBeArmed && (!link.isAssumed || link.connectFailures === 0);
    const delayMs = delayAt(isWanted ? liveRetryDelaysMs : retryDelaysMs, link.connectFailures);
    link.connectFailures += 1;
    const lostAtUs = this.fleet.options.clock.monotonicUs();
    link.update({ phase: 'reconnectWaiting', statusText: 'Соединение потеряно' });
    this.fleet.schedule.after(delayMs, () => this.retry(link, lostAtUs));
    this.connectNext();
  }

  /** Boards that somebody else holds get a link only while no other one wants it. By serial number. */
  giveWay(serials: ReadonlySet<string>): void {
    this.heldElsewhere = serials;
    this.connectNext();
  }

  private isHeldElsewhere({ snapshot }: BoardLink): boolean {
    return this.heldElsewhere.has(serialKey(snapshot.serialNumber) ?? '');
  }

  connectNext(): void {
    const { options, disposed } = this.fleet;
    const link = this.queue.find((waiting) => !this.isHeldElsewhere(waiting)) ?? this.queue[0];
    if (!link || disposed || options.ble.adapter !== 'on') return;
    // One that has just lost its link is most likely there, also where the machine cannot tell.
    const isLikely = !link.isAssumed || link.connectFailures <= 1;
    const isUrgent = link.isChosen || (link.mayBeArmed && isLikely);
    if (this.trying && !isUrgent) return;
    if (!this.hasPlaceFor(link)) {
      if (!this.isHeldElsewhere(link)) this.makePlace();
      return;
    }
    this.queue.splice(this.queue.indexOf(link), 1);
    this.trying = link;
    link.isChosen = false;
    link.update({ phase: 'connecting', statusText: undefined });
    const letNext = () => {
      if (this.trying === link) this.trying = undefined;
      this.connectNext();
    };
    this.fleet.schedule.after(presentMs, letNext);
    unawaited(this.connect(link, isUrgent).finally(letNext), `connect ${link.id}`, logPrefix);
  }

  /** The last link of the radio is left to the target hub. */
  private hasPlaceFor(link: BoardLink): boolean {
    const others = [...this.fleet.links.values()].filter((other) => other !== link);
    const taken = others.filter((other) => other.session || isTried(other) || isAwaited(other)).length;
    return taken < Math.max(this.fleet.options.boards.maxConnections - 1, 1);
  }

  /** One at a time: its end asks for the next connection. */
  private makePlace(): void {
    const guests = [...this.fleet.links.values()].filter((link) => link.session && this.isHeldElsewhere(link));
    if (guests.some(({ session }) => !session?.open)) return;
    guests.find((guest) => !guest.mayBeArmed)?.session?.hangUp();
  }

  private async connect(link: BoardLink, isUrgent: boolean): Promise<void> {
    let connection: BoardConnection;
    const withinMs = isUrgent && link.connectFailures <= 1 ? urgentTimeoutMs : connectTimeoutMs;
    try {
      connection = await this.fleet.options.boards.connect(link.id, withinMs, isUrgent, {
        linked: () => link.linked(this.fleet.options.clock.monotonicUs()),
        firstWhenSlow: (board) => stopFirst(link, board),
      });
    } catch (error) {
      if (isStillOurs(link)) link.oursUntilUs = this.fleet.options.clock.monotonicUs();
      link.unlinked();
      logFailure(`connect ${link.id}`, error, logPrefix);
      if (!this.fleet.disposed) this.lost(link);
      return;
    }
    if (this.fleet.disposed) await connection.close();
    else this.linked(link, connection);
  }

  private retry(link: BoardLink, lostAtUs: number): void {
    if (link.snapshot.phase !== 'reconnectWaiting' || link.leftAloneAtUs > lostAtUs) return;
    if (this.isThere(link) && link.heardAtUs > lostAtUs) {
      this.request(link);
      return;
    }
    this.silent.add(link);
    // Another console has it, or it is off: whoever plays there now, nobody here can tell.
    if (link.leftAloneAtUs === lostAtUs) link.update({ playedElsewhere: false, statusText: undefined });
    if (!isAwaited(link)) return;
    this.fleet.schedule.after(silentRetryMs, () => {
      if (this.silent.has(link)) this.request(link);
    });
  }
}

function isTried({ snapshot }: BoardLink): boolean {
  return snapshot.phase === 'connecting';
}

function isAwaited(link: BoardLink): boolean {
  return link.snapshot.phase === 'reconnectWaiting' && link.connectFailures <= awaitedFailures && link.mayBeArmed;
}
