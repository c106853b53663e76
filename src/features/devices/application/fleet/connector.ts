import { delayAt } from '@/core/async';
import { logFailure, unawaited } from '@/core/log';
import type { BoardConnection } from '@/features/devices/domain';
import type { FleetContext } from './context';
import { logPrefix } from './context';
import type { FleetBoard } from './fleet-board';
import { stopFirst } from './limits/safety-stop';
import { reasonFor, urgencyOf } from './reasons';

/** What hangs once mostly works at the next try. Very slow links need more. */
const withinMs = [5000, 5000, 10_000];
const lookMs = 1000;
/** So long the place of a lost gun that may be live is kept free. */
const awaitedUs = 240e6;
/** One that belongs to another phone: looking after it asks nobody. */
const otherPhoneMs = 60_000;

/**
 * Links the gun with the most urgent reason first, as many as the radio holds, and only guns that may be there, so that an
 * absent one never keeps the radio from a present one.
 */
export class Connector {
  private readonly fleet: FleetContext;
  private readonly linked: (board: FleetBoard, connection: BoardConnection) => void;

  constructor(fleet: FleetContext, linked: (board: FleetBoard, connection: BoardConnection) => void) {
    this.fleet = fleet;
    this.linked = linked;
  }

  private get nowUs(): number {
    return this.fleet.options.clock.monotonicUs();
  }

  /** Some reasons begin with time, and a silence tells something, too. */
  watch(): void {
    this.connectNext();
    this.fleet.lookAgain();
    this.fleet.schedule.after(lookMs, () => this.watch());
  }

  /** Whoever wants it stands there and waits. */
  want(board: FleetBoard): void {
    board.calls.forgive();
    this.connectNext();
  }

  connectNext(): void {
    const { options, disposed, boards } = this.fleet;
    if (disposed || options.ble.adapter !== 'on') return;
    const waiting = [...boards.values()].flatMap((board) => {
      const reason = this.mayCall(board) ? reasonFor(this.fleet, board) : undefined;
      return reason ? [{ board, reason }] : [];
    });
    waiting.sort(
      (a, b) => urgencyOf(a.reason) - urgencyOf(b.reason) || a.board.calls.failures - b.board.calls.failures,
    );
    for (const { board, reason } of waiting) {
      // Where the machine cannot tell who is there, one that has just lost its link most likely is.
      const isUrgent = reason.isUrgent && (!board.presence.isAssumed || board.calls.failures <= 1);
      const isFirst = isUrgent || ![...boards.values()].some(({ calls }) => calls.isUnderWay);
      if (isFirst && this.hasPlaceFor(board)) unawaited(this.call(board, isUrgent), `call ${board.id}`, logPrefix);
    }
  }

  /** It has no link, and may be there. */
  private mayCall({ link, calls, presence }: FleetBoard): boolean {
    return !link && calls.mayReach(presence, this.nowUs);
  }

  /** The last link of the radio is left to the target hub. */
  private hasPlaceFor(board: FleetBoard): boolean {
    const others = [...this.fleet.boards.values()].filter((other) => other !== board);
    const taken = others.filter((other) => other.link || other.calls.isUnderWay || this.isAwaited(other));
    return taken.length < Math.max(this.fleet.options.boards.maxConnections - 1, 1);
  }

  private isAwaited(board: FleetBoard): boolean {
    return board.mayBeArmed && board.isKnown && board.presence.silentForUs(this.nowUs) < awaitedUs;
  }

  private async call(board: FleetBoard, isUrgent: boolean): Promise<void> {
    const { calls } = board;
    let connection: BoardConnection;
    calls.isUnderWay = true;
    board.update({ phase: 'discovered', statusText: undefined });
    try {
      connection = await this.fleet.options.boards.connect(board.id, delayAt(withinMs, calls.failures), isUrgent, {
        linked: () => {
          board.contact = 'linked';
        },
        firstWhenSlow: (connection) => stopFirst(board, connection),
      });
    } catch (error) {
      board.unlinked(this.nowUs, false);
      calls.isUnderWay = false;
      logFailure(`connect ${board.id}`, error, logPrefix);
      if (!this.fleet.disposed) this.lost(board);
      return;
    }
    calls.isUnderWay = false;
    if (this.fleet.disposed) return connection.close();
    this.linked(board, connection);
    this.connectNext();
  }

  /** The link ended, or never came about. */
  lost(board: FleetBoard): void {
    const { calls, snapshot, pairingIssue } = board;
    const reason = reasonFor(this.fleet, board);
    if (snapshot.phase === 'failed') {
      // Somebody has to help it. Whether that was done shows when it is switched on anew, or when it is looked after.
      calls.pause(this.nowUs, pairingIssue?.reason === 'phoneBondMissing' ? otherPhoneMs : Number.POSITIVE_INFINITY);
    } else if (reason && !calls.isPaused(this.nowUs)) calls.failed(this.nowUs);
    this.fleet.changed();
    this.connectNext();
  }

  /** Boards are there that have not told yet which they are. */
  get meetsBoards(): boolean {
    return [...this.fleet.boards.values()].some(
      ({ snapshot, presence, isLinked }) => !snapshot.serialNumber && (isLinked || presence.mayBeThere(this.nowUs)),
    );
  }
}
