import { sleep } from '@/core/async';
import { logFailure } from '@/core/log';
import { targetCommands } from '@/platform/hub-wire';
import { TargetHubException, TargetStatus } from '../../domain';
import type { HubParts } from '../hub/hub-parts';
import { isPassing } from '../hub/inventory/target-reader';
import type { QuickCommands } from './quick-commands';
import { SettingsTarget } from './target-settings';

const pollAttempts = 3;

/**
 * A target whose mechanics are being set up. The door is held for each exchange and free while the motor runs.
 */
export class CalibratedTarget extends SettingsTarget {
  private readonly parts: HubParts;
  private readonly commands: QuickCommands;
  private readonly stopsBefore: number;

  constructor(hub: HubParts, commands: QuickCommands, address: number) {
    super(hub, address);
    this.parts = hub;
    this.commands = commands;
    this.stopsBefore = commands.stopsOf(address);
  }

  /** Somebody has pressed "Стоп" since the procedure began. */
  get isStopped(): boolean {
    return this.commands.stopsOf(this.address) !== this.stopsBefore;
  }

  /** For what sets the motor going. Within a turn: nothing comes between the look and the command. */
  begin<T>(command: () => Promise<T>, stopped: string): Promise<T> {
    if (this.isStopped) throw new TargetHubException(stopped);
    return this.ask(command);
  }

  require(capability: number, refusal: string): void {
    if (!this.offers(capability)) throw new TargetHubException(refusal);
  }

  /** One exchange, or a few that belong together. */
  turn<T>(work: () => Promise<T>): Promise<T> {
    return this.parts.door.enter(this.address, work, { waits: true });
  }

  /** A question while the motor runs: an answer that the bus has lost ends nothing. */
  async poll<T>(question: () => Promise<T>): Promise<T> {
    for (let attempt = 1; ; attempt += 1) {
      this.check();
      try {
        return await this.turn(() => this.ask(question));
      } catch (error) {
        if (!isPassing(error) || attempt === pollAttempts) throw error;
      }
    }
  }

  /** The board is the one that was opened, its motor stands, its sensor can be read. */
  async requireReadyToMeasure(position: { readonly isRaisedNeeded?: boolean } = {}): Promise<TargetStatus> {
    await this.requireSameBoard();
    const status = await this.requireIdleMotor(position);
    const reading = await this.ask(() => this.session.targets.getHallSensor(this.address));
    if (!reading.valid) throw new TargetHubException('Нет достоверного измерения Hall.');
    return status;
  }

  status(): Promise<TargetStatus> {
    return this.poll(() => this.readStatus());
  }

  /** Within a turn. */
  async readStatus(): Promise<TargetStatus> {
    const { payload } = await this.ask(() => this.session.command(this.address, targetCommands.getStatus));
    return TargetStatus.fromStatusPayload(payload);
  }

  send(command: number, payload?: Uint8Array): Promise<void> {
    return this.turn(async () => {
      await this.ask(() => this.session.command(this.address, command, payload && { payload }));
    });
  }

  /** Waits while `next` says so. The motor does not outlive the time that it has. */
  async follow<T>(
    first: T,
    { everyMs, withinMs, late }: { readonly everyMs: number; readonly withinMs: number; readonly late: string },
    isGoingOn: (state: T) => boolean,
    next: () => Promise<T>,
  ): Promise<T> {
    const start = performance.now();
    let state = first;
    while (isGoingOn(state)) {
      if (performance.now() - start > withinMs) {
        await this.commands.runTargetCommand(this.address, targetCommands.stop);
        throw new TargetHubException(late);
      }
      await sleep(everyMs);
      try {
        state = await next();
      } catch (error) {
        await this.leaveStill();
        throw error;
      }
    }
    return state;
  }

  /** Nobody watches the motor any more. */
  private async leaveStill(): Promise<void> {
    try {
      this.requireUnchanged();
      await this.commands.runTargetCommand(this.address, targetCommands.stop);
    } catch (error) {
      logFailure('stop a target whose calibration failed', error, '[TargetHub] ');
    }
  }
}
