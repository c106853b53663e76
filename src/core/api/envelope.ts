import { FormatError } from '@/core/errors';
import { isObject } from '@/core/json';
import { formatUtc, type Instant } from '@/core/time/instant';

/** What every answer of the range server says of itself. */
export interface RangeApiMeta {
  readonly requestId?: string;
  readonly serverTime?: Instant;
  readonly serverTimeResolutionUs?: number;
  readonly apiVersion?: string;
}

export const emptyMeta: RangeApiMeta = Object.freeze({});

/** When one call was sent and answered, by the wall clock and by the monotonic clock (microseconds). */
export class RangeApiTiming {
  readonly requestedAtUtc: Instant;
  readonly roundTripUs: number;
  readonly receivedAtMonotonicUs: number;
  readonly monotonicNow: () => number;

  constructor(init: {
    requestedAtUtc: Instant;
    roundTripUs: number;
    receivedAtMonotonicUs: number;
    monotonicNow: () => number;
  }) {
    this.requestedAtUtc = init.requestedAtUtc;
    this.roundTripUs = Math.max(0, init.roundTripUs);
    this.receivedAtMonotonicUs = init.receivedAtMonotonicUs;
    this.monotonicNow = init.monotonicNow;
  }

  get receivedAtUtc(): Instant {
    return (this.requestedAtUtc + this.roundTripUs) as Instant;
  }

  get midpointUtc(): Instant {
    return (this.requestedAtUtc + Math.floor(this.roundTripUs / 2)) as Instant;
  }

  get oneWayUncertaintyUs(): number {
    return Math.floor((this.roundTripUs + 1) / 2);
  }

  get elapsedSinceReceiveUs(): number {
    return Math.max(0, this.monotonicNow() - this.receivedAtMonotonicUs);
  }

  toString(): string {
    return `RangeApiTiming(roundTrip: ${this.roundTripUs} us, midpointUtc: ${formatUtc(this.midpointUtc)})`;
  }
}

/** A successful answer. Callers check the shape of `data` themselves. */
export class RangeApiResponse {
  readonly data: unknown;
  readonly meta: RangeApiMeta;
  readonly statusCode: number;
  readonly timing: RangeApiTiming;

  constructor(init: { data: unknown; meta: RangeApiMeta; statusCode: number; timing: RangeApiTiming }) {
    this.data = init.data;
    this.meta = init.meta;
    this.statusCode = init.statusCode;
    this.timing = init.timing;
  }

  toString(): string {
    return `RangeApiResponse(statusCode: ${this.statusCode}, requestId: ${this.meta.requestId ?? null})`;
  }
}

/** The object that an answer consists of, or a FormatError. */
export function dataOf({ data }: RangeApiResponse, action: string): Readonly<Record<string, unknown>> {
  if (!isObject(data)) throw new FormatError(`${action} data must be an object.`);
  return data;
}

/**
 * The one error of server work, also thrown for operations refused before anything is sent.
 * `message` is for the operator; the text form holds only what may stand in a log.
 */
export class RangeApiException extends Error {
  override readonly name = 'RangeApiException';
  readonly code: string;
  readonly details?: unknown;
  readonly statusCode?: number;
  readonly meta: RangeApiMeta;
  readonly timing?: RangeApiTiming;

  constructor(init: {
    code: string;
    message: string;
    details?: unknown;
    statusCode?: number;
    meta?: RangeApiMeta;
    timing?: RangeApiTiming;
  }) {
    super(init.message);
    this.code = init.code;
    this.details = init.details;
    this.statusCode = init.statusCode;
    this.meta = init.meta ?? emptyMeta;
    this.timing = init.timing;
    // The engine puts the message into the stack, which goes to the log.
    this.stack = this.stack?.replace(init.message, this.code);
  }

  override toString(): string {
    const { code, statusCode, meta } = this;
    return `RangeApiException(code: ${code}, statusCode: ${statusCode ?? null}, requestId: ${meta.requestId ?? null})`;
  }
}

/** An operation that the console refuses before it asks the server. */
export function refusal(code: string, message: string, statusCode?: number): RangeApiException {
  return new RangeApiException({ code, message, statusCode });
}

/** A refusal because of what is going on at present. */
export function conflict(code: string, message: string): RangeApiException {
  return refusal(code, message, 409);
}
