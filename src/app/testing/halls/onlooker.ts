import { isBlocked } from '@sim/boards/limit-counters';
import { onTestFinished } from 'vitest';
import { type Hall, numbers } from './hall';

/** So long a gun may be live and a target move without a Stop on any tablet: the consoles have to find them first. */
const longestMs = 40_000;
/** So long a command of somebody's is taken for the cause of what happens to a gun. */
const commandMs = 30_000;

/** Stands in the hall all evening, and looks for a Stop and for players who lose their guns. */
export class Onlooker {
  readonly problems: string[] = [];
  private readonly hall: Hall;
  private readonly since = new Map<string, number>();

  constructor(hall: Hall) {
    this.hall = hall;
    for (const number of numbers) this.watchCuts(number);
  }

  /** Whoever stands there finds a Stop for whatever may fire or moves, on one tablet at least. */
  look(): void {
    const { hall } = this;
    const open = hall.counters.filter(({ isOpen }) => isOpen);
    const isAnybodyInReach = open.some(({ isInReach }) => isInReach);
    for (const number of numbers) {
      const isAttended = !isAnybodyInReach || open.some((counter) => counter.offersStop(number));
      this.require(`Gun ${number} is live`, hall.isLive(number) && !isAttended);
    }
    const { running, radio, show, bus } = hall.hub;
    const isHubInReach = isAnybodyInReach && running && radio.inRange;
    const isShown = open.some((counter) => counter.offersStopOfDemonstration);
    this.require('The hub plays', isHubInReach && show.status.running && !isShown);
    for (const target of bus.targets) {
      const isAttended = isShown || open.some((counter) => counter.offersStopOfTarget(target));
      this.require(`Target ${target.address} moves`, isHubInReach && target.drive.busy && !isAttended);
    }
  }

  private require(what: string, isUnattended: boolean): void {
    if (!isUnattended) {
      this.since.delete(what);
      return;
    }
    const since = this.since.get(what) ?? performance.now();
    this.since.set(what, since);
    if (performance.now() - since >= longestMs) throw new Error(`${what} without a Stop.`);
  }

  /** Nobody loses his gun to another console. */
  private watchCuts(number: number): void {
    const { hall } = this;
    const board = hall.tablet.board(number);
    /** The start of the board in which it could fire when it was last seen. */
    let liveIn: string | undefined;
    const watch = board.limitsChanged.listen((limits) => {
      const { bootId } = board.clock;
      const linked = hall.counters.find((counter) => counter.isLinkedTo(number));
      const player = hall.players.get(number);
      const sinceStop = performance.now() - (hall.stopAsked.get(number) ?? Number.NEGATIVE_INFINITY);
      const isCut = liveIn === bootId && isBlocked(limits);
      if (isCut && linked && player && linked !== player && sinceStop > commandMs) {
        this.problems.push(`${linked.name} has cut off the player of ${player.name} on ${number}`);
        hall.note(this.problems.at(-1) ?? '');
      }
      liveIn = hall.isLive(number) ? bootId : undefined;
    });
    onTestFinished(watch);
  }
}
