/*
 * Finds a target hub over Bluetooth, builds a link to it and carries commands, notifications and
 * firmware parts over that link. An attempt searches, connects, pairs where the hub asks for it
 * and subscribes; its HubLink stays in `link`, from which reads and writes take their
 * characteristics. The link can change while a method waits, so several methods keep the one they
 * began with and compare it before they act on a failure. CandidateMemory outlives the links and
 * steers the next search.
 */
import { type SerialQueue, SingleFlight, withTimeout } from '@/core/async';
import { type BlePairingCompleted, BlePairingRecoveryRequiredException } from '@/core/bluetooth/pairing';
import { requireInRange, StateError, TimeoutError } from '@/core/errors';
import { Broadcast } from '@/core/state';
import { FirmwarePart, firmwarePartHeadLength } from '@/platform/hub-wire';
import type { BleCentral, BleId, GattCharacteristic } from '@/platform/ports';
import { CandidateMemory, type CandidateRules, unnamedHub } from './candidates';
import type { HubCharacteristics } from './hub-contract';
import { cancelled, HubLink, smallestWrite } from './hub-link';
import { type FoundHub, findHub } from './hub-search';
import type { TargetHubDeviceInformation, TargetHubPeripheral, TargetHubTransport } from './target-hub-transport';

const adapterMs = 15_000;
const operationMs = 8000;
const textReadMs = 3000;
const rssiMs = 5000;
const lastAttemptMs = 20_000;
/**
 * Anchored at both ends: a single byte outside the range, such as a trailing zero, or a 97th
 * character discards the whole text.
 */
const printableText = /^[\x20-\x7e]{1,96}$/;

interface BleTargetHubTransportOptions extends CandidateRules {
  readonly ble: BleCentral;
  readonly resumeBoardFleet: () => Promise<void>;
  /** Somebody plays at this console, or waits for what he has installed on the hub. */
  readonly isAtWork: () => boolean;
  /** Shared with the boards. */
  readonly pairingQuestions: SerialQueue;
}

export class BleTargetHubTransport implements TargetHubTransport {
  readonly resultNotifications = new Broadcast<Uint8Array>();
  readonly eventNotifications = new Broadcast<Uint8Array>();
  readonly disconnections = new Broadcast<void>();
  readonly pairingCompletedEvents = new Broadcast<BlePairingCompleted>();
  private readonly options: BleTargetHubTransportOptions;
  private readonly memory: CandidateMemory;
  private readonly attempts = new SingleFlight<TargetHubPeripheral>();
  /**
   * Set as soon as an attempt starts, so hurry and disconnect reach one that is still searching.
   * Only with its gatt set is it ready for reads and writes.
   */
  private link: HubLink | undefined;
  /**
   * Outlives a lost link, so the hub can still be accepted or rejected afterwards.
   */
  private candidateId: BleId | undefined;
  private hangingUp: Promise<void> = Promise.resolve();
  private disposed = false;

  constructor(options: BleTargetHubTransportOptions) {
    this.options = options;
    this.memory = new CandidateMemory(options);
  }

  // --- Which hub

  get searches(): boolean {
    return this.options.ble.searches;
  }

  acceptCurrentCandidate(): void {
    if (this.candidateId !== undefined) this.memory.accept(this.candidateId);
  }

  rejectCurrentCandidate(): void {
    if (this.candidateId !== undefined) this.memory.reject(this.candidateId);
    this.candidateId = undefined;
  }

  resetRejectedCandidates(): void {
    this.memory.resetRejected();
  }

  async chooseHub(): Promise<boolean> {
    const chosen = await this.options.ble.chooseDevice('targetHub');
    // Picking the hub that is already linked changes nothing. After true the present link still
    // stands, as nothing here ends it.
    if (chosen === undefined || (this.link?.gatt && this.candidateId === chosen)) return false;
    this.memory.choose(chosen);
    return true;
  }

  // --- The link

  connect(isUrgent = false): Promise<TargetHubPeripheral> {
    if (this.disposed) return Promise.reject(new StateError('Target Hub transport is disposed'));
    return this.attempts.run(() => this.attempt(isUrgent));
  }

  hurry(): void {
    this.link?.hurry();
  }

  /**
   * The link is cleared before it is hung up, so lose no longer recognises it and disconnections
   * stays silent. Without a link this still waits for an earlier hang-up.
   */
  async disconnect(): Promise<void> {
    const { link } = this;
    if (link?.gatt) this.memory.isThere();
    this.link = undefined;
    this.candidateId = undefined;
    if (link) this.hangingUp = link.hangUp();
    await this.hangingUp;
  }

  async dispose(): Promise<void> {
    if (this.disposed) return;
    // Set before the waiting starts, so connect refuses from here on. The streams close once the
    // last attempt has settled or 20 seconds have passed.
    this.disposed = true;
    await this.disconnect();
    await withTimeout(this.attempts.idle(), lastAttemptMs).catch(() => undefined);
    this.resultNotifications.close();
    this.eventNotifications.close();
    this.disconnections.close();
    this.pairingCompletedEvents.close();
  }

  private async attempt(isUrgent: boolean): Promise<TargetHubPeripheral> {
    const previous = this.link;
    // Only ended, not hung up: the radio may still hold the device, and open passes the ownership
    // on so that the new link may disconnect it later.
    previous?.end();
    const link = new HubLink(this.options.isBoardPeripheral, isUrgent);
    this.link = link;
    let hub: FoundHub | undefined;
    // Retries less than five seconds apart count as one search. One that starts at 0 s, fails at 3
    // s without a link and is retried at 5 s keeps 0 s as its start, so it is a latecomer from 10
    // s on.
    this.memory.searches();
    try {
      await link.step(() => this.hangingUp);
      await this.adapterOn(link);
      // A function, not a value, because hurry can make the link urgent in the middle of the
      // search.
      const isNeeded = () => link.isUrgent || this.options.isAtWork();
      hub = await findHub({ ...this.options, memory: this.memory, isNeeded }, link.life);
      // The search runs outside link.step. Without this check an attempt ended meanwhile would
      // still set candidateId in open.
      link.check();
      const peripheral = await this.open(link, hub, previous);
      this.memory.isThere();
      return peripheral;
    } catch (error) {
      if (needsOperator(error)) this.memory.pairingFailed();
      // A hub that was reached keeps its place in the order, whatever failed later. One that was
      // not goes behind the others, and after a direct call the next direct one waits four
      // seconds.
      if (link.isMade) this.memory.isThere();
      else if (hub) this.memory.failed(hub);
      if (this.link === link) this.link = undefined;
      await link.hangUp();
      throw error;
    } finally {
      this.memory.searchEnded();
    }
  }

  private async open(link: HubLink, hub: FoundHub, previous: HubLink | undefined): Promise<TargetHubPeripheral> {
    const device = this.options.ble.device(hub.remoteId);
    this.candidateId = hub.remoteId;
    // A hub called directly or merely assumed to be there was not heard, so it gets 3 seconds to
    // answer instead of 12.
    await link.connect(device, !hub.direct && !hub.isAssumed, previous?.owns(device) ?? false, () => this.lose(link));
    const gatt = await link.discover(device);
    const paired = await link.secure(device, gatt, this.options.pairingQuestions);
    await link.refuseOutdatedServices(device, gatt);
    await link.open(device, gatt);
    // Both subscriptions stand before connect resolves, so a caller who waits for it does not miss
    // the reply to his first command.
    await this.listen(link, gatt.result, this.resultNotifications);
    await this.listen(link, gatt.event, this.eventNotifications);
    const rssi = await link.step(() => device.readRssi(rssiMs).catch(() => hub.rssi));
    // Told only now, when every step has succeeded: a pairing followed by a failed step emits
    // nothing.
    if (paired) {
      const displayName = hub.name || unnamedHub;
      this.pairingCompletedEvents.emit({ remoteId: hub.remoteId, displayName, kind: 'targetHub' });
    }
    return { remoteId: hub.remoteId, rssi };
  }

  /**
   * The streams serve one link after another. HubLink.hear drops whatever arrives after its link
   * has ended, so an old link cannot speak into a new one's stream.
   */
  private listen(link: HubLink, characteristic: GattCharacteristic, stream: Broadcast<Uint8Array>): Promise<void> {
    return link.hear(
      characteristic,
      (value) => stream.emit(value),
      (error) => stream.fail(error),
    );
  }

  private lose(link: HubLink): void {
    // The radio's callback and giveUpLink both lead here; whichever comes second finds the link
    // gone, so disconnections fires once for a link.
    if (this.link !== link) return;
    if (link.gatt) this.memory.isThere();
    this.link = undefined;
    link.end();
    this.disconnections.emit();
  }

  giveUpLink(): void {
    const { link } = this;
    if (!link) return;
    // Must come before hangUp, which clears gatt at once: lose would no longer see that the hub
    // was there. The hang-up is not awaited here, but the next attempt waits for it.
    if (link.gatt) this.memory.isThere();
    this.hangingUp = link.hangUp();
    this.lose(link);
  }

  /** A radio that is owed an answer does nothing else for the hub until the link ends. */
  private async answered<T>(operation: Promise<T>): Promise<T> {
    // Remembered before the wait, so a late timeout of an old link does not end its successor.
    // Errors other than timeouts leave the link alone.
    const { link } = this;
    try {
      return await operation;
    } catch (error) {
      if (error instanceof TimeoutError && link === this.link) this.giveUpLink();
      throw error;
    }
  }

  private async adapterOn(link: HubLink): Promise<void> {
    const { ble } = this.options;
    if (ble.adapter === 'on') return;
    let stop = () => {};
    const on = new Promise<void>((resolve) => {
      stop = ble.onAdapter((adapter) => {
        if (adapter === 'on') resolve();
      });
    });
    try {
      await link.step(() => withTimeout(on, adapterMs, 'Bluetooth выключен'));
    } finally {
      stop();
    }
  }

  // --- What goes over the link

  private get gatt(): HubCharacteristics {
    const gatt = this.link?.gatt;
    if (!gatt) throw new StateError('Target Hub is not ready');
    return gatt;
  }

  get maximumWriteLength(): number {
    // The link's size is its MTU less 3, kept between 20 and 512: an MTU of 185 gives 182.
    return this.link?.writeSize ?? smallestWrite;
  }

  async readInfo(): Promise<Uint8Array> {
    // Securing the link may already have read the info, which spares a second read.
    return this.link?.info ?? this.answered(this.gatt.info.read(operationMs));
  }

  async readLastEvent(): Promise<Uint8Array> {
    return this.answered(this.gatt.event.read(operationMs));
  }

  async writeCommand(fragment: Uint8Array, isConfirmed = true): Promise<void> {
    const { command } = this.gatt;
    // Outside the try: a wrong length rejects the call but does not cost the link. An empty
    // fragment passes.
    requireInRange(fragment.length, 0, this.maximumWriteLength, 'value.length');
    const { link } = this;
    try {
      const { can } = command;
      // With both kinds of write available isConfirmed decides; with only one, that one is used
      // whatever was asked.
      await command.write(fragment, can.write && (isConfirmed || !can.writeWithoutResponse), operationMs);
    } catch (error) {
      // The hub takes every command: the link is broken, whatever the radio calls it.
      if (link === this.link) this.giveUpLink();
      throw error;
    }
  }

  async readDeviceInformation(): Promise<TargetHubDeviceInformation> {
    const { gatt, link } = this;
    const text = async (characteristic: GattCharacteristic | undefined) => {
      if (!characteristic?.can.read) return undefined;
      // A failed read counts as no text. After a timeout, though, answered has given up the link,
      // so the next line throws instead of reporting a hub without revisions.
      const value = await this.answered(characteristic.read(textReadMs)).catch(() => new Uint8Array());
      if (!link || this.link !== link) throw cancelled();
      link.check();
      return textOf(value);
    };
    const firmwareRevision = await text(gatt.firmwareRevision);
    const hardwareRevision = await text(gatt.hardwareRevision);
    return { firmwareRevision, hardwareRevision, modelNumber: await text(gatt.modelNumber) };
  }

  get maximumFastOtaPayloadLength(): number {
    const fast = this.link?.gatt?.fastFirmware;
    // Zero means there is no fast channel, and writeFastOtaChunk refuses on it.
    return fast?.can.writeWithoutResponse ? this.maximumWriteLength - firmwarePartHeadLength : 0;
  }

  async writeFastOtaChunk(data: Uint8Array, offset: number): Promise<void> {
    const fast = this.link?.gatt?.fastFirmware;
    const maximum = this.maximumFastOtaPayloadLength;
    if (!fast || maximum === 0) throw new StateError('Быстрый канал Target Hub OTA недоступен');
    requireInRange(offset, 0, 0xffffffff, 'offset');
    requireInRange(data.length, 1, maximum, 'bytes.length');
    // Sent without a response, and unlike in writeCommand a failure leaves the link standing.
    await fast.write(FirmwarePart.encode({ offset, data }), false, operationMs);
  }
}

/** Without the operator the hub will not pair: the next retry is theirs. */
function needsOperator(error: unknown): boolean {
  return error instanceof BlePairingRecoveryRequiredException && error.issue.reason !== 'securityVerificationFailed';
}

function textOf(value: Uint8Array): string | undefined {
  const text = String.fromCharCode(...value);
  // Text of nothing but spaces passes the pattern and becomes undefined after trimming.
  return printableText.test(text) ? text.trim() || undefined : undefined;
}
