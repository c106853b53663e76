/*
 * Turns a shot event into a flat record that JSON can hold, and back again. Writing and reading
 * share their key names, so a key renamed on one side must be renamed on the other. Reading goes
 * through `Fields` for the single values and then through the event's constructor, which has the
 * last word on ranges.
 */
import { ArgumentError, FormatError } from '@/core/errors';
import { checkpointFamily, Fields, isObject } from '@/core/json';
import { formatUtc } from '@/core/time/instant';
import { bleId } from '@/platform/ports';
import { KeloSourceShotEvent, shotSourceFromWire, shotSourceToWire } from './source-shots';

/** A number that a double cannot hold is written as text. */
export function writeSourceShot(event: KeloSourceShotEvent) {
  // `deviceTicks` is a bigint, which `JSON.stringify` refuses with an error, so it goes out as
  // decimal text. The two fired keys are undefined without `firedBetween`, and stringifying then
  // leaves them out.
  return {
    transport_device_id: event.transportDeviceId,
    device_identity: event.deviceIdentity,
    boot_id: event.bootId,
    session_id: event.sessionId,
    sequence: event.sequence,
    device_ticks: event.deviceTicks.toString(),
    tick_hz: event.tickHz,
    odo_total: event.odoTotal,
    source: shotSourceToWire(event.source),
    occurred_at_utc: formatUtc(event.occurredAt),
    received_at_utc: formatUtc(event.receivedAt),
    clock_uncertainty_us: event.clockUncertaintyUs,
    clock_model_id: event.clockModelId,
    server_clock_anchored: event.serverClockAnchored,
    fired_earliest_us: event.firedBetween?.earliestUs,
    fired_latest_us: event.firedBetween?.latestUs,
  };
}

export function readSourceShot(json: unknown): KeloSourceShotEvent {
  if (!isObject(json)) throw new FormatError('Pending Palvex source event is invalid.');
  const f = new Fields(json, { ...checkpointFamily, numberText: true, microseconds: true }, 'source_event');
  // Only the boolean true passes. `sourceShotIn` does not insist on this; there, any other value
  // simply becomes false.
  if (f.raw('server_clock_anchored') !== true) {
    throw new FormatError('Pending Palvex source event has no trusted server clock.');
  }
  try {
    return sourceShotIn(f);
  } catch (error) {
    // An ArgumentError means that the stored values were refused, so it is reported as bad format;
    // other errors pass through unchanged.
    if (!(error instanceof ArgumentError)) throw error;
    throw new FormatError(`Pending Palvex source event is invalid: ${error}`);
  }
}

/** The shot among the fields of a stored record. They may hold their integers as text. */
export function sourceShotIn(f: Fields): KeloSourceShotEvent {
  const source = shotSourceFromWire(f.int('source'));
  // Both ends are needed: if either is absent, the event gets no `firedBetween`.
  const [earliestUs, latestUs] = [f.realOpt('fired_earliest_us'), f.realOpt('fired_latest_us')];
  return new KeloSourceShotEvent({
    transportDeviceId: bleId(readText(f, 'transport_device_id', 190)),
    deviceIdentity: readText(f, 'device_identity', 190),
    bootId: readText(f, 'boot_id', 32),
    sessionId: f.int('session_id'),
    sequence: f.int('sequence'),
    deviceTicks: readTicks(f),
    tickHz: f.int('tick_hz'),
    odoTotal: f.int('odo_total'),
    source,
    occurredAt: f.time('occurred_at_utc'),
    receivedAt: f.time('received_at_utc'),
    clockUncertaintyUs: f.int('clock_uncertainty_us'),
    clockModelId: f.int('clock_model_id'),
    serverClockAnchored: f.raw('server_clock_anchored') === true,
    firedBetween: earliestUs === undefined || latestUs === undefined ? undefined : { earliestUs, latestUs },
  });
}

function readText(f: Fields, key: string, max: number): string {
  const text = f.text(key);
  // A text of exactly `max` characters is still accepted.
  if (text.length > max) throw f.fault('text', key);
  return text;
}

function readTicks(f: Fields): bigint {
  // Read raw, since the ticks may be stored as a number or as text. A missing value becomes empty
  // text and fails the pattern; `BigInt` alone would turn it into 0n. "+12" gives 12n, while "1.5"
  // is refused. "-1" passes here and is left to the event's constructor.
  const text = String(f.raw('device_ticks') ?? '').trim();
  if (!/^[+-]?\d+$/.test(text)) throw f.fault('int', 'device_ticks');
  return BigInt(text);
}
