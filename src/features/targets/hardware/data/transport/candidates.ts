import { StateError } from '@/core/errors';
import type { BleId } from '@/platform/ports';

export const severalHubs = 'Найдено несколько Target Hub; требуется привязка точки по serial';
export const allRejected = 'Все найденные Target Hub отклонены проверкой serial; ожидается хаб этой точки';
export const notChosen = 'Нажмите «Повторить» и выберите Target Hub';
export const unnamedHub = 'Kelo Target';

const rejectionMs = 120_000;
const directPauseMs = 4000;

export interface HubCandidate {
  readonly remoteId: BleId;
  readonly name: string;
  /** Only when it was heard in a scan. */
  readonly rssi?: number;
}

export interface CandidateRules {
  /** The boards' fleet lists it: it is no hub, and nobody else may touch its link. */
  readonly isBoardPeripheral: (remoteId: BleId) => boolean;
  /** The place names its hub: of several ones each may be tried. */
  readonly hubSerialBindingRequired: () => boolean;
}

/** Which hubs belong here, and which do not. Outlives single links. */
export class CandidateMemory {
  private readonly rules: CandidateRules;
  private readonly rejectedAtMs = new Map<BleId, number>();
  private acceptedId: BleId | undefined;
  private forgetAccepted = false;
  private directAfterMs = 0;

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
    const free = id !== undefined && !this.rules.isBoardPeripheral(id) && !this.rejectedAtMs.has(id);
    return free && performance.now() >= this.directAfterMs ? id : undefined;
  }

  directFailed(): void {
    this.directAfterMs = performance.now() + directPauseMs;
  }

  directWorks(): void {
    this.directAfterMs = 0;
  }

  accept(remoteId: BleId): void {
    this.acceptedId = remoteId;
    this.rejectedAtMs.delete(remoteId);
  }

  /** Whatever was thought of it before: somebody has just seen it there. */
  choose(remoteId: BleId): void {
    this.accept(remoteId);
    this.directAfterMs = 0;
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

  /** Nothing when none is left to be tried. */
  select(candidates: readonly HubCandidate[]): HubCandidate | undefined {
    const byId = new Map(candidates.map((candidate) => [candidate.remoteId, candidate]));
    const hubs = [...byId.values()]
      .filter(({ remoteId }) => !this.rules.isBoardPeripheral(remoteId))
      .sort((a, b) => (a.remoteId < b.remoteId ? -1 : 1));
    const accepted = hubs.find(({ remoteId }) => remoteId === this.acceptedId);
    if (accepted) return accepted;
    if (hubs.length > 1 && !this.rules.hubSerialBindingRequired()) throw new StateError(severalHubs);
    this.forgetOldRejections();
    return hubs.find(({ remoteId }) => !this.rejectedAtMs.has(remoteId));
  }

  private forgetOldRejections(): void {
    const oldest = performance.now() - rejectionMs;
    for (const [id, atMs] of this.rejectedAtMs) if (atMs < oldest) this.rejectedAtMs.delete(id);
  }
}
