/*
 * Drives a simulated hub from the outside, through its radio, with a small client that encodes and
 * decodes envelopes itself. Requests are written to one characteristic, and answers come back as
 * notifications that are matched by transaction id; events arrive on another and are collected in
 * a list. The tests also reach directly into the hub's targets to cause hits, jams and losses of
 * power, then check what the client learns of them. Each test gets its own hub in hurried time, so
 * most results are polled for instead of awaited after a fixed delay.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { ByteReader, utf8 } from '@/core/bytes';
import { crc32, sha256 } from '@/core/crypto';
import {
  automationRequest,
  CycleCount,
  FirmwareBeginReply,
  FirmwareBeginRequest,
  FirmwareData,
  FirmwarePart,
  HubFirmwareBegin,
  HubFirmwareStatus,
  HubTimeSyncRequest,
  HubTimeSyncSample,
  hubEventCodes,
  hubFirmwareEndRequest,
  hubGatt,
  inventoryFlags,
  offeredCapabilities,
  RunningApplication,
  TargetAddressReply,
  TargetAddressRequest,
  TargetDemoRequest,
  TargetEnvelopeCodec,
  type TargetEnvelopeKind,
  type TargetEnvelopeMessage,
  TargetEnvelopeReassembler,
  TargetFirmwareLockRequest,
  TargetFleetResult,
  TargetFrame,
  TargetHubEventBody,
  TargetHubHello,
  TargetHubHelloOk,
  TargetHubInfo,
  TargetInfo,
  TargetInventoryPage,
  TargetInventoryRequest,
  TargetJournalNotification,
  TargetRawRequest,
  TargetRawResult,
  TargetSequentialDemoStatus,
  TargetStatus,
  targetCommands,
} from '@/platform/hub-wire';
import type { BleDevice, GattCharacteristic } from '@/platform/ports';
import { listeningRadio } from '@/platform/sim/testing/listening-radio';
import { BoardYard } from '../boards/board-yard';
import { RangeAir } from '../radio/range-air';
import { hubImage } from '../server/updates/hub-image';
import { hurryTime } from '../testing/hurry-time';
import { simulatedBootWord } from './boot-word';
import { newTarget, seedHub } from './seed-hub';
import type { VirtualHub } from './virtual-hub';

/** A console that knows no more than the bytes. */
class Console {
  readonly device: BleDevice;
  /**
   * Grows over all connections of this console; a test that wants only new events has to empty it.
   */
  readonly events: TargetHubEventBody[] = [];
  /**
   * Who waits for which transaction. Asking again under a used id replaces the earlier resolver,
   * which is what lets a test repeat a request.
   */
  private readonly waiting = new Map<number, (message: TargetEnvelopeMessage) => void>();
  private found: readonly GattCharacteristic[] = [];
  /**
   * Goes on counting after a reconnection, so a new session does not reuse an id by accident.
   */
  private lastId = 0;
  private sequence = 0;

  constructor(device: BleDevice) {
    this.device = device;
  }

  characteristic(uuid: string): GattCharacteristic {
    // Filled by `open`; before that, any lookup throws.
    const found = this.found.find((characteristic) => characteristic.uuid === uuid);
    if (!found) throw new Error(`The hub has no ${uuid}.`);
    return found;
  }

  async open(): Promise<TargetHubHelloOk> {
    await this.device.connect(3000);
    this.found = await this.device.discover(1000);
    await this.device.requestMtu(185, 1000);
    // New with each opening, so that half a message from a broken link cannot mix with the first
    // one of the next. Results and events are put together separately, because their parts may
    // arrive interleaved.
    const results = new TargetEnvelopeReassembler();
    const events = new TargetEnvelopeReassembler();
    const fail = (error: unknown) => expect.fail(String(error));
    // Subscribed before the hello is sent, since its answer already comes this way.
    await this.characteristic(hubGatt.result).notify(
      (value) => {
        // Yields a message only once its last part is in. Acknowledgements carry the same
        // transaction id as the result and would settle the request too early, so they are passed
        // over.
        const message = results.add(value);
        if (message && message.kind !== 'acknowledgement') this.waiting.get(message.transactionId)?.(message);
      },
      fail,
      1000,
    );
    await this.characteristic(hubGatt.event).notify(
      (value) => {
        const message = events.add(value);
        if (message) this.events.push(TargetHubEventBody.decode(message.body));
      },
      fail,
      1000,
    );
    const hello = { nonce: 7n, offeredFlags: offeredCapabilities };
    return TargetHubHelloOk.decode((await this.ask('hello', TargetHubHello.encode(hello))).body);
  }

  nextId(): number {
    this.lastId += 1;
    return this.lastId;
  }

  async ask(kind: TargetEnvelopeKind, body: Uint8Array, id = this.nextId()): Promise<TargetEnvelopeMessage> {
    // Registered before the first write, because the answer may arrive while a write is still
    // being awaited.
    const answer = new Promise<TargetEnvelopeMessage>((resolve) => this.waiting.set(id, resolve));
    // Three bytes of each packet belong to the attribute protocol: with an MTU of 185, a part has
    // at most 182.
    for (const value of TargetEnvelopeCodec.encode(body, kind, id, this.device.mtu - 3)) {
      // One after the other, so that the parts arrive in order.
      await this.characteristic(hubGatt.command).write(value, true, 1000);
    }
    return answer;
  }

  async fleet(body: Uint8Array): Promise<TargetFleetResult> {
    return TargetFleetResult.decode((await this.ask('fleetRequest', body)).body);
  }

  async raw(address: number, command: number, payload?: Uint8Array, id?: number): Promise<TargetRawResult> {
    // The sequence has one byte in the frame: 255 is followed by 0.
    this.sequence = (this.sequence + 1) % 256;
    const frame = new TargetFrame({ destination: address, source: 0, sequence: this.sequence, command, payload });
    return TargetRawResult.decode(await this.ask('rawRequest', TargetRawRequest.encode({ ttlMs: 0, frame }), id));
  }

  /** The reply's payload, or why there is none. */
  async tell(address: number, command: number, payload?: Uint8Array): Promise<Uint8Array | string> {
    const { response, gatewayStatus } = await this.raw(address, command, payload);
    // Without a response the gateway's status stands in as a string, such as 'timeout', so callers
    // can compare either outcome directly.
    return response?.payload ?? gatewayStatus;
  }

  async status(address: number): Promise<TargetStatus> {
    // Only for a target that answers; the cast rules out the string that `tell` returns otherwise.
    return TargetStatus.fromStatusPayload((await this.tell(address, targetCommands.getStatus)) as Uint8Array);
  }

  movements(): string[] {
    // Other events, such as that of a lost target, share the list and are left out.
    const journal = this.events.filter(({ code }) => code === hubEventCodes.journalV2);
    return journal
      .map(({ payload }) => TargetJournalNotification.decodeV2(payload))
      .map(({ address, raised, flags }) => `${address} ${raised ? 'up' : 'down'}${flags & 2 ? ' driven' : ''}`);
  }
}

let hub: VirtualHub;
let console: Console;
let endHurry: () => void;
beforeEach(async () => {
  // Comes before the hub is made and is undone only after the hub is off, so that the hub spends
  // its whole life in hurried time.
  endHurry = hurryTime();
  hub = seedHub();
  const radio = await listeningRadio(new RangeAir(new BoardYard([]), () => [hub.radio]));
  console = new Console(radio.device(hub.radio.id));
});
afterEach(() => {
  // Switched off so that its work does not run on into the next test.
  hub.switchPower(false);
  endHurry();
});

/**
 * Looks up by the present address on each call and throws for an unknown one, so a mistyped
 * address fails with a clear message and not as an undefined value.
 */
const target = (address: number) => {
  const found = hub.bus.targets.find((each) => each.address === address);
  if (!found) throw new Error(`There is no target ${address}.`);
  return found;
};
/**
 * The first page only; cursor 0 starts the list.
 */
const inventory = async () => TargetInventoryPage.decode(await console.fleet(TargetInventoryRequest.encode(0)));

it('shakes hands, knows its targets and tells the time', async () => {
  const helloOk = await console.open();
  const info = TargetHubInfo.decode(await console.characteristic(hubGatt.info).read(1000));
  expect(helloOk).toMatchObject({
    bootId: info.bootId,
    buildNumber: info.buildNumber,
    sessionFlags: info.capabilities,
  });

  // The hub needs some time to find its targets, so the records are looked at only after the state
  // has changed.
  await vi.waitFor(async () => expect((await inventory()).state).toBe(2));
  const first = await inventory();
  expect(first.records.map(({ address }) => address)).toEqual([1, 2, 3, 4]);
  // Four records fill the first page. The fifth comes with the cursor that page returned, and a
  // next cursor of 0 marks the end.
  const rest = TargetInventoryPage.decode(await console.fleet(TargetInventoryRequest.encode(first.nextCursor)));
  expect(rest).toMatchObject({
    nextCursor: 0,
    records: [{ address: 5, cabinet: 1, shelf: 2, position: 2, raisedState: 1 }],
  });

  const start = performance.now();
  const request = HubTimeSyncRequest.encode({ nonce: 3, phoneSendUs: 5n });
  const sample = HubTimeSyncSample.decode(await console.fleet(request));
  // Nonce and sending time come back unchanged, which ties the sample to its request.
  expect(sample).toMatchObject({ nonce: 3, phoneSendUs: 5n, bootId: info.bootId });
  expect(performance.now() - start).toBeLessThan(40);
});

it('tells of hits and of what the motor did, also what happened while nobody listened', async () => {
  await console.open();
  await console.fleet(automationRequest);
  target(1).drive.hit();
  // The flap already lies, so the second hit finds nothing to throw over and must not show up in
  // the journal either.
  expect(target(1).drive.hit()).toBe(false);
  // The zero says only that the command was accepted. The movement itself follows later, hence the
  // polling.
  expect(await console.tell(1, targetCommands.raise)).toEqual(Uint8Array.of(0));
  await vi.waitFor(() => expect(console.movements()).toEqual(['1 down', '1 up driven']));
  expect(await console.status(1)).toMatchObject({ raised: true, operation: 'none', lastResult: 'success' });

  hub.radio.dropLink();
  // Happens without a link: the hub has to remember it until somebody asks again.
  target(2).drive.hit();
  await vi.waitFor(() => expect(console.device.connected).toBe(false));
  // Emptied so that the check below can be met only by events of the new connection.
  console.events.length = 0;
  await console.open();
  await console.fleet(automationRequest);
  // Only the last entry is compared, because older movements may be told again before it.
  await vi.waitFor(() => expect(console.movements().at(-1)).toBe('2 down'));
});

it('a request that comes again is answered from memory', async () => {
  await console.open();
  // Taken by hand, since both requests below must carry the same id.
  const id = console.nextId();
  const before = target(1).drive.lifetimeCycles;
  const answer = await console.raw(1, targetCommands.cycle, CycleCount.encode(1), id);
  // The counter rises before the pause that ends a cycle, so the test also waits for the drive to
  // rest. Otherwise the last check could see the first run.
  await vi.waitFor(() => expect(target(1).drive).toMatchObject({ lifetimeCycles: before + 1, busy: false }));
  expect(await console.raw(1, targetCommands.cycle, CycleCount.encode(1), id)).toEqual(answer);
  // A cycle carried out a second time would have made the drive busy before its answer was sent.
  expect(target(1).drive.busy).toBe(false);
});

it('says what is wrong with a target', async () => {
  await console.open();
  await console.fleet(automationRequest);
  // A jam is noticed only by a flap that has to turn. Target 1 starts raised, so lowering it
  // fails; a command to raise it would succeed without moving.
  target(1).drive.jammed = true;
  await console.tell(1, targetCommands.lower);
  await vi.waitFor(async () =>
    expect(await console.status(1)).toMatchObject({ lastResult: 'failed', fault: 'searchLimit' }),
  );
  target(2).switchPower(false);
  // A target without power hears no frame, so the hub waits in vain and reports that itself.
  expect(await console.tell(2, targetCommands.getInfo)).toBe('timeout');
  await vi.waitFor(() =>
    expect(console.events.filter(({ code }) => code === hubEventCodes.targetLost)).toHaveLength(1),
  );
  // Only target 2 has lost its online flag. The jammed target 1 keeps it, because it still
  // answers.
  expect((await inventory()).records.map(({ flags }) => flags & inventoryFlags.online)).toEqual([1, 0, 1, 1]);
  // No answer is listed for command 99, which gives the code 1 for an unknown command.
  expect(await console.tell(3, 99)).toEqual(Uint8Array.of(1));
});

it('gives a new target its address by its UID, and keeps it after the second request', async () => {
  const fresh = newTarget(9);
  hub.bus.connect(fresh);
  fresh.switchPower(true);
  await console.open();
  // The new target listens on address 0, and its UID is read there because the request for an
  // address must name it.
  const { uid } = TargetInfo.decode((await console.tell(0, targetCommands.getInfo)) as Uint8Array);
  const request = TargetAddressRequest.encode({ uid, newAddress: 9 });
  const reply = async (address: number) =>
    TargetAddressReply.decode((await console.tell(address, targetCommands.setAddress, request)) as Uint8Array);
  expect(await reply(0)).toMatchObject({ oldAddress: 0, newAddress: 9 });
  fresh.switchPower(false);
  fresh.switchPower(true);
  // One request moved the target but did not make it keep the address, so the loss of power undid
  // it.
  expect(fresh.address).toBe(0);
  // The first request again moves it to 9. The next is sent to 9 and asks for 9, and that
  // repetition makes it stay.
  await reply(0);
  expect(await reply(9)).toMatchObject({ oldAddress: 9, newAddress: 9 });
  fresh.switchPower(false);
  fresh.switchPower(true);
  expect(fresh.address).toBe(9);
});

describe('firmware', () => {
  // Goes through every step but the last. Ending the update is left to the tests, so that they can
  // check the reply to it.
  async function update(image: Uint8Array) {
    const version = 0x010203;
    await console.tell(1, targetCommands.enterBootloader, utf8(simulatedBootWord));
    // Asked without a pause: time hurries, and a bootloader that nobody talks to starts the application again.
    const isBootloader = async () => (await console.tell(1, targetCommands.getBootInfo)).length === 14;
    while (!(await isBootloader()));
    // Size and checksum describe the bare image; the padding below is in neither.
    const begin = FirmwareBeginRequest.encode({ size: image.length, crc32: crc32(image), version });
    const { slot, chunkSize } = FirmwareBeginReply.decode(
      (await console.tell(1, targetCommands.beginFirmware, begin)) as Uint8Array,
    );
    // The flash accepts the end only when whole blocks of 8 were written: 1001 bytes grow to 1008,
    // which makes 18 chunks of 56.
    const padded = new Uint8Array(Math.ceil(image.length / 8) * 8).fill(0xff);
    padded.set(image);
    for (let offset = 0; offset < padded.length; offset += chunkSize) {
      const chunk = FirmwareData.encode({ offset, data: padded.subarray(offset, offset + chunkSize) });
      await console.tell(1, targetCommands.writeFirmware, chunk);
    }
    return slot;
  }
  const running = async () => {
    const answer = await console.tell(1, targetCommands.getApplicationVersion);
    // The string is passed on, so that polling during a restart fails its comparison and tries
    // again instead of throwing.
    return typeof answer === 'string' ? answer : RunningApplication.decode(answer);
  };

  it('of a target runs on trial until it is confirmed', async () => {
    await console.open();
    const slot = await update(new Uint8Array(1001).fill(7));
    // Zero for accepted, then the slot that was written.
    expect(await console.tell(1, targetCommands.endFirmware)).toEqual(Uint8Array.of(0, slot));
    const updated = { version: { major: 1, minor: 2, patch: 3 }, slot };
    await vi.waitFor(async () => expect(await running()).toEqual(updated));
    const restart = async () => {
      // The application starts within the call that switches power on, so the version can be asked
      // for at once.
      target(1).switchPower(false);
      target(1).switchPower(true);
      return running();
    };
    // The unconfirmed update is gone, and the version from before runs again.
    expect(await restart()).toMatchObject({ version: { minor: 17 } });
    // The same image goes to the same slot as before, because without a confirmation the other one
    // is still the confirmed slot.
    await update(new Uint8Array(1001).fill(7));
    await console.tell(1, targetCommands.endFirmware);
    await vi.waitFor(async () => expect(await running()).toEqual(updated));
    // From here on the loss of power must lead to the new version, not to the old one.
    await console.tell(1, targetCommands.confirmFirmware);
    expect(await restart()).toEqual(updated);
  });

  it('of the hub arrives over the fast channel; the hub restarts into it', async () => {
    const { bootId } = await console.open();
    const image = hubImage('2.2.0');
    await console.fleet(HubFirmwareBegin.encode({ imageSize: image.length, sha256: sha256(image) }));
    const fast = console.characteristic(hubGatt.fastFirmware);
    // Leaves 178 bytes of image in a packet at an MTU of 185, the rest being needed for the
    // headers.
    const length = console.device.mtu - 7;
    for (let offset = 0; offset < image.length; offset += length) {
      const packet = FirmwarePart.encode({ offset, data: image.subarray(offset, offset + length) });
      await fast.write(packet, false, 1000);
    }
    // Asked before the end, to see that every byte of the image was counted.
    const progress = HubFirmwareStatus.decode(await console.fleet(HubFirmwareStatus.request));
    expect(progress).toEqual({ bytesDone: image.length, bytesTotal: image.length });
    expect(await console.fleet(hubFirmwareEndRequest)).toMatchObject({ status: 'ok' });
    // The lost link is the sign of the restart. The hub must then show a new boot id and the
    // version of the image.
    await vi.waitFor(() => expect(console.device.connected).toBe(false));
    expect((await console.open()).bootId).not.toBe(bootId);
    const revision = await console.characteristic(hubGatt.firmwareRevision).read(1000);
    expect(new TextDecoder().decode(revision)).toBe('2.2.0');
  });

  it('locks of a console end with its link', async () => {
    const lock = TargetFirmwareLockRequest.encode({ address: 1, locked: true });
    await console.open();
    expect((await console.fleet(lock)).status).toBe('ok');
    // Even the console that holds the lock cannot take it a second time, which proves that it is
    // still held.
    expect((await console.fleet(lock)).status).toBe('busy');
    // Nothing unlocks the target explicitly; the end of the link alone has to do it.
    hub.radio.dropLink();
    await vi.waitFor(() => expect(console.device.connected).toBe(false));
    await console.open();
    expect((await console.fleet(lock)).status).toBe('ok');
  });
});

it('plays a demonstration by itself until it is stopped', async () => {
  await console.open();
  const ask = async (request: TargetDemoRequest) =>
    TargetSequentialDemoStatus.decode(await console.fleet(TargetDemoRequest.encode(request)));
  // No delays between the steps, to keep the demonstration short.
  await console.fleet(TargetDemoRequest.encode({ action: 'timing', delaysMs: [0, 0, 0, 0, 0] }));
  expect(await ask({ action: 'start', demo: 'sequential', addresses: [1, 2] })).toMatchObject({ running: true });
  hub.radio.dropLink();
  // Read from the hub itself, since no console is connected. More than one cycle shows that the
  // demonstration goes on without a link.
  await vi.waitFor(() => expect(hub.show.status.cycles).toBeGreaterThan(1), 5000);
  await console.open();
  // Stopping takes effect only after a while: the answer still says running, and the end is polled
  // for below.
  expect(await ask({ action: 'stop' })).toMatchObject({ running: true, phase: 5 });
  await vi.waitFor(async () => expect(await ask({ action: 'status' })).toMatchObject({ running: false }), 3000);
  // Targets 1 and 2 took part and end up lowered; the other three were never touched.
  expect(hub.bus.targets.map(({ drive }) => drive.raised)).toEqual([false, false, true, true, true]);
});

it('hears nothing in noise, and goes on', async () => {
  await console.open();
  const command = console.characteristic(hubGatt.command);
  for (let round = 0; round < 200; round += 1) {
    // Between 1 and 40 random bytes, different in each run. The typed array cuts the fractions, so
    // values from 0 to 255 occur.
    const noise = Uint8Array.from({ length: 1 + (round % 40) }, () => Math.random() * 256);
    // Odd rounds send pure noise. Even rounds put fixed bytes in front, so that noise also turns
    // up behind a constant beginning.
    await command.write(round % 2 ? noise : Uint8Array.of(0xb7, 1, 0x30, 3, ...noise), true, 1000);
  }
  // An information reply begins with 0, so the hub and its bus still serve requests after all 200
  // rounds.
  expect(new ByteReader((await console.tell(1, targetCommands.getInfo)) as Uint8Array).u8()).toBe(0);
});
