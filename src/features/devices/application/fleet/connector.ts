import { delayAt } from '@/core/async';
import { logFailure, unawaited } from '@/core/log';
import { type BoardConnection, playedElsewhereText } from '@/features/devices/domain';
import type { FleetContext } from './context';
import { logPrefix } from './context';
import type { FleetBoard } from './fleet-board';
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
  private readonly linked: (board: FleetBoard, connection: BoardConnection) => void;
  /** The board whose link is being opened, as long as it may be there. */
  private trying: FleetBoard | undefined;

  constructor(fleet: FleetContext, linked: (board: FleetBoard, connection: BoardConnection) => void) {
    this.fleet = fleet;
    this.linked = linked;
  }

  private get nowUs(): number {
    return this.fleet.options.clock.monotonicUs();
  }

  /** Each second: what is silent is not known any more, and some reasons begin with time. */
  watch(): void {
    for (const board of this.fleet.boards.values()) if (!board.isLinked) this.noticeSilence(board);
    this.connectNext();
    this.fleet.schedule.after(lookMs, () => this.watch());
  }

  /** Whoever has it may have armed it, and nobody here can tell what becomes of his game. */
  private noticeSilence(board: FleetBoard): void {
    const { playedElsewhere, phase } = board.snapshot;
    if (phase === 'connecting' || board.presence.isAssumed || !board.presence.isGone(this.nowUs)) return;
    if (isAtHand(this.fleet, board)) board.update({ limits: undefined });
    if (playedElsewhere) board.update({ playedElsewhere: false, statusText: undefined });
    if (phase === 'waitingForSlot') board.update({ phase: 'discovered', statusText: undefined });
  }

  /** The board advertises: it is there and has no link. `wasGone`: it may have been helped meanwhile. */
  heard(board: FleetBoard, wasGone: boolean): void {
    if (wasGone) {
      board.connectFailures = 0;
      board.notBeforeUs = 0;
    }
    if (this.reasonToLink(board)) this.connectNext();
  }

  /** Whoever wants it stands there and waits: whatever it has failed at before, it is tried at once. */
  want(board: FleetBoard): void {
    board.connectFailures = 0;
    board.notBeforeUs = 0;
    this.connectNext();
  }

  private reasonToLink(board: FleetBoard): Reason | undefined {
    const { presence, snapshot, notBeforeUs, link } = board;
    const isThere = presence.heardAtUs > notBeforeUs && (presence.isAssumed || !presence.isGone(this.nowUs));
    if (link || snapshot.phase === 'connecting' || notBeforeUs > this.nowUs || !isThere) return undefined;
    return reasonFor(this.fleet, board);
  }

  connectNext(): void {
    const { options, disposed, boards: links } = this.fleet;
    if (disposed || options.ble.adapter !== 'on') return;
    const waiting = [...links.values()].flatMap((board) => {
      const reason = this.reasonToLink(board);
      return reason ? [{ link: board, reason }] : [];
    });
    waiting.sort((a, b) => urgencyOf(a.reason) - urgencyOf(b.reason) || a.link.notBeforeUs - b.link.notBeforeUs);
    for (const { link: board, reason } of waiting) {
      // Where the machine cannot tell who is there, one that has just lost its link most likely is.
      const isUrgent = reason.isUrgent && (!board.presence.isAssumed || board.connectFailures <= 1);
      if ((!this.trying || isUrgent) && this.hasPlaceFor(board)) this.try(board, isUrgent);
      else if (board.snapshot.phase !== 'waitingForSlot') {
        board.update({ phase: 'waitingForSlot', statusText: 'Ожидает свободный слот' });
      }
    }
  }

  private try(board: FleetBoard, isUrgent: boolean): void {
    this.trying = board;
    board.update({ phase: 'connecting', statusText: undefined });
    const letNext = () => {
      if (this.trying === board) this.trying = undefined;
      this.connectNext();
    };
    this.fleet.schedule.after(presentMs, letNext);
    unawaited(this.connect(board, isUrgent).finally(letNext), `connect ${board.id}`, logPrefix);
  }

  /** The last link of the radio is left to the target hub. */
  private hasPlaceFor(board: FleetBoard): boolean {
    const others = [...this.fleet.boards.values()].filter((other) => other !== board);
    const taken = others.filter(
      (other) => other.link || other.snapshot.phase === 'connecting' || this.isAwaited(other),
    );
    return taken.length < Math.max(this.fleet.options.boards.maxConnections - 1, 1);
  }

  private isAwaited(board: FleetBoard): boolean {
    return board.mayBeArmed && board.isKnown && board.presence.silentForUs(this.nowUs) < awaitedUs;
  }

  private async connect(board: FleetBoard, isUrgent: boolean): Promise<void> {
    let connection: BoardConnection;
    const withinMs = isUrgent && board.connectFailures <= 1 ? urgentTimeoutMs : connectTimeoutMs;
    try {
      connection = await this.fleet.options.boards.connect(board.id, withinMs, isUrgent, {
        linked: () => board.linked(this.nowUs),
        firstWhenSlow: (connection) => stopFirst(board, connection),
      });
    } catch (error) {
      if (isStillOurs(board)) board.oursUntilUs = this.nowUs;
      board.unlinked();
      logFailure(`connect ${board.id}`, error, logPrefix);
      if (!this.fleet.disposed) this.lost(board);
      return;
    }
    if (this.fleet.disposed) await connection.close();
    else this.linked(board, connection);
  }

  /** The link ended, or never came about. */
  lost(board: FleetBoard): void {
    const { phase, playedElsewhere } = board.snapshot;
    const reason = reasonFor(this.fleet, board);
    if (phase === 'failed') {
      // It needs somebody's help, and is tried again on demand, or when there is a sign that it was helped.
      const isBondMissing = board.pairingIssue?.reason === 'phoneBondMissing';
      board.notBeforeUs = isBondMissing ? this.nowUs + lookAgainUs : Number.POSITIVE_INFINITY;
    } else if (board.notBeforeUs > this.nowUs) {
      const statusText = playedElsewhere ? playedElsewhereText : undefined;
      board.update({ phase: 'reconnectWaiting', statusText, limits: undefined });
    } else if (!reason) board.update({ phase: 'discovered', statusText: undefined });
    else {
      const delayMs = delayAt(reason.isUrgent ? urgentRetryDelaysMs : retryDelaysMs, board.connectFailures);
      board.connectFailures += 1;
      board.notBeforeUs = this.nowUs + delayMs * 1000;
      board.update({ phase: 'reconnectWaiting', statusText: 'Соединение потеряно' });
      this.fleet.schedule.after(delayMs, () => this.connectNext());
    }
    this.connectNext();
  }

  /** Boards are there that have not told yet which they are. */
  get meetsBoards(): boolean {
    return [...this.fleet.boards.values()].some((board) => {
      const { serialNumber, phase } = board.snapshot;
      const isOnItsWay = phase === 'connecting' || phase === 'readingInfo' || this.reasonToLink(board) !== undefined;
      return isOnItsWay && serialNumber === undefined && board.connectFailures === 0;
    });
  }

  /** It has no link to anybody, and is in reach. */
  hears({ link, presence, snapshot }: FleetBoard): boolean {
    if (link || (presence.isAssumed && !snapshot.playedElsewhere)) return false;
    return !presence.isGone(this.nowUs);
  }
}
