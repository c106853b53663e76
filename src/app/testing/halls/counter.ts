import type { VirtualTarget } from '@sim/hub/target/virtual-target';
import { hexUpper } from '@/core/bytes';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import { until } from '@/features/devices/testing/simulated-fleet';
import type { RangeServerGame } from '@/features/range/domain';
import type { WholeConsole } from '../whole-console';

/** A tablet at which people sell games, one after the other. */
export class Counter {
  readonly name: string;
  readonly tablet: WholeConsole;
  /** Who has worked here. */
  readonly people = new Set<string>();
  /** The step in which somebody switches it on again. */
  deadUntil: number | undefined;

  constructor(name: string, tablet: WholeConsole) {
    this.name = name;
    this.tablet = tablet;
  }

  async comeToWork(person: string): Promise<void> {
    const { tablet, people } = this;
    await until(() => ['signIn', 'shell'].includes(tablet.screen), 'a console that is up');
    if (tablet.screen === 'signIn') {
      await tablet.signIn(person);
      people.add(person);
    }
    await tablet.atLocation('loc_arena');
  }

  /** Nobody has switched it on today. */
  async stayClosedUntil(step: number): Promise<void> {
    await this.tablet.die();
    this.deadUntil = step;
  }

  /** Somebody has "Управление" open, or looks at something else. */
  look(isLooking: boolean): void {
    this.tablet.showsEquipment = isLooking;
    this.tablet.user.equipmentUse.set('look', isLooking);
  }

  get isOpen(): boolean {
    return this.deadUntil === undefined && this.tablet.application.user?.location.runtime !== undefined;
  }

  /** Somebody looks at it, and its Bluetooth works. */
  get isInReach(): boolean {
    return this.isOpen && this.tablet.showsEquipment && this.tablet.radio.adapter === 'on';
  }

  get lanes() {
    return this.tablet.location.laneGames;
  }

  // --- Guns

  /** As its card shows it. */
  gun(number: number): KeloDeviceSnapshot | undefined {
    return this.isOpen ? this.tablet.cardOf(number)?.device : undefined;
  }

  hasGun(number: number): boolean {
    return this.gun(number)?.phase === 'ready';
  }

  /** Also to one that it is just getting to know. A free gun is at hand without a link. */
  isLinkedTo(number: number): boolean {
    const { radio } = this.tablet;
    return this.isOpen && radio.device(this.tablet.idOf(number)).connected;
  }

  /** In the card's button or in the line under it. */
  offersStop(number: number): boolean {
    const { testId, isEnabled } = this.tablet.buttonOf(number) ?? {};
    const status = this.tablet.statusOf(number);
    const action = typeof status === 'object' ? status.action?.label : undefined;
    return (testId === 'stop-game-button' && isEnabled === true) || action === 'ОСТАНОВИТЬ';
  }

  hasGame(number: number): boolean {
    const gun = this.gun(number);
    return gun !== undefined && this.lanes.hasActiveGameForDevice(gun);
  }

  /** As this console knows it. */
  gameOn(number: number): RangeServerGame | undefined {
    const gun = this.gun(number);
    return gun && this.lanes.gameForDevice(gun)?.activeGame?.game;
  }

  canSell(number: number): boolean {
    const gun = this.gun(number);
    return gun?.phase === 'ready' && !this.hasGame(number) && this.lanes.gameStartBlockedReason(gun) === undefined;
  }

  // --- Targets

  get hub() {
    return this.tablet.location.targets.hub;
  }

  get hasHub(): boolean {
    return this.isOpen && this.hub.link.phase === 'ready';
  }

  get offersStopOfDemonstration(): boolean {
    return this.isOpen && this.hub.link.session !== undefined && this.hub.demonstration.isRunning;
  }

  /** In its sheet. */
  offersStopOfTarget({ address, uid }: VirtualTarget): boolean {
    if (!this.isOpen || !this.hub.link.session) return false;
    return this.hub.targets.nodes.get(address)?.identity.uidHex === hexUpper(uid);
  }
}
