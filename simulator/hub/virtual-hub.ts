/*
 * Simulates a target hub in memory: it offers a GATT table on a simulated radio and passes frames
 * to the bus of its targets. A value written to the command characteristic goes to the channel,
 * whose requests come back to carryOut; answers and events leave as reports on the result and
 * event characteristics. Other requests are answered only after a hello has agreed on session
 * flags, and a change of the link wipes that session. Power, a change of variant and the flash
 * drive the same boot and halt steps, which also start and stop the watch.
 */
import { utf8 } from '@/core/bytes';
import { FormatError } from '@/core/errors';
import {
  FirmwarePart,
  hubCapabilities,
  hubGatt,
  type TargetEnvelopeMessage,
  TargetFleetResult,
  TargetHubHello,
  TargetHubHelloOk,
  TargetHubInfo,
  TargetRawRequest,
  TargetRawResult,
} from '@/platform/hub-wire';
import type { BleId } from '@/platform/ports';
import { Peripheral, type ServedCharacteristic } from '../radio/peripheral';
import { Demonstration } from './demonstration';
import { answerFleetRequest } from './fleet-desk';
import { type HubAnswer, HubChannel } from './hub-channel';
import { HubFlash } from './hub-flash';
import { HubJournal } from './hub-journal';
import { randomWord } from './random-word';
import type { ReportingHub } from './reporting-hub';
import type { VirtualTarget } from './target/virtual-target';
import { TargetBus } from './target-bus';
import { TargetWatch } from './target-watch';

export interface HubMake {
  readonly serial: string;
  readonly name: string;
  /** The address under which a tablet's radio sees it. */
  readonly radioId: BleId;
  readonly version: string;
}

const RESTART_DELAY_MS = 50;
const RESTART_MS = 500;
const buildNumber = 26;
/**
 * Joins the flags into one mask: 1, 2 and 4 would give 7.
 */
const everyCapability = Object.values(hubCapabilities).reduce((all, one) => all | one, 0);
/**
 * An ATT notification spends one byte on its opcode and two on the handle, so an MTU of 23 leaves
 * 20 bytes for the value.
 */
const ATT_HEADER = 3;

const reads = { read: true, write: false, writeWithoutResponse: false, notify: false };

/** What hubs of another age can do. */
const abilities = {
  current: everyCapability,
  /** Without an inventory, a journal and a clock of its own. */
  relayOnly: hubCapabilities.mandatory,
} as const;
type HubVariant = keyof typeof abilities;
export const hubVariants = Object.keys(abilities) as HubVariant[];

/** The hub between the tablet's radio and the targets' bus. */
export class VirtualHub implements ReportingHub {
  readonly serial: string;
  readonly bus: TargetBus;
  readonly radio: Peripheral;
  readonly channel: HubChannel;
  readonly flash: HubFlash;
  readonly journal: HubJournal;
  readonly watch: TargetWatch;
  readonly show: Demonstration;
  private readonly table: readonly ServedCharacteristic[];
  private fitted: HubVariant = 'current';
  /**
   * Zero means that no session has been agreed. A hello without a common flag leaves it there too,
   * and later requests then get no answer.
   */
  private sessionFlags = 0;
  private asked = false;
  private powered = false;
  private started = false;
  private bootId = 0;
  private bootedAt = 0;
  /**
   * Shared by both phases of a restart, so clearing it stops whichever one is pending.
   */
  private bootTimer?: ReturnType<typeof setTimeout>;

  constructor(make: HubMake, targets: readonly VirtualTarget[]) {
    this.serial = make.serial;
    this.bus = new TargetBus(targets);
    // Can run before the channel and the flash exist, because the entries reach them through
    // closures that run only on a read or write.
    this.table = this.characteristics();
    this.radio = new Peripheral({
      id: make.radioId,
      // Not the power switch: during a restart the hub has power but is off the air.
      isRunning: () => this.started,
      name: () => make.name,
      advertises: [hubGatt.service],
      // Evaluated at each lookup, so a change of variant shows or hides the fast firmware
      // characteristic without rebuilding the table.
      table: () =>
        this.table.filter(({ uuid }) => uuid !== hubGatt.fastFirmware || this.can(hubCapabilities.fastFirmware)),
    });
    Object.assign(this.radio.bonds, { phone: true, device: true });
    // Fires when a link comes as well as when it goes, so each link starts without leftovers of
    // the previous one.
    this.radio.linkChanged.listen(() => this.endSession());
    this.channel = new HubChannel(
      {
        // Asked anew each time, since the MTU belongs to the link; without a link it is 0 and the
        // limit negative.
        valueLimit: () => this.radio.mtu - ATT_HEADER,
        result: (value) => this.radio.report({ service: hubGatt.service, uuid: hubGatt.result }, value),
        event: (value) => this.radio.report({ service: hubGatt.service, uuid: hubGatt.event }, value),
      },
      (request) => this.carryOut(request),
    );
    this.flash = new HubFlash(make.version, this, () => this.restart());
    this.journal = new HubJournal(this.bus, this);
    this.watch = new TargetWatch(this.bus, this);
    this.journal.told.listen((address) => this.watch.journalTold(address));
    this.show = new Demonstration(this.bus);
  }

  get power(): boolean {
    return this.powered;
  }

  get running(): boolean {
    return this.started;
  }

  get variant(): HubVariant {
    return this.fitted;
  }

  get reporting(): boolean {
    return this.asked;
  }

  get clock(): { readonly bootId: number; readonly timeUs: number } {
    // Microseconds since boot, never below 1: 2.5 ms give 2500, and a call at the very moment of
    // booting gives 1.
    const timeUs = Math.max(Math.floor((performance.now() - this.bootedAt) * 1000), 1);
    return { bootId: this.bootId, timeUs };
  }

  // --- Power

  switchPower(on: boolean): void {
    // Without this, switching on twice would draw a new boot id with no halt in between.
    if (on === this.powered) return;
    this.powered = on;
    if (on) this.boot();
    else this.halt();
  }

  /** The hub of another age: it starts anew. */
  fit(variant: HubVariant): void {
    this.fitted = variant;
    if (this.powered) this.restart();
  }

  /**
   * The hub keeps running for 50 ms, then is silent for 500 ms and boots at about 550 ms. Another
   * call during either phase starts the whole sequence again.
   */
  restart(): void {
    clearTimeout(this.bootTimer);
    this.bootTimer = setTimeout(() => {
      this.halt();
      // Must be set after halt, which clears this same timer. For that reason switching the power
      // off during the silence also cancels the boot.
      this.bootTimer = setTimeout(() => this.boot(), RESTART_MS);
    }, RESTART_DELAY_MS);
  }

  private boot(): void {
    this.started = true;
    this.bootId = randomWord();
    this.bootedAt = performance.now();
    this.watch.begin();
  }

  private halt(): void {
    clearTimeout(this.bootTimer);
    // Comes before the link is dropped, so that whoever reacts to the loss already finds the hub
    // off the air.
    this.started = false;
    this.radio.dropLink();
    this.show.breakOff();
    this.journal.forget();
    this.channel.forget();
    this.watch.end();
  }

  private can(capability: number): boolean {
    return (abilities[this.fitted] & capability) !== 0;
  }

  // --- The session with a console

  private endSession(): void {
    this.sessionFlags = 0;
    this.asked = false;
    this.channel.reset();
    this.flash.abort();
    this.journal.endSession();
    this.watch.endSession();
  }

  startReporting(): void {
    // Set before the journal tells anything, so that code reading the reporting state meanwhile
    // finds it on.
    this.asked = true;
    this.journal.tell();
  }

  report(code: number, payload: Uint8Array): void {
    this.channel.report(code, payload);
  }

  /**
   * Hello comes first because it creates the session the other requests need. A raw request needs
   * just a session, a fleet request also the fleet flag agreed in it.
   */
  private async carryOut({ kind, body }: TargetEnvelopeMessage): Promise<HubAnswer | undefined> {
    if (kind === 'hello') return this.greet(body);
    if (this.sessionFlags === 0) return undefined;
    if (kind === 'rawRequest') return { kind: 'rawResult', body: TargetRawResult.encode(await this.relay(body)) };
    const isAllowed = kind === 'fleetRequest' && this.sessionFlags & hubCapabilities.fleet;
    if (!isAllowed) return undefined;
    return { kind: 'fleetResult', body: TargetFleetResult.encode(answerFleetRequest(this, body)) };
  }

  private greet(body: Uint8Array): HubAnswer | undefined {
    const { nonce, offeredFlags } = TargetHubHello.decode(body);
    // Refused before anything changes, so a session already running survives such a hello.
    if (nonce === 0n) return undefined;
    // A repeated hello renews the session, and reporting stays off until it is started again.
    this.asked = false;
    // Keeps what both sides can do: 0b0110 offered to a hub with 0b0011 leaves 0b0010.
    this.sessionFlags = offeredFlags & abilities[this.fitted];
    const { sessionFlags, bootId } = this;
    const answer = { bootId, sessionWord: randomWord(), buildNumber, limit: 20, sessionFlags };
    return { kind: 'helloOk', body: TargetHubHelloOk.encode(answer) };
  }

  private async relay(body: Uint8Array): Promise<TargetRawResult> {
    try {
      // The await keeps a rejected promise inside this try; returning the bare promise would let a
      // FormatError from the bus slip past the catch.
      return await this.bus.ask(TargetRawRequest.decode(body).frame);
    } catch (error) {
      if (error instanceof FormatError) return { gatewayStatus: 'invalidRaw' };
      throw error;
    }
  }

  // --- What its radio serves

  private characteristics(): readonly ServedCharacteristic[] {
    const own = { service: hubGatt.service };
    const text = (uuid: string, value: () => string): ServedCharacteristic => ({
      service: hubGatt.deviceInformation,
      uuid,
      can: reads,
      read: () => utf8(value()),
    });
    return [
      { ...own, uuid: hubGatt.info, can: reads, secured: 'use', read: () => this.info() },
      {
        ...own,
        uuid: hubGatt.command,
        can: { ...reads, read: false, write: true, writeWithoutResponse: true },
        write: (value) => this.channel.receive(value),
      },
      { ...own, uuid: hubGatt.result, can: { ...reads, read: false, notify: true } },
      { ...own, uuid: hubGatt.event, can: { ...reads, notify: true }, read: () => this.channel.lastEvent },
      {
        ...own,
        uuid: hubGatt.fastFirmware,
        can: { ...reads, read: false, writeWithoutResponse: true },
        // The result of take is dropped: this characteristic accepts only writes without response,
        // so there is no reply to hold back for it.
        write: (value) => void this.flash.take(FirmwarePart.decode(value)),
      },
      { ...own, uuid: hubGatt.pairingStatus, can: reads, read: () => this.radio.pairingStatus },
      text(hubGatt.firmwareRevision, () => this.flash.version),
      text(hubGatt.hardwareRevision, () => 'esp32s3-n16r8'),
      text(hubGatt.modelNumber, () => 'Kelo Target Hub'),
    ];
  }

  private info(): Uint8Array {
    // All that the variant can do, not what the session agreed on, so the value does not depend on
    // a hello.
    const capabilities = abilities[this.fitted];
    const protocol = { bridgeVersion: 1, protocolVersion: 1, protocolRevision: 10 };
    return TargetHubInfo.encode({ ...protocol, buildNumber, bootId: this.bootId, capabilities });
  }
}
