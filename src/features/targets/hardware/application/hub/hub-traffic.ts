import { pollUntil } from '@/core/async';
import { type HubOccupation, hubOccupations, TargetHubBusyException, TargetHubException } from '../../domain';

/** Gives back what was taken. Only the first call counts, and it never frees what somebody else took since. */
export type Release = () => void;

/** What screens see and use of it. */
export type ShownTraffic = Pick<HubTraffic, 'occupant' | 'begin'>;

interface TargetWork {
  readonly address: number;
  readonly end: Promise<void>;
  readonly pausesDiscovery: boolean;
}

const occupationNames = Object.keys(hubOccupations) as HubOccupation[];
const laneCheckMs = 250;

/** Who uses the hub, and the radio to it, at the moment. */
export class HubTraffic {
  private readonly isRadioTaken: () => boolean;
  private readonly changed: () => void;
  private readonly occupations = new Set<{ readonly by: HubOccupation }>();
  private targetWork: TargetWork | undefined;

  constructor(isRadioTaken: () => boolean, changed: () => void) {
    this.isRadioTaken = isRadioTaken;
    this.changed = changed;
  }

  get busyTargetAddress(): number | undefined {
    return this.targetWork?.address;
  }

  /** Neither targets nor their inventory are touched beside it. */
  get isFirmwareAtWork(): boolean {
    return this.isOccupied('download') || this.isOccupied('transfer');
  }

  isOccupied(by: HubOccupation): boolean {
    return [...this.occupations].some((one) => one.by === by);
  }

  /** What has the hub for itself; a command to a single target is none. */
  get occupant(): HubOccupation | undefined {
    return occupationNames.find((name) => this.isOccupied(name));
  }

  /** For a single operation. Whatever only has the hub between its own operations lets it pass. */
  get isTaken(): boolean {
    return this.targetWork !== undefined || [...this.occupations].some(({ by }) => hubOccupations[by].isAlone);
  }

  /** For what takes several operations, or changes where targets hang. */
  requireFree(): void {
    const { occupant } = this;
    if (occupant || this.targetWork) throw new TargetHubBusyException('Другая операция уже выполняется', occupant);
  }

  /** Refused while something else has the hub. */
  begin(by: HubOccupation): Release {
    const { occupant } = this;
    if (occupant) throw new TargetHubBusyException('Другая операция уже выполняется', occupant);
    return this.occupy(by);
  }

  occupy(by: HubOccupation): Release {
    const occupation = { by };
    this.occupations.add(occupation);
    return () => {
      if (this.occupations.delete(occupation)) this.changed();
    };
  }

  async during<T>(by: HubOccupation, work: () => Promise<T>): Promise<T> {
    const release = this.begin(by);
    try {
      return await work();
    } finally {
      release();
    }
  }

  /** One target at a time. While the hub still looks for its targets, the search waits where `pausesDiscovery` says so. */
  takeTarget(address: number, { pausesDiscovery = false } = {}): Release {
    if (this.targetWork) throw new TargetHubBusyException();
    let finish = () => {};
    const end = new Promise<void>((resolve) => {
      finish = resolve;
    });
    const work = { address, end, pausesDiscovery };
    this.targetWork = work;
    this.changed();
    return () => {
      finish();
      if (this.targetWork !== work) return;
      this.targetWork = undefined;
      this.changed();
    };
  }

  /** Something would be broken off if the console left the hub. What that plays by itself goes on without it. */
  get needsLink(): boolean {
    return this.targetWork !== undefined || [...this.occupations].some(({ by }) => by !== 'demo');
  }

  async workDone(whileWanted: () => boolean): Promise<void> {
    const isOver = () => !this.needsLink || !whileWanted() || undefined;
    await pollUntil(isOver, { everyMs: laneCheckMs, withinMs: Number.POSITIVE_INFINITY });
  }

  /** What was at work has no hub any more. */
  linkLost(): void {
    this.targetWork = undefined;
  }

  // --- The radio

  /** For what the operator asked for: it does not wait. */
  requireRadio(): void {
    if (!this.isRadioTaken()) return;
    throw new TargetHubException('Bluetooth занят обновлением прошивки привода. Повторите позже');
  }

  get isRadioFree(): boolean {
    return !this.isRadioTaken();
  }

  async radioFree(whileWanted: () => boolean = () => true): Promise<void> {
    if (this.isRadioFree) return;
    const isOver = () => this.isRadioFree || !whileWanted() || undefined;
    await pollUntil(isOver, { everyMs: laneCheckMs, withinMs: Number.POSITIVE_INFINITY });
  }

  /** The search for targets gives way to the radio's other users and to a command of the operator. */
  async discoveryTurn(whileWanted: () => boolean): Promise<void> {
    await this.radioFree(whileWanted);
    while (this.targetWork?.pausesDiscovery) await this.targetWork.end;
  }
}
