/*
 * Checks how a shot event normalises and names itself, how a capture recognises its events, and
 * which field is blamed when several are bad. All cases start from one valid set of fields and
 * change a few of them.
 */
import { expect, it } from 'vitest';
import { ArgumentError } from '@/core/errors';
import type { InitOf } from '@/core/record';
import { instantFromUs } from '@/core/time/instant';
import { bleId } from '@/platform/ports';
import { KeloSourceShotCapture, KeloSourceShotEvent } from './source-shots';

type Fields = InitOf<typeof KeloSourceShotEvent>;

/**
 * Several values sit on the edge of what is accepted: `sessionId` is the highest allowed, as
 * 4294967296 is refused below, and the zeros are accepted as they are. The identity has spaces and
 * lower case to show the normalising.
 */
const fields: Fields = {
  transportDeviceId: bleId('C4:5B:BE:00:00:01'),
  deviceIdentity: ' chip-1 ',
  bootId: '00000000000000ab',
  sessionId: 4294967295,
  sequence: 1,
  deviceTicks: 0n,
  tickHz: 32768,
  odoTotal: 0,
  source: 'gearSensor',
  occurredAt: instantFromUs(1_736_931_600_000_001),
  receivedAt: instantFromUs(1_736_931_600_000_002),
  clockUncertaintyUs: 0,
  clockModelId: 1,
  serverClockAnchored: true,
};

it('names a shot by its board, boot, session and sequence', () => {
  const event = new KeloSourceShotEvent(fields);
  expect(event.captureKey).toBe('CHIP-1:00000000000000AB:4294967295:1');
  // Building an event from an event changes nothing more, so normalising twice is harmless.
  expect(new KeloSourceShotEvent({ ...event })).toEqual(event);
  const capture = new KeloSourceShotCapture({ ...event, nextSequence: 4294967296 });
  expect(capture.ownsEvent(event)).toBe(true);
  expect(capture.equals(new KeloSourceShotCapture({ ...capture }))).toBe(true);
  // `nextSequence` counts for equality, even when everything else is the same.
  expect(capture.equals(new KeloSourceShotCapture({ ...capture, nextSequence: 1 }))).toBe(false);
});

// Rows with two bad fields fix the order of the checks: `transportDeviceId` is reported before
// `sessionId`, and `sessionId` before `sequence`.
it.each<[Partial<Fields>, string]>([
  [{ deviceIdentity: ' ', transportDeviceId: bleId('') }, 'deviceIdentity'],
  [{ bootId: '0000000000000000' }, 'bootId'],
  [{ bootId: 'AB' }, 'bootId'],
  [{ transportDeviceId: bleId(' '), sessionId: 0 }, 'transportDeviceId'],
  [{ sessionId: 4294967296, sequence: 0 }, 'sessionId'],
  [{ sequence: 0 }, 'sequence'],
  [{ deviceTicks: -1n }, 'deviceTicks'],
  [{ tickHz: 0 }, 'tickHz'],
  [{ odoTotal: 4294967296 }, 'odoTotal'],
  [{ clockUncertaintyUs: 3155760000000001 }, 'clockUncertaintyUs'],
  [{ clockModelId: 0 }, 'clockModelId'],
])('refuses %o and names the first bad field', (changes, argument) => {
  expect(() => new KeloSourceShotEvent({ ...fields, ...changes })).toThrow(expect.objectContaining({ argument }));
  expect(() => new KeloSourceShotEvent({ ...fields, ...changes })).toThrow(ArgumentError);
});
