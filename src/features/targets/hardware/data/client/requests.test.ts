/*
 * Drives the requests of a connected session against a hub whose answers are written as raw bytes,
 * and compares what was sent with what the caller gets back. A fresh `ScriptedHub` is connected
 * before each test, so no record carries over. A test sets `hub.target` or `hub.fleet`, makes its
 * request, then reads the record through `asked`. Where such a callback gives `undefined` the hub
 * stays silent, and the test speaks for it with `hub.say`.
 */
import { beforeEach, describe, expect, it } from 'vitest';
import { bytesOfHex, hex } from '@/core/bytes';
import { hubCapabilities, TargetFleetResult, TargetRawResult, targetCommands } from '@/platform/hub-wire';
import type { TargetHubSession } from '../../data/client/hub-session';
import { defaultTargetDemoSettings, TargetConfiguration, TargetLighting, TargetPlacement } from '../../domain';
import { ScriptedHub } from '../../testing/scripted-hub';
import { BleTargetHubClient } from './ble-target-hub-client';

const uid = bytesOfHex('000aff0102030405060708fe');
const place = new TargetPlacement({ cabinet: 1, shelf: 2, position: 3 });
const addresses = (count: number) => Array.from({ length: count }, (_, index) => index + 1);

let hub: ScriptedHub;
let session: TargetHubSession;
beforeEach(async () => {
  hub = new ScriptedHub();
  session = await new BleTargetHubClient(hub).connectAndHandshake();
});

/** What the hub is asked: for a target its command and payload, else the whole body. */
function asked(): string[] {
  // The first entry was left by the handshake in `beforeEach` and is dropped; in `hub.asked`
  // itself the first request of a test is therefore at index 1.
  return hub.asked.slice(1).map(({ kind, body }) => {
    if (kind === 'fleetRequest') return hex(body);
    // The frame that belongs to the request is found by its sequence number, which is byte 7 of
    // the body.
    const frame = hub.frames.find((candidate) => candidate.sequence === body[7]);
    return `${frame?.destination}: ${frame?.command} ${hex(frame?.payload ?? new Uint8Array())}`.trim();
  });
}

type Ask = (session: TargetHubSession) => Promise<unknown>;

describe('a request to a target', () => {
  // A row holds the request as sent, the call, the raw answer and the result. Numbers travel low
  // byte first: 1000 steps become `e803` behind mode 4. The third byte of a location answer says
  // whether there is one, so `000100010203` gives `undefined` although 1, 2, 3 follow. The
  // lighting row is answered with other values than were asked for, and those of the answer count.
  it.each<[string, Ask, string, unknown]>([
    ['7: 23', ({ targets }) => targets.getLocation(7), '000101010203', place],
    ['7: 23', ({ targets }) => targets.getLocation(7), '000100010203', undefined],
    ['7: 24 010203', ({ targets }) => targets.setLocation(7, place), '000101010203', place],
    ['7: 24 000000', ({ targets }) => targets.setLocation(7, undefined), '000100000000', undefined],
    ['7: 22 03542d31', ({ targets }) => targets.setSerialNumber(7, 'T-1'), '00', undefined],
    ['7: 30 04e803', ({ targets }) => targets.motorTuning(7, { mode: 4, steps: 1000 }), '00', undefined],
    ['7: 32 07', ({ targets }) => targets.setTestLeds(7, { override: true, green: true, red: true }), '00', undefined],
    [
      '7: 33 ff0a141e',
      ({ targets }) => targets.setLighting(7, new TargetLighting({ front: 255, red: 10, green: 20, blue: 30 })),
      '0080000000',
      new TargetLighting({ front: 128, red: 0, green: 0, blue: 0 }),
    ],
    [
      '0: 6 000aff0102030405060708fe09',
      ({ targets }) => targets.setAddressByUid(0, { uid, newAddress: 9, expectedOldAddress: 0 }),
      '00000aff0102030405060708fe0009',
      undefined,
    ],
  ])('"%s" gives what the target answers', async (request, ask, reply, result) => {
    hub.target = () => bytesOfHex(reply);
    expect(await ask(session)).toEqual(result);
    expect(asked()).toEqual([request]);
  });

  // These answers arrive but are refused. One location is a byte too long, another has shelf 0
  // (`02 00 05`), and the motor acknowledgement has two bytes where one is due. The first address
  // row reports the old address 8 instead of 7; the last repeats all that was expected, yet fails
  // because an old address above 254 is never confirmed.
  it.each<[string, Ask, string]>([
    ['Invalid GET_LOCATION response', ({ targets }) => targets.getLocation(7), '00010101020304'],
    ['Invalid provisioned target location', ({ targets }) => targets.getLocation(7), '000101020005'],
    ['Invalid SET_LOCATION response', ({ targets }) => targets.setLocation(7, place), '000201010203'],
    ['Invalid MOTOR_TUNING ack', ({ targets }) => targets.motorTuning(7, { mode: 1, steps: 0 }), '0000'],
    [
      'Hall capture did not confirm its stage',
      ({ targets }) => targets.captureHallCalibration(7, targetCommands.captureHallLocked),
      '0001000800000000000000000000',
    ],
    [
      'SET_ADDRESS response failed',
      ({ targets }) => targets.setAddressByUid(7, { uid, newAddress: 9, expectedOldAddress: 7 }),
      '00000aff0102030405060708fe0809',
    ],
    [
      'SET_ADDRESS response failed',
      ({ targets }) => targets.setAddressByUid(7, { uid, newAddress: 9, expectedOldAddress: 255 }),
      '00000aff0102030405060708feff09',
    ],
  ])('fails with "%s"', async (message, ask, reply) => {
    hub.target = () => bytesOfHex(reply);
    await expect(ask(session)).rejects.toThrow(message);
  });

  // Several values lie one step outside a limit: 33 characters, 1001 steps, address 255, a UID of
  // 11 bytes, a delay of 60001. A random range demo refuses `[5, 5]`, while the sequential demo
  // further down takes a repeated address and sends it once.
  it.each<[string, Ask]>([
    ['serial', ({ targets }) => targets.setSerialNumber(7, '')],
    ['serial', ({ targets }) => targets.setSerialNumber(7, 'T 1')],
    ['serial', ({ targets }) => targets.setSerialNumber(7, 'T'.repeat(33))],
    ['captureCommand', ({ targets }) => targets.captureHallCalibration(7, 12)],
    ['steps', ({ targets }) => targets.motorTuning(7, { mode: 1, steps: 1001 })],
    ['address', ({ targets }) => targets.getConfiguration(255)],
    [
      'uid.length',
      ({ targets }) => targets.setAddressByUid(7, { uid: uid.slice(1), newAddress: 9, expectedOldAddress: 7 }),
    ],
    ['newAddress', ({ targets }) => targets.setAddressByUid(7, { uid, newAddress: 255, expectedOldAddress: 7 })],
    ['addresses', ({ demos }) => demos.startSequentialDemo([])],
    ['addresses', ({ demos }) => demos.startSequentialDemo(addresses(126))],
    ['addresses', ({ demos }) => demos.startRandomRangeDemo([5, 5])],
    ['address', ({ demos }) => demos.startSequentialDemo([0])],
    [
      'demo delay',
      ({ demos }) => demos.configureSequentialDemoTiming({ ...defaultTargetDemoSettings, startDelayMs: 60_001 }),
    ],
    ['bytes.length', ({ firmware }) => firmware.writeHubOtaChunk(new Uint8Array(124), 0)],
    ['sha256.length', ({ firmware }) => firmware.beginHubOta({ sha256: new Uint8Array(31), size: 1 })],
  ])('with a wrong %s is not sent', async (argument, ask) => {
    await expect(ask(session)).rejects.toMatchObject({ argument });
    // An empty record shows that the check came before sending and not from an answer.
    expect(asked()).toEqual([]);
  });
});

describe('the configuration of a target', () => {
  // 68 hex digits make 34 bytes, so the last two of the 36 written here are left off. A block of
  // this length is read as one without a lowering speed.
  const block = bytesOfHex('e803f4016400e8030807140014006400c80064006400640001000a000000010101000000'.slice(0, 68));

  it('is asked for in the old way only when the target refuses the new one', async () => {
    // A payload marks the new way of asking, which is refused with status 3; the bare command gets
    // the block behind `00 01`.
    hub.target = ({ payload }) => (payload.length > 0 ? Uint8Array.of(3) : Uint8Array.of(0, 1, ...block));
    expect((await session.targets.getConfiguration(7)).hasLoweringSpeed).toBe(false);
    expect(asked()).toEqual(['7: 4 02', '7: 4']);
  });

  it('does not look old because a frame was lost', async () => {
    hub.target = () => undefined;
    const answer = expect(session.targets.getConfiguration(7)).rejects.toMatchObject({ gatewayStatus: 'timeout' });
    // The answer needs the transaction id of the request, known only once that has reached the
    // hub. Each `await` lets waiting promise steps run until it has.
    while (hub.asked.length < 2) await Promise.resolve();
    hub.say('rawResult', hub.asked[1]?.transactionId ?? 0, TargetRawResult.encode({ gatewayStatus: 'timeout' }));
    await answer;
    expect(asked()).toHaveLength(1);
  });

  it('keeps everything but the lamps when those are switched', async () => {
    hub.target = ({ command }) => (command === 4 ? Uint8Array.of(0, 1, ...block) : Uint8Array.of(0));
    await session.targets.setStatusIndicationEnabled(7, false);
    // Frame 0 was the read, frame 1 the write that followed it.
    const written = TargetConfiguration.fromBytes(hub.frames[1]?.payload ?? []);
    expect(written.equals(TargetConfiguration.fromBytes(block).updatingStatusIndication(false))).toBe(true);
  });
});

describe('a request to the hub', () => {
  const demoStatus = '010205000400000000';

  // `[5, 5, 7]` goes out as count 2, then 5 and 7. The rescan covers 1 to 254 (`01fe`), and the
  // chunk offset 2 takes four bytes, low byte first, before the data `0a0b`.
  it.each<[string, Ask, string]>([
    ['0304', ({ fleet }) => fleet.getInventoryPage(4), '09000000020000'],
    ['0401fe', ({ fleet }) => fleet.rescan(), '09000000'],
    ['0501', ({ fleet }) => fleet.setAutomation(), ''],
    ['061101', ({ fleet }) => fleet.setTargetOtaLock(17, true), ''],
    ['0700', ({ demos }) => demos.stopSequentialDemo(), demoStatus],
    ['0702', ({ demos }) => demos.getSequentialDemoStatus(), demoStatus],
    ['0701020507', ({ demos }) => demos.startSequentialDemo([5, 5, 7]), demoStatus],
    ['0704020507', ({ demos }) => demos.startExhibitionDemo([5, 7]), demoStatus],
    ['0705020507', ({ demos }) => demos.startRandomRangeDemo([5, 7]), demoStatus],
    ['0703010000f401b80bf401e803', ({ demos }) => demos.configureSequentialDemoTiming(defaultTargetDemoSettings), ''],
    ['11020000000a0b', ({ firmware }) => firmware.writeHubOtaChunk(Uint8Array.of(10, 11), 2), ''],
    ['12', ({ firmware }) => firmware.endHubOta(), ''],
    ['13', ({ firmware }) => firmware.abortHubOta(), ''],
  ])('%s is understood', async (request, ask, data) => {
    hub.fleet = () => bytesOfHex(data);
    await ask(session);
    // Just the beginning is compared, so bytes behind the given ones do not matter here.
    expect(asked()[0]).toMatch(new RegExp(`^${request}`));
  });

  it('that it refuses says why', async () => {
    hub.fleet = () => undefined;
    const answer = expect(session.fleet.setAutomation()).rejects.toMatchObject({ operation: 5, status: 'busy' });
    while (hub.asked.length < 2) await Promise.resolve();
    const busy = TargetFleetResult.encode({ operation: 5, status: 'busy', data: new Uint8Array() });
    hub.say('fleetResult', hub.asked[1]?.transactionId ?? 0, busy);
    await answer;
  });

  it('for its time is stamped when it goes and when its answer comes', async () => {
    const clock = { nowUs: 1000 };
    // The answer repeats the request without its first byte, then adds 16 zero bytes and the boot
    // id 7. Moving the clock to 5000 in here sets the time of receipt apart from the time of
    // sending, 1000.
    const answerTo = (body: Uint8Array) => {
      clock.nowUs = 5000;
      return Uint8Array.of(...body.subarray(1), ...new Uint8Array(16), 7, 0, 0, 0);
    };
    hub.fleet = answerTo;
    const exchange = await session.fleet.synchronizeHubClock(clock, 3);
    expect(exchange).toMatchObject({ phoneSendUs: 1000, phoneReceiveUs: 5000, sample: { nonce: 3, bootId: 7 } });
    // One changed byte is enough: an otherwise right answer with 99 at index 0, 4 or 28 is
    // refused.
    for (const spoiled of [0, 4, 28]) {
      hub.fleet = (body) => answerTo(body).with(spoiled, 99);
      await expect(session.fleet.synchronizeHubClock(clock, 3)).rejects.toThrow('Invalid Hub TIME_SYNC echo');
    }
  });
});

it('the fast way for firmware is there only when hub and session have it', async () => {
  expect(session.firmware.maximumFastHubOtaPayloadLength).toBe(178);
  // The second client meets the same hub, whose hello now grants just the mandatory flags; a
  // length of 0 then means that there is no fast way.
  hub.helloOk = { ...hub.helloOk, sessionFlags: hubCapabilities.mandatory };
  const slow = await new BleTargetHubClient(hub).connectAndHandshake();
  expect(slow.firmware.maximumFastHubOtaPayloadLength).toBe(0);
});
