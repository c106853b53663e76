import { describe, expect, it } from 'vitest';
import { bytesOfHex, hex } from '@/core/bytes';
import {
  FirmwareBeginReply,
  FirmwareBeginRequest,
  FirmwareData,
  fleetOk,
  HubFleetInfo,
  HubTimeSyncRequest,
  HubTimeSyncSample,
  RunningApplication,
  TargetBootInfo,
  TargetBootVersions,
  TargetDemoRequest,
  TargetFirmwareLockRequest,
  TargetFleetResult,
  TargetFleetScanState,
  TargetHubEventBody,
  TargetHubHello,
  TargetHubHelloOk,
  TargetHubInfo,
  TargetHubOtaProgress,
  TargetInfo,
  TargetInventoryPage,
  TargetInventoryUpdate,
  TargetJournalNotification,
  TargetLighting,
  TargetLocation,
  TargetSequentialDemoStatus,
  TargetSerialNumber,
  TargetStatus,
} from '.';

interface Codec<T> {
  readonly encode: (value: T) => Uint8Array;
  readonly decode: (bytes: Uint8Array) => T;
}

/** Written by hand from the layout, so that an error made in both directions shows. */
function sample<T>(name: string, wire: string, codec: Codec<T>, value: T) {
  return { name, wire: wire.replaceAll(' ', ''), codec: codec as Codec<unknown>, value };
}

function inResult<T>(codec: { encode(value: T): TargetFleetResult; decode(result: TargetFleetResult): T }): Codec<T> {
  return {
    encode: (value) => TargetFleetResult.encode(codec.encode(value)),
    decode: (bytes) => codec.decode(TargetFleetResult.decode(bytes)),
  };
}

function boundTo<T>(
  codec: { encode(value: T): Uint8Array; decode(bytes: Uint8Array, address: number): T },
  address: number,
) {
  return { encode: codec.encode, decode: (bytes: Uint8Array) => codec.decode(bytes, address) };
}

const uidHex = '000AFF0102030405060708FE';
const record = {
  address: 17,
  cabinet: 2,
  shelf: 3,
  position: 14,
  raisedState: 1,
  flags: 0x63,
  firmwareMajor: 1,
  firmwareMinor: 16,
  firmwarePatch: 15,
  capabilities: 0xeb04,
  detail: 0x01020304,
  serialHash: 0xdeadbeef,
  ageMs: 500,
};
const recordWire = '11 02 03 0e 01 63 01 10 0f 00 04eb0000 04030201 efbeadde f401';
const movement = { raised: false, flags: 1, targetLocalTimeUs: 1n, hubTimeUs: 0x0102030405060708n, syncId: 0xabcd };
const movementWire = '02 01 0100000000000000 0807060504030201 cdab0000';

const samples = [
  sample('HELLO', '0807060504030201 ffff0300', TargetHubHello, { nonce: 0x0102030405060708n, offeredFlags: 0x3ffff }),
  sample('HELLO_OK', 'cdab0000 01000000 0c00 b900 df010000', TargetHubHelloOk, {
    bootId: 0xabcd,
    sessionWord: 1,
    buildNumber: 12,
    limit: 185,
    sessionFlags: 0x1df,
  }),
  sample('INFO', '556c6b31 01 01 0a 00 0c00 0000 cdab0000 df210000', TargetHubInfo, {
    bridgeVersion: 1,
    protocolVersion: 1,
    protocolRevision: 10,
    buildNumber: 12,
    bootId: 0xabcd,
    capabilities: 0x21df,
  }),
  sample('EVENT', '07000000 00000000 14 11', TargetHubEventBody, {
    eventId: 7,
    code: 20,
    payload: Uint8Array.of(17),
  }),
  sample('HUB_INFO', '01 00 0000 cdab0000 00000000 03 4b2d37', inResult(HubFleetInfo), {
    bootId: 0xabcd,
    serialNumber: 'K-7',
  }),
  sample('TIME_SYNC request', '02 03000000 ffffffffffffffff', HubTimeSyncRequest, { nonce: 3, phoneSendUs: -1n }),
  sample(
    'TIME_SYNC',
    '02 00 03000000 0a00000000000000 0b00000000000000 0c00000000000000 cdab0000',
    inResult(HubTimeSyncSample),
    { nonce: 3, phoneSendUs: 10n, hubReceiveUs: 11n, hubSendUs: 12n, bootId: 0xabcd },
  ),
  sample('INVENTORY', `03 00 09000000 02 12 01 ${recordWire}`, inResult(TargetInventoryPage), {
    generation: 9,
    state: 2,
    nextCursor: 18,
    records: [record],
  }),
  sample('INVENTORY_UPDATE', `09000000 ${recordWire}`, TargetInventoryUpdate, { generation: 9, record }),
  sample('SCAN_STATE', '09000000 01 08 01 fe', TargetFleetScanState, {
    generation: 9,
    state: 1,
    onlineCount: 8,
    firstAddress: 1,
    lastAddress: 254,
  }),
  sample('TARGET_JOURNAL', `11 05000000 ${movementWire}`, TargetJournalNotification, {
    address: 17,
    sequence: 5,
    ...movement,
  }),
  sample(
    'TARGET_JOURNAL_V2',
    `02 11 ${uidHex.toLowerCase()} 02000000 05000000 ${movementWire}`,
    { encode: TargetJournalNotification.encodeV2, decode: TargetJournalNotification.decodeV2 } as Codec<object>,
    { address: 17, sequence: 5, epoch: 2, targetUidHex: uidHex, ...movement },
  ),
  sample('HUB_OTA', '00 e8030000 d0070000', TargetHubOtaProgress, { bytesDone: 1000, bytesTotal: 2000 }),
  sample('firmware lock', '06 11 01', TargetFirmwareLockRequest, { address: 17, locked: true }),
  sample('start of a demonstration', '07 05 02 05 07', TargetDemoRequest, {
    action: 'start',
    demo: 'randomRange',
    addresses: [5, 7],
  }),
  sample('timing of a demonstration', '07 03 01 0000 f401 b80b f401 e803', TargetDemoRequest, {
    action: 'timing',
    delaysMs: [0, 500, 3000, 500, 1000],
  }),
  sample('SEQUENTIAL_DEMO', '07 00 01 13 11 00 04000000 02', inResult(TargetSequentialDemoStatus), {
    running: true,
    phase: 19,
    currentAddress: 17,
    cycles: 4,
    lastStatus: 'busy' as const,
  }),
  sample('GET_INFO', `00 01 10 0f 02 05 04eb ${uidHex} 00 80`.toLowerCase(), TargetInfo, {
    firmwareMajor: 1,
    firmwareMinor: 16,
    firmwarePatch: 15,
    revision: 2,
    address: 5,
    capabilities: 0xeb04,
    uid: bytesOfHex(uidHex),
    statusIndicationEnabled: false,
  }),
  sample('GET_BOOT_INFO', '00 02 01 00 05 00 00 00 3800 004f0000', boundTo(TargetBootInfo, 5), {
    bootloader: { major: 2, minor: 1, patch: 0 },
    address: 5,
    chunkSize: 56,
    slotCapacity: 0x4f00,
  }),
  sample('GET_BOOT_VERSIONS', '00 01 000000 ff 000000 00000000 00', TargetBootVersions, undefined),
  sample('FW_BEGIN', '404e0000 efbeadde 0f100100', FirmwareBeginRequest, {
    size: 20_032,
    crc32: 0xdeadbeef,
    version: 0x01100f,
  }),
  sample('the reply to FW_BEGIN', '00 01 3800 00810008', FirmwareBeginReply, {
    slot: 1,
    chunkSize: 56,
    loadAddress: 0x08008100,
  }),
  sample('FW_DATA', '38000000 0102ff', FirmwareData, { offset: 56, data: Uint8Array.of(1, 2, 255) }),
];

describe('the messages of a hub and its targets', () => {
  it('tell which application runs, or nothing in another form', () => {
    const running = { version: { major: 1, minor: 16, patch: 15 }, slot: 1 } as const;
    expect([...RunningApplication.encode(running)]).toEqual([0, 1, 1, 16, 15, 1]);
    expect(RunningApplication.decode(RunningApplication.encode(running))).toEqual(running);
    for (const other of [
      [0, 1, 1, 16, 15],
      [0, 1, 1, 16, 15, 255],
      [1, 1, 1, 16, 15, 1],
    ]) {
      expect(RunningApplication.decode(Uint8Array.from(other))).toBeUndefined();
    }
  });

  it.each(samples)('$name', ({ wire, codec, value }) => {
    expect(hex(codec.encode(value))).toBe(wire);
    expect(codec.decode(bytesOfHex(wire))).toEqual(value);
    expect(() => codec.decode(bytesOfHex(wire).subarray(0, 1))).toThrow();
  });

  it('a hub of an older protocol is told from something that is no hub', () => {
    const info = bytesOfHex('556c6b3101010a000c000000cdab0000df210000');
    expect(() => TargetHubInfo.decode(info.with(6, 9))).toThrow('Unsupported Target Hub INFO version');
    expect(() => TargetHubInfo.decode(info.with(0, 0))).toThrow('Invalid Ulk Target Hub INFO');
  });

  it('an answer to another request is noticed before its status', () => {
    expect(() => HubFleetInfo.decode({ operation: 4, status: 'busy', data: new Uint8Array() })).toThrow(
      'Fleet operation mismatch',
    );
    expect(() => TargetInventoryPage.decode({ operation: 3, status: 'busy', data: new Uint8Array() })).toThrow(
      'TargetFleetException(op=0x3, status=busy)',
    );
    expect(() => TargetInventoryPage.decode(fleetOk(3, bytesOfHex('09000000020001')))).toThrow(
      'Inventory record count mismatch',
    );
    expect(() => TargetFleetResult.decode(Uint8Array.of(1, 9))).toThrow('Unknown Fleet status 9');
  });

  it('a journal entry without an identity is refused', () => {
    const entry = { address: 17, sequence: 5, epoch: 2, targetUidHex: uidHex, ...movement };
    for (const changes of [{ address: 0 }, { address: 255 }, { sequence: 0 }, { epoch: 0 }]) {
      const wire = TargetJournalNotification.encodeV2({ ...entry, ...changes });
      expect(() => TargetJournalNotification.decodeV2(wire)).toThrow('Invalid TARGET_JOURNAL_V2 identity/state');
    }
  });
});

describe('the status of a target', () => {
  const wire = new Uint8Array(64);
  wire.set([0, 3, 6, 1, 0, 9, 1, 1, 1, 0, 1, 1, 0, 1]);
  wire.set([0x34, 0x12, 2, 0, 5, 0], 20);
  wire.set([4, 3, 2, 1], 38);
  const status = TargetStatus.fromStatusPayload(wire);

  it('is read as a whole', () => {
    expect(status).toEqual({
      operation: 'cycle',
      motionPhase: 6,
      lastResult: 'inProgress',
      fault: 'none',
      extraState: 9,
      opticalInput: true,
      raised: true,
      motorEnabled: true,
      opticalEmitterOn: true,
      greenLed: true,
      redLed: false,
      ledOverride: true,
      currentCycle: 4660,
      completedCycles: 2,
      requestedCycles: 5,
      statusStamp: 0x01020304,
    });
    expect(TargetStatus.toStatusPayload(status)).toEqual(wire);
    expect(() => TargetStatus.fromStatusPayload(wire.subarray(1))).toThrow('Invalid GET_STATUS response');
    expect(TargetStatus.fromStatusPayload(wire.with(1, 9).with(4, 7))).toMatchObject({
      operation: 'unknown',
      fault: 'unknown',
    });
  });

  it('takes over what the hub reports in short and keeps the rest', () => {
    const compact = Uint8Array.of(17, 0, 7, 2, 0, 0, 0, 0, 0);
    expect(TargetStatus.mergeCompact(status, compact)).toMatchObject({
      operation: 'none',
      lastResult: 'success',
      raised: false,
      greenLed: true,
      statusStamp: 0x01020304,
    });
    expect(TargetStatus.mergeCompact(status, compact.subarray(1))).toBe(status);
  });
});

describe('the settings of a target', () => {
  it('a place is a place only when the target says that it holds one', () => {
    const place = { cabinet: 1, shelf: 2, position: 3 };
    expect(hex(TargetLocation.toReply(place))).toBe('000101010203');
    expect(TargetLocation.fromReply(Uint8Array.of(0, 1, 1, 1, 2, 3))).toEqual(place);
    expect(TargetLocation.fromReply(Uint8Array.of(0, 1, 0, 1, 2, 3))).toBeUndefined();
    expect(() => TargetLocation.fromReply(Uint8Array.of(0, 2, 1, 1, 2, 3))).toThrow('Invalid location response');
  });

  it('a serial number ends where its length says, or is none', () => {
    expect(hex(TargetSerialNumber.toReply('T-1'))).toBe('000103542d31');
    expect(TargetSerialNumber.fromReply(bytesOfHex('000103542d31'))).toBe('T-1');
    for (const wire of ['000100', '000104542d31', '00', '010103542d31']) {
      expect(TargetSerialNumber.fromReply(bytesOfHex(wire))).toBeUndefined();
    }
  });

  it('lights are what the target says it shows', () => {
    const light = TargetLighting.decodeApplied(Uint8Array.of(0, 255, 10, 20, 30));
    expect(light).toEqual(new TargetLighting({ front: 255, red: 10, green: 20, blue: 30 }));
    expect(() => TargetLighting.decodeApplied(Uint8Array.of(0, 1, 2, 3))).toThrow('Invalid SET_LIGHTING response');
  });
});
