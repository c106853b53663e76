import { sleep } from '@/core/async';
import { unawaited } from '@/core/log';
import { Broadcast } from '@/core/state';
import type { TargetConfiguration, TargetFault, TargetLastResult, TargetOperation } from '@/platform/hub-wire';

const RAISE_MS = 150;
const LOWER_MS = 100;
/** Pauses that real targets keep for the eye and the mechanics are this much shorter here. */
const HURRY = 10;
/** A flap that had less time to settle after the way up does not stay there. */
const SETTLES_AFTER_MS = 80;

const phases = { idle: 0, raising: 2, settling: 3, waiting: 6, lowering: 7, pause: 9, stopped: 11 } as const;

export interface Movement {
  readonly raised: boolean;
  /** The motor made it, it was no hit. */
  readonly driven: boolean;
}

/** Lets time pass for the operation that asks; ends it when it was stopped meanwhile. */
export type Pause = (ms: number) => Promise<void>;

/** The motor of a target and the flap that it turns. It does one thing at a time. */
export class TargetDrive {
  readonly moved = new Broadcast<Movement>();
  /** Anything that a status tells has changed. */
  readonly changed = new Broadcast<void>();
  jammed = false;
  raised: boolean;
  operation: TargetOperation = 'none';
  phase: number = phases.idle;
  lastResult: TargetLastResult = 'none';
  fault: TargetFault = 'none';
  cycles = { current: 0, completed: 0, requested: 0 };
  lifetimeCycles: number;
  private readonly settings: () => TargetConfiguration;
  private run?: object;

  constructor(
    settings: () => TargetConfiguration,
    { raised, lifetimeCycles }: { raised: boolean; lifetimeCycles: number },
  ) {
    this.settings = settings;
    this.raised = raised;
    this.lifetimeCycles = lifetimeCycles;
  }

  get busy(): boolean {
    return this.operation !== 'none';
  }

  raise(): void {
    this.perform('raise', (pause) => this.turn(true, pause));
  }

  lower(): void {
    this.perform('lower', (pause) => this.turn(false, pause));
  }

  cycle(count: number): void {
    this.cycles = { current: 0, completed: 0, requested: count };
    this.perform('cycle', async (pause) => {
      for (let current = 1; current <= count; current += 1) {
        this.cycles = { ...this.cycles, current };
        if (!(await this.upAndDown(pause))) return false;
        this.cycles = { ...this.cycles, completed: current };
      }
      this.cycles = { current: 0, completed: count, requested: 0 };
      return true;
    });
  }

  /** A longer work of the motor; false: it failed. What runs already is broken off. */
  perform(operation: TargetOperation, work: (pause: Pause) => Promise<boolean>): void {
    const run = {};
    this.run = run;
    Object.assign(this, { operation, lastResult: 'inProgress', fault: 'none' });
    this.changed.emit();
    const pause = async (ms: number) => {
      await sleep(ms);
      // A stopped run never goes on.
      if (this.run !== run) await new Promise(() => undefined);
    };
    unawaited(
      work(pause).then((worked) => this.run === run && this.end(worked ? 'success' : 'failed')),
      'move a simulated target',
    );
  }

  /** Where it stands, it stays. */
  stop(): void {
    if (this.busy) this.end('aborted');
  }

  clearFault(): void {
    this.fault = 'none';
    this.changed.emit();
  }

  /** A bullet throws a raised flap over; false: there was nothing to throw over. */
  hit(): boolean {
    if (!this.raised || this.jammed) return false;
    this.fall(false);
    return true;
  }

  async turn(up: boolean, pause: Pause): Promise<boolean> {
    if (this.raised === up) return true;
    this.enter(up ? phases.raising : phases.lowering);
    await pause(up ? RAISE_MS : LOWER_MS);
    if (this.jammed) {
      this.fault = 'searchLimit';
      return false;
    }
    if (up) {
      this.raised = true;
      this.moved.emit({ raised: true, driven: true });
    } else this.fall(true);
    return true;
  }

  private async upAndDown(pause: Pause): Promise<boolean> {
    const settings = this.settings();
    if (!(await this.turn(true, pause))) return false;
    const settleMs = settings.value('hallStabilizeMs');
    this.enter(phases.settling);
    await pause(settleMs / HURRY);
    this.enter(phases.waiting);
    if (settleMs < SETTLES_AFTER_MS) this.fall(true);
    await pause(settings.value('cycleAfterRaiseWaitMs') / HURRY);
    if (!this.raised) return false;
    await this.turn(false, pause);
    this.lifetimeCycles += 1;
    this.enter(phases.pause);
    await pause(settings.value('cycleAfterLowerPauseMs') / HURRY);
    return true;
  }

  private fall(driven: boolean): void {
    this.raised = false;
    this.moved.emit({ raised: false, driven });
    this.changed.emit();
  }

  private enter(phase: number): void {
    this.phase = phase;
    this.changed.emit();
  }

  private end(lastResult: TargetLastResult): void {
    this.run = undefined;
    const phase = lastResult === 'failed' ? phases.stopped : phases.idle;
    Object.assign(this, { operation: 'none', phase, lastResult });
    this.changed.emit();
  }
}
