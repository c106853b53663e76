import { RangeApiException } from '@/core/api';
import {
  isConnected,
  type KeloLimitAllowanceAdjustmentResult,
  type KeloLimitAllowanceChange,
  type KeloLimitsSnapshot,
  unlimited,
} from '@/features/devices/domain';
import { RangeActiveGameDeviceRuntimeState, type RangeActiveGameRuntimeState } from '@/features/range/domain';
import type { GameBoards, LaunchConfiguration } from './game-boards';
import type { PlayedGame } from './played-game';
import type { ShotCaptures } from './shots/shot-captures';
import type { StoredGame } from './stored-game';

export type DeviceStates = ReadonlyMap<string, RangeActiveGameDeviceRuntimeState>;

/** How much a killed page may forget. */
const keepEveryMs = 1000;

interface Sources {
  readonly played: PlayedGame;
  readonly boards: GameBoards;
  readonly stored: StoredGame;
  readonly captures: ShotCaptures;
}

/** What an armed board showed last. */
interface Followed {
  readonly sure?: RangeActiveGameDeviceRuntimeState | undefined;
  /** Its link was lost since: it may have been switched off, and on with a setting of its own. */
  readonly isDoubted: boolean;
  readonly doubtful?: RangeActiveGameDeviceRuntimeState | undefined;
  /** It was blocked and read: whatever it shows from now on is a setting of its own. */
  readonly isOver?: boolean;
}

/** The shots and seconds that each lane has left. A game that was stopped goes on with exactly these. By server device. */
export class Remainders {
  private readonly sources: Sources;
  private readonly followed = new Map<string, Followed>();
  /** The shots with which the lanes were armed, and those that were added since. Unknown after a restart. */
  private readonly given = new Map<string, number>();
  private keptAtMs = 0;

  constructor(sources: Sources) {
    this.sources = sources;
  }

  /** When the game was last armed, stopped or corrected. */
  get stored(): DeviceStates | undefined {
    return this.sources.stored.state?.devices;
  }

  /** As the boards show them; lanes whose board has not told its limits are left out. */
  get shown(): DeviceStates {
    const { boards } = this.sources;
    return new Map(
      this.lanes.flatMap((deviceId) => {
        const limits = boards.of(deviceId)?.limits;
        return limits ? [[deviceId, deviceStateOf(limits)] as const] : [];
      }),
    );
  }

  /** Nothing unless every lane's board has told its limits. */
  get allShown(): DeviceStates | undefined {
    const { shown, lanes } = this;
    return lanes.length > 0 && shown.size === lanes.length ? shown : undefined;
  }

  /** By the armed boards where they can be seen, else as they were stored. */
  get secondsLeft(): readonly number[] {
    const { stored = new Map(), shown } = this;
    const left = this.sources.boards.areLocked ? stored : new Map([...stored, ...shown]);
    return [...left.values()].map(({ remainingTimeSeconds }) => remainingTimeSeconds);
  }

  /** A board may run out of everything while nobody can see it. */
  private withoutStoredShots(
    deviceId: string,
    left: RangeActiveGameDeviceRuntimeState,
  ): RangeActiveGameDeviceRuntimeState {
    const given = this.given.get(deviceId);
    if (given === undefined || given === unlimited) return left;
    const remainingShots = Math.max(0, given - this.sources.captures.storedShots(deviceId));
    return remainingShots < left.remainingShots
      ? new RangeActiveGameDeviceRuntimeState({ ...left, remainingShots })
      : left;
  }

  /** What the boards were seen to fire and have forgotten before it was stored. */
  get forgottenShots(): number {
    const { captures } = this.sources;
    const forgotten = [...this.given].map(([deviceId, given]) => {
      const left = this.followed.get(deviceId)?.sure?.remainingShots ?? given;
      return given === unlimited || captures.isRead(deviceId) ? 0 : given - left - captures.storedShots(deviceId);
    });
    return forgotten.reduce((sum, shots) => sum + Math.max(0, shots), 0);
  }

  private get lanes(): readonly string[] {
    return this.sources.played.detail?.lanes.map(({ deviceId }) => deviceId) ?? [];
  }

  // --- While the boards are armed

  /** For each change of a board: shots fall until the very moment in which it is blocked. */
  follow(): void {
    for (const deviceId of this.lanes) {
      const before = this.followed.get(deviceId) ?? { isDoubted: true };
      if (before.isOver) continue;
      const board = this.sources.boards.of(deviceId);
      const isDoubted = before.isDoubted || !isConnected(board);
      const left = isConnected(board) && board?.limits ? deviceStateOf(board.limits) : undefined;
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

  /** A board that counts its shots without remembering them has no session to know it by: its counters only fall. */
  private isDoubted(deviceId: string): boolean {
    const remembers = this.sources.captures.modeOf(deviceId) === 'sourceRamV2';
    return remembers && this.followed.get(deviceId)?.isDoubted !== false;
  }

  // --- Kept for a resume

  /** A pause before the boards' first word goes on with the limits that were just written. */
  async keepLaunched({ lanes, bleIdsByDevice }: LaunchConfiguration): Promise<void> {
    const devices = new Map(
      [...bleIdsByDevice].flatMap(([deviceId, bleId]) => {
        const lane = lanes.find((candidate) => candidate.bleId === bleId);
        return lane ? [[deviceId, deviceStateOf(lane)] as const] : [];
      }),
    );
    this.followed.clear();
    this.given.clear();
    for (const [deviceId, { remainingShots }] of devices) this.given.set(deviceId, remainingShots);
    this.trustBoards();
    await this.sources.stored.change((state) => state.copyWith({ devices, boardsLocked: false }));
  }

  /** While the game is played: after a restart a board that was switched off can no longer tell what was left. */
  keepPlayed(): void {
    const { played, boards, stored } = this.sources;
    const nowMs = performance.now();
    if (played.phase !== 'running' || boards.areLocked || nowMs - this.keptAtMs < keepEveryMs) return;
    this.keptAtMs = nowMs;
    const known = this.stored ?? new Map();
    const lower = [...this.followed].flatMap(([deviceId, { sure }]) => {
      const before = known.get(deviceId);
      const isLive = sure !== undefined && sure.remainingShots > 0 && sure.remainingTimeSeconds > 0;
      return isLive && before && lowest(before, sure) !== before ? [[deviceId, sure] as const] : [];
    });
    if (lower.length > 0) {
      stored.changeUnawaited((state) => state.copyWith({ devices: new Map([...state.devices, ...lower]) }));
    }
  }

  /** Before a pause: every lane's board must have told what it has left. */
  async keepAll(): Promise<void> {
    if (!this.allShown) throw resumeLimitsUnavailable();
    await this.keepShown();
  }

  /** Memory changes at once, before the first wait. */
  keepShown(options: { readonly blockedByConsole?: boolean | undefined } = {}): Promise<void> {
    return this.sources.stored.change((state) => this.withShown(state, options));
  }

  /**
   * What is known now; what was stored of the other boards. A board at 0/0 that the console has blocked, or that may
   * have been switched off, did not run out, and one of a paused game that counts again has unlocked itself: their
   * stored remainders stay.
   */
  withShown(
    state: RangeActiveGameRuntimeState,
    { blockedByConsole }: { readonly blockedByConsole?: boolean | undefined },
  ): RangeActiveGameRuntimeState {
    const isBlockedByConsole = (deviceId: string) =>
      blockedByConsole ?? (this.sources.boards.areLocked || this.followed.get(deviceId)?.isDoubted === true);
    const isPaused = this.sources.played.detail?.game.status === 'paused';
    const devices = new Map(state.devices);
    let { shotExhaustionProofInvalidated } = state;
    for (const [deviceId, shown] of this.shown) {
      const stored = devices.get(deviceId);
      const isBlocked = isZero(shown);
      if (stored && (isBlocked ? isBlockedByConsole(deviceId) : isPaused || hasRestarted(stored, shown))) continue;
      const isDoubted = stored !== undefined && !isBlocked && this.isDoubted(deviceId);
      devices.set(deviceId, isDoubted ? lowest(stored, this.followed.get(deviceId)?.sure) : shown);
      // Stopped with shots left, for all that is known: nobody may conclude later that they were fired.
      if (isBlocked && stored && stored.remainingShots > 0) shotExhaustionProofInvalidated = true;
    }
    return state.copyWith({ devices, shotExhaustionProofInvalidated });
  }

  /**
   * The boards were blocked and read. What they fired until then is no longer left, also out of reach; a board that was
   * switched off says nothing.
   */
  async keepFired(): Promise<void> {
    const { stored = new Map() } = this;
    const devices = new Map(stored);
    for (const [deviceId, { sure, isDoubted, doubtful, isOver }] of this.followed) {
      const before = stored.get(deviceId);
      if (!before || isOver) continue;
      const isRead = this.sources.captures.isRead(deviceId);
      const left = lowest(before, isDoubted && isRead ? (doubtful ?? sure) : sure);
      devices.set(deviceId, isRead ? this.withoutStoredShots(deviceId, left) : left);
      if (isRead) this.followed.set(deviceId, { isDoubted: true, isOver: true });
    }
    const hasChanged = [...devices].some(([deviceId, left]) => left !== stored.get(deviceId));
    if (hasChanged) await this.sources.stored.change((state) => state.copyWith({ devices }));
  }

  // --- Corrections

  /** What the board was given on top. On disk before anybody else hears of it. */
  async keepCorrected(
    serverDeviceId: string,
    { change, after }: Pick<KeloLimitAllowanceAdjustmentResult, 'change' | 'after'>,
  ): Promise<void> {
    this.give(serverDeviceId, change.shots);
    await this.correct(serverDeviceId, () => deviceStateOf(after));
  }

  /** The board was blocked again: nobody knows of what it was given. */
  async withdraw(serverDeviceId: string, { shots, timeSeconds }: KeloLimitAllowanceChange): Promise<void> {
    const less = (counter: number, by: number) => (counter === unlimited ? counter : Math.max(0, counter - by));
    this.give(serverDeviceId, -shots);
    await this.keepFired();
    await this.correct(serverDeviceId, ({ remainingShots, remainingTimeSeconds }) =>
      deviceStateOf({ shots: less(remainingShots, shots), timeSeconds: less(remainingTimeSeconds, timeSeconds) }),
    );
  }

  private give(serverDeviceId: string, shots: number): void {
    const given = this.given.get(serverDeviceId);
    if (given !== undefined && given !== unlimited) this.given.set(serverDeviceId, given + shots);
  }

  private async correct(
    serverDeviceId: string,
    change: (left: RangeActiveGameDeviceRuntimeState) => RangeActiveGameDeviceRuntimeState,
  ): Promise<void> {
    await this.sources.stored.change((state) => {
      const left = state.devices.get(serverDeviceId);
      return left ? state.copyWith({ devices: new Map(state.devices).set(serverDeviceId, change(left)) }) : state;
    });
  }

  /** Shots were added: the stored remainders no longer prove that a lane ran out. */
  async invalidateProof(): Promise<void> {
    const { stored } = this.sources;
    if (stored.state?.shotExhaustionProofInvalidated) return;
    await stored.change((state) => state.copyWith({ shotExhaustionProofInvalidated: true }));
  }
}

export function resumeLimitsUnavailable(): RangeApiException {
  return new RangeApiException({
    code: 'resume_limits_unavailable',
    message: 'Плата не передала остаток лимитов. Безопасная пауза пока невозможна.',
    statusCode: 409,
  });
}

function deviceStateOf({ shots, timeSeconds }: KeloLimitsSnapshot): RangeActiveGameDeviceRuntimeState {
  return new RangeActiveGameDeviceRuntimeState({ remainingShots: shots, remainingTimeSeconds: timeSeconds });
}

function isZero({ remainingShots, remainingTimeSeconds }: RangeActiveGameDeviceRuntimeState): boolean {
  return remainingShots === 0 && remainingTimeSeconds === 0;
}

/** A game's counters only go down: a board that shows more was switched off and on, and has unlocked itself. */
function hasRestarted(stored: RangeActiveGameDeviceRuntimeState, shown: RangeActiveGameDeviceRuntimeState): boolean {
  return shown.remainingShots > stored.remainingShots || shown.remainingTimeSeconds > stored.remainingTimeSeconds;
}

function lowest(
  stored: RangeActiveGameDeviceRuntimeState,
  seen: RangeActiveGameDeviceRuntimeState | undefined,
): RangeActiveGameDeviceRuntimeState {
  if (!seen || hasRestarted(stored, seen)) return stored;
  const isSame =
    seen.remainingShots === stored.remainingShots && seen.remainingTimeSeconds === stored.remainingTimeSeconds;
  return isSame ? stored : seen;
}
