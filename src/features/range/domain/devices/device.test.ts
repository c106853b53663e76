/*
 * Pins down how the device classes read, refuse and write JSON. Most cases start from a small
 * valid object and change a key or two, so an expected message points at that change. Everything
 * runs in memory on literal objects, without a server or mocks. Messages and wire strings are
 * compared literally, so rewording an error or reordering toJson keys can break a case here.
 */
import { describe, expect, it } from 'vitest';
import { RangeDeviceBinding, RangeDeviceRecord, RangeDeviceUpdate } from './device';
import { RangeDeviceGameReadiness } from './device-readiness';
import { RangeDeviceReference, RangeDeviceResolution } from './device-resolution';
import { RangeDeviceHandoverClaim, RangeDeviceMutationSnapshot, RangeDeviceOwnershipEvent } from './device-transfer';

/**
 * The smallest record that can be read. The spaces around the serial number are there to show that
 * it is trimmed.
 */
const least = { id: 'd1', serial_number: ' S1 ', display_name: 'Kelo 1' };

describe('a device record', () => {
  it('fills in what an older server leaves out', () => {
    // The flag comes as the number 1 and the lane as a string; both loose forms must be
    // understood. The other expected values are the defaults for missing keys.
    expect(RangeDeviceRecord.fromJson({ ...least, ready_for_game: 1, lane_number: '7' })).toMatchObject({
      serialNumber: 'S1',
      deviceType: 'Не указан',
      status: 'active',
      bindingState: 'bound',
      laneNumber: 7,
      readyForGame: true,
    });
  });

  it('comes back from its stored form as it was', () => {
    // The time has an offset and four decimals. 05:04:05.6789+02:00 must become 03:04:05.678Z,
    // which is cut to milliseconds; rounding would give .679.
    const device = RangeDeviceRecord.fromJson({
      ...least,
      status: 'maintenance',
      binding_state: 'handover_pending',
      binding_version: 3,
      last_seen_at: '2025-01-02T05:04:05.6789+02:00',
      game_readiness: { ready: false, reasons: [{ code: 'device_busy', message: 'Занят' }] },
    });
    const stored = JSON.stringify(device.toJson());
    // An unset lane is written as an explicit null, whereas the unknown firmware version is left
    // out altogether.
    expect(JSON.parse(stored)).toMatchObject({ lane_number: null, last_seen_at: '2025-01-02T03:04:05.678Z' });
    expect(stored).not.toContain('firmware_version');
    // Equality holds only if the null lane is read back as absent and the time was already cut to
    // milliseconds on the first reading.
    expect(RangeDeviceRecord.fromJson(JSON.parse(stored))).toEqual(device);
  });

  it.each([
    [{ game_readiness: [] }, 'game_readiness must be an object.'],
    [{ game_readiness: {} }, 'ready must be a boolean.'],
    [{ lane_number: 0 }, 'must be between 1 and 10000'],
    [{ binding_state: 'Bound' }, 'Unknown device ownership state: Bound'],
    [{ ready_for_game: 'yes' }, 'Expected a boolean.'],
    [{ display_name: ' ' }, 'display_name must be a non-empty string.'],
  ])('%j is refused', (change, message) => {
    // With a string, toThrow looks for a part of the message, so the lane row can leave out the
    // words around the range.
    expect(() => RangeDeviceRecord.fromJson({ ...least, ...change })).toThrow(message);
  });

  it.each(['binding_version', 'source_device_id'])('%s counts from 1', (key) => {
    // The check for positive numbers throws with an empty message, so the refused value is
    // compared instead.
    expect(() => RangeDeviceRecord.fromJson({ ...least, [key]: 0 })).toThrow(expect.objectContaining({ value: 0 }));
  });
});

it('requests name a board, and an update always says its lane', () => {
  expect(() => new RangeDeviceBinding({ serialNumber: ' ' })).toThrow('serialNumber or sourceDeviceId is required.');
  const update = new RangeDeviceUpdate({ displayName: ' A ', status: 'disabled' });
  // Comparing the whole string proves the trimmed name, the null lane and the missing firmware key
  // at once.
  expect(JSON.stringify(update.toJson())).toBe('{"display_name":"A","lane_number":null,"status":"disabled"}');
});

describe('readiness', () => {
  const reason = (code: string) => ({ code, message: `Причина ${code}` });
  const unsupported = reason('unsupported_device_type');

  // The columns are the flag sent, the reasons, the readiness expected and the first message. A
  // refusal whose only reason is unsupported_device_type counts as ready, but one without reasons
  // stays a refusal. Next to another reason the unsupported type is passed over, and the message
  // is that of device_busy.
  it.each([
    [false, [unsupported], true, undefined],
    [false, [], false, undefined],
    [false, [unsupported, reason('device_busy')], false, 'Причина device_busy'],
    [true, [], true, undefined],
  ])('%s with %j is %s', (ready, reasons, expected, message) => {
    const readiness = RangeDeviceGameReadiness.fromJson({ ready, reasons });
    expect([readiness.ready, readiness.firstMessage]).toEqual([expected, message]);
  });
});

describe('a resolution', () => {
  // The question is the same throughout, so an answer without a device must fall back to the
  // serial "S1".
  const resolve = (json: object) =>
    RangeDeviceResolution.fromJson(json, { reference: new RangeDeviceReference('S1'), suggestedDisplayName: 'Kelo' });

  it('of an unknown board allows only what the server says', () => {
    expect(resolve({ binding: { state: 'unbound', can_bind: '1' } })).toMatchObject({
      serialNumber: 'S1',
      suggestedDisplayName: 'Kelo',
      device: undefined,
      binding: { canBind: true, canMove: false, autoBindAllowed: true },
    });
  });

  // Where device and binding are both broken, the device's message is expected, which fixes the
  // order of parsing.
  it.each([
    [{}, 'binding must be an object.'],
    [{ device: [], binding: {} }, 'device must be an object.'],
    [{ device: {}, binding: {} }, 'serial_number is required.'],
    [{ device: { serial_number: 5 }, binding: {} }, 'serial_number must be a string.'],
    [{ binding: { state: 'BOUND_HERE' } }, 'Unknown device binding state: BOUND_HERE'],
    [{ binding: { state: 'unbound', can_bind: 'yes' } }, 'can_bind must be a boolean.'],
    [{ binding: { state: 'unbound', claim_methods: [' '] } }, 'claim_methods entries must be strings.'],
  ])('%j is refused', (json, message) => {
    expect(() => resolve(json)).toThrow(message);
  });
});

describe('a scanned code', () => {
  // The first row has capitals and an encoded plus sign. The second has outer spaces, a path, the
  // version after the token and an unknown parameter.
  it.each([
    ['KELO-RANGE://DEVICE-CLAIM?v=1&token=a%2Bb', 'a+b'],
    [' kelo-range://device-claim/x?token=t&v=1&more=2 ', 't'],
  ])('%s carries a token', (text, token) => {
    expect(RangeDeviceHandoverClaim.claimTokenFromQrPayload(text)).toBe(token);
    // The blank display name must vanish, leaving only the token.
    expect(JSON.stringify(RangeDeviceHandoverClaim.qr(text, ' ').toJson())).toBe(
      JSON.stringify({ claim_token: token }),
    );
  });

  // In turn: a foreign scheme with the right parameters, a host that merely begins alike, another
  // version, and a token that is blank once decoded.
  it.each([
    ['https://range.test/?v=1&token=t', 'QR-код не относится к передаче Kelo.'],
    ['kelo-range://device-claimer?v=1&token=t', 'QR-код не относится к передаче Kelo.'],
    ['kelo-range://device-claim?v=2&token=t', 'QR-код не относится к передаче Kelo.'],
    ['kelo-range://device-claim?v=1&token=%20', 'QR-код не содержит токен передачи.'],
  ])('%s is refused', (text, message) => {
    expect(() => RangeDeviceHandoverClaim.claimTokenFromQrPayload(text)).toThrow(message);
  });
});

it('a typed claim needs its code', () => {
  // The blank serial number is dropped without an error, while a blank code is refused by the name
  // of its argument.
  const code = (claimCode: string) => RangeDeviceHandoverClaim.code({ handoverId: 'h', claimCode, serialNumber: ' ' });
  expect(JSON.stringify(code(' c ').toJson())).toBe('{"handover_id":"h","claim_code":"c"}');
  expect(() => code(' ')).toThrow(expect.objectContaining({ argument: 'claimCode' }));
});

it('a changed device may have no state, but not an empty one', () => {
  expect(RangeDeviceMutationSnapshot.fromJson({ id: 'd' }).bindingState).toBeUndefined();
  expect(() => RangeDeviceMutationSnapshot.fromJson({ id: 'd', binding_state: '' })).toThrow(
    'binding_state is required.',
  );
});

describe('an ownership event', () => {
  // Has no `from` and no `actor`, so these cases also show that both may be missing.
  const event = {
    id: '1',
    event_type: 'move',
    created_at: '2025-01-02T03:04:05Z',
    before_binding_version: 1,
    after_binding_version: 2,
    to: { location: { id: 'l', name: 'Арена' }, lane_number: 3 },
  };

  it.each([
    [event.to, 'Арена · рубеж 3'],
    [{ ...event.to, external: true }, 'Другая организация'],
    [{ lane_number: 3 }, 'Без точки'],
  ])('names the side %j', (to, label) => {
    expect(RangeDeviceOwnershipEvent.fromJson({ ...event, to }).to?.displayLabel).toBe(label);
  });

  // Null counts as missing for a required number.
  it.each([
    [{ after_binding_version: null }, 'after_binding_version is required.'],
    [{ created_at: 'yesterday' }, 'created_at must be a date.'],
  ])('%j is refused', (change, message) => {
    expect(() => RangeDeviceOwnershipEvent.fromJson({ ...event, ...change })).toThrow(message);
  });
});
