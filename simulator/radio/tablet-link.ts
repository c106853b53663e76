/*
 * Plays the tablet's side of a Bluetooth link, with its delays, losses and pairing. `TabletLink`
 * outlives single links: it polls for the device, answers from memory what needs no link, and
 * hands the rest to the current `Session`. A session sends each operation through one airway, runs
 * it at the device on arrival and brings the outcome back through the other. A link is first lost,
 * which the device knows at once, and later over, when the tablet notices and the waiting
 * operation fails.
 */
import { StateError } from '@/core/errors';
import { GattError } from '@/platform/ports';
import type { AirAnswers, AirCharacteristic, AirDevice, AirEvent, AirRequest } from '@/platform/sim/radio-air';
import { drawn, type Weather } from '@/platform/sim/weather';
import { Airway, LinkTicks } from './airway';
import type { Linked, Peripheral, ServedCharacteristic } from './peripheral';

const CONNECT_POLL_MS = 50;
const SMALLEST_MTU = 23;
const LARGEST_MTU = 517;
/**
 * Taken off the MTU for each value: at the smallest MTU of 23, 20 bytes remain.
 */
const ATT_HEADER = 3;

type Request<K extends AirRequest['do']> = Extract<AirRequest, { do: K }>;
/**
 * Takes a function rather than a value: calling it gives the result or throws the error, so
 * success and failure travel the same way.
 */
type Answer = (result: () => unknown) => void;

/** What the tablet answers without the device. */
const ownMemory = {
  clearCache: (device?: Peripheral) => device?.forgetServices(),
  // Looks at the tablet's side only; the device may hold keys the tablet has forgotten, and `pair`
  // then fails.
  bondState: (device?: Peripheral) => (device?.bonds.phone ? 'bonded' : 'none'),
  removeBond: (device?: Peripheral) => device?.forgetPhoneKeys(),
} as const;

/** What the operating system of one tablet does for one device: the link, its keys, and what it remembers. */
export class TabletLink implements AirDevice {
  private readonly find: () => Peripheral | undefined;
  private readonly hear: (event: AirEvent) => void;
  private readonly weather: () => Weather;
  private session?: Session;
  private calling?: { readonly timer: ReturnType<typeof setInterval>; readonly answer: Answer };

  /** `find` gives the device at the address; there may be none. */
  constructor(find: () => Peripheral | undefined, hear: (event: AirEvent) => void, weather: () => Weather) {
    this.find = find;
    this.hear = hear;
    this.weather = weather;
  }

  ask<R extends AirRequest>(request: R): Promise<AirAnswers[R['do']]> {
    return new Promise((resolve, reject) => {
      this.carryOut(request, (result) => {
        // `result` has to be called inside the `try`, since that call is what throws a failure.
        try {
          resolve(result() as AirAnswers[R['do']]);
        } catch (error) {
          reject(error);
        }
      });
    });
  }

  private carryOut(request: AirRequest, answer: Answer): void {
    if (request.do === 'connect') this.connect(answer);
    else if (request.do === 'disconnect') this.disconnect(answer);
    else if (request.do in ownMemory) answer(() => ownMemory[request.do as keyof typeof ownMemory](this.find()));
    else if (this.session) this.session.carryOut(request, answer);
    else answer(noLink);
  }

  /** Waits for a device that is not there yet, as a phone does. */
  private connect(answer: Answer): void {
    // A newer connect replaces a waiting one, which is answered with `noLink` instead of being
    // left open.
    this.stopCalling();
    const call = () => {
      const device = this.find();
      if (!device?.takesLinks) return;
      clearInterval(timer);
      this.calling = undefined;
      // One that was lost unnoticed: its end, told later, would pass for that of the new link.
      this.session?.hangUp();
      const session = new Session(device, this.hear, this.weather(), () => {
        // A session may clear only itself; a successor already in the field must stay.
        if (this.session === session) this.session = undefined;
      });
      this.session = session;
      const linked = { name: device.make.name(), mtu: session.mtu };
      // Whether the link still stands is asked on delivery: one dropped while this answer is on
      // its way makes the connect fail.
      session.tell(() => answer(session.isLost ? noLink : () => linked));
    };
    const timer = setInterval(call, CONNECT_POLL_MS);
    this.calling = { timer, answer };
    // Tries at once instead of after 50 ms. It must follow the declaration of `timer`, which
    // `call` reads.
    call();
  }

  private stopCalling(): void {
    const { calling } = this;
    this.calling = undefined;
    clearInterval(calling?.timer);
    calling?.answer(noLink);
  }

  private disconnect(answer: Answer): void {
    // Also ends a connect that is still waiting for its device.
    this.stopCalling();
    const { session } = this;
    session?.hangUp();
    if (session) session.tell(() => answer(() => undefined));
    else answer(() => undefined);
  }
}

/** One link, with everything that can go wrong on the way. */
class Session implements Linked {
  mtu = SMALLEST_MTU;
  readonly security = { pairedNow: false, encrypted: false };
  private readonly device: Peripheral;
  private readonly toDevice: Airway;
  private readonly toTablet: Airway;
  private readonly hear: (event: AirEvent) => void;
  private readonly ended: () => void;
  /**
   * Handles with notifications switched on. The set belongs to the session, so a new link starts
   * with none.
   */
  private readonly heard = new Set<string>();
  private readonly silentMs: number;
  private readonly timers: ReturnType<typeof setTimeout>[] = [];
  /** The tablet's radio does one thing at a time for a device. */
  private running?: Answer;
  /**
   * `lost` means that the device is gone, `over` that the tablet knows it. In between, operations
   * are accepted but get no answer until the end.
   */
  private lost = false;
  private over = false;

  constructor(device: Peripheral, hear: (event: AirEvent) => void, weather: Weather, ended: () => void) {
    this.device = device;
    this.hear = hear;
    this.ended = ended;
    const { wayMs: least = 1 } = device.make;
    // The delay is split between the two ways: with `least` 1 and a delay of 100, each takes 51
    // ms.
    const wayMs = () => least + device.faults.answerDelayMs / 2;
    // Both airways share these ticks, as they belong to one link.
    const ticks = new LinkTicks(drawn(weather, weather.intervalMs));
    this.toDevice = new Airway(wayMs, ticks);
    this.toTablet = new Airway(wayMs, ticks);
    const { linkLastsMs } = weather;
    this.silentMs = drawn(weather, weather.silentMs);
    // Without `linkLastsMs` the weather never breaks the link by itself.
    if (linkLastsMs) this.timers.push(setTimeout(() => this.lose(), drawn(weather, linkLastsMs)));
    // Comes last, because from here on the device may report, which needs both airways.
    device.attach(this);
  }

  get isLost(): boolean {
    return this.lost;
  }

  /** After everything that the device has sent before. */
  tell(deliver: () => void): void {
    this.toTablet.send(deliver);
  }

  report(handle: string, value: Uint8Array): void {
    if (!this.heard.has(handle)) return;
    // What is longer than both sides agreed on is cut off.
    const sent = value.slice(0, this.mtu - ATT_HEADER);
    // `lost` is checked on arrival, so a report under way when the link breaks is dropped.
    this.tell(() => !this.lost && this.hear({ is: 'report', handle, value: sent }));
  }

  /** The device is gone. The tablet notices only when it has not heard of it for a while. */
  lose(): void {
    if (this.lost) return;
    this.lost = true;
    this.device.detach(this);
    if (this.silentMs > 0) this.timers.push(setTimeout(() => this.end(), this.silentMs));
    else this.end();
  }

  hangUp(): void {
    // `lose` may set the timer for the silence; `end` clears it and reports the close now.
    this.lose();
    this.end();
  }

  private end(): void {
    if (this.over) return;
    this.over = true;
    for (const timer of this.timers) clearTimeout(timer);
    // The owner drops this session before the listener hears of the close, so a connect made in
    // response finds no old session.
    this.ended();
    // At once: whatever is still on its way is lost.
    this.hear({ is: 'closed' });
    this.running?.(noLink);
    // `lost` is set and the running answer settled, so late reports and answers change nothing,
    // while a connect still waiting for its answer fails.
    this.toDevice.hurry();
    this.toTablet.hurry();
  }

  /** An operation whose answer is lost ends with the link. */
  carryOut(request: AirRequest, answer: Answer): void {
    if (this.running) {
      // A second operation is refused at once, not queued; the running one goes on.
      answer(busy);
      return;
    }
    const settle: Answer = (result) => {
      // Each operation has its own `settle`, so an answer that comes late or twice cannot settle
      // the operation after it.
      if (this.running !== settle) return;
      this.running = undefined;
      answer(result);
    };
    this.running = settle;
    if (request.do === 'write') this.write(request, settle);
    else this.exchange(() => this.operate(request), settle);
  }

  private exchange(operation: () => unknown, answer?: Answer): void {
    const arrive = () => {
      // What arrives on a lost link is not carried out. Its answer stays open until `end` fails
      // it.
      if (this.lost) return;
      const result = attempt(operation);
      if (answer) this.tell(() => !this.lost && answer(result));
    };
    if (this.toDevice.isImmediate) arrive();
    else this.toDevice.send(arrive);
  }

  private operate(request: AirRequest): unknown {
    switch (request.do) {
      case 'requestMtu':
        return this.agreeOnMtu(request.mtu);
      case 'discover':
        return this.discover();
      case 'readRssi':
        return this.device.rssi;
      case 'createBond':
        return this.pair();
      case 'read':
        return this.served(request.handle, 'read').read?.();
      case 'notify':
        return this.listen(request);
      default:
        throw new GattError(`No device knows "${request.do}".`);
    }
  }

  private agreeOnMtu(wanted: number): number {
    // Holds the wish between the two limits: 1000 becomes 517 and 10 becomes 23.
    this.mtu = Math.min(Math.max(wanted, SMALLEST_MTU), LARGEST_MTU);
    return this.mtu;
  }

  private discover(): readonly AirCharacteristic[] {
    // The first list is kept on the device, not in the session, so later links see it even when
    // `services` has changed since.
    this.device.remembered ??= this.device.services;
    return this.device.remembered;
  }

  private listen({ handle, on }: Request<'notify'>): void {
    this.served(handle, 'notify');
    if (on) this.heard.add(handle);
    else this.heard.delete(handle);
  }

  private write({ handle, value, answered }: Request<'write'>, answer: Answer): void {
    const { faults } = this.device;
    // At an MTU of 23, 20 bytes fit and 21 do not.
    const fits = value.length <= this.mtu - ATT_HEADER;
    if (!fits) {
      this.tell(() => answer(tooLong));
      return;
    }
    if (answered && faults.loseWrites > 0) {
      // The value never leaves and `answer` is never called, so the radio stays busy until the
      // link ends.
      faults.loseWrites -= 1;
      return;
    }
    const answerLost = answered && faults.loseAnswers > 0;
    // Here the device does get the value, and only the answer is withheld. The caller cannot tell
    // this from a lost write.
    if (answerLost) faults.loseAnswers -= 1;
    const put = () => this.served(handle, answered ? 'write' : 'writeWithoutResponse').write?.(value);
    // Without an answer to give, an error thrown by `put` is told to nobody.
    this.exchange(put, answered && !answerLost ? answer : undefined);
    // The tablet only knows that it has left, whatever the device tells meanwhile.
    if (!answered) this.toDevice.send(() => answer(() => undefined));
  }

  private served(handle: string, use: keyof ServedCharacteristic['can']): ServedCharacteristic {
    const served = this.device.served(handle);
    if (!served?.can[use]) throw new GattError(`The device does not offer "${use}" there.`);
    const isWrite = use === 'write' || use === 'writeWithoutResponse';
    // 'use' asks for pairing at any access, any other mark for writes only.
    if (served.secured === 'use' || (served.secured && isWrite)) this.pair();
    return served;
  }

  /** The tablet's system pairs by itself when neither side knows the other, and fails when only one does. */
  private pair(): void {
    const { bonds } = this.device;
    // Equal flags mean that both hold keys or neither does; with just one holder there is nothing
    // to agree on.
    if (bonds.phone !== bonds.device) throw new GattError('Tablet and device do not share their keys.');
    if (!bonds.phone) {
      Object.assign(bonds, { phone: true, device: true });
      this.security.pairedNow = true;
    }
    this.security.encrypted = true;
  }
}

function attempt(operation: () => unknown): () => unknown {
  try {
    const result = operation();
    // The outcome is fixed here, at the device, and an error is thrown again only where the tablet
    // opens the answer.
    return () => result;
  } catch (error) {
    return () => {
      throw error;
    };
  }
}

function tooLong(): never {
  throw new GattError('The value does not fit into one write.');
}

function busy(): never {
  throw new GattError('The radio is still busy with this device.');
}

function noLink(): never {
  // Not a `GattError`, and so `RadioSocket` reports it as 'noLink' instead of 'refused'.
  throw new StateError('The link to the device is lost.');
}
