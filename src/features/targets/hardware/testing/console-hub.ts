/*
 * Runs the real TargetHubController against a simulated hub, with storage in memory and switches
 * that a test can flip. Most dependencies are closures over the fields, so a change to structure,
 * boards or isInUse shows at the controller's next query. A console can be succeeded by another on
 * the same hub and storage, which imitates a reload. Waiting advances vitest's fake timers, so
 * these must be on first.
 */
import { simulatedBootWord } from '@sim/hub/boot-word';
import { vi } from 'vitest';
import { RunningClock } from '@/core/time/running-clock';
import { EquipmentMaintenanceGate } from '@/features/devices/application/equipment-maintenance-gate';
import { timerClock } from '@/features/devices/testing/simulated-fleet';
import { MemoryPreferences } from '@/platform/sim/memory';
import type { Weather } from '@/platform/sim/weather';
import type { TargetHubOptions } from '../application/hub/hub-options';
import { TargetHubController } from '../application/target-hub-controller';
import { SharedPreferencesTargetPlacementStore } from '../data/target-placement-store';
import { TargetFirmwareCatalog, type TargetOperationAuditEvent } from '../domain';
import { outcome } from './connected-hub';
import { SimulatedHub } from './simulated-hub';

/**
 * The weather is meant for the simulated hub, the rest for the controller.
 */
type Options = Partial<TargetHubOptions> & { readonly weather?: Weather };

/** A console's hub controller before the simulated hub, whose faults are the test's. Use it in faked time. */
export class ConsoleHub {
  readonly range: SimulatedHub;
  /**
   * In the order in which the controller reports them; a successor starts with an empty list.
   */
  readonly audits: TargetOperationAuditEvent[] = [];
  /** The tablet's storage. */
  readonly preferences: MemoryPreferences;
  /** The structure of the location's targets, as far as the hub's binding goes. */
  readonly structure = { isLoaded: true, hubSerials: ['KTH-0001'] as readonly string[] };
  readonly boards = { areUpdating: false };
  isInUse = true;
  readonly gate = new EquipmentMaintenanceGate();
  readonly controller: TargetHubController;

  private readonly options: Options;
  /**
   * Never reset: from then on this console can no longer open its storage.
   */
  private isGone = false;

  /** `before`: another life of the same tablet. */
  constructor(options: Options = {}, before?: ConsoleHub) {
    this.options = options;
    // A predecessor's hub and weather win over the options, so the simulated state carries on.
    this.range = new SimulatedHub(before?.range.hub, before?.range.weather ?? options.weather);
    this.preferences = before?.preferences ?? new MemoryPreferences();
    const { structure } = this;
    const openPreferences = async () => {
      if (this.isGone) throw new Error('The console is gone.');
      return this.preferences.open();
    };
    // The test's options come last in this object and replace the defaults.
    this.controller = new TargetHubController({
      client: this.range.client,
      clock: new RunningClock(timerClock),
      maintenanceGate: this.gate,
      firmwareCatalog: { fetch: async () => new TargetFirmwareCatalog([]), download: async () => new Uint8Array() },
      targetBootWord: simulatedBootWord,
      placements: new SharedPreferencesTargetPlacementStore(openPreferences),
      placeRefusal: () => undefined,
      placing: async () => {},
      externalBleBusy: () => this.boards.areUpdating,
      isInUse: () => this.isInUse,
      hubBindingReady: () => structure.isLoaded,
      hubBindingErrorText: () => undefined,
      reloadHubBinding: async () => undefined,
      // An empty list lets any hub through and, by the next function, requires no binding.
      hubSerialAllowed: (serial) => structure.hubSerials.length === 0 || structure.hubSerials.includes(serial),
      hubSerialBindingRequired: () => structure.hubSerials.length > 0,
      recordTargetOperation: async (event) => void this.audits.push(event),
      ...options,
    });
  }

  /** Connected, with all of the hub's targets. */
  static async open(options?: Options): Promise<ConsoleHub> {
    const console = new ConsoleHub(options);
    console.controller.start();
    await console.until(() => console.controller.link.phase === 'ready');
    return console;
  }

  /** After a reload or a sign-out, before the same hub. What the former console still does reaches nothing. */
  async again(): Promise<ConsoleHub> {
    // Set before the shutdown, so that even what the shutdown tries to store is refused and cannot
    // mix with the successor's data.
    this.isGone = true;
    // Gives the shutdown up to 60 faked seconds and turns a failure into text, so the successor
    // starts in any case.
    await outcome(this.controller.shutdown());
    const next = new ConsoleHub(this.options, this);
    next.controller.start();
    // Started but not awaited; the test decides what to wait for.
    return next;
  }

  /** In faked time. */
  async until(state: () => boolean, withinMs = 60_000): Promise<void> {
    // Checks before time moves, so a state already reached costs no time.
    for (let passedMs = 0; !state(); passedMs += 10) {
      if (passedMs >= withinMs)
        throw new Error(`Not reached; phase ${this.controller.link.phase}, ${this.controller.lastError}`);
      await vi.advanceTimersByTimeAsync(10);
    }
  }

  async end(): Promise<void> {
    // The controller goes first, while its hub is still there.
    await this.controller.shutdown();
    await this.range.end();
  }
}
