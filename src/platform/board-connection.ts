import type { BleBondState, BleId, Unsubscribe } from './ports';

/**
 * The connection to one shot-counting board as typed operations; its bytes stay behind them. Every call has a time limit
 * of its own and rejects with a BoardLinkError; a write that fails with anything but `rejected` may have reached the board.
 */
export interface BoardConnection {
  readonly id: BleId;
  /** Once, whatever ended the link. */
  onClosed(listener: () => void): Unsubscribe;
  close(): Promise<void>;
  /** While a gun may be live a silence of so long ends the link, and the next one is there at once. */
  readonly patienceMs: number;
  /** Any single answer: a call may wait for several. */
  readonly answeredAtMs: number;

  /** At once and in the order of arrival, once it was read over this link. */
  onLimits(listener: (limits: BoardLimits) => void): Unsubscribe;
  onStatistics(listener: (statistics: BoardStatistics) => void): Unsubscribe;
  onBattery(listener: (percent: number) => void): Unsubscribe;

  /** Null: the board asks for no pairing. */
  readonly pairing: PairingAccess | null;
  readIdentity(): Promise<BoardIdentity>;
  readBattery(): Promise<number | null>;
  readRssi(): Promise<number | null>;

  readonly limitsAccess: 'readWrite' | 'writeOnly' | 'none';
  readLimits(): Promise<BoardLimits & { readonly initialShots: number | null }>;
  /**
   * Leaves the initial shots alone. `semiAutomaticOnly` holds the selector at single shots until the board is
   * blocked; without it the selector stays as it is, so that a running game's limits can be raised.
   */
  writeLimits(limits: BoardLimits, semiAutomaticOnly: boolean): Promise<void>;
  /** Leaves the counters alone. */
  writeInitialShots(value: number): Promise<void>;

  readStatistics(): Promise<BoardStatistics | null>;
  readAutoOff(): Promise<boolean>;
  writeAutoOff(on: boolean): Promise<void>;

  readonly nameAccess: { readonly present: boolean; readonly read: boolean; readonly write: boolean };
  readName(): Promise<Uint8Array>;
  writeName(utf8: Uint8Array): Promise<void>;

  /** Null: the board counts shots but does not keep them. */
  readonly shots: ShotBuffer | null;

  /** Takes minutes; other operations go in between. */
  uploadFirmware(image: Uint8Array, progress: (fraction: number) => void): Promise<void>;
  /** The board restarts, and has its new firmware on trial. */
  activateFirmware(): Promise<void>;
  /** Whoever has installed what runs there comes back to confirm it; unconfirmed it is gone after the next start. */
  isFirmwareOnTrial(): Promise<boolean>;
  /** A board with which one can work stays with the firmware that runs on it. */
  keepFirmware(): Promise<void>;
}

/** Remaining shots and seconds, 0 to 255 each; 255 is unlimited, 0/0 is blocked. */
export interface BoardLimits {
  readonly shots: number;
  readonly timeSeconds: number;
}

export interface BoardIdentity {
  readonly model?: string;
  readonly serialNumber?: string;
  readonly firmwareVersion?: string;
  readonly chipId?: string;
}

export interface BoardStatistics {
  /** Over the board's life; wraps at 2^32. */
  readonly totalShots: number;
  readonly counter1Shots: number;
  readonly counter2Shots: number;
  readonly jams: number;
  readonly shortCircuits: number;
  readonly gearCount: number;
  readonly lowBatteryCount: number;
  readonly firstShotDelay: number;
  readonly fireRate: number;
  readonly semiFireRate: number;
  readonly batteryMv: number;
  readonly magazineLimit: number;
}

/** Shots that the board keeps in its memory until the console has taken them. */
export interface ShotBuffer {
  status(): Promise<ShotMemoryState>;
  /** The next shot gets sequence 1. */
  openSession(): Promise<void>;
  read(sessionId: number, fromSequence: number): Promise<readonly BufferedShot[]>;
}

export interface ShotMemoryState {
  readonly bootId: string;
  /** Null: there was none since the board's start. */
  readonly sessionId: number | null;
  readonly active: boolean;
  /** 0 while there is no shot yet. */
  readonly oldestSequence: number;
  readonly newestSequence: number;
  readonly ticks: bigint;
  readonly tickHz: number;
}

export interface BufferedShot {
  /** The board's run in which it was fired. */
  readonly bootId: string;
  readonly sequence: number;
  readonly ticks: bigint;
  readonly odoTotal: number;
  readonly source: number;
}

export interface PairingAccess {
  bondState(): Promise<BleBondState | undefined>;
  createBond(): Promise<void>;
  removeBond(): Promise<void>;
  readStatus(): Promise<Uint8Array>;
  /** A read that makes the operating system secure the link. */
  triggerSecurity(timeoutMs: number): Promise<void>;
}

/** `unfit`: what the board tells does not fit into the packets on which it agrees. */
export type BoardLinkErrorKind = 'timeout' | 'disconnected' | 'rejected' | 'malformed' | 'unfit';

export class BoardLinkError extends Error {
  override readonly name = 'BoardLinkError';
  readonly kind: BoardLinkErrorKind;

  constructor(kind: BoardLinkErrorKind, message: string) {
    super(message);
    this.kind = kind;
  }
}

export interface BoardConnector {
  /** Links that the radio holds at the same time. */
  readonly maxConnections: number;
  /**
   * See `BleDevice.connect`. `timeoutMs`: for the link, and again to learn what the board serves.
   */
  connect(id: BleId, timeoutMs: number, isUrgent?: boolean, greeting?: BoardGreeting): Promise<BoardConnection>;
}

interface BoardGreeting {
  /** The board has answered: the link stands. */
  linked(): void;
  /** Over a slow link everything takes seconds: what comes before anything else. The board may refuse it until it is paired. */
  firstWhenSlow(board: BoardConnection): Promise<void>;
}
