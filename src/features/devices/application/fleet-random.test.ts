/*
 * Drives two simulated boards through random games and faults, with each seed giving one
 * repeatable course. Each step picks a lane and a deed, starts games and stops without awaiting
 * them, lets fake time pass and collects what is dangerous at that moment. A lane sets the fleet's
 * view beside the true state of its board. After the last step the faults are healed and the games
 * ended. Then the published shots of every finished session are compared with what the board
 * counted.
 */
import type { VirtualBoard } from '@sim/boards/virtual-board';
import { expect, it } from 'vitest';
import { isConfirmedStopped, KeloSourceShotSessionLostException } from '@/features/devices/domain';
import { withFakeTime } from '../testing/fake-time';
import { passTime, SimulatedFleet, until } from '../testing/simulated-fleet';

const boards = [1, 2];
const steps = 25;

withFakeTime();

/** The same numbers for the same seed. */
function dice(seed: number) {
  let state = seed;
  const next = () => {
    state = (state + 0x6d2b79f5) | 0;
    let value = Math.imul(state ^ (state >>> 15), 1 | state);
    value = (value + Math.imul(value ^ (value >>> 7), 61 | value)) ^ value;
    // The unsigned shift and the division by 2^32 keep the result at or above 0 and below 1. So
    // upTo(3) gives 0 to 3 inclusive, and one() can't index past the end of its list.
    return ((value ^ (value >>> 14)) >>> 0) / 4294967296;
  };
  return {
    upTo: (max: number) => Math.floor(next() * (max + 1)),
    one: <T>(items: readonly T[]): T => items[Math.floor(next() * items.length)] as T,
  };
}

/** One lane as a game would drive it, with the truth about its board beside it. */
class Lane {
  readonly log: string[] = [];
  private readonly range: SimulatedFleet;
  private readonly number: number;
  /** Shots that the board counted, by boot and session. */
  private readonly counted = new Map<string, number>();
  /**
   * Key of the game in play. It stays set while a stop or the final read fails, so a later end()
   * tries again and play() starts nothing new meanwhile.
   */
  private playing: string | undefined;
  /**
   * Sessions read to their end. One that a restart cut short is never added, so checkShots()
   * doesn't demand its shots.
   */
  private readonly finished: string[] = [];
  /** A stop was confirmed, and nobody armed the board since. */
  private stopped = false;
  /** A start failed: whatever it did to the board, the fleet undoes it by itself. */
  private leftToFleet = false;
  /** A board that is just being armed may have its report of it still on the way. */
  private starting = false;
  private busy = false;

  constructor(range: SimulatedFleet, number: number) {
    this.range = range;
    this.number = number;
    // The key is worked out at each event, so the count of an earlier session stays as it was once
    // the boot or session changes.
    this.board.statisticsChanged.listen(() => this.counted.set(this.session, this.board.ring.state.newestSequence));
  }

  get board(): VirtualBoard {
    return this.range.board(this.number);
  }

  private get session(): string {
    return `${this.board.clock.bootId}:${this.board.ring.state.sessionId}`;
  }

  /** Errors are what the operator would see; the invariants are checked all the same. */
  async play(limits: { shots: number; timeSeconds: number }): Promise<void> {
    if (this.playing || !this.range.isReady(this.number)) return;
    await this.attempt('start', async () => {
      const deviceId = this.range.id(this.number);
      await this.range.fleet.prepareSourceShotCapture({ deviceId });
      const capture = this.range.fleet.currentSourceShotCapture(deviceId);
      this.playing = `${capture?.bootId}:${capture?.sessionId}`;
      // These flags change before the start is sent, because the board may be armed before the
      // call returns. Left true, stopped would make danger() report a legitimate start.
      this.stopped = false;
      this.leftToFleet = true;
      this.starting = true;
      await this.range.fleet.startGame({ deviceId, semiAutomaticOnly: false, ...limits }).finally(() => {
        this.starting = false;
      });
      // Reached only when the start succeeded. After a failure the flag stays set and settle()
      // waits for the fleet to block the board.
      this.leftToFleet = false;
    });
  }

  async end(): Promise<void> {
    await this.attempt('stop', async () => {
      const deviceId = this.range.id(this.number);
      await this.range.fleet.stopGame(deviceId);
      this.stopped = true;
      if (!this.playing) return;
      const session = this.playing;
      try {
        await this.range.fleet.finishSourceShotCapture(deviceId);
        this.finished.push(session);
      } catch (error) {
        if (!(error instanceof KeloSourceShotSessionLostException)) throw error;
        // A loss counts as legitimate only if the board has moved on to another session. If it
        // still holds this one, the assertion fails.
        expect(session, 'only a restart loses shots').not.toBe(this.session);
      }
      this.playing = undefined;
    });
  }

  private async attempt(name: string, work: () => Promise<void>): Promise<void> {
    if (this.busy) return;
    this.busy = true;
    try {
      await work();
      this.log.push(`${this.number} ${name}: done`);
    } catch (error) {
      // A failed expectation must break the test. Other errors are only logged, since the faults
      // make them likely.
      if (error instanceof Error && error.name === 'AssertionError') throw error;
      this.log.push(`${this.number} ${name}: ${error}`);
    } finally {
      this.busy = false;
    }
  }

  restart(): void {
    this.board.powerCycle();
    // The confirmed stop belonged to the boot before, so settle() has to obtain a new one. The
    // game in play is kept, so that end() still meets the loss.
    this.stopped = false;
    this.leftToFleet = false;
  }

  private get isArmed(): boolean {
    const { shots, timeSeconds } = this.board.limits;
    return shots > 0 && timeSeconds > 0;
  }

  /** What is wrong with the board this moment. */
  danger(): string | undefined {
    if (!this.isArmed) return undefined;
    const shown = this.range.fleet.devices.find(({ id }) => id === this.range.id(this.number));
    if (isConfirmedStopped(shown) && !this.starting) return `board ${this.number} is armed and shown as stopped`;
    return this.stopped ? `board ${this.number} is armed after its stop` : undefined;
  }

  checkShots(): void {
    const id = this.range.id(this.number);
    for (const session of this.finished) {
      const published = this.range.shots
        .filter((shot) => shot.transportDeviceId === id && `${shot.bootId}:${shot.sessionId}` === session)
        .map(({ sequence }) => sequence);
      // With a newest sequence of 3 this is [1, 2, 3], so a gap, a repeat or a wrong order among
      // the published shots fails.
      const counted = Array.from({ length: this.counted.get(session) ?? 0 }, (_, index) => index + 1);
      expect(published, `shots of ${session}`).toEqual(counted);
    }
  }

  heal(): void {
    Object.assign(this.board.faults, { loseWrites: 0, loseAnswers: 0, answerDelayMs: 0 });
    this.board.moveInRange(true);
    this.board.switchPower(true);
  }

  async settle(): Promise<void> {
    const isIdle = () => !this.busy && this.range.isReady(this.number);
    await until(isIdle, `board ${this.number}`);
    // This wait comes before any end() below, whose own stop would otherwise hide a fleet that had
    // not undone the failed start.
    if (this.leftToFleet) await until(() => !this.isArmed, `the fleet to block board ${this.number}`);
    // end() logs fleet errors instead of throwing them, so one failed stop shows only in the flags
    // and is tried again, five times at most.
    for (let attempt = 0; attempt < 5 && (this.playing || !this.stopped); attempt += 1) {
      void this.end();
      await until(isIdle, `the end of the game on board ${this.number}`);
    }
    await until(() => this.range.device(this.number).hasCanonicalIdleLimits, `the safety stop of board ${this.number}`);
    expect(this.playing).toBeUndefined();
  }
}

function disturb(lane: Lane, roll: ReturnType<typeof dice>): string {
  const { board } = lane;
  const deeds: Record<string, () => void> = {
    shoot: () => board.fire(roll.upTo(12), roll.one([30, 80, 300])),
    shootMore: () => board.fire(roll.upTo(40), 50),
    loseAnswer: () => {
      board.faults.loseAnswers = 1;
    },
    loseWrite: () => {
      board.faults.loseWrites = 1;
    },
    slow: () => {
      board.faults.answerDelayMs = roll.one([0, 0, 0, 40, 4000, 12_000]);
    },
    dropLink: () => board.dropLink(),
    reach: () => board.moveInRange(roll.one([true, false])),
    restart: () => lane.restart(),
    unlockAtPowerOn: () => {
      board.initialShots = roll.one([0, 0, 5]);
    },
  };
  const name = roll.one(Object.keys(deeds));
  deeds[name]?.();
  return name;
}

it.each(Array.from({ length: Number(process.env.SEEDS ?? 100) }, (_, index) => index + 1))(
  'neither leaves a board armed nor loses a shot, whatever happens: seed %i',
  async (seed) => {
    const roll = dice(seed);
    const range = new SimulatedFleet();
    const lanes = boards.map((number) => new Lane(range, number));
    const running: Promise<void>[] = [];
    const history: string[] = [];
    range.fleet.sourceShotEvents.listen((shot) => {
      // upTo(3) gives 0 in about one case of four, and that shot stays unconfirmed.
      if (roll.upTo(3) > 0) range.fleet.confirmSourceShotProcessed(shot.transportDeviceId, shot.captureKey);
    });
    const dangers = new Set<string | undefined>();
    const watch = () => {
      for (const lane of lanes) dangers.add(lane.danger());
    };
    range.fleet.listen(watch);
    try {
      await range.fleet.start();
      await range.ready(...boards);
      for (let step = 0; step < steps; step += 1) {
        const lane = roll.one(lanes);
        const deed = roll.one(['play', 'play', 'end', 'disturb', 'disturb', 'disturb']);
        history.push(deed === 'disturb' ? disturb(lane, roll) : deed);
        if (deed === 'play') running.push(lane.play({ shots: 1 + roll.upTo(30), timeSeconds: 5 + roll.upTo(100) }));
        if (deed === 'end') running.push(lane.end());
        await passTime(roll.one([0, 10, 200, 1000, 6000]));
        watch();
      }
      for (const lane of lanes) lane.heal();
      for (const lane of lanes) await lane.settle();
      // Fifteen seconds outlast the longest answer delay of 12 seconds, so a late effect can still
      // show before the last watch.
      await passTime(15_000);
      await Promise.all(running);
      watch();
      // A lane without danger adds undefined, so the set must hold just that one value.
      expect([...dangers]).toEqual([undefined]);
      for (const lane of lanes) lane.checkShots();
    } catch (error) {
      throw new Error(`${error}\n${history.join(', ')}\n${lanes.flatMap(({ log }) => log).join('\n')}`, {
        cause: error,
      });
    } finally {
      range.fleet.dispose();
    }
  },
);
