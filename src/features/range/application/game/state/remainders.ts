import { conflict, type RangeApiException } from '@/core/api';
import { type KeloLimitAllowanceChange, type KeloLimitsSnapshot, unlimited } from '@/features/devices/domain';
import type { RangeActiveGameRuntimeState, RangeLimitAllowanceAdjustment } from '@/features/range/domain';
import type { ShotCaptures } from '../shots/shot-captures';
import { type ArmedCounters, type LaneState, laneStateOf } from './armed-counters';
import type { GameBoards, LaunchConfiguration } from './game-boards';
import type { GameClock } from './game-clock';
import type { PlayedGame } from './played-game';
import type { StoredGame } from './stored-game';

export type DeviceStates = ReadonlyMap<string, LaneState>;

const nothing: DeviceStates = new Map();

/** How much a killed page may forget. */
const keepEveryMs = 1000;

interface Sources {
  readonly played: PlayedGame;
  readonly boards: GameBoards;
  readonly stored: StoredGame;
  readonly counters: ArmedCounters;
  readonly captures: ShotCaptures;
  readonly clock: GameClock;
}

/** The shots and seconds that each lane has left. A game that was stopped goes on with exactly these. By server device. */
export class Remainders {
  private readonly sources: Sources;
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
    const { boards, played } = this.sources;
    return new Map(
      (played.detail?.lanes ?? []).flatMap(({ deviceId }) => {
        const limits = boards.of(deviceId)?.limits;
        return limits ? [[deviceId, laneStateOf(limits)] as const] : [];
      }),
    );
  }

  /** The same, but for shots of which a board's counters have not told yet. */
  get played(): DeviceStates {
    return new Map(
      [...this.shown].map(([deviceId, left]) => [deviceId, this.sources.counters.lessFired(deviceId, left)]),
    );
  }

  /** Nothing unless every lane's board has told its limits. */
  get allShown(): DeviceStates | undefined {
    const { shown } = this;
    const lanes = this.sources.played.detail?.lanes ?? [];
    return lanes.length > 0 && shown.size === lanes.length ? shown : undefined;
  }

  /** By the armed boards where they can be seen, else as they were stored. */
  get left(): DeviceStates {
    const { stored = nothing, shown } = this;
    return this.sources.boards.areLocked ? stored : new Map([...stored, ...shown]);
  }

  /** What the lane's player may still fire. A board that was blocked, or is not armed again yet, does not know it. */
  on(serverDeviceId: string): LaneState | undefined {
    const { played, clock } = this.sources;
    const left = (played.phase === 'running' ? this.left : this.stored)?.get(serverDeviceId);
    return left && clock.share(left);
  }

  get secondsLeft(): readonly number[] {
    const { clock, boards, stored } = this.sources;
    const endsAt = boards.areLocked ? undefined : stored.state?.sharedTimeEndsAt;
    if (endsAt !== undefined) return [clock.secondsUntil(endsAt)];
    return [...this.left.values()].map(({ remainingTimeSeconds }) => remainingTimeSeconds);
  }

  // --- Kept for a resume

  /** On disk before the boards get their limits: one may be armed, and shoot, before another one refuses. */
  async beginLaunch(launch: LaunchConfiguration): Promise<void> {
    const given = [...launchedStates(launch)];
    const givenShots = new Map(given.map(([id, { remainingShots }]) => [id, remainingShots]));
    const givenSeconds = new Map(given.map(([id, { remainingTimeSeconds }]) => [id, remainingTimeSeconds]));
    const { stored, captures } = this.sources;
    const firedBefore = new Map([...givenShots.keys()].map((id) => [id, captures.recordedShots(id)]));
    await stored.change((state) => state.copyWith({ givenShots, givenSeconds, firedBefore, boardBehind: undefined }));
  }

  /** A pause before the boards' first word goes on with the limits that were just written. */
  keepLaunched(launch: LaunchConfiguration): void {
    const devices = launchedStates(launch);
    const { stored, boards, clock } = this.sources;
    const sharedTimeEndsAt = clock.sharedEndAfter(launch.lanes.map(({ timeSeconds }) => timeSeconds));
    stored.changeUnawaited((state) => state.copyWith({ devices, boardsLocked: boards.areLocked, sharedTimeEndsAt }));
  }

  /**
   * While the game is played, and while its boards come back to be stopped: after a restart one that was switched off, or
   * blocked, can no longer tell what was left.
   */
  keepPlayed(): void {
    const { played, boards, stored } = this.sources;
    const nowMs = performance.now();
    const isPlayed = played.phase === 'running' && !boards.areLocked;
    const isToBeStopped = played.phase === 'error' && played.detail?.game.status === 'running';
    if (!(isPlayed || isToBeStopped) || nowMs - this.keptAtMs < keepEveryMs) return;
    const { stored: known = nothing } = this;
    const left = (state: Pick<RangeActiveGameRuntimeState, 'devices'>) => this.onOneClock(this.counted(state));
    if (!stored.isBehind && !hasChanged(known, left({ devices: known }))) return;
    this.keptAtMs = nowMs;
    stored.changeUnawaited((state) => state.copyWith({ devices: left(state) }));
  }

  /** The page was killed when all boards were live and nothing was noted of it yet. */
  keepStarted(): Promise<void> {
    return this.sources.stored.change((state) => state.copyWith({ devices: this.shown }));
  }

  /** The same, but its boards are live no longer: its players have what they were given, less what they have fired. */
  keepGiven(): Promise<void> {
    return this.sources.stored.change((state) => state.copyWith({ devices: givenStates(state) }));
  }

  /** What was known of each lane, less what its board has counted since. */
  counted({ devices }: Pick<RangeActiveGameRuntimeState, 'devices'>): DeviceStates {
    return this.sources.counters.left(devices);
  }

  /**
   * The boards were blocked and read. What they fired until then is no longer left, also out of reach; a board that was
   * switched off says nothing.
   */
  async keepFired(): Promise<void> {
    const { stored: known = nothing } = this;
    const devices = this.onOneClock(this.sources.counters.settle(known));
    const { stored } = this.sources;
    // An earlier attempt may have found the tablet full.
    if (stored.isBehind || hasChanged(known, devices)) await stored.change((state) => state.copyWith({ devices }));
  }

  private onOneClock(left: DeviceStates): DeviceStates {
    return new Map([...left].map(([deviceId, lane]) => [deviceId, this.sources.clock.share(lane)]));
  }

  // --- Corrections

  /** Its board is about to be raised: a restart must find out whether it was. */
  openCorrection(openCorrection: RangeLimitAllowanceAdjustment, deviceId: string): Promise<void> {
    const left = this.shown.get(deviceId)?.remainingShots ?? 0;
    const shotsBeforeCorrection = this.sources.counters.firedShots(deviceId) + left;
    return this.sources.stored.change((state) =>
      state.copyWith({
        devices: this.counted(state),
        openCorrection,
        shotsBeforeCorrection,
        isCorrectionGiven: false,
      }),
    );
  }

  /** What the board was given on top. On disk before anybody else hears of it. */
  async keepCorrected(
    serverDeviceId: string,
    {
      change,
      after,
      recordedAs,
      isBoardBehind = false,
    }: {
      readonly change: { readonly shots: number };
      readonly after: KeloLimitsSnapshot;
      /** Word for word, since a record is known again by that; as it was opened when nothing else is known. */
      readonly recordedAs?: RangeLimitAllowanceAdjustment;
      /** The board has not taken it and is blocked: the player gets it with the next resume. */
      readonly isBoardBehind?: boolean;
    },
  ): Promise<void> {
    const correction = { shots: change.shots, becomes: () => laneStateOf(after) };
    await this.sources.stored.change((state) =>
      corrected(state, serverDeviceId, correction).copyWith({
        openCorrection: recordedAs ?? state.openCorrection,
        isCorrectionGiven: true,
        ...(isBoardBehind && { boardBehind: serverDeviceId, boardsLocked: true }),
      }),
    );
  }

  /** It is on record, or was never given. */
  closeCorrection(): void {
    this.sources.stored.changeUnawaited((state) => state.copyWith(noCorrection));
  }

  /**
   * The board was blocked again: nobody knows of what it was given. All in one change: a full tablet refuses to write it,
   * and what is taken back must not be found open later.
   */
  async withdraw(serverDeviceId: string, { shots, timeSeconds }: KeloLimitAllowanceChange): Promise<void> {
    const less = (counter: number, by: number) => (counter === unlimited ? counter : Math.max(0, counter - by));
    const becomes = ({ remainingShots, remainingTimeSeconds }: LaneState) =>
      laneStateOf({ shots: less(remainingShots, shots), timeSeconds: less(remainingTimeSeconds, timeSeconds) });
    await this.sources.stored.change((state) => {
      const devices = this.sources.counters.settle(state.devices);
      const correction = { shots: -shots, becomes };
      return corrected(state.copyWith({ devices }), serverDeviceId, correction).copyWith(noCorrection);
    });
  }

  /** Shots were added: the stored remainders no longer prove that a lane ran out. */
  async invalidateProof(): Promise<void> {
    const { stored } = this.sources;
    if (stored.state?.shotExhaustionProofInvalidated) return;
    await stored.change((state) => state.copyWith({ shotExhaustionProofInvalidated: true }));
  }
}

const noCorrection = { openCorrection: undefined, shotsBeforeCorrection: undefined, isCorrectionGiven: false };

function corrected(
  state: RangeActiveGameRuntimeState,
  serverDeviceId: string,
  { shots, becomes }: { readonly shots: number; readonly becomes: (left: LaneState) => LaneState },
): RangeActiveGameRuntimeState {
  const left = state.devices.get(serverDeviceId);
  if (!left) return state;
  const given = state.givenShots.get(serverDeviceId) ?? unlimited;
  return state.copyWith({
    devices: new Map(state.devices).set(serverDeviceId, becomes(left)),
    givenShots: new Map(state.givenShots).set(serverDeviceId, given === unlimited ? given : given + shots),
  });
}

function hasChanged(before: DeviceStates, after: DeviceStates): boolean {
  return [...after].some(([deviceId, left]) => left !== before.get(deviceId));
}

function launchedStates({ lanes, bleIdsByDevice }: LaunchConfiguration): DeviceStates {
  return new Map(
    [...bleIdsByDevice].flatMap(([deviceId, bleId]) => {
      const lane = lanes.find((candidate) => candidate.bleId === bleId);
      return lane ? [[deviceId, laneStateOf(lane)] as const] : [];
    }),
  );
}

function givenStates({ givenShots, givenSeconds }: RangeActiveGameRuntimeState): DeviceStates {
  return new Map(
    [...givenSeconds].map(([deviceId, timeSeconds]) => {
      return [deviceId, laneStateOf({ shots: givenShots.get(deviceId) ?? unlimited, timeSeconds })] as const;
    }),
  );
}

export function resumeLimitsUnavailable(): RangeApiException {
  return conflict('resume_limits_unavailable', 'Плата не передала остаток лимитов. Безопасная пауза пока невозможна.');
}
