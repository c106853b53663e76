/*
 * Plays the people at the counters: draws a deed and a gun that suit the moment, and carries it
 * out on the simulated tablets, boards and hub. Around the deeds it writes into the hall who plays
 * with which gun, when a stop was asked for and which shots nobody has to answer for. The checks
 * of the evening judge by these records, so they must be made in the right order around each
 * command. Refusals are only noted in the history.
 */
import type { SeedRandom } from '@sim/server/seed/random';
import { KeloLimitAllowanceChange } from '@/features/devices/domain';
import { passTime } from '@/features/devices/testing/simulated-fleet';
import { launchDuel } from '@/features/range/presentation/duel-setup/launch-duel';
import { oneOf } from '@/features/range/testing/random-play';
import { defaultTargetDemoSettings } from '@/features/targets/hardware/domain';
import { targetCommands } from '@/platform/hub-wire';
import type { Counter } from './counter';
import { type Hall, numbers } from './hall';

/**
 * The operator is listed twice so that he comes up more often than the others.
 */
const people = ['operator', 'operator', 'admin', 'owner'];
/** What happens more often than anything else. */
const usualDeeds = Object.entries({ shoot: 16, sell: 8, duel: 8, stop: 4, resume: 4, 'take over': 4 }).flatMap(
  ([deed, times]) => Array.from({ length: times }, () => deed),
);

/** The people behind the counters, and whatever happens to their tablets and to the equipment. */
export class Staff {
  /** What somebody was told, and was not so. */
  readonly problems: string[] = [];
  private readonly hall: Hall;
  /**
   * The evening draws from the same generator, so one draw more or less here changes everything
   * that follows for a given seed.
   */
  private readonly random: SeedRandom;

  constructor(hall: Hall, random: SeedRandom) {
    this.hall = hall;
    this.random = random;
  }

  /**
   * Each reading draws anew.
   */
  get anybody(): string {
    return this.one(people);
  }

  /**
   * The hall's hub must be in use already, because the table of deeds reads it. The table is built
   * twice, first for the names and then for the drawn gun. That costs no random numbers, since the
   * draws happen only inside the deeds when they are called.
   */
  async doSomething(counter: Counter, step: number): Promise<void> {
    const deeds = Object.keys(this.deeds(counter, 1, step));
    // A deed without a suitable gun is left out of the draw. The usual deeds are added to the
    // names: shooting is there 16 times by its weight and once by its name, so 17 times in all.
    const lanesFor = new Map(
      deeds.map((deed) => [deed, numbers.filter((number) => this.makesSense(counter, number, deed))]),
    );
    // Most people try what is offered to them.
    const name = this.one([...deeds, ...usualDeeds].filter((deed) => lanesFor.get(deed)?.length));
    const number = this.one(lanesFor.get(name) ?? []);
    this.hall.note(`${counter.name} ${name} ${number}`);
    await this.attempt(async () => this.deeds(counter, number, step)[name]?.());
  }

  /**
   * Decides by the name of the deed. A new deed that is not named here falls through to the last
   * rule and is drawn with number 1 only, whatever the state of the counter.
   */
  private makesSense(counter: Counter, number: number, deed: string): boolean {
    const gun = counter.gun(number);
    if (deed === 'shoot') return this.hall.isLive(number);
    if (deed === 'sell' || deed === 'new firmware') return counter.canSell(number);
    if (deed === 'duel') return counter.canSell(number) && counter.canSell(rivalOf(number));
    if (deed === 'take over') return gun?.playedElsewhere === true;
    if (deed === 'resume') return gun !== undefined && counter.lanes.canResume(gun);
    if (deed === 'pause duel') return gun !== undefined && counter.lanes.isInDuel(gun);
    if (deed === 'stop') return counter.hasGame(number) || counter.offersStop(number);
    if (deed === 'add shots' || deed === 'end without board') return counter.hasGame(number);
    if (deed === 'move target' || deed === 'demonstration') return number === 1 && counter.hasHub;
    // What concerns a whole tablet or the hub, once.
    return deed === 'break link' || deed === 'new battery' || number === 1;
  }

  private deeds(counter: Counter, number: number, step: number): Record<string, () => unknown> {
    return { ...this.games(counter, number), ...this.targets(counter), ...this.troubles(counter, number, step) };
  }

  // --- Games

  private games(counter: Counter, number: number): Record<string, () => unknown> {
    const { hall } = this;
    const { lanes, tablet } = counter;
    // As it was when the table was built. The deeds below use this one even if the counter sees
    // something else by the time they go on.
    const gun = counter.gun(number);
    return {
      sell: () => this.sell(counter, number),
      duel: () => this.sellDuel(counter, number),
      shoot: () => {
        if (this.random.next() < 0.5) hall.bullets.raiseTargets();
        tablet.board(number).fire(this.random.between(1, 6), 300);
      },
      // In a duel the stop is noted for both guns, since both go dead by this one command.
      stop: () => gun && this.stop(partnersOf(counter, number), () => lanes.stop(gun)),
      'pause duel': () => this.stop(partnersOf(counter, number), () => lanes.duel.pause()),
      resume: async () => {
        if (!gun || !lanes.canResume(gun)) return;
        const partners = partnersOf(counter, number);
        // Before the command, because the resumed game makes the gun forget them. The new player
        // is entered only afterwards, so a refused resume leaves the old one in the books.
        for (const partner of partners) this.excuseUnread(counter, partner);
        await lanes.resume(gun);
        for (const partner of partners) hall.players.set(partner, counter);
      },
      'add shots': async () => {
        const edit = gun && lanes.beginLimitAllowanceEdit(gun);
        if (!edit) return;
        const change = new KeloLimitAllowanceChange({ shots: this.random.between(1, 5) });
        // A board whose answer is lost may have been given them all the same.
        hall.corrected.set(number, (hall.corrected.get(number) ?? 0) + change.shots);
        // The edit is released even when the board refuses or does not answer.
        await edit.addLimits(change).finally(() => edit.release());
      },
      'end without board': async () => {
        if (tablet.buttonOf(number)?.testId === 'end-without-board-button') await this.endWithoutBoard(counter, number);
      },
      'new firmware': () => this.installFirmware(counter, number),
      'take over': () => {
        if (!gun?.playedElsewhere) return;
        // Has to come before the stop: it looks for games that are still running or paused, and
        // these may be over afterwards.
        hall.noteUnseen(counter);
        // It may be one of a duel.
        return this.stop(numbers, () => lanes.takeOver(gun));
      },
      'stop all': () => this.stopAll(counter),
    };
  }

  async endWithoutBoard(counter: Counter, number: number): Promise<void> {
    const { hall } = this;
    const gun = counter.gun(number);
    if (!gun) return;
    // Partners and request id are read while the counter still has the game. Both records stay
    // even if the ending is refused.
    for (const partner of partnersOf(counter, number)) hall.ownerless.add(partner);
    hall.endedUnseen.add(counter.gameOn(number)?.clientRequestId);
    await counter.lanes.endWithoutBoard(gun);
  }

  /** Who reads that everything is stopped looks only where he was told that nobody knows. */
  private async stopAll(counter: Counter): Promise<void> {
    const { hall } = this;
    const { name, lanes } = counter;
    hall.noteUnseen(counter);
    // Commands are allowed again also after a failed stop, or the counter could do nothing more
    // this evening.
    const stopping = () => lanes.emergencyStopAll('operator_stop_all').finally(() => lanes.resumeCommands());
    const unknown = await this.stop(numbers, stopping);
    const live = numbers.filter((number) => hall.isLive(number));
    // With guns 1 and 3 live and only 3 reported as unknown, 1 remains, and that is a problem. If
    // the stop itself fails, nobody was told anything and nothing is compared.
    const unsaid = live.filter((number) => !unknown.some(({ laneNumber }) => laneNumber === number));
    if (unsaid.length > 0) this.problems.push(`${name} says that all is stopped, and ${unsaid} is live`);
  }

  private async sell(counter: Counter, number: number): Promise<void> {
    const { gameProfiles, laneGames } = counter.tablet.location;
    const gun = counter.gun(number);
    const profile = gameProfiles.defaultProfile;
    if (!gun || !profile || !counter.canSell(number)) return;
    this.excuseUnread(counter, number);
    // A refused start throws here, so the sale is not counted and the gun keeps its former player.
    await laneGames.start(gun, profile);
    this.sold([number], counter);
  }

  private async sellDuel(counter: Counter, number: number): Promise<void> {
    const { location, user } = counter.tablet;
    const { gameProfiles, laneGames, operations, orchestrator } = location;
    const profile = gameProfiles.profiles.find(({ isDuel }) => isDuel);
    const pair = [number, rivalOf(number)];
    if (!profile || pair.some((one) => !counter.canSell(one))) return;
    for (const one of pair) this.excuseUnread(counter, one);
    const setup = { fleet: user.fleet, operations, laneGames, orchestrator };
    await launchDuel(
      setup,
      profile,
      pair.map((one) => `dev_${one}`),
    );
    this.sold(pair, counter);
  }

  private async installFirmware(counter: Counter, number: number): Promise<void> {
    const { fleet } = counter.tablet.user;
    const gun = counter.gun(number);
    const releases = gun ? await fleet.firmwareReleasesFor(gun.id) : [];
    // Any version other than the present one will do, an older one too.
    const release = releases.find(({ version }) => version !== gun?.firmwareVersion);
    if (!gun || !release) return;
    this.excuseUnread(counter, number);
    await fleet.installFirmware(gun.id, release);
  }

  /**
   * What the gun's console has not read yet is forgotten when another one starts or resumes its own game with it, or at
   * a restart. It had its time to come back for it.
   */
  private excuseUnread(counter: Counter, number: number): void {
    const { hall } = this;
    // Only for a gun whose last player was at another counter, or that had none. The counter that
    // played with it still has to account for its shots.
    if (hall.players.get(number) !== counter && hall.holdsUntold(number)) hall.weapons.get(number)?.excuse();
  }

  private sold(lanes: readonly number[], counter: Counter): void {
    // A duel is one sale, though it takes two lanes.
    this.hall.sold += 1;
    for (const number of lanes) {
      this.hall.players.set(number, counter);
      // From now on somebody answers for its shots again.
      this.hall.ownerless.delete(number);
    }
  }

  /**
   * Notes the time before and after, also when the stop fails. The onlooker accepts a stop for 30
   * seconds: if it takes 25 seconds and the gun goes dead 10 seconds later, the first note alone
   * would be 35 seconds old and the player would seem cut off.
   */
  private async stop<T>(asked: readonly number[], stop: () => Promise<T>): Promise<T> {
    const note = () => {
      for (const number of asked) this.hall.stopAsked.set(number, performance.now());
    };
    note();
    return stop().finally(note);
  }

  // --- Targets

  private targets({ isOpen, tablet }: Counter): Record<string, () => unknown> {
    if (!isOpen) return {};
    const { commands, nodes } = tablet.location.targets.hub.targets;
    const { demonstration } = tablet.location.targets.hub;
    const anyTarget = () => this.random.between(1, 5);
    return {
      'move target': () => commands.runTargetCycles(anyTarget(), this.random.between(1, 300)),
      'stop target': () => commands.runTargetCommand(anyTarget(), targetCommands.stop),
      demonstration: () => demonstration.startSequentialTargetDemo([...nodes.keys()], defaultTargetDemoSettings),
      'stop demonstration': () => demonstration.stopSequentialTargetDemo(),
    };
  }

  // --- Troubles

  private troubles(counter: Counter, number: number, step: number): Record<string, () => unknown> {
    const { hall } = this;
    const { tablet } = counter;
    const { hub } = hall;
    return {
      'break link': () => tablet.board(number).dropLink(),
      'new battery': () => {
        // Asked before the power goes, because unread shots are recognised by the present start of
        // the board. Here even the gun's own counter is excused, since the battery takes the shots
        // with it.
        if (hall.holdsUntold(number)) hall.weapons.get(number)?.excuse();
        tablet.board(number).switchPower(false);
        // Nobody waits for it: the evening goes on with a dead gun for up to 30 seconds.
        setTimeout(() => tablet.board(number).switchPower(true), this.random.between(500, 30_000));
      },
      'break hub link': () => hub.radio.dropLink(),
      'hub without power': () => {
        hub.switchPower(false);
        setTimeout(() => hub.switchPower(true), this.random.between(500, 30_000));
      },
      bluetooth: () => this.switchBluetoothOff(counter),
      'look away': () => counter.look(!tablet.showsEquipment),
      internet: () => {
        // The same deed cuts the connection and restores it.
        tablet.wire.isCut = !tablet.wire.isCut;
      },
      reload: async () => {
        await tablet.crash();
        await counter.comeToWork(this.anybody);
      },
      die: async () => {
        // While another counter is still closed nothing happens, so that somebody can work on.
        if (hall.counters.some((other) => other !== counter && other.deadUntil !== undefined)) return;
        await tablet.die();
        // Dying in step 20 with a draw of 5 means being switched on in step 25. Where the sum lies
        // beyond the last step, the end of the evening does it.
        counter.deadUntil = step + this.random.between(3, 12);
      },
      shift: async () => {
        tablet.wire.isCut = false;
        // Logging out counts as a stop of all guns, so the onlooker blames nobody for one that
        // goes dead by it.
        await this.stop(numbers, () => tablet.user.logout());
        await counter.comeToWork(this.anybody);
      },
    };
  }

  private switchBluetoothOff({ tablet }: Counter): void {
    const { radio } = tablet;
    radio.switchAdapter('off');
    // The tablet may have got another radio in the meantime. Then this timer leaves the new one
    // alone.
    setTimeout(() => radio === tablet.radio && radio.switchAdapter('on'), this.random.between(500, 60_000));
  }

  /** Whoever does something at the wrong moment is refused. What takes long goes on behind everything else. */
  async attempt(work: () => Promise<unknown>): Promise<void> {
    // The error ends here as a line of the history, so a refused deed does not fail the test.
    const outcome = work().catch((error) => this.hall.note(`  ${error.message}`));
    let isOver = false;
    void outcome.then(() => {
      isOver = true;
    });
    // Time is fake and stands still unless it is passed. After 20 seconds the caller goes on, and
    // the work continues whenever time passes again.
    for (let waitedMs = 0; waitedMs < 20_000 && !isOver; waitedMs += 100) await passTime(100);
  }

  private one<T>(things: readonly T[]): T {
    return oneOf(this.random, things);
  }
}

/** Who plays a duel with the one on this lane. */
function rivalOf(number: number): number {
  // Goes round: 1 plays with 2, 2 with 3, 3 with 1. It is not mutual, so it serves to choose a
  // pair and not to find the partner in a running duel.
  return (number % numbers.length) + 1;
}

/** The lanes of the game on this one. */
function partnersOf(counter: Counter, number: number): readonly number[] {
  const isInDuel = (one: number) => {
    const gun = counter.gun(one);
    return gun !== undefined && counter.lanes.isInDuel(gun);
  };
  // Includes the lane itself. It takes all guns in a duel at this counter for one game, which
  // holds because three guns leave no room for a second pair.
  return isInDuel(number) ? numbers.filter(isInDuel) : [number];
}
