/*
 * Connects the app's side directly to a VirtualBoard, without radio packets. Reads go through
 * exchange, which adds the delay, the time limit and the loss of the link; most settings go
 * through write, which can also drop a request or its answer. Reports come from the board's
 * broadcasts for as long as the link lasts. Its end is lose, whoever causes it: it stops the
 * reports, fails what is still waiting and tells the listeners. After that each new exchange is
 * rejected at once.
 */
import { sleep, withTimeout } from '@/core/async';
import { utf8 } from '@/core/bytes';
import { TimeoutError } from '@/core/errors';
import { Broadcast, type Unsubscribe } from '@/core/state';
import {
  type BoardConnection,
  type BoardIdentity,
  type BoardLimits,
  BoardLinkError,
  type BoardStatistics,
  type PairingAccess,
  type ShotBuffer,
} from '@/platform/board-connection';
import { BoardPairing } from './board-pairing';
import type { VirtualBoard } from './virtual-board';

const ANSWER_LIMIT_MS = 5000;
const LONGEST_NAME_BYTES = 20;
const UPLOAD_PARTS = 20;
const UPLOAD_PART_MS = 100;

/** A link to a board as its radio would carry it, with everything that can go wrong on the way. */
export class BoardLink implements BoardConnection {
  readonly id: string;
  readonly limitsAccess: BoardConnection['limitsAccess'];
  readonly nameAccess = { present: true, read: true, write: true };
  readonly pairing: PairingAccess;
  readonly shots: ShotBuffer | null;

  private readonly board: VirtualBoard;
  private readonly lost = new Broadcast<void>();
  /**
   * The reject functions of exchanges still under way, so that lose can fail them at once instead
   * of leaving them to their time limit.
   */
  private readonly unanswered = new Set<(error: BoardLinkError) => void>();
  private readonly subscriptions: Unsubscribe[] = [];

  constructor(board: VirtualBoard) {
    this.board = board;
    this.id = board.make.radioId;
    // Taken once when the link opens. Reports and writes of limits go by this value, while
    // readLimits asks the board again.
    this.limitsAccess = board.abilities.limitsAccess;
    this.pairing = new BoardPairing(board.bonds, (operation, ms) => this.exchange(operation, ms));
    this.shots = board.abilities.shotRing ? this.shotBuffer() : null;
    // Comes last, so that the board gets a link whose fields are all set.
    board.attach(this);
  }

  // --- The link itself

  onClosed(listener: () => void): Unsubscribe {
    return this.lost.listen(listener);
  }

  async close(): Promise<void> {
    this.lose();
  }

  /**
   * A second call does nothing once lost is closed. Reports stop first, then the waiting requests
   * are rejected; their handlers run only after this method is through, since promises settle
   * asynchronously.
   */
  lose(): void {
    if (this.lost.closed) return;
    for (const unsubscribe of this.subscriptions) unsubscribe();
    this.board.detach(this);
    for (const reject of [...this.unanswered]) reject(disconnected());
    this.lost.emit();
    this.lost.close();
  }

  /** The request takes half of the delay, the answer the other half. */
  private exchange<T>(operation: () => T, limitMs = ANSWER_LIMIT_MS, answered = true): Promise<T> {
    if (this.lost.closed) return Promise.reject(disconnected());
    return new Promise((resolve, reject) => {
      this.unanswered.add(reject);
      // A timeout does not undo the operation. With a delay of 9000 ms the board acts after 4500
      // ms, the caller gives up at 5000 ms, and the answer due at 9000 ms finds the promise
      // already settled.
      withTimeout(this.carryOut(operation, answered), limitMs)
        .then(resolve, (error) => reject(error instanceof TimeoutError ? timedOut() : error))
        .finally(() => this.unanswered.delete(reject));
    });
  }

  private async carryOut<T>(operation: () => T, answered: boolean): Promise<T> {
    const wayMs = this.board.faults.answerDelayMs / 2;
    if (wayMs > 0) await sleep(wayMs);
    // A link lost on the way there keeps the operation from happening. Lost on the way back, the
    // board has already changed and only the answer is missing.
    if (this.lost.closed) throw disconnected();
    const result = operation();
    if (wayMs > 0) await sleep(wayMs);
    // A promise that never settles leaves the end to the time limit in exchange.
    return answered ? result : silence();
  }

  /**
   * Lost requests are used up before lost answers. With one of each, the first write never reaches
   * the board, the second takes effect but also ends in a timeout, and the third works.
   */
  private write(operation: () => void): Promise<void> {
    const { faults } = this.board;
    if (faults.loseWrites > 0) {
      faults.loseWrites -= 1;
      return this.exchange(() => undefined, ANSWER_LIMIT_MS, false);
    }
    const answered = faults.loseAnswers === 0;
    if (!answered) faults.loseAnswers -= 1;
    return this.exchange(operation, ANSWER_LIMIT_MS, answered);
  }

  /**
   * The unsubscribe function is also kept here, so that lose ends reports that the listener's
   * owner has not ended.
   */
  private subscribe<T>(events: Broadcast<T>, listener: (value: T) => void): Unsubscribe {
    if (this.lost.closed) return () => undefined;
    const unsubscribe = events.listen(listener);
    this.subscriptions.push(unsubscribe);
    return unsubscribe;
  }

  // --- Reports

  onLimits(listener: (limits: BoardLimits) => void): Unsubscribe {
    return this.limitsAccess === 'readWrite' ? this.subscribe(this.board.limitsChanged, listener) : () => undefined;
  }

  onStatistics(listener: (statistics: BoardStatistics) => void): Unsubscribe {
    return this.subscribe(this.board.statisticsChanged, listener);
  }

  onBattery(listener: (percent: number) => void): Unsubscribe {
    return this.subscribe(this.board.batteryChanged, listener);
  }

  readIdentity(): Promise<BoardIdentity> {
    const { make, abilities, faults } = this.board;
    return this.exchange(() => ({
      model: make.model,
      serialNumber: make.serialNumber,
      firmwareVersion: abilities.firmwareVersion,
      chipId: faults.chipIdMissing ? undefined : make.chipId,
    }));
  }

  readBattery(): Promise<number> {
    return this.exchange(() => this.board.batteryPercent);
  }

  readRssi(): Promise<number> {
    return this.exchange(() => this.board.rssi);
  }

  readStatistics(): Promise<BoardStatistics> {
    return this.exchange(() => this.board.statistics);
  }

  // --- Settings

  readLimits(): Promise<BoardLimits & { readonly initialShots: number | null }> {
    // The check runs inside the exchange, so a refusal takes the way to the board first, and a
    // lost link is reported as such.
    return this.exchange(() => {
      const { limits, abilities, initialShots } = this.board;
      if (abilities.limitsAccess !== 'readWrite') throw refused('Its limits cannot be read.');
      return { ...limits, initialShots: abilities.initialShots ? initialShots : null };
    });
  }

  writeLimits(limits: BoardLimits, semiAutomaticOnly: boolean): Promise<void> {
    return this.write(() => {
      if (this.limitsAccess === 'none') throw refused('It has no limits.');
      // Both are checked before the board is touched, so a bad time does not leave new shots
      // behind.
      if (!isCounter(limits.shots) || !isCounter(limits.timeSeconds)) throw refused('Limits are 0 to 255.');
      this.board.writeLimits(limits, semiAutomaticOnly);
    });
  }

  writeInitialShots(value: number): Promise<void> {
    return this.write(() => {
      if (!this.board.abilities.initialShots || !isCounter(value)) throw refused('It cannot set these initial shots.');
      this.board.initialShots = value;
    });
  }

  readAutoOff(): Promise<boolean> {
    return this.exchange(() => this.board.autoOff);
  }

  writeAutoOff(on: boolean): Promise<void> {
    return this.write(() => {
      this.board.autoOff = on;
    });
  }

  readName(): Promise<Uint8Array> {
    return this.exchange(() => utf8(this.board.name));
  }

  writeName(name: Uint8Array): Promise<void> {
    return this.write(() => {
      // Counts UTF-8 bytes, not characters: twenty letters "ä" are 40 bytes and are refused.
      if (name.length > LONGEST_NAME_BYTES) throw refused('Its name is too long.');
      this.board.name = new TextDecoder().decode(name);
    });
  }

  // --- Shots and firmware

  private shotBuffer(): ShotBuffer {
    const { board } = this;
    return {
      status: () => this.exchange(() => ({ ...board.ring.state, ...board.clock })),
      // Goes through exchange and not through write, so the counters for lost writes and answers
      // do not touch it.
      openSession: () => this.exchange(() => board.openSession()),
      read: (sessionId, fromSequence) =>
        this.exchange(() => {
          const shots = board.ring.read(sessionId, fromSequence);
          // An empty list is a valid answer; only a missing one means that the session is not
          // kept.
          if (!shots) throw refused('It does not keep this session.');
          return shots;
        }),
    };
  }

  /**
   * The 20 parts carry no bytes; they take at least 2 seconds and let a lost link break the
   * upload. The whole image goes over in the last exchange, so an upload can still fail after
   * progress has reached 1.
   */
  async uploadFirmware(image: Uint8Array, progress: (fraction: number) => void): Promise<void> {
    for (let part = 1; part <= UPLOAD_PARTS; part += 1) {
      await sleep(UPLOAD_PART_MS);
      await this.exchange(() => undefined);
      progress(part / UPLOAD_PARTS);
    }
    await this.exchange(() => this.board.storeFirmware(image));
  }

  activateFirmware(): Promise<void> {
    return this.exchange(() => this.board.activateFirmware());
  }
}

/**
 * Takes 0 and 255, refuses 256, -1, 1.5 and NaN, as one unsigned byte would.
 */
function isCounter(value: number): boolean {
  return Number.isInteger(value) && value >= 0 && value <= 255;
}

function silence(): Promise<never> {
  return new Promise(() => undefined);
}

function disconnected(): BoardLinkError {
  return new BoardLinkError('disconnected', 'The link to the board is lost.');
}

function timedOut(): BoardLinkError {
  return new BoardLinkError('timeout', 'The board does not answer.');
}

function refused(reason: string): BoardLinkError {
  return new BoardLinkError('rejected', `The board refuses. ${reason}`);
}
