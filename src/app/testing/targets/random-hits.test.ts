import { SeedRandom } from '@sim/server/seed/random';
import { TestClient } from '@sim/server/test-client';
import { it } from 'vitest';
import { hexUpper } from '@/core/bytes';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { GameRuleOverrides, RangeGameDraft, RangeGameLaneDraft } from '@/features/range/domain';
import { done, failureOf } from '@/features/range/testing/game-tablet';
import { hearLog, oneOf, seedsToPlay } from '@/features/range/testing/random-play';
import { type Weather, weathers } from '@/platform/sim/weather';
import { Bullets } from '../bullets';
import { WholeConsole } from '../whole-console';

const rounds = 3;
const people = ['owner', 'operator'];
const arena = { organization_id: 'org_demo', location_id: 'loc_arena' };

withFakeTime();

/** Games at targets in the weather of a real range, with the truth about every bullet beside them. */
class Evening {
  readonly tablet = new WholeConsole();
  readonly history: string[] = [];
  private readonly random: SeedRandom;
  private readonly usual: Weather;
  private readonly bullets: Bullets;
  private orders = 0;

  constructor(random: SeedRandom) {
    this.random = random;
    const slowestMs = random.between(0, 500);
    this.usual = {
      answerMs: [random.between(0, slowestMs), slowestMs],
      intervalMs: [8, random.between(8, 50)],
      silentMs: [0, 0],
      writeMs: [0, this.one([0, 10, 50])],
      refusedWrites: 0,
      random: new SeedRandom(random.between(1, 1_000_000)),
    };
    this.tablet.weather = this.usual;
    hearLog((line) => this.note(`  ! ${line}`));
    this.bullets = new Bullets({ tablet: this.tablet, boards: [1, 2, 3], random, note: (text) => this.note(text) });
  }

  async play(): Promise<void> {
    await this.tablet.signIn('owner');
    await this.tablet.atLocation('loc_arena');
    const hub = await this.tablet.withHub(this.random);
    hub.watch.searchMs = this.one([60, 10_000]);
    for (let round = 0; round < rounds; round += 1) {
      await this.playRound();
      await this.leaveTheRange();
    }
    this.note('EVENING');
    this.everythingWorks();
    // What a person has still to tell waits until he is back. It may be a hit in the game of the next one.
    for (const name of [...people, ...people]) {
      if (this.bullets.faults().length === 0) break;
      await this.signIn(name);
      await this.atWork();
      await this.settle();
    }
    // By then also what nobody has hit would have been credited to somebody.
    await passTime(30_000);
    if (this.bullets.faults().length > 0) throw new Error(this.bullets.faults().join('\n'));
  }

  private async signIn(name: string): Promise<void> {
    const { tablet } = this;
    if (tablet.screen !== 'signIn') await this.patiently('sign out', () => tablet.user.logout());
    this.note(`${name} signs in`);
    await tablet.signIn(name);
  }

  /** Asks again when the console is busy with something else, or something is not told yet. */
  private async patiently(name: string, work: () => Promise<unknown>): Promise<void> {
    for (let asked = 1; ; asked += 1) {
      const failure = await failureOf(work());
      if (failure === undefined) return;
      this.note(`${name}: ${failure}`);
      if (asked === 60) throw failure;
      await passTime(1000);
    }
  }

  // --- A duel, and others who play beside it

  private async playRound(): Promise<void> {
    await this.atWork();
    this.note('ROUND');
    await Promise.all([this.patiently('lane 3', () => this.tablet.playOn(3)), this.startDuel()]);
    for (let shot = 0; shot < 20; shot += 1) {
      if (this.random.next() < 0.25) await this.trouble();
      await passTime(this.one([5, 150, 400, 900, 2000]));
      this.tablet.board(this.one([1, 1, 2, 2, 3])).pullTrigger();
      if (this.random.next() < 0.5) this.bullets.raiseTargets();
    }
  }

  private async atWork(): Promise<void> {
    const { tablet } = this;
    this.everythingWorks();
    if (tablet.screen === 'signIn') await this.signIn(this.one(people));
    await this.reachLocation();
    await this.patiently('reconnect', () => tablet.user.reconnect());
    for (const board of [1, 2, 3]) await tablet.seen(board);
    await this.endGames();
  }

  /** A location that could not open is opened by another tap. */
  private async reachLocation(): Promise<void> {
    const { tablet } = this;
    await until(() => {
      if (tablet.screen === 'closedLocation') void tablet.user.location.retry();
      return tablet.screen === 'shell';
    }, 'a location');
    await tablet.atLocation('loc_arena');
  }

  private everythingWorks(): void {
    const { tablet } = this;
    tablet.weather = this.usual;
    tablet.play({ outage: false });
    tablet.hub?.radio.moveInRange(true);
    for (const board of [1, 2, 3]) tablet.board(board).moveInRange(true);
  }

  private async startDuel(): Promise<void> {
    const { orchestrator } = this.tablet.location;
    const lanes = ['dev_1', 'dev_2'].map((deviceId) => new RangeGameLaneDraft({ deviceId }));
    const rules = new GameRuleOverrides({ shotLimit: this.random.between(4, 12) });
    // Whether its boards are still busy the server knows better than the console's list of them.
    const asSold = { allowAuthoritativeDeviceBusyCheck: true };
    await this.patiently('duel', () => {
      this.orders += 1;
      const draft = new RangeGameDraft({ clientRequestId: `duel-${this.orders}`, rules, lanes });
      return orchestrator.createAndStart(draft, asSold);
    });
    await until(() => orchestrator.phase === 'running' && !this.tablet.isBlocked(1), 'a duel');
  }

  private async endGames(): Promise<void> {
    const { laneGames, orchestrator } = this.tablet.location;
    await until(() => !orchestrator.isBusy, 'the duel to rest');
    if (orchestrator.hasActiveGame) await this.patiently('finish', () => orchestrator.finish('manual'));
    const board = await this.tablet.seen(3);
    if (laneGames.hasActiveGameForDevice(board)) await this.patiently('stop', () => laneGames.stop(board));
  }

  // --- What goes wrong

  private async trouble(): Promise<void> {
    const { tablet, random } = this;
    const soon = (work: () => unknown) => setTimeout(work, random.between(100, 8000));
    const troubles: Record<string, () => unknown> = {
      'the hub loses its link': () => tablet.hub?.radio.dropLink(),
      'the hub goes out of reach': () => {
        tablet.hub?.radio.moveInRange(false);
        soon(() => tablet.hub?.radio.moveInRange(true));
      },
      'a board goes out of reach': () => {
        const board = tablet.board(random.between(1, 3));
        board.moveInRange(false);
        soon(() => board.moveInRange(true));
      },
      'the page is killed': async () => {
        await tablet.crash();
        await this.reachLocation();
      },
      'the server goes away': () => {
        tablet.play({ outage: true });
        soon(() => tablet.play({ outage: false }));
      },
      'the server corrects its clock': () => tablet.play({ clock: random.between(-500, 500) }),
      'writes are refused': () => {
        tablet.weather = { ...this.usual, refusedWrites: 30 };
        setTimeout(() => (tablet.weather = this.usual), random.between(50, 1500));
      },
      // Until the end of the round. A link that is made in it breaks by itself.
      'a storm begins': () => {
        tablet.weather = { ...weathers.storm, random: new SeedRandom(random.between(1, 1_000_000)) };
      },
      // What it has not told by then, or told a moment before, is lost with its power and its clock.
      'the hub starts anew': async () => {
        await passTime(10_000);
        if (tablet.location.targets.hub.link.phase !== 'ready') return;
        tablet.hub?.restart();
        await passTime(100);
      },
      'a target dies': () => this.one(this.bullets.targets).switchPower(false),
      'a target is repaired': () => {
        for (const target of this.bullets.targets) target.switchPower(true);
      },
      'a target is lowered': () => {
        tablet.location.targets.hub.targets.commands.runTargetCommand(random.between(1, 5), 17).catch(() => undefined);
      },
      'somebody looks for the targets': () => {
        tablet.location.targets.hub.targets.refreshInventory().catch(() => undefined);
      },
    };
    const name = this.one(Object.keys(troubles));
    this.note(name);
    await troubles[name]?.();
  }

  /** Right after the last shot, or later. */
  private async leaveTheRange(): Promise<void> {
    const { tablet, random } = this;
    // What the disk has refused has to be told by the same person.
    const isRefusing = tablet.weather !== this.usual;
    this.everythingWorks();
    await passTime(isRefusing ? 3000 : this.one([0, 100, 3000, 40_000]));
    if (random.next() < 0.4 && tablet.screen === 'shell') {
      this.note('sign out');
      await done(tablet.user.logout()).catch((error) => this.note(`sign out: ${error.message}`));
    } else {
      await this.atWork();
    }
    if (random.next() < 0.4) await this.hangTargetElsewhere();
  }

  /** Somebody does it from another console, a free place on the second shelf of the first cabinet. */
  private async hangTargetElsewhere(): Promise<void> {
    const target = this.one(this.bullets.targets);
    const isFree = (position: number) =>
      !this.bullets.targets.some(({ location }) => location?.shelf === 2 && location.position === position);
    const position = [1, 2, 3].find(isFree);
    if (!position) return;
    // The console may have told the server of a place that it did not know.
    this.bullets.notePlaces();
    this.note(`target ${target.address} hangs at 1-2-${position}`);
    target.location = { cabinet: 1, shelf: 2, position };
    target.changed.emit();
    const other = await done(TestClient.signedIn('owner@range.test', this.tablet.wire.server));
    const binding = {
      ...arena,
      hub_serial_number: 'KTH-0001',
      hardware_uid: hexUpper(target.uid),
      rs485_address: target.address,
      cabinet_number: 1,
      shelf_number: 2,
      target_number: position,
    };
    await done(other.call('target.hardware.bind', binding));
    this.bullets.notePlaces();
  }

  // --- What the server holds at the end

  /** Until there is nothing left to tell, or it does not come. */
  private async settle(): Promise<void> {
    for (let waitedMs = 0; waitedMs < 60_000 && this.bullets.faults().length > 0; waitedMs += 5000)
      await passTime(5000);
  }

  note(text: string): void {
    this.history.push(`${Math.round(performance.now())} ${text}`);
  }

  private one<T>(things: readonly T[]): T {
    return oneOf(this.random, things);
  }
}

it.each(seedsToPlay({ usual: 3 }))(
  'evening %i: each shot has the target that it hit, whatever happens between',
  async (seed) => {
    const evening = new Evening(new SeedRandom(seed));
    try {
      await evening.play();
    } catch (error) {
      throw new Error(`${error}\n${evening.history.join('\n')}`, { cause: error });
    } finally {
      await evening.tablet.end();
      evening.tablet.hub?.switchPower(false);
    }
  },
  60_000,
);
