import { BoardYard } from '@sim/boards/board-yard';
import type { VirtualBoard } from '@sim/boards/virtual-board';
import { RangeAir } from '@sim/radio/range-air';
import { boardImage } from '@sim/server/updates/board-image';
import { vi } from 'vitest';
import { SerialQueue, sleep } from '@/core/async';
import { messageOf } from '@/core/errors';
import { instantFromUs } from '@/core/time/instant';
import { RunningClock } from '@/core/time/running-clock';
import type { KeloDeviceSnapshot, KeloSourceShotEvent } from '@/features/devices/domain';
import { type BoardFirmwareCatalog, type BoardFirmwareType, FirmwareRelease } from '@/features/firmware/domain';
import { GattBoardConnector } from '@/platform/boards/gatt-board-connector';
import type { BleId, Clock, OpenPreferences } from '@/platform/ports';
import { MemoryPreferences } from '@/platform/sim/memory/stores';
import { DeviceNames, NamedAir } from '@/platform/sim/named-air';
import { SimCentral } from '@/platform/sim/sim-central';
import { type Weather, weathers } from '@/platform/sim/weather';
import { weatheredPreferences } from '@/platform/sim/weathered-storage';
import { EquipmentMaintenanceGate } from '../application/equipment-maintenance-gate';
import { BoardClocks } from '../application/fleet/shots/board-clock';
import { MultiKeloFleetController } from '../application/fleet-controller';
import { ArmedBoards } from '../data/armed-boards';

/** Runs with the timers of the test, faked or real. */
export const timerClock: Clock = {
  wallUs: () => Date.now() * 1000,
  monotonicUs: () => Math.round(performance.now() * 1000),
  assumedSleepUs: () => 0,
};

/** Lets time pass, faked or real. */
export async function passTime(ms: number): Promise<void> {
  if (vi.isFakeTimers()) await vi.advanceTimersByTimeAsync(ms);
  else await sleep(ms);
}

/** Fails when the state does not come within a minute of the range's time. */
export async function until(state: () => boolean, what = 'the expected state'): Promise<void> {
  for (let waitedMs = 0; waitedMs < 60_000; waitedMs += 50) {
    if (state()) return;
    await passTime(50);
  }
  throw new Error(`Waited a minute for ${what}.`);
}

/** Lets time pass until the command has ended. */
export async function passing(work: Promise<unknown>): Promise<void> {
  let isOver = false;
  void work.finally(() => {
    isOver = true;
  });
  await until(() => isOver, 'the end of a command');
  await work;
}

/** What the operator sees of a command: "done", or the text of its failure. */
export function outcome(command: Promise<unknown>): Promise<string> {
  return command.then(() => 'done', messageOf);
}

/** Releases 10.7.0 and 10.8.0 for every simulated board. */
class MemoryFirmwareCatalog implements BoardFirmwareCatalog {
  failure: Error | undefined;
  loads = 0;
  readonly types: readonly BoardFirmwareType[] = ['Palvex v3', 'Palvex v2'].map((model) => ({
    model,
    releases: ['10.7.0', '10.8.0'].map(
      (version) => new FirmwareRelease({ version, uri: `${model} ${version}`, catalogLastVersion: '10.8.0' }),
    ),
  }));

  async load(): Promise<readonly BoardFirmwareType[]> {
    this.loads += 1;
    if (this.failure) throw this.failure;
    return this.types;
  }

  async download({ uri, version }: FirmwareRelease, progress: (fraction: number) => void): Promise<Uint8Array> {
    if (this.failure) throw this.failure;
    progress(1);
    return boardImage(uri.replace(` ${version}`, ''), version);
  }
}

/** A fleet over a range of simulated boards, with everything around it that a test may want to turn. */
export class SimulatedFleet {
  readonly yard: BoardYard;
  readonly air: RangeAir;
  readonly radio: SimCentral;
  /** What the browser calls the boards. */
  readonly names: DeviceNames;
  readonly preferences: MemoryPreferences;
  readonly openPreferences: OpenPreferences;
  readonly gate = new EquipmentMaintenanceGate();
  readonly catalog = new MemoryFirmwareCatalog();
  readonly serverClock = { usable: true, uncertaintyUs: 5000, aheadUs: 0 };
  readonly fleet: MultiKeloFleetController;
  /** Every shot that the fleet has published. */
  readonly shots: KeloSourceShotEvent[] = [];
  private isKilled = false;

  /**
   * `yard` and `preferences` of an earlier fleet: the console was started again, with `names` only its page. `links`: as
   * many as the radio holds.
   * The weather is fair unless it is given.
   */
  constructor({
    yard = new BoardYard(),
    preferences = new MemoryPreferences(),
    names = new DeviceNames(),
    links,
    Radio = SimCentral,
    weather = () => weathers.fair,
  }: {
    yard?: BoardYard;
    preferences?: MemoryPreferences;
    names?: DeviceNames;
    links?: number;
    Radio?: typeof SimCentral;
    weather?: () => Weather;
  } = {}) {
    this.yard = yard;
    this.preferences = preferences;
    this.air = new RangeAir(yard, undefined, weather);
    this.names = names;
    this.radio = new Radio(new NamedAir(this.air, names), links);
    const { serverClock } = this;
    const open = weatheredPreferences(preferences.open, weather);
    const openPreferences: OpenPreferences = () => (this.isKilled ? new Promise(() => {}) : open());
    this.openPreferences = openPreferences;
    this.fleet = new MultiKeloFleetController({
      ble: this.radio,
      boards: new GattBoardConnector(this.radio, this.radio.maxLinks),
      clock: timerClock,
      runningClock: new RunningClock(timerClock),
      boardClocks: new BoardClocks(),
      openPreferences,
      firmwareCatalog: this.catalog,
      maintenanceGate: this.gate,
      pairingQuestions: new SerialQueue(),
      armedBoards: new ArmedBoards(openPreferences),
      isServerClockUsable: () => serverClock.usable,
      serverNow: () => instantFromUs(timerClock.wallUs() + serverClock.aheadUs),
      serverClockUncertaintyUs: () => serverClock.uncertaintyUs,
    });
    this.fleet.sourceShotEvents.listen((shot) => this.shots.push(shot));
  }

  /** With its page: whatever it still wanted to write is not written any more. */
  kill(): void {
    this.isKilled = true;
    this.fleet.dispose();
  }

  /** By number: 1 is "PLX-0001". Boards 1 to 4 are switched on. */
  board(number: number): VirtualBoard {
    const board = this.yard.board(`PLX-000${number}`);
    if (!board) throw new Error(`There is no board ${number}.`);
    return board;
  }

  id(number: number): BleId {
    return this.names.of(this.board(number).make.radioId);
  }

  device(number: number): KeloDeviceSnapshot {
    const device = this.fleet.devices.find(({ id }) => id === this.id(number));
    if (!device) throw new Error(`The fleet does not know board ${number}.`);
    return device;
  }

  isReady(number: number): boolean {
    return this.fleet.devices.some(({ id, phase }) => id === this.id(number) && phase === 'ready');
  }

  async ready(...numbers: number[]): Promise<void> {
    await until(() => numbers.every((number) => this.isReady(number)), `boards ${numbers} to be ready`);
  }
}

/** A fleet that is started, its boards ready to play. */
export async function startSimulatedFleet(
  options: ConstructorParameters<typeof SimulatedFleet>[0] & { readonly boards?: readonly number[] } = {},
): Promise<SimulatedFleet> {
  const simulated = new SimulatedFleet(options);
  await simulated.fleet.start();
  await simulated.ready(...(options.boards ?? [1, 2, 3, 4]));
  return simulated;
}
