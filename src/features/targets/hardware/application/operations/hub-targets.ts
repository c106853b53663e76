import type { TargetNode } from '../../domain';
import type { HubParts } from '../hub/hub-parts';
import { HallCalibration } from './hall-calibration';
import { MotorSpeedCalibration } from './motor-speed-calibration';
import { MotorSteps } from './motor-steps';
import { OwedSettings, type TargetOfTrial } from './owed-settings';
import { QuickCommands } from './quick-commands';
import { TargetSettings } from './target-settings';

/** Without the private members. */
type Public<T> = Pick<T, keyof T>;

/** What a single tap has a target do. */
export type TargetCommands = Omit<QuickCommands, 'stopsOf'>;

/**
 * What screens see and use of them. Every operation fails with a `TargetHubException` in words for the operator; while
 * another one runs with a `TargetHubBusyException`.
 */
export interface ShownTargets
  extends Pick<HubTargets, 'nodes' | 'ordered' | 'busyAddress' | 'withTrialSettings' | 'refreshInventory'> {
  readonly commands: TargetCommands;
  readonly settings: Public<TargetSettings>;
  readonly steps: Public<MotorSteps>;
  readonly speed: Public<MotorSpeedCalibration>;
  readonly hall: Public<HallCalibration>;
}

/** The targets behind the hub, and what is done to one of them. */
export class HubTargets {
  readonly commands: QuickCommands;
  readonly settings: TargetSettings;
  readonly steps: MotorSteps;
  readonly speed: MotorSpeedCalibration;
  readonly hall: HallCalibration;
  private readonly hub: HubParts;
  private readonly owed: OwedSettings;

  constructor(hub: HubParts) {
    this.hub = hub;
    this.owed = new OwedSettings(hub);
    this.commands = new QuickCommands(hub);
    this.settings = new TargetSettings(hub, this.owed);
    this.steps = new MotorSteps(hub, this.commands);
    this.speed = new MotorSpeedCalibration(hub, this.commands, this.owed);
    this.hall = new HallCalibration(hub, this.commands);
  }

  /** By their address on the bus. */
  get nodes(): ReadonlyMap<number, TargetNode> {
    return this.hub.nodes.all;
  }

  /** In the order of their places, those without one last. */
  get ordered(): readonly TargetNode[] {
    return this.hub.nodes.ordered;
  }

  /** Some of them move, as far as was last heard. */
  get mayMove(): boolean {
    return this.hub.nodes.mayMove;
  }

  /** Of the target that is being worked with. */
  get busyAddress(): number | undefined {
    return this.hub.traffic.busyTargetAddress;
  }

  /** Their calibration broke off: they get the operator's settings back when they answer and stand still. */
  get withTrialSettings(): readonly TargetOfTrial[] {
    return this.owed.targets;
  }

  /** Has the hub look for its targets again. */
  refreshInventory(): Promise<void> {
    return this.hub.inventory.refreshWhenFree();
  }
}
