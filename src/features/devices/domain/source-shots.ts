import { ArgumentError, StateError } from '@/core/errors';
import { type Check, kept, record } from '@/core/record';
import type { TimeSpan } from '@/core/time/device-clock';
import type { Instant } from '@/core/time/instant';
import type { BleId } from '@/platform/ports';

export type KeloSourceShotCapabilityState = 'unknown' | 'available' | 'absent' | 'error';

export type KeloShotSource = 'unknown' | 'gearSensor' | 'valveSynthetic';

const shotSources: readonly KeloShotSource[] = ['unknown', 'gearSensor', 'valveSynthetic'];

export function shotSourceFromWire(byte: number): KeloShotSource {
  return shotSources[byte] ?? 'unknown';
}

export function shotSourceToWire(source: KeloShotSource): number {
  return shotSources.indexOf(source);
}

const maxUint32 = 0xffffffff;
const maxInt64 = 0x7fffffffffffffffn;
const maxTickHz = 100_000_000;

/** A hundred years: the uncertainty of a clock without an estimate. */
export const maxClockUncertaintyUs = 3_155_760_000_000_000;

export function normalizeKeloDeviceIdentity(identity: string): string {
  const normalized = identity.trim().toUpperCase();
  if (normalized.length >= 1 && normalized.length <= 190) return normalized;
  throw new ArgumentError('must identify one physical Palvex board', 'deviceIdentity', identity);
}

export function normalizeKeloBootId(bootId: string): string {
  const normalized = bootId.trim().toUpperCase();
  if (/^[0-9A-F]{16}$/.test(normalized) && !/^0+$/.test(normalized)) return normalized;
  throw new ArgumentError('must be non-zero uint64 hex', 'bootId', bootId);
}

function within(min: number, max: number, message: string): Check<number> {
  return (value, name) => {
    if (Number.isInteger(value) && value >= min && value <= max) return value;
    throw new ArgumentError(message, name, value);
  };
}

const positiveUint32 = within(1, maxUint32, 'must fit uint32');

const session = {
  /** The board's own hardware, whatever radio it was heard on. */
  deviceIdentity: normalizeKeloDeviceIdentity,
  bootId: normalizeKeloBootId,
};

const filled: Check<BleId> = (value, name) => {
  if (value.trim() !== '') return value;
  throw new ArgumentError('must not be empty', name, value);
};

const ticks: Check<bigint> = (value, name) => {
  if (value >= 0n && value <= maxInt64) return value;
  throw new ArgumentError('must be positive', name, value);
};

/** One shot read from a board's memory, its instant in server time. */
export class KeloSourceShotEvent extends record({
  ...session,
  /** Bluetooth id of the board. */
  transportDeviceId: filled,
  sessionId: positiveUint32,
  sequence: positiveUint32,
  deviceTicks: ticks,
  tickHz: within(1, maxTickHz, 'is outside its range'),
  odoTotal: within(0, maxUint32, 'must fit uint32'),
  clockUncertaintyUs: within(0, maxClockUncertaintyUs, 'is outside its range'),
  clockModelId: within(1, Number.MAX_SAFE_INTEGER, 'must be positive'),
  source: kept<KeloShotSource>(),
  occurredAt: kept<Instant>(),
  receivedAt: kept<Instant>(),
  serverClockAnchored: kept<boolean>(),
  /** By the console's running clock, which no correction of the server's time moves. */
  firedBetween: kept<TimeSpan | undefined>(),
  /** So many shots right before it were overwritten in the board's memory: nobody could read them in time. */
  missedBefore: kept<number | undefined>(),
}) {
  get sessionKey(): string {
    return `${this.deviceIdentity}:${this.bootId}:${this.sessionId}`;
  }

  /** Names one shot of one board, wherever and however often it is read. */
  get captureKey(): string {
    return `${this.sessionKey}:${this.sequence}`;
  }
}

/** One shot session in a board's memory, with the console's place in it. */
export class KeloSourceShotCapture extends record({
  ...session,
  sessionId: positiveUint32,
  /** The next shot that is not yet stored. */
  nextSequence: within(1, maxUint32 + 1, 'must be a shot sequence'),
}) {
  get sessionKey(): string {
    return `${this.deviceIdentity}:${this.bootId}:${this.sessionId}`;
  }

  ownsEvent(event: KeloSourceShotEvent): boolean {
    return this.sessionKey === event.sessionKey;
  }

  equals(other: KeloSourceShotCapture | undefined): boolean {
    return this.sessionKey === other?.sessionKey && this.nextSequence === other.nextSequence;
  }

  advanced(): KeloSourceShotCapture {
    return new KeloSourceShotCapture({ ...this, nextSequence: this.nextSequence + 1 });
  }
}

/**
 * `noSession`: the board restarted and remembers nothing. `captureReplaced`: it began another session.
 * `physicalIdentityMismatch`: it is another board.
 */
export type KeloSourceShotSessionLossKind = 'noSession' | 'captureReplaced' | 'physicalIdentityMismatch';

const lossTexts: Readonly<Record<KeloSourceShotSessionLossKind, string>> = {
  noSession: 'Плата перезапустилась и потеряла журнал выстрелов',
  captureReplaced: 'Плата начала новый журнал выстрелов',
  physicalIdentityMismatch: 'Журнал выстрелов принадлежит другой плате',
};

/** The board no longer holds the shots that the console still had to read. */
export class KeloSourceShotSessionLostException extends StateError {
  override readonly name = 'KeloSourceShotSessionLostException';
  readonly kind: KeloSourceShotSessionLossKind;

  constructor(kind: KeloSourceShotSessionLossKind) {
    super(lossTexts[kind]);
    this.kind = kind;
  }
}
