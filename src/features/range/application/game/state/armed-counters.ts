import { isConnected, type KeloLimitsSnapshot, showsZero, unlimited } from '@/features/devices/domain';
import { RangeActiveGameDeviceRuntimeState } from '@/features/range/domain';
import type { ShotCaptures } from '../shots/shot-captures';
import type { GameBoards } from './game-boards';
import type { PlayedGame } from './played-game';
import type { StoredGame } from './stored-game';

/** The shots and seconds that a lane has left. */
export type LaneState = RangeActiveGameDeviceRuntimeState;

interface Sources {
  readonly played: PlayedGame;
  readonly boards: GameBoards;
  readonly captures: ShotCaptures;
  readonly stored: StoredGame;
}

/** What an armed board showed last. */
interface Followed {
  readonly sure?: LaneState | undefined;
  /** Its link was lost since: it may have been switched off, and on with a setting of its own. */
  readonly isDoubted: boolean;
  readonly doubtful?: LaneState | undefined;
  /** It was blocked and read: whatever it shows from now on is a setting of its own. */
  readonly isOver?: boolean;
}

/**
 * Follows the counters of the game's armed boards down to the very moment in which each is blocked, and knows which of
 * them may be believed. By server device.
 */
export class ArmedCounters {
  private readonly sources: Sources;
  private readonly followed = new Map<string, Followed>();
  /** Boards that were out of sight while their game was paused, with the game. */
  private readonly leftInPause = new Map<string, string>();
  private unsettled = false;

  constructor(sources: Sources) {
    this.sources = sources;
  }

  private get lanes(): readonly string[] {
    return this.sources.played.detail?.lanes.map(({ deviceId }) => deviceId) ?? [];
  }

  /** The boards are about to get their limits. */
  begin(): void {
    this.followed.clear();
    this.leftInPause.clear();
    this.unsettled = true;
    this.trustBoards();
  }

  /** For each change of a board. */
  follow(): void {
    for (const deviceId of this.lanes) {
      const before = this.followed.get(deviceId) ?? { isDoubted: true };
      const board = this.sources.boards.of(deviceId);
      if (!isConnected(board)) this.leaveToOthers(deviceId);
      if (before.isOver) continue;
      const isDoubted = before.isDoubted || !isConnected(board);
      const isSeen = isConnected(board) && !board?.takenElsewhere;
      const left = isSeen && board?.limits ? laneStateOf(board.limits) : undefined;
      if (!left || isZero(left)) this.followed.set(deviceId, { ...before, isDoubted });
      else this.followed.set(deviceId, { ...before, isDoubted, [isDoubted ? 'doubtful' : 'sure']: left });
    }
  }

  /** The boards were found with the very sessions in which they were armed. */
  trustBoards(): void {
    for (const deviceId of this.lanes) {
      const { sure, doubtful = sure } = this.followed.get(deviceId) ?? {};
      this.followed.set(deviceId, { sure: doubtful, isDoubted: false });
    }
    this.follow();
  }

  /** All of them are as they were armed, and their shots are stored. */
  get areTrusted(): boolean {
    return this.lanes.every((deviceId) => this.followed.get(deviceId)?.isDoubted !== true);
  }

  private get given(): ReadonlyMap<string, number> {
    return this.sources.stored.state?.givenShots ?? new Map();
  }

  /** It is away during a pause: another console may play with it. */
  private leaveToOthers(deviceId: string): void {
    const { detail } = this.sources.played;
    if (detail?.game.status === 'paused') this.leftInPause.set(deviceId, detail.game.id);
  }

  /** What the board has fired since it was last read is not of this game. */
  isLeftToOthers(deviceId: string): boolean {
    const gameId = this.leftInPause.get(deviceId);
    return gameId !== undefined && gameId === this.sources.played.detail?.game.id;
  }

  /** Since the lane's board was armed, as far as it is stored. */
  firedShots(deviceId: string): number {
    const { captures, stored } = this.sources;
    if (captures.modeOf(deviceId) !== 'legacyOdo') return captures.storedShots(deviceId);
    // One that only counts has no session that begins with its limits.
    const before = stored.state?.firedBefore.get(deviceId);
    return before === undefined ? 0 : Math.max(0, captures.recordedShots(deviceId) - before);
  }

  // --- What is left

  /** Of what was known: less what the boards have counted since, as far as they can be believed. */
  left(known: ReadonlyMap<string, LaneState>): ReadonlyMap<string, LaneState> {
    return new Map([...known].map(([deviceId, before]) => [deviceId, this.leftOn(deviceId, before)]));
  }

  private leftOn(deviceId: string, before: LaneState): LaneState {
    const followed = this.followed.get(deviceId);
    if (!followed) return before;
    const isBehind = this.sources.stored.state?.boardBehind === deviceId;
    const seen = followed.isOver || isBehind ? undefined : this.believed(deviceId, followed, before);
    return this.lessFired(deviceId, less(before, seen));
  }

  /**
   * One that was read to its end was never switched off; one that only counts was, if it shows more than before. Until it
   * is read its seconds may be believed: one that unlocks itself has no limit of time.
   */
  private believed(
    deviceId: string,
    { sure, isDoubted, doubtful = sure }: Followed,
    before: LaneState,
  ): LaneState | undefined {
    const { captures } = this.sources;
    if (!isDoubted || !doubtful) return sure;
    if (!captures.isRead(deviceId)) {
      return less(sure ?? before, laneStateOf({ shots: unlimited, timeSeconds: doubtful.remainingTimeSeconds }));
    }
    const remembers = captures.modeOf(deviceId) === 'sourceRamV2';
    return remembers || !hasRestarted(sure ?? before, doubtful) ? doubtful : sure;
  }

  /** The boards were given limits, and nobody has asked since what they have fired. */
  get areUnsettled(): boolean {
    return this.unsettled;
  }

  /** The boards were blocked and read: gives what the lanes have left of what was known before. */
  settle(known: ReadonlyMap<string, LaneState>): ReadonlyMap<string, LaneState> {
    const left = this.left(known);
    this.unsettled = false;
    for (const deviceId of this.followed.keys()) {
      if (this.sources.captures.isRead(deviceId)) this.followed.set(deviceId, { isDoubted: true, isOver: true });
    }
    return left;
  }

  /** By the shots that are stored: a board may run out of everything while nobody can see it. */
  lessFired(deviceId: string, left: LaneState): LaneState {
    const given = this.given.get(deviceId);
    if (given === undefined || given === unlimited) return left;
    const remainingShots = Math.max(0, given - this.firedShots(deviceId));
    if (remainingShots >= left.remainingShots) return left;
    return new RangeActiveGameDeviceRuntimeState({ ...left, remainingShots });
  }

  /**
   * Somebody has blocked a board while this console was away: it stands at 0/0 and its lane had shots left. To be asked
   * when its shots are stored.
   */
  get wereStopped(): boolean {
    return this.lanes.some((deviceId) => {
      const known = this.sources.stored.state?.devices.get(deviceId);
      if (!known || !showsZero(this.sources.boards.of(deviceId))) return false;
      const { remainingShots, remainingTimeSeconds } = this.lessFired(deviceId, known);
      return remainingShots > 0 && remainingTimeSeconds > 0;
    });
  }

  /** What the boards were seen to fire and have forgotten before it was stored. */
  get forgottenShots(): number {
    const { captures } = this.sources;
    const forgotten = [...this.given].map(([deviceId, given]) => {
      const left = this.followed.get(deviceId)?.sure?.remainingShots ?? given;
      return given === unlimited || captures.isRead(deviceId) ? 0 : given - left - this.firedShots(deviceId);
    });
    return forgotten.reduce((sum, shots) => sum + Math.max(0, shots), 0);
  }
}

export function laneStateOf({ shots, timeSeconds }: KeloLimitsSnapshot): LaneState {
  return new RangeActiveGameDeviceRuntimeState({ remainingShots: shots, remainingTimeSeconds: timeSeconds });
}

function isZero({ remainingShots, remainingTimeSeconds }: LaneState): boolean {
  return remainingShots === 0 && remainingTimeSeconds === 0;
}

/** A game's counters only go down: a board that shows more was switched off and on, and has unlocked itself. */
function hasRestarted(before: LaneState, shown: LaneState): boolean {
  return shown.remainingShots > before.remainingShots || shown.remainingTimeSeconds > before.remainingTimeSeconds;
}

/** The very object that was known unless less is left now. */
function less(known: LaneState, seen: LaneState | undefined): LaneState {
  const remainingShots = Math.min(known.remainingShots, seen?.remainingShots ?? unlimited);
  const remainingTimeSeconds = Math.min(known.remainingTimeSeconds, seen?.remainingTimeSeconds ?? unlimited);
  const isSame = remainingShots === known.remainingShots && remainingTimeSeconds === known.remainingTimeSeconds;
  return isSame ? known : new RangeActiveGameDeviceRuntimeState({ remainingShots, remainingTimeSeconds });
}
