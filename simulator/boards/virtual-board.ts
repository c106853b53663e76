import { hexUpper } from '@/core/bytes';
import { secureRandom } from '@/core/crypto';
import { Broadcast } from '@/core/state';
import type { BoardLimits, BoardStatistics } from '@/platform/board-connection';
import type { BleId } from '@/platform/ports';
import type { Peripheral, RadioFaults } from '../radio/peripheral';
import { BoardFirmware } from './board-firmware';
import { boardRadio } from './board-radio';
import type { BoardAbilities, BoardVariant } from './board-variants';
import { isBlocked, LimitCounters } from './limit-counters';
import { ShotRing } from './shot-ring';

interface BoardMake {
  readonly serialNumber: string;
  readonly name: string;
  readonly model: string;
  readonly chipId: string;
  /** The address under which a phone's radio sees it. */
  readonly radioId: BleId;
  readonly totalShots: number;
}

export const firmwareFaults = ['none', 'rejected', 'stuck', 'wrongVersion', 'neverBack'] as const;

/** What goes wrong between the board and whoever is connected to it. */
interface BoardFaults extends RadioFaults {
  chipIdMissing: boolean;
  firmware: (typeof firmwareFaults)[number];
  /** After so long a link the board hangs up, unless its auto-off is switched off. */
  autoOffAfterMs: number;
}

const TICK_HZ = 32_768;
const GEAR_SENSOR = 1;
const RESTART_DELAY_MS = 100;
const RESTART_MS = 1500;
const SHOTS_PER_BATTERY_PERCENT = 100;

/** A shot-counting board on its weapon: counts, blocks and remembers whether or not a console is connected. */
export class VirtualBoard {
  readonly make: BoardMake;
  readonly limitsChanged = new Broadcast<BoardLimits>();
  readonly statisticsChanged = new Broadcast<BoardStatistics>();
  readonly batteryChanged = new Broadcast<number>();

  readonly ring = new ShotRing();
  readonly firmware: BoardFirmware;
  readonly radio: Peripheral;
  readonly faults: BoardFaults;
  private readonly counters = new LimitCounters(() => this.limitsChanged.emit(this.limits));
  private count: BoardStatistics;
  private battery = 87;

  private powered = false;
  private started = false;
  private bootId = '';
  private bootedAt = 0;
  private bootTimer?: ReturnType<typeof setTimeout>;
  private sessions = 0;

  private autoOffOn = true;
  private autoOffTimer?: ReturnType<typeof setTimeout>;

  private advertisedName: string;
  private semiAutomatic = false;
  name: string;
  initialShots = 0;

  constructor(make: BoardMake) {
    this.make = make;
    this.name = make.name;
    this.advertisedName = make.name;
    this.count = {
      totalShots: make.totalShots,
      counter1Shots: make.totalShots % 5000,
      counter2Shots: make.totalShots % 700,
      jams: 2,
      shortCircuits: 0,
      gearCount: make.totalShots,
      lowBatteryCount: 1,
      firstShotDelay: 48,
      fireRate: 780,
      semiFireRate: 420,
      batteryMv: 0,
      magazineLimit: 30,
    };
    this.firmware = new BoardFirmware(make.model);
    this.radio = boardRadio(this);
    Object.assign(this.radio.bonds, { phone: true, device: true });
    const own = { chipIdMissing: false, firmware: 'none', autoOffAfterMs: 600_000 } as const;
    this.faults = Object.assign(this.radio.faults, own);
    this.radio.linkChanged.listen(() => this.watchAutoOff());
  }

  get power(): boolean {
    return this.powered;
  }

  get running(): boolean {
    return this.started;
  }

  get inRange(): boolean {
    return this.radio.inRange;
  }

  get connected(): boolean {
    return this.radio.connected;
  }

  /** Who still holds the keys of the pairing. */
  get bonds() {
    return this.radio.bonds;
  }

  get abilities(): BoardAbilities {
    return this.firmware.can;
  }

  get variant(): BoardVariant {
    return this.firmware.variant;
  }

  get limits(): BoardLimits {
    return this.counters.value;
  }

  get semiAutomaticOnly(): boolean {
    return this.semiAutomatic;
  }

  get statistics(): BoardStatistics {
    return { ...this.count, batteryMv: 3300 + 9 * this.battery };
  }

  get batteryPercent(): number {
    return this.battery;
  }

  get shownName(): string {
    return this.advertisedName;
  }

  get clock() {
    const sinceBoot = Math.max(performance.now() - this.bootedAt, 0);
    return { bootId: this.bootId, ticks: BigInt(Math.floor((sinceBoot * TICK_HZ) / 1000)), tickHz: TICK_HZ };
  }

  // --- On the weapon

  /** False: the board is off or holds the trigger. */
  pullTrigger(): boolean {
    const blocked = this.abilities.limitsAccess !== 'none' && !this.counters.allowsShot;
    if (!this.started || blocked) return false;
    this.counters.takeShot();
    const totalShots = (this.count.totalShots + 1) >>> 0;
    this.count = {
      ...this.count,
      totalShots,
      counter1Shots: this.count.counter1Shots + 1,
      counter2Shots: this.count.counter2Shots + 1,
      gearCount: this.count.gearCount + 1,
    };
    // In the ring before anybody hears of it: a console reads the ring as soon as the counter falls.
    this.ring.add({ ticks: this.clock.ticks, odoTotal: totalShots, source: GEAR_SENSOR });
    this.limitsChanged.emit(this.limits);
    this.statisticsChanged.emit(this.statistics);
    this.drainBattery();
    return true;
  }

  /** The first shot falls at once. `fired` is told of each that the board lets through. */
  fire(shots: number, intervalMs = 100, fired: () => void = () => undefined): void {
    if (shots <= 0) return;
    if (this.pullTrigger()) fired();
    if (shots > 1) setTimeout(() => this.fire(shots - 1, intervalMs, fired), intervalMs);
  }

  private drainBattery(): void {
    if (this.count.totalShots % SHOTS_PER_BATTERY_PERCENT !== 0 || this.battery <= 1) return;
    this.battery -= 1;
    this.batteryChanged.emit(this.battery);
  }

  // --- Power and reach

  switchPower(on: boolean): void {
    if (on === this.powered) return;
    this.powered = on;
    if (on) this.boot();
    else this.halt();
  }

  powerCycle(): void {
    this.switchPower(false);
    this.switchPower(true);
  }

  moveInRange(near: boolean): void {
    this.radio.moveInRange(near);
  }

  /** The board of another age: it starts anew. */
  fit(variant: BoardVariant): void {
    this.firmware.fit(variant);
    if (this.powered) this.powerCycle();
  }

  private boot(): void {
    this.firmware.start(this.faults.firmware !== 'wrongVersion');
    // A board tells the tablet when its services have changed.
    this.radio.forgetServices();
    this.started = true;
    this.bootId = hexUpper(Uint8Array.of(1, ...secureRandom(7)));
    this.bootedAt = performance.now();
    this.advertisedName = this.name;
    if (this.initialShots > 0) this.counters.set({ shots: this.initialShots, timeSeconds: 255 });
  }

  /** Everything in memory is lost. */
  private halt(): void {
    clearTimeout(this.bootTimer);
    this.started = false;
    this.counters.block();
    this.ring.forget();
    this.semiAutomatic = false;
    this.dropLink();
  }

  // --- The link

  /** The board goes on shooting. */
  dropLink(): void {
    this.radio.dropLink();
  }

  get autoOff(): boolean {
    return this.autoOffOn;
  }

  set autoOff(on: boolean) {
    this.autoOffOn = on;
    this.watchAutoOff();
  }

  watchAutoOff(): void {
    clearTimeout(this.autoOffTimer);
    if (this.connected && this.autoOffOn)
      this.autoOffTimer = setTimeout(() => this.dropLink(), this.faults.autoOffAfterMs);
  }

  // --- What a console asks for

  writeLimits(limits: BoardLimits, semiAutomaticOnly: boolean): void {
    this.counters.set(limits);
    const blocked = isBlocked(limits);
    if (blocked) this.ring.end();
    this.semiAutomatic = !blocked && (semiAutomaticOnly || this.semiAutomatic);
    this.limitsChanged.emit(this.limits);
  }

  /** Also played as a fault: somebody else's console opens one. */
  openSession(): void {
    this.sessions += 1;
    this.ring.open(this.sessions);
  }

  /** Answers, then restarts. */
  restart(): void {
    clearTimeout(this.bootTimer);
    this.bootTimer = setTimeout(() => {
      this.halt();
      if (this.faults.firmware !== 'neverBack') this.bootTimer = setTimeout(() => this.boot(), RESTART_MS);
    }, RESTART_DELAY_MS);
  }
}
