import { ArgumentError, StateError } from '@/core/errors';
import type { Instant } from '@/core/time/instant';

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

function requireInteger(value: number, min: number, max: number, name: string, message: string): void {
  if (!Number.isInteger(value) || value < min || value > max) throw new ArgumentError(message, name, value);
}

export interface KeloSourceShotEventFields {
  /** Bluetooth id of the board. */
  readonly transportDeviceId: string;
  /** The board's own hardware, whatever radio it was heard on. */
  readonly deviceIdentity: string;
  readonly bootId: string;
  readonly sessionId: number;
  readonly sequence: number;
  readonly deviceTicks: bigint;
  readonly tickHz: number;
  readonly odoTotal: number;
  readonly source: KeloShotSource;
  readonly occurredAt: Instant;
  readonly receivedAt: Instant;
  readonly clockUncertaintyUs: number;
  readonly clockModelId: number;
  readonly serverClockAnchored: boolean;
}

/** One shot read from a board's memory, its instant in server time. */
export class KeloSourceShotEvent implements KeloSourceShotEventFields {
  readonly transportDeviceId: string;
  readonly deviceIdentity: string;
  readonly bootId: string;
  readonly sessionId: number;
  readonly sequence: number;
  readonly deviceTicks: bigint;
  readonly tickHz: number;
  readonly odoTotal: number;
  readonly source: KeloShotSource;
  readonly occurredAt: Instant;
  readonly receivedAt: Instant;
  readonly clockUncertaintyUs: number;
  readonly clockModelId: number;
  readonly serverClockAnchored: boolean;

  constructor(fields: KeloSourceShotEventFields) {
    this.deviceIdentity = normalizeKeloDeviceIdentity(fields.deviceIdentity);
    this.bootId = normalizeKeloBootId(fields.bootId);
    if (fields.transportDeviceId.trim() === '') {
      throw new ArgumentError('must not be empty', 'transportDeviceId', fields.transportDeviceId);
    }
    requireInteger(fields.sessionId, 1, maxUint32, 'sessionId', 'must fit uint32');
    requireInteger(fields.sequence, 1, maxUint32, 'sequence', 'must fit uint32');
    if (fields.deviceTicks < 0n || fields.deviceTicks > maxInt64) {
      throw new ArgumentError('must be positive', 'deviceTicks', fields.deviceTicks);
    }
    requireInteger(fields.tickHz, 1, maxTickHz, 'tickHz', 'is outside its range');
    requireInteger(fields.odoTotal, 0, maxUint32, 'odoTotal', 'must fit uint32');
    requireInteger(fields.clockUncertaintyUs, 0, maxClockUncertaintyUs, 'clockUncertaintyUs', 'is outside its range');
    requireInteger(fields.clockModelId, 1, Number.MAX_SAFE_INTEGER, 'clockModelId', 'must be positive');
    this.transportDeviceId = fields.transportDeviceId;
    this.sessionId = fields.sessionId;
    this.sequence = fields.sequence;
    this.deviceTicks = fields.deviceTicks;
    this.tickHz = fields.tickHz;
    this.odoTotal = fields.odoTotal;
    this.source = fields.source;
    this.occurredAt = fields.occurredAt;
    this.receivedAt = fields.receivedAt;
    this.clockUncertaintyUs = fields.clockUncertaintyUs;
    this.clockModelId = fields.clockModelId;
    this.serverClockAnchored = fields.serverClockAnchored;
  }

  get sessionKey(): string {
    return `${this.deviceIdentity}:${this.bootId}:${this.sessionId}`;
  }

  /** Names one shot of one board, wherever and however often it is read. */
  get captureKey(): string {
    return `${this.sessionKey}:${this.sequence}`;
  }
}

export interface KeloSourceShotCaptureFields {
  readonly deviceIdentity: string;
  readonly bootId: string;
  readonly sessionId: number;
  /** The next shot that is not yet stored. */
  readonly nextSequence: number;
}

/** One shot session in a board's memory, with the console's place in it. */
export class KeloSourceShotCapture implements KeloSourceShotCaptureFields {
  readonly deviceIdentity: string;
  readonly bootId: string;
  readonly sessionId: number;
  readonly nextSequence: number;

  constructor(fields: KeloSourceShotCaptureFields) {
    this.deviceIdentity = normalizeKeloDeviceIdentity(fields.deviceIdentity);
    this.bootId = normalizeKeloBootId(fields.bootId);
    requireInteger(fields.sessionId, 1, maxUint32, 'sessionId', 'must fit uint32');
    requireInteger(fields.nextSequence, 1, maxUint32 + 1, 'nextSequence', 'must be a shot sequence');
    this.sessionId = fields.sessionId;
    this.nextSequence = fields.nextSequence;
  }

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
    return new KeloSourceShotCapture({
      deviceIdentity: this.deviceIdentity,
      bootId: this.bootId,
      sessionId: this.sessionId,
      nextSequence: this.nextSequence + 1,
    });
  }
}

/**
 * `noSession`: the board restarted and remembers nothing. `captureReplaced`: it began another session.
 * `unreadEventsEvicted`: it overwrote shots that were never read. `physicalIdentityMismatch`: it is another board.
 */
export type KeloSourceShotSessionLossKind =
  'noSession' | 'unreadEventsEvicted' | 'captureReplaced' | 'physicalIdentityMismatch';

const lossTexts: Readonly<Record<KeloSourceShotSessionLossKind, string>> = {
  noSession: 'Плата перезапустилась и потеряла журнал выстрелов',
  unreadEventsEvicted: 'Плата перезаписала непрочитанные выстрелы',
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
