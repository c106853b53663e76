import { delayAt } from '@/core/async';
import { logFailure, unawaited } from '@/core/log';
import { type BoardConnection, playedElsewhereText } from '@/features/devices/domain';
import type { BoardLink } from './board-link';
import type { FleetContext } from './context';
import { logPrefix } from './context';
import { isStillOurs, stopFirst } from './limits/safety-stop';
import { isAtHand, type Reason, reasonFor, urgencyOf } from './reasons';

const connectTimeoutMs = 10_000;
/** What hangs once mostly works at the second try. */
const urgentTimeoutMs = 5000;
const retryDelaysMs = [1000, 2000, 4000, 8000, 15_000, 30_000];
/** Only a gun that refuses again and again has to wait a little. */
const urgentRetryDelaysMs = [0, 0, 500, 1000];
/** Whoever is there has a link by then: the next board is tried, and the radio gives up the one that does not answer. */
const presentMs = 3000;
const lookMs = 1000;
/** So long the place of a lost gun that may be live is kept free. */
const awaitedUs = 240e6;
/** One that belongs to another phone: looking after it asks nobody. */
const lookAgainUs = 60e6;

/**
 * Links the gun with the most urgent reason first, as many as the radio holds, and only guns that are heard, so that an
 * absent one never keeps the radio from a present one.
 */
export class Connector {
  private readonly fleet: FleetContext;
  private readonly linked: (link: BoardLink, connection: BoardConnection) => void;
  /** The board whose link is being opened, as long as it may be there. */
  private trying: BoardLink | undefined;

  constructor(fleet: FleetContext, linked: (link: BoardLink, connection: BoardConnection) => void) {
    this.fleet = fleet;
    this.linked = linked;
  }

  private get nowUs(): number {
    return this.fleet.options.clock.monotonicUs();
  }

  /** Each second: what is silent is not known any more, and some reasons begin with time. */
  watch(): void {
    for (const link of this.fleet.links.values()) if (!link.isLinked) this.noticeSilence(link);
    this.connectNext();
    this.fleet.schedule.after(lookMs, () => this.watch());
  }

  /** Whoever has it may have armed it, and nobody here can tell what becomes of his game. */
  private noticeSilence(link: BoardLink): void {
    const { playedElsewhere, phase } = link.snapshot;
    if (phase === 'connecting' || link.presence.isAssumed || !link.presence.isGone(this.nowUs)) return;
    if (isAtHand(this.fleet, link)) link.update({ limits: undefined });
    if (playedElsewhere) link.update({ playedElsewhere: false, statusText: undefined });
    if (phase === 'waitingForSlot') link.update({ phase: 'discovered', statusText: undefined });
  }

  /** The board advertises: it is there and has no link. `wasGone`: it may have been helped meanwhile. */
  heard(link: BoardLink, wasGone: boolean): void {
    if (wasGone) {
      link.connectFailures = 0;
      link.notBeforeUs = 0;
    }
    if (this.reasonToLink(link)) this.connectNext();
  }

  /** Whoever wants it stands there and waits: whatever it has failed at before, it is tried at once. */
  want(link: BoardLink): void {
    link.connectFailures = 0;
    link.notBeforeUs = 0;
    this.connectNext();
  }

  private reasonToLink(link: BoardLink): Reason | undefined {
    const { presence, snapshot, notBeforeUs, session } = link;
    const isThere = presence.heardAtUs > notBeforeUs && (presence.isAssumed || !presence.isGone(this.nowUs));
    if (session || snapshot.phase === 'connecting' || notBeforeUs > this.nowUs || !isThere) return undefined;
    return reasonFor(this.fleet, link);
  }

  connectNext(): void {
    const { options, disposed, links } = this.fleet;
    if (disposed || options.ble.adapter !== 'on') return;
    const waiting = [...links.values()].flatMap((link) => {
      const reason = this.reasonToLink(link);
      return reason ? [{ link, reason }] : [];
    });
    waiting.sort((a, b) => urgencyOf(a.reason) - urgencyOf(b.reason) || a.link.notBeforeUs - b.link.notBeforeUs);
    for (const { link, reason } of waiting) {
      // Where the machine cannot tell who is there, one that has just lost its link most likely is.
      const isUrgent = reason.isUrgent && (!link.presence.isAssumed || link.connectFailures <= 1);
      if ((!this.trying || isUrgent) && this.hasPlaceFor(link)) this.try(link, isUrgent);
      else if (link.snapshot.phase !== 'waitingForSlot') {
        link.update({ phase: 'waitingForSlot', statusText: 'Ожидает свободный слот' });
      }
    }
  }

  private try(link: BoardLink, isUrgent: boolean): void {
    this.trying = link;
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
    const taken = others.filter(
      (other) => other.session || other.snapshot.phase === 'connecting' || this.isAwaited(other),
    );
    return taken.length < Math.max(this.fleet.options.boards.maxConnections - 1, 1);
  }

  private isAwaited(link: BoardLink): boolean {
    return link.mayBeArmed && link.isKnown && link.presence.silentForUs(this.nowUs) < awaitedUs;
  }

  private async connect(link: BoardLink, isUrgent: boolean): Promise<void> {
    let connection: BoardConnection;
    const withinMs = isUrgent && link.connectFailures <= 1 ? urgentTimeoutMs : connectTimeoutMs;
    try {
      connection = await this.fleet.options.boards.connect(link.id, withinMs, isUrgent, {
        linked: () => link.linked(this.nowUs),
        firstWhenSlow: (board) => stopFirst(link, board),
      });
    } catch (error) {
      if (isStillOurs(link)) link.oursUntilUs = this.nowUs;
      link.unlinked();
      logFailure(`connect ${link.id}`, error, logPrefix);
      if (!this.fleet.disposed) this.lost(link);
      return;
    }
    if (this.fleet.disposed) await connection.close();
    else this.linked(link, connection);
  }

  /** The link ended, or never came about. */
  lost(link: BoardLink): void {
    const { phase, playedElsewhere } = link.snapshot;
    const reason = reasonFor(this.fleet, link);
    if (phase === 'failed') {
      // It needs somebody's help, and is tried again on demand, or when there is a sign that it was helped.
      const isBondMissing = link.pairingIssue?.reason === 'phoneBondMissing';
      link.notBeforeUs = isBondMissing ? this.nowUs + lookAgainUs : Number.POSITIVE_INFINITY;
    } else if (link.notBeforeUs > this.nowUs) {
      const statusText = playedElsewhere ? playedElsewhereText : undefined;
      link.update({ phase: 'reconnectWaiting', statusText, limits: undefined });
    } else if (!reason) link.update({ phase: 'discovered', statusText: undefined });
    else {
      const delayMs = delayAt(reason.isUrgent ? urgentRetryDelaysMs : retryDelaysMs, link.connectFailures);
      link.connectFailures += 1;
      link.notBeforeUs = this.nowUs + delayMs * 1000;
      link.update({ phase: 'reconnectWaiting', statusText: 'Соединение потеряно' });
      this.fleet.schedule.after(delayMs, () => this.connectNext());
    }
    this.connectNext();
  }

  /** Boards are there that have not told yet which they are. */
  get meetsBoards(): boolean {
    return [...this.fleet.links.values()].some((link) => {
      const { serialNumber, phase } = link.snapshot;
      const isOnItsWay = phase === 'connecting' || phase === 'readingInfo' || this.reasonToLink(link) !== undefined;
      return isOnItsWay && serialNumber === undefined && link.connectFailures === 0;
    });
  }

  /** It has no link to anybody, and is in reach. */
  hears({ session, presence, snapshot }: BoardLink): boolean {
    if (session || (presence.isAssumed && !snapshot.playedElsewhere)) return false;
    return !presence.isGone(this.nowUs);
  }
}
