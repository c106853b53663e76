/*
 * Plays endless shows on the targets of the bus and keeps a status that tells how far the current
 * one has come. A request enters through `carryOut`, which returns at once while the show goes on
 * in the background. Starting or stopping puts a new token in `run`, and `pause` compares tokens
 * after each sleep, so work that has lost its token goes no further. This holds only because the
 * waits go through `pause`. A target that is missing or fails to move ends the show through
 * `Trouble`, whose status then stands in `lastStatus`.
 */
import { sleep } from '@/core/async';
import { logFailure } from '@/core/log';
import {
  type TargetDemoKind,
  type TargetDemoRequest,
  type TargetFleetStatus,
  TargetLighting,
  type TargetSequentialDemoStatus,
} from '@/platform/hub-wire';
import { allDark, type VirtualTarget } from './target/virtual-target';
import type { TargetBus } from './target-bus';

const phases = {
  stopped: 0,
  checking: 1,
  raising: 2,
  allRaised: 3,
  lowering: 4,
  stopping: 5,
  lightWave: 7,
  pause: 8,
  allBlinking: 13,
  preparing: 17,
  raisingNext: 18,
  waitingForHit: 19,
  lightsOff: 20,
  loweringMissed: 21,
} as const;

const POLL_MS = 10;
const LIGHT_MS = 200;
const HIT_WITHIN_MS = 10_000;
const lit = new TargetLighting({ front: 255, red: 242, green: 157, blue: 75 });

class Trouble extends Error {
  readonly status: TargetFleetStatus;

  constructor(status: TargetFleetStatus) {
    super(`The demonstration cannot go on: ${status}.`);
    this.status = status;
  }
}

/** A show that the hub plays with its targets by itself, with or without a console. */
export class Demonstration {
  private readonly bus: TargetBus;
  /**
   * In order: before the first raise, after each raise, with all raised, after each lowering, and
   * with all lowered. `sequence` reads them once as a round begins, so new timing takes effect
   * with the next round.
   */
  private delaysMs = [0, 500, 3000, 500, 1000];
  private players: readonly number[] = [];
  private run?: object;
  private present: TargetSequentialDemoStatus = {
    running: false,
    phase: phases.stopped,
    currentAddress: 0,
    cycles: 0,
    lastStatus: 'ok',
  };

  constructor(bus: TargetBus) {
    this.bus = bus;
  }

  get status(): TargetSequentialDemoStatus {
    return this.present;
  }

  carryOut(request: TargetDemoRequest): TargetSequentialDemoStatus {
    if (request.action === 'timing') this.delaysMs = [...request.delaysMs];
    else if (request.action === 'start') this.start(request.demo, request.addresses);
    else if (request.action === 'stop') this.stop();
    return this.present;
  }

  /** As when the hub loses power: the targets stay as they are. */
  breakOff(): void {
    this.run = undefined;
    this.show({ running: false, phase: phases.stopped, currentAddress: 0 });
  }

  private start(kind: TargetDemoKind, addresses: readonly number[]): void {
    // A second start is ignored while a show runs, and also while `stop` is still lowering,
    // because `running` stays true until that is done.
    if (this.present.running) return;
    this.players = addresses;
    const shows = { sequential: this.sequence, exhibition: this.exhibition, randomRange: this.randomRange };
    this.present = { running: true, phase: phases.checking, currentAddress: 0, cycles: 0, lastStatus: 'ok' };
    // The work runs up to its first wait before `play` returns, but a rejection is handled later.
    // A start with an unknown address is therefore still answered as running, and `notFound` shows
    // up only in a later status.
    this.play(async () => {
      for (const address of addresses) this.target(address);
      // The methods were taken from the object without their instance, so `call` has to give them
      // `this` again.
      for (;;) await shows[kind].call(this, addresses);
    });
  }

  private stop(): void {
    if (!this.present.running) return;
    this.show({ phase: phases.stopping, currentAddress: 0 });
    // Taking over the token strands the show at its next pause, so it cannot raise a target again
    // while the players are darkened and lowered one after another.
    this.play(async () => {
      for (const address of this.players) {
        const target = this.target(address);
        target.lighting = allDark;
        await this.move(target, false);
      }
      this.breakOff();
    });
  }

  private play(work: () => Promise<void>): void {
    const run = {};
    this.run = run;
    work().catch((error) => {
      // A late failure of work that was already replaced must not end its successor.
      if (this.run !== run) return;
      // `breakOff` leaves `lastStatus` and `cycles` alone, so the reason added next stays readable
      // until another start resets it.
      this.breakOff();
      if (error instanceof Trouble) this.show({ lastStatus: error.status });
      else logFailure('play a demonstration', error);
    });
  }

  // --- The shows, each played again and again

  private async sequence(addresses: readonly number[]): Promise<void> {
    const [beforeStart = 0, betweenRaises = 0, allRaised = 0, betweenLowers = 0, allLowered = 0] = this.delaysMs;
    await this.pause(beforeStart);
    await this.moveEach(addresses, true, betweenRaises);
    this.show({ phase: phases.allRaised, currentAddress: 0 });
    await this.pause(allRaised);
    await this.moveEach(addresses, false, betweenLowers);
    this.show({ phase: phases.pause, currentAddress: 0, cycles: this.present.cycles + 1 });
    await this.pause(allLowered);
  }

  private async exhibition(addresses: readonly number[]): Promise<void> {
    for (const address of addresses) {
      this.show({ phase: phases.lightWave, currentAddress: address });
      await this.light([address]);
    }
    this.show({ phase: phases.allBlinking, currentAddress: 0 });
    await this.light(addresses);
    await this.sequence(addresses);
  }

  private async randomRange(addresses: readonly number[]): Promise<void> {
    // The address left by the previous round; it is 0 only in the first round, which therefore
    // lowers the targets first.
    const last = this.present.currentAddress;
    if (last === 0) {
      this.show({ phase: phases.preparing });
      for (const address of addresses) await this.move(this.target(address), false);
    }
    const others = addresses.filter((address) => address !== last);
    // The same target does not come twice running. With a single address `others` is empty, the
    // index finds nothing, and `last` is taken again.
    const next = others[Math.floor(Math.random() * others.length)] ?? last;
    const target = this.target(next);
    this.show({ phase: phases.raisingNext, currentAddress: next });
    await this.move(target, true);
    target.lighting = lit;
    this.show({ phase: phases.waitingForHit });
    // The drive leaves its raised state when the target is hit. Otherwise the loop gives up after
    // 1000 polls of 10 ms, which is 10 seconds or a little more, as only the nominal waits are
    // added up.
    for (let waitedMs = 0; target.drive.raised && waitedMs < HIT_WITHIN_MS; waitedMs += POLL_MS)
      await this.pause(POLL_MS);
    this.show({ phase: phases.lightsOff });
    target.lighting = allDark;
    if (target.drive.raised) {
      this.show({ phase: phases.loweringMissed });
      await this.move(target, false);
    }
    this.show({ cycles: this.present.cycles + 1 });
  }

  // --- Steps

  private async moveEach(addresses: readonly number[], up: boolean, betweenMs: number): Promise<void> {
    for (const address of addresses) {
      this.show({ phase: up ? phases.raising : phases.lowering, currentAddress: address });
      await this.move(this.target(address), up);
      // The wait also follows the last target: with three targets and 500 ms, the third raise is
      // followed by 500 ms before the wait for all raised begins.
      await this.pause(betweenMs);
    }
  }

  private async move({ drive }: VirtualTarget, up: boolean): Promise<void> {
    if (up) drive.raise();
    else drive.lower();
    // The drive works by itself and is only polled here. Its result is read after it has come to
    // rest, since before that it could not speak for this movement.
    while (drive.busy) await this.pause(POLL_MS);
    if (drive.lastResult !== 'success') throw new Trouble('io');
  }

  private async light(addresses: readonly number[]): Promise<void> {
    // Lit for 200 ms, then dark for 200 ms, so a wave that visits five targets one by one takes
    // about 2 seconds.
    for (const lighting of [lit, allDark]) {
      for (const address of addresses) this.target(address).lighting = lighting;
      await this.pause(LIGHT_MS);
    }
  }

  private target(address: number): VirtualTarget {
    const target = this.bus.at(address);
    if (!target) throw new Trouble('notFound');
    return target;
  }

  /** Never returns to a show that was broken off. */
  private async pause(ms: number): Promise<void> {
    // The token must be read before the sleep; read afterwards, it would always match.
    const { run } = this;
    await sleep(ms);
    // This promise never settles, so the caller stays suspended here and neither goes on nor
    // fails.
    if (this.run !== run) await new Promise(() => undefined);
  }

  private show(change: Partial<TargetSequentialDemoStatus>): void {
    // Makes a new object instead of changing the old one, so a status handed out earlier stays as
    // it was.
    this.present = { ...this.present, ...change };
  }
}
