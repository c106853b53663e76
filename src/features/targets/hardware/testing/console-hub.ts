import { simulatedBootWord } from '@sim/hub/boot-word';
import { vi } from 'vitest';
import { RunningClock } from '@/core/time/running-clock';
import { EquipmentMaintenanceGate } from '@/features/devices/application/equipment-maintenance-gate';
import { timerClock } from '@/features/devices/testing/simulated-fleet';
import type { TargetHubOptions } from '../application/hub/hub-options';
import { TargetHubController } from '../application/target-hub-controller';
import {
  type PlacedBoard,
  TargetFirmwareCatalog,
  type TargetOperationAuditEvent,
  type TargetPlacement,
} from '../domain';
import { SimulatedHub } from './simulated-hub';

/** A console's hub controller before the simulated hub, whose faults are the test's. Use it in faked time. */
export class ConsoleHub {
  readonly range: SimulatedHub;
  readonly audits: TargetOperationAuditEvent[] = [];
  readonly placements = new Map<string, TargetPlacement>();
  private newBoard: string | undefined;
  private numbering: readonly PlacedBoard[] = [];
  /** The structure of the location's targets, as far as the hub's binding goes. */
  readonly structure = { isLoaded: true, hubSerials: ['KTH-0001'] as readonly string[] };
  readonly boards = { areUpdating: false };
  readonly gate = new EquipmentMaintenanceGate();
  readonly controller: TargetHubController;

  constructor(options: Partial<TargetHubOptions> = {}, range = new SimulatedHub()) {
    this.range = range;
    const { structure, placements } = this;
    this.controller = new TargetHubController({
      client: this.range.client,
      clock: new RunningClock(timerClock),
      maintenanceGate: this.gate,
      firmwareCatalog: { fetch: async () => new TargetFirmwareCatalog([]), download: async () => new Uint8Array() },
      targetBootWord: simulatedBootWord,
      placements: {
        read: async (uid) => placements.get(uid),
        write: async (uid, placement) => void placements.set(uid, placement),
        remove: async (uid) => void placements.delete(uid),
        readNewBoard: async () => this.newBoard,
        writeNewBoard: async (uid) => {
          this.newBoard = uid;
        },
        readNumbering: async () => this.numbering,
        writeNumbering: async (shelf) => {
          this.numbering = shelf;
        },
      },
      placing: async () => {},
      externalBleBusy: () => this.boards.areUpdating,
      hubBindingReady: () => structure.isLoaded,
      hubBindingErrorText: () => undefined,
      reloadHubBinding: async () => undefined,
      hubSerialAllowed: (serial) => structure.hubSerials.length === 0 || structure.hubSerials.includes(serial),
      hubSerialBindingRequired: () => structure.hubSerials.length > 0,
      recordTargetOperation: async (event) => void this.audits.push(event),
      ...options,
    });
  }

  /** Connected, with all of the hub's targets. */
  static async open(options?: Partial<TargetHubOptions>): Promise<ConsoleHub> {
    const console = new ConsoleHub(options);
    console.controller.start();
    await console.until(() => console.controller.phase === 'ready');
    return console;
  }

  /** In faked time. */
  async until(state: () => boolean, withinMs = 60_000): Promise<void> {
    for (let passedMs = 0; !state(); passedMs += 10) {
      if (passedMs >= withinMs)
        throw new Error(`Not reached; phase ${this.controller.phase}, ${this.controller.lastError}`);
      await vi.advanceTimersByTimeAsync(10);
    }
  }

  async end(): Promise<void> {
    await this.controller.shutdown();
    await this.range.end();
  }
}
