import { ArgumentError } from '@/core/errors';
import { type Check, type InitOf, int, kept, publicId, record, withDefault } from '@/core/record';
import type { Instant } from '@/core/time/instant';
import type { RangeGameDetail } from './game-detail';
import type { RangeGameDraft } from './game-draft';
import type { RangeLimitAllowanceAdjustment } from './limit-adjustment';

const maxDevices = 8;
const boardCounter = int(0, 255);

/** What a board last had left: 255 stands for "no limit", 0 for "blocked". */
export class RangeActiveGameDeviceRuntimeState extends record({
  remainingShots: boardCounter,
  remainingTimeSeconds: boardCounter,
}) {}

function byDevice<T>(): Check<ReadonlyMap<string, T>> {
  return (states, name) => {
    const isKnownId = (id: string) => id.length >= 1 && id.length <= 20 && id === id.trim();
    if (states.size > maxDevices || ![...states.keys()].every(isKnownId)) {
      throw new ArgumentError(`must hold at most ${maxDevices} devices by their ids`, name, states);
    }
    return new Map(states);
  };
}

/** What a running game needs of its boards to go on after a restart. */
export class RangeActiveGameRuntimeState extends record({
  gameId: publicId,
  /** End of the time in which the shots of a one-lane game may still be corrected. */
  shotLimitCorrectionDeadlineUtc: kept<Instant | undefined>(),
  shotExhaustionProofInvalidated: withDefault(kept<boolean>(), false),
  /** The console has blocked the boards since they were armed: a board at 0/0 did not run out. */
  boardsLocked: withDefault(kept<boolean>(), false),
  devices: withDefault(byDevice<RangeActiveGameDeviceRuntimeState>(), new Map()),
  /** The shots with which the boards were last armed, and those that were added since. */
  givenShots: withDefault(byDevice<number>(), new Map()),
  /** The seconds with which they were last armed. */
  givenSeconds: withDefault(byDevice<number>(), new Map()),
  /** The shots that each lane had fired by then. */
  firedBefore: withDefault(byDevice<number>(), new Map()),
  /** Its board may have been given these, and no record tells of it yet. */
  openCorrection: kept<RangeLimitAllowanceAdjustment | undefined>(),
  /** Fired and left together, before its board was raised. */
  shotsBeforeCorrection: kept<number | undefined>(),
  /** The board has confirmed it. */
  isCorrectionGiven: withDefault(kept<boolean>(), false),
  /** The lane whose player was given more than its board has taken: he has more left than the board shows. */
  boardBehind: kept<string | undefined>(),
  /** When the time of a duel is over, unless somebody stops it. Its boards count from their first shots on. */
  sharedTimeEndsAt: kept<Instant | undefined>(),
}) {
  /** A field given as undefined is cleared. */
  copyWith(changes: Partial<InitOf<typeof RangeActiveGameRuntimeState>>): RangeActiveGameRuntimeState {
    return new RangeActiveGameRuntimeState({ ...this, ...changes });
  }
}

/** Remembers which game an owner is playing; `clear` forgets everything the owner has stored. */
export interface RangeActiveGameStore {
  load(ownershipKey: string): Promise<string | undefined>;
  save(ownershipKey: string, gameId: string): Promise<void>;
  clear(ownershipKey: string): Promise<void>;
}

/** The game's detail as it was last seen. */
export interface RangeActiveGameSnapshotStore {
  loadSnapshot(ownershipKey: string): Promise<RangeGameDetail | undefined>;
  saveSnapshot(ownershipKey: string, detail: RangeGameDetail): Promise<void>;
}

export interface RangeActiveGameDraftStore {
  loadDraft(ownershipKey: string): Promise<RangeGameDraft | undefined>;
  saveDraft(ownershipKey: string, draft: RangeGameDraft): Promise<void>;
}

export interface RangeActiveGameRuntimeStateStore {
  loadRuntimeState(ownershipKey: string): Promise<RangeActiveGameRuntimeState | undefined>;
  saveRuntimeState(ownershipKey: string, state: RangeActiveGameRuntimeState): Promise<void>;
  clearRuntimeState(ownershipKey: string): Promise<void>;
}

/** All that is kept of the active games, as the game runtime is given it. */
export interface RangeActiveGameStores
  extends RangeActiveGameStore,
    RangeActiveGameSnapshotStore,
    RangeActiveGameDraftStore,
    RangeActiveGameRuntimeStateStore {}
