/*
 * Plays random duels on a simulated console whose hub fails in random ways, and compares the told
 * result with a separate count of the bullets that felled targets. An `Evening` is built from a
 * seed, begins by signing in and connecting the hub, plays its duels in turn, and is ended even
 * after a failure. A duel is sold, shot to its end with one drawn trouble, given time to count its
 * hits, and then checked. The draws come from one seeded generator, so adding, dropping or
 * reordering a draw changes the evening that a seed stands for.
 */
import { SeedRandom } from '@sim/server/seed/random';
import { expect, it } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { passTime, until } from '@/features/devices/testing/simulated-fleet';
import { GameRuleOverrides, RangeGameDraft, RangeGameLaneDraft } from '@/features/range/domain';
import { resultOf } from '@/features/range/presentation/games/game-result';
import { done } from '@/features/range/testing/game-tablet';
import { drawWeather, hearLog, oneOf, seedsToPlay } from '@/features/range/testing/random-play';
import { Bullets } from '../bullets';
import { WholeConsole } from '../whole-console';

/**
 * Board numbers, which also make the device ids: board 1 is sold as `dev_1`.
 */
const players = [1, 2] as const;
const duels = 3;
/** By then the hub is back, and has told what it still knows. */
const longestCountMs = 120_000;

withFakeTime();

/** Duels whose hub comes and goes, with the truth about every bullet beside them. */
class Evening {
  readonly tablet = new WholeConsole();
  readonly history: string[] = [];
  private readonly random: SeedRandom;
  private readonly bullets: Bullets;
  private other: WholeConsole | undefined;

  constructor(random: SeedRandom) {
    this.random = random;
    // `silentMs` replaces whatever the drawn weather had: its lower bound stays 0 and its upper
    // bound is one of three values.
    this.tablet.weather = { ...drawWeather(random), silentMs: [0, this.one([500, 4000, 10_000])] };
    hearLog((line) => this.note(`  ! ${line}`));
    // The bullets get a generator of their own, seeded by a single draw, so the number of draws
    // they make does not shift the draws for troubles, pauses and boards.
    const aim = new SeedRandom(random.between(1, 1_000_000));
    this.bullets = new Bullets({ tablet: this.tablet, boards: players, random: aim, note: (text) => this.note(text) });
  }

  /** `isBeside`: somebody looks at the targets on another tablet, which takes the hub when it is free. */
  async begin({ isBeside }: { readonly isBeside: boolean }): Promise<void> {
    await this.tablet.signIn('owner');
    await this.tablet.atLocation('loc_arena');
    await this.tablet.withHub(this.random);
    if (isBeside) this.other = await WholeConsole.signedIn('admin', this.tablet);
  }

  async play(): Promise<void> {
    for (let duel = 0; duel < duels; duel += 1) {
      // `bullets.all` keeps growing over the evening, so its length here marks where the bullets
      // of this duel begin.
      const firedBefore = this.bullets.all.length;
      await this.playDuel();
      await this.waitForResult();
      this.check(firedBefore);
    }
  }

  private async playDuel(): Promise<void> {
    const { tablet, random, bullets } = this;
    bullets.raiseTargets();
    await passTime(5000);
    await this.sellDuel();
    // Reading the getter only builds the table. A trouble draws its delays when it is called, so
    // listing the names uses up no random numbers.
    const trouble = this.one(Object.keys(this.troubles));
    // A duel may be over before this shot comes, and then it is played without any trouble.
    const troubleAt = random.between(0, 8);
    // The limit of 200 ends the loop if triggers are pulled without the duel ever finishing. The
    // wait after the loop then reports that as a failure.
    for (let shot = 0; !this.isOver && shot < 200; shot += 1) {
      if (shot === troubleAt) {
        this.note(trouble);
        await this.troubles[trouble]?.();
      }
      await passTime(this.one([300, 600, 1500, 3000]));
      const number = this.one(players);
      // A board that offers to resume its game is tapped first, since the duel has to go on after
      // a trouble for the loop to reach its end.
      if (tablet.buttonOf(number)?.testId === 'resume-game-button') tablet.buttonOf(number)?.onTap?.();
      tablet.board(number).pullTrigger();
      // Targets are raised after about half of the shots, so some bullets find targets that are
      // still down.
      if (random.next() < 0.5) bullets.raiseTargets();
    }
    await until(() => this.isOver, 'the end of the duel');
  }

  private async sellDuel(): Promise<void> {
    const { tablet } = this;
    for (const number of players) await tablet.seen(number);
    const lanes = players.map((number) => new RangeGameLaneDraft({ deviceId: `dev_${number}` }));
    const rules = new GameRuleOverrides({ shotLimit: this.random.between(3, 10) });
    // Simulated time moves on by at least five seconds between two sales, which keeps these
    // request ids different within an evening.
    const draft = new RangeGameDraft({ clientRequestId: `duel-${Date.now()}`, rules, lanes });
    const asSold = { allowAuthoritativeDeviceBusyCheck: true };
    await done(tablet.location.orchestrator.createAndStart(draft, asSold));
    await until(() => players.every((number) => !tablet.isBlocked(number)), 'a duel');
    this.note('DUEL');
  }

  private get troubles(): Record<string, () => unknown> {
    const { tablet, random } = this;
    const radio = tablet.hub?.radio ?? expect.fail();
    // The second half of a trouble is not awaited: it comes 1 to 12 seconds later, while the
    // shooting goes on or after the duel has ended.
    const soon = (work: () => unknown) => setTimeout(work, random.between(1000, 12_000));
    return {
      nothing: () => undefined,
      'the link of the hub breaks': () => radio.dropLink(),
      'it breaks twice': () => {
        radio.dropLink();
        soon(() => radio.dropLink());
      },
      'the hub goes out of reach': () => {
        radio.moveInRange(false);
        soon(() => radio.moveInRange(true));
      },
      'Bluetooth is off': () => {
        // This is the radio of the tablet, not that of the hub, hence the other name.
        const { radio: own } = tablet;
        own.switchAdapter('off');
        soon(() => own.switchAdapter('on'));
      },
      'the page is killed': async () => {
        // `playDuel` awaits this, so no trigger is pulled until the location is open again.
        await tablet.crash();
        await tablet.atLocation('loc_arena');
      },
    };
  }

  private get isOver(): boolean {
    return this.tablet.location.orchestrator.phase === 'finished';
  }

  /**
   * A finished duel is still the active game, which is why the wait and the check can read it
   * after the last shot.
   */
  private get duel() {
    return this.tablet.location.orchestrator.activeGame ?? expect.fail('no duel');
  }

  private async waitForResult(): Promise<void> {
    const { hits } = this.tablet.location;
    const { id } = this.duel.game;
    // Counting may be over while the tally still waits for the hub, so both are asked. Without a
    // tally the second part is false.
    const isWaiting = () => hits.isCounting(id) || hits.tallyOf(id)?.isHubAwaited === true;
    // Takes at most 120 steps of one second. Running out of time is a failure only if hits are
    // still being counted, not if merely the hub is awaited.
    for (let waitedMs = 0; waitedMs < longestCountMs && isWaiting(); waitedMs += 1000) await passTime(1000);
    expect(hits.isCounting(id), 'hits that are counted for ever').toBe(false);
  }

  private check(firedBefore: number): void {
    const { bullets, duel } = this;
    const { result, tally } = resultOf(duel, this.tablet.location.hits);
    const { rows } = bullets;
    const fired = bullets.all.slice(firedBefore);
    // Gives one number per lane, in the order of the lanes: the bullets of this duel that felled a
    // target and whose row belongs to that lane.
    const hits = duel.lanes.map(
      ({ id }) => fired.filter(({ key = '', fell }) => fell && rows.get(key)?.laneId === id).length,
    );
    const truth = `hit ${hits.join(' : ')}, told ${JSON.stringify([result, tally])}`;
    this.note(truth);
    // One doubtful bullet leaves the truth itself uncertain, so nothing is compared. The numbers
    // are in the history by then.
    if (fired.some((bullet) => bullets.isDoubtful(bullet))) return;
    const most = Math.max(...hits);
    const best = duel.lanes.filter((_, index) => hits[index] === most);
    // With hits 3 : 1 the best list holds the first lane alone, and it must be the winner. With 2
    // : 2 it holds both, so naming any winner fails.
    if (result.kind === 'won') expect([result.winner.id], truth).toEqual(best.map(({ id }) => id));
    if (result.kind === 'drawn') expect(best, truth).toHaveLength(2);
    // Once nothing is untold, the result has to be decided. While something is untold, an
    // undecided result passes, but a winner or a draw must still be right.
    if (tally?.untold === 0) expect(result.kind, truth).toBe(best.length === 2 ? 'drawn' : 'won');
  }

  async end(): Promise<void> {
    await this.other?.end();
    await this.tablet.end();
    this.tablet.hub?.switchPower(false);
  }

  note(text: string): void {
    this.history.push(`${Math.round(performance.now())} ${text}`);
  }

  private one<T>(things: readonly T[]): T {
    return oneOf(this.random, things);
  }
}

// Each seed is played twice, once alone and once with another console beside it.
it.each(seedsToPlay({ usual: 4 }).flatMap((seed) => [false, true].map((isBeside) => ({ seed, isBeside }))))(
  'duels of evening $seed name who has really won, another console beside them: $isBeside',
  async ({ seed, isBeside }) => {
    const evening = new Evening(new SeedRandom(seed));
    try {
      await evening.begin({ isBeside });
      await evening.play();
    } catch (error) {
      // The history goes into the message, so a failing seed shows its troubles, log lines and
      // counts in order. The first error stays as the cause.
      throw new Error(`${error}\n${evening.history.join('\n')}`, { cause: error });
    } finally {
      await evening.end();
    }
  },
  60_000,
);
