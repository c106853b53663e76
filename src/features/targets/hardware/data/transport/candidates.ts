import { StateError } from '@/core/errors';
import type { BleId } from '@/platform/ports';

export const severalHubs = 'Найдено несколько Target Hub; требуется привязка точки по serial';
export class SeveralHubsError extends StateError {}
export const allRejected = 'Все найденные Target Hub отклонены проверкой serial; ожидается хаб этой точки';
export const unnamedHub = 'Kelo Target';

const rejectionMs = 120_000;
const directPauseMs = 4000;
/** A hub that was there so long ago is called without a search: it restarts within that time. */
const directWithinMs = 10_000;
/** Whoever has searched for so long finds a hub that another console may just have lost. */
const latecomerAfterMs = 10_000;
const searchEndsAfterMs = 5000;

export interface HubCandidate {
  readonly remoteId: BleId;
  readonly name: string;
  /** Only when it was heard in a scan. */
  readonly rssi?: number;
  /** The machine cannot tell whether it is there. */
  readonly isAssumed?: boolean;
}

export interface CandidateRules {
  /** The boards' fleet lists it: it is no hub, and nobody else may touch its link. */
  readonly isBoardPeripheral: (remoteId: BleId) => boolean;
  /** The place names its hub: of several ones each may be tried. */
  readonly hubSerialBindingRequired: () => boolean;
}

/** Which hubs belong here, which do not, and when they were there. Outlives single links. */
export class CandidateMemory {
  private readonly rules: CandidateRules;
  private readonly rejectedAtMs = new Map<BleId, number>();
  private readonly failedAtMs = new Map<BleId, number>();
  private acceptedId: BleId | undefined;
  private forgetAccepted = false;
  private directAfterMs = 0;
  private thereAtMs = Number.NEGATIVE_INFINITY;
  private searchedSinceMs: number | undefined;
  private searchedAtMs = Number.NEGATIVE_INFINITY;

  constructor(rules: CandidateRules) {
    this.rules = rules;
  }

  get anyRejected(): boolean {
    this.forgetOldRejections();
    return this.rejectedAtMs.size > 0;
  }

  /** The accepted hub, while it may be connected to without a search. */
  get direct(): BleId | undefined {
    const id = this.acceptedId;
    const nowMs = performance.now();
    const isNear = nowMs >= this.directAfterMs && nowMs - this.thereAtMs < directWithinMs;
    return id !== undefined && isNear && this.mayBe(id) ? id : undefined;
  }

  isAccepted(remoteId: BleId): boolean {
    return remoteId === this.acceptedId && this.mayBe(remoteId);
  }

  private mayBe(remoteId: BleId): boolean {
    return !this.rules.isBoardPeripheral(remoteId) && !this.rejectedAtMs.has(remoteId);
  }

  // --- What becomes of attempts

  /** Another console may have the hub, and gets it back when it loses the link. */
  get isLatecomer(): boolean {
    return performance.now() - (this.searchedSinceMs ?? Number.POSITIVE_INFINITY) >= latecomerAfterMs;
  }

  searches(): void {
    const nowMs = performance.now();
    if (nowMs - this.searchedAtMs >= searchEndsAfterMs) this.searchedSinceMs = undefined;
    this.searchedSinceMs ??= nowMs;
  }

  failed({ remoteId, direct }: { readonly remoteId: BleId; readonly direct: boolean }): void {
    this.failedAtMs.set(remoteId, performance.now());
    if (direct) this.directAfterMs = performance.now() + directPauseMs;
  }

  searchEnded(): void {
    this.searchedAtMs = performance.now();
  }

  /** It has a link, or had one until now. */
  isThere(): void {
    this.directAfterMs = 0;
    this.thereAtMs = performance.now();
    this.searchedSinceMs = undefined;
  }

  // --- Which one belongs here

  accept(remoteId: BleId): void {
    this.acceptedId = remoteId;
    this.rejectedAtMs.delete(remoteId);
  }

  /** Whatever was thought of it before: somebody has just seen it there. */
  choose(remoteId: BleId): void {
    this.accept(remoteId);
    this.isThere();
  }

  reject(remoteId: BleId): void {
    this.rejectedAtMs.set(remoteId, performance.now());
    if (this.acceptedId === remoteId) this.acceptedId = undefined;
  }

  /** The accepted hub no longer pairs with this phone: the operator's next retry starts from nothing. */
  pairingFailed(): void {
    this.forgetAccepted = true;
  }

  resetRejected(): void {
    this.rejectedAtMs.clear();
    if (this.forgetAccepted) this.acceptedId = undefined;
    this.forgetAccepted = false;
  }

  /** The accepted one, else the one that was not tried for the longest time. Nothing when none is left to be tried. */
  select(candidates: readonly HubCandidate[]): HubCandidate | undefined {
    const byId = new Map(candidates.map((candidate) => [candidate.remoteId, candidate]));
    const failedAt = ({ remoteId }: HubCandidate) => this.failedAtMs.get(remoteId) ?? 0;
    const hubs = [...byId.values()]
      .filter(({ remoteId }) => !this.rules.isBoardPeripheral(remoteId))
      .sort((a, b) => failedAt(a) - failedAt(b) || (a.remoteId < b.remoteId ? -1 : 1));
    const accepted = hubs.find(({ remoteId }) => remoteId === this.acceptedId);
    if (accepted) return accepted;
    if (hubs.length > 1 && !this.rules.hubSerialBindingRequired()) throw new SeveralHubsError(severalHubs);
    this.forgetOldRejections();
    return hubs.find(({ remoteId }) => !this.rejectedAtMs.has(remoteId));
  }

  private forgetOldRejections(): void {
    const oldest = performance.now() - rejectionMs;
    for (const [id, atMs] of this.rejectedAtMs) if (atMs < oldest) this.rejectedAtMs.delete(id);
  }
}
