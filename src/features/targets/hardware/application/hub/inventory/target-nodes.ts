import { instantFromMs } from '@/core/time/instant';
import type { TargetNode, TargetStatus } from '../../../domain';

/** The latest look at a target. What an earlier one finds out late is dropped. */
export type Observation = object;

/** The hub's targets by their address on the bus. They stay, offline, when the link is lost. */
export class TargetNodes {
  /** Wakes whoever waits to know a target. */
  readonly known: () => void;
  private readonly nodes = new Map<number, TargetNode>();
  private readonly observations = new Map<number, Observation>();
  /** Counts what the hub tells, so that it can be said what came first. */
  private moment = 0;
  private readonly caughtUpAt = new Map<number, number>();
  private isWhole = false;
  private readonly clock: { readonly nowUs: number };
  /** Since when the hub has missed a board, by its UID. While it has no link itself it misses nobody. */
  private readonly missedSinceUs = new Map<string, number>();
  private knownSinceUs = Number.POSITIVE_INFINITY;

  constructor(known: () => void, clock: { readonly nowUs: number }) {
    this.known = known;
    this.clock = clock;
  }

  /** The hub's present inventory stands here. */
  get isComplete(): boolean {
    return this.isWhole;
  }

  completed(): void {
    this.isWhole = true;
    this.knownSinceUs = Math.min(this.knownSinceUs, this.clock.nowUs);
    for (const node of this.nodes.values()) this.noteSilence(node);
    this.known();
  }

  outdated(): void {
    this.isWhole = false;
  }

  get all(): ReadonlyMap<number, TargetNode> {
    return this.nodes;
  }

  /** As far as was last heard. One that the hub itself misses has no power. */
  get mayMove(): boolean {
    const isThere = ({ online }: TargetNode) => online || !this.isWhole;
    return [...this.nodes.values()].some((node) => node.status && node.status.operation !== 'none' && isThere(node));
  }

  /** In the order of their places, those without one last. */
  get ordered(): readonly TargetNode[] {
    return [...this.nodes.values()].sort((a, b) => {
      const byAddress = a.identity.address - b.identity.address;
      if (!a.placement || !b.placement) return Number(!a.placement) - Number(!b.placement) || byAddress;
      return a.placement.compareTo(b.placement) || byAddress;
    });
  }

  get(address: number): TargetNode | undefined {
    return this.nodes.get(address);
  }

  /** The board with this UID, at the address where it answers now. */
  answering(uid: string | undefined): TargetNode | undefined {
    return [...this.nodes.values()].find(({ online, identity }) => online && identity.uidHex === uid);
  }

  /** The same, else where it was last. */
  ofBoard(uid: string): TargetNode | undefined {
    return this.answering(uid) ?? [...this.nodes.values()].find(({ identity }) => identity.uidHex === uid);
  }

  /** It does not answer: where it hangs is only known when it says so itself. */
  forgetPlace(uid: string): void {
    for (const [address, { identity }] of this.nodes) {
      if (identity.uidHex === uid) this.update(address, { placement: undefined });
    }
  }

  /** The hub has not heard the board with this UID since then, or longer. */
  isSilentSince(uid: string, us: number): boolean {
    const isListed = [...this.nodes.values()].some(({ identity }) => identity.uidHex === uid);
    const missedSinceUs = this.missedSinceUs.get(uid) ?? (isListed ? Number.POSITIVE_INFINITY : this.knownSinceUs);
    return missedSinceUs <= us;
  }

  private noteSilence({ identity: { uidHex }, online }: Pick<TargetNode, 'identity' | 'online'>): void {
    if (online) this.missedSinceUs.delete(uidHex);
    else if (!this.missedSinceUs.has(uidHex)) this.missedSinceUs.set(uidHex, this.clock.nowUs);
  }

  put(address: number, node: TargetNode): void {
    this.noteSilence(node);
    this.nodes.set(address, node);
    this.forgetFormerPlace(node);
  }

  update(address: number, changes: Partial<TargetNode>): void {
    const node = this.nodes.get(address);
    if (!node) return;
    const next = { ...node, ...changes };
    // Targets that move tell of themselves many times a second.
    if (next.online === node.online) this.nodes.set(address, next);
    else this.put(address, next);
  }

  /** A hub goes on missing a board at the address that it had before. */
  private forgetFormerPlace(board: TargetNode): void {
    const twin = [...this.nodes.values()].find((node) => node.online !== board.online && isSameBoard(node, board));
    if (twin) this.nodes.delete((board.online ? twin : board).identity.address);
  }

  /** The target answered just now. */
  heard(address: number, changes: Partial<TargetNode>): void {
    this.update(address, { online: true, lastSeen: instantFromMs(Date.now()), ...changes });
  }

  heardStatus(address: number, status: TargetStatus): void {
    const node = this.nodes.get(address);
    if (node) this.heard(address, { status, lighting: lightingAfter(node, status) });
  }

  /** Of what the hub tells by itself this is missing. */
  heardCycles(address: number, { currentCycle, completedCycles, requestedCycles }: TargetStatus): void {
    const status = this.nodes.get(address)?.status;
    if (status) this.update(address, { status: { ...status, currentCycle, completedCycles, requestedCycles } });
  }

  delete(address: number): void {
    const node = this.nodes.get(address);
    if (node) this.noteSilence({ ...node, online: false });
    this.nodes.delete(address);
  }

  replaceAll(nodes: Iterable<readonly [number, TargetNode]>): void {
    const next = [...nodes];
    this.nodes.clear();
    for (const [address, node] of next) this.nodes.set(address, node);
  }

  /** Last known as they are, but none of them can be reached. */
  allOffline(): void {
    for (const [address, node] of this.nodes) this.nodes.set(address, { ...node, online: false });
  }

  now(): number {
    this.moment += 1;
    return this.moment;
  }

  /** The hub has told every movement of this target up to now. */
  journalToldOf(address: number): void {
    this.caughtUpAt.set(address, this.now());
  }

  isToldSince(address: number, moment: number): boolean {
    return (this.caughtUpAt.get(address) ?? 0) > moment;
  }

  // --- Observations

  observe(address: number): Observation {
    const observation = {};
    this.observations.set(address, observation);
    return observation;
  }

  latest(address: number): Observation | undefined {
    return this.observations.get(address);
  }

  /** Whatever is still being found out is out of date. */
  forgetObservations(): void {
    this.observations.clear();
  }
}

/** Of a board that does not answer the hub remembers nothing but a hash of its serial number. */
function isSameBoard(a: TargetNode, b: TargetNode): boolean {
  if (a.identity.uidHex !== '' && b.identity.uidHex !== '') return a.identity.uidHex === b.identity.uidHex;
  const isNamed = (a.identity.ownSerial ?? b.identity.ownSerial) !== undefined;
  return isNamed && a.inventorySerialHash !== undefined && a.inventorySerialHash === b.inventorySerialHash;
}

interface Seen {
  readonly identity?: TargetNode['identity'];
  /** The hub tells of a fault that the status does not show yet. */
  readonly faultReported?: boolean;
}

/** The lamps go out when a target restarts, fails or is replaced: then nobody knows any more what they show. */
export function lightingAfter(
  { identity: known, status: before, lighting }: TargetNode,
  status: TargetStatus | undefined,
  { identity, faultReported = false }: Seen = {},
): TargetNode['lighting'] {
  if (faultReported || (status && status.fault !== 'none')) return undefined;
  if (identity && identity.uidHex !== known.uidHex) return undefined;
  const hasRestarted = before && status && status.statusStamp < before.statusStamp;
  return hasRestarted ? undefined : lighting;
}
