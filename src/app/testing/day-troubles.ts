/*
 * Supplies the mishaps of a simulated day to whoever drives it: a table of named deeds, each of
 * which disturbs the server, the tablet or one gun when it is called. Choices and durations are
 * drawn from the given random source, so the order of the draws is part of the day. Some deeds
 * undo themselves by a timer, others last until the same deed draws the opposite or `end` puts
 * things back. The deeds act directly on the simulated server and boards, and the console is not
 * told.
 */
import type { SeedRandom } from '@sim/server/seed/random';
import { drawWeather, oneOf, type WatchedWeapon } from '@/features/range/testing/random-play';
import type { Weather } from '@/platform/sim/weather';
import type { WholeConsole } from './whole-console';

/**
 * The operator stands here twice, so half of the draws give the right to play and a day does not
 * pass mostly without it.
 */
const roles = ['operator', 'operator', 'technician', 'viewer'];
/**
 * Names of server calls; one of them is drawn when an answer is to fail or to be lost.
 */
const questions = [
  ...['device.list', 'game.list', 'player.list', 'location.list', 'me'],
  ...['game.create', 'game.start', 'game.detail', 'game.finish', 'game.cancel', 'offline.game.import', 'shots.batch'],
];

/** What goes wrong around a console on a day: with its server, its tablet and its guns. Everything is over with `end`. */
export class DayTroubles {
  private readonly tablet: WholeConsole;
  private readonly random: SeedRandom;
  /** By number, from 1 on. */
  private readonly weapons: readonly WatchedWeapon[];
  /**
   * Drawn once and kept, so that the tablet can return to the same weather after its storage was
   * full.
   */
  private readonly usualWeather: Weather;

  constructor(tablet: WholeConsole, random: SeedRandom, weapons: readonly WatchedWeapon[]) {
    this.tablet = tablet;
    this.random = random;
    this.weapons = weapons;
    this.usualWeather = drawWeather(random);
    this.emptyStorage();
  }

  /**
   * Reading the table does nothing yet; the draws are made when a deed is called, so the same
   * entry differs from call to call.
   */
  get deeds(): Record<string, () => void> {
    const { tablet, random } = this;
    const half = () => random.next() < 0.5;
    return {
      // It both begins and ends an outage: with a chance of 0.4 the server is away afterwards,
      // otherwise it is there.
      outage: () => tablet.play({ outage: random.next() < 0.4 }),
      'slow server': () => tablet.play({ delay: { '*': random.between(0, 800) } }),
      'server clock': () => tablet.play({ clock: this.one([0, 0, -60_000, 60_000]) }),
      'a page of HTML': () =>
        tablet.play({ fail: { [this.one(questions)]: { status: this.one([200, 403, 500]), times: 1 } } }),
      'lose an answer': () => tablet.play({ lose: { [this.one(questions)]: 1 } }),
      'another role': () => this.giveRole(this.one(roles)),
      'take off': () => this.bind(this.one(this.weapons), half() ? undefined : 'loc_arena'),
      // Six draws of ten bring the board into reach, so a gun that has gone away is likely to come
      // back later in the day.
      reach: () => this.one(this.weapons).board.moveInRange(random.next() < 0.6),
      'lose a command': () => Object.assign(this.one(this.weapons).board.faults, { loseWrites: 1 }),
      'change battery': () => this.changeBattery(this.one(this.weapons)),
      bluetooth: () => this.switchBluetoothOff(),
      'full storage': () => this.fillStorage(),
    };
  }

  /**
   * Lifts the troubles of the server, gives the role back, restores the weather and returns the
   * boards to the arena, in reach and without writes still to be lost.
   */
  end(): void {
    this.tablet.play({ outage: false, delay: {}, fail: {}, lose: {}, clock: 0 });
    this.giveRole('operator');
    this.emptyStorage();
    for (const weapon of this.weapons) {
      this.bind(weapon, 'loc_arena');
      weapon.board.moveInRange(true);
      Object.assign(weapon.board.faults, { loseWrites: 0 });
    }
  }

  emptyStorage(): void {
    this.tablet.weather = this.usualWeather;
  }

  /** For some seconds nothing can be written. */
  private fillStorage(): void {
    // A copy with one value changed; the usual weather itself must stay as it was drawn, because
    // emptyStorage puts it back.
    this.tablet.weather = { ...this.usualWeather, refusedWrites: 100 };
    setTimeout(() => this.emptyStorage(), this.random.between(500, 5000));
  }

  private giveRole(role: string): void {
    const { members } = this.tablet.wire.server.world;
    // Where the member does not exist the role goes to a throwaway object and the world stays as
    // it is.
    Object.assign(members.get('mem_operator') ?? {}, { role });
  }

  /** As another console does it. */
  private bind({ board }: WatchedWeapon, locationId: string | undefined): void {
    // The device is found by the serial number of the board. An undefined location takes it off,
    // 'loc_arena' hangs it back.
    const devices = [...this.tablet.wire.server.world.devices.values()];
    const device = devices.find(({ serialNumber }) => serialNumber === board.make.serialNumber);
    Object.assign(device ?? {}, { locationId });
  }

  /** The board forgets what nobody has read yet. Some would unlock themselves, and stay so where nobody plays. */
  private changeBattery(weapon: WatchedWeapon): void {
    if (weapon.board.initialShots > 0) return;
    // The weapon is excused before the power goes, because after that the unread shots are gone
    // from its board.
    weapon.excuse();
    weapon.board.powerCycle();
  }

  private switchBluetoothOff(): void {
    const { radio } = this.tablet;
    radio.switchAdapter('off');
    // The timer may fire after the tablet has got another radio. It then leaves that one alone, as
    // it was not the one switched off.
    setTimeout(() => radio === this.tablet.radio && radio.switchAdapter('on'), this.random.between(100, 10_000));
  }

  private one<T>(things: readonly T[]): T {
    return oneOf(this.random, things);
  }
}
