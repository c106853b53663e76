import { RangeApiException } from '@/core/api';
import type { KeloLimitsSnapshot } from '@/features/devices/domain';
import { RangeActiveGameDeviceRuntimeState, type RangeActiveGameRuntimeState } from '@/features/range/domain';
import type { GameBoards, LaunchConfiguration } from './game-boards';
import type { PlayedGame } from './played-game';
import type { StoredGame } from './stored-game';

export type DeviceStates = ReadonlyMap<string, RangeActiveGameDeviceRuntimeState>;

interface Sources {
  readonly played: PlayedGame;
  readonly boards: GameBoards;
  readonly stored: StoredGame;
}

/** The shots and seconds that each lane has left. A game that was stopped goes on with exactly these. By server device. */
export class Remainders {
  private readonly sources: Sources;

  constructor(sources: Sources) {
    this.sources = sources;
  }

  /** When the game was last armed, stopped or corrected. */
  get stored(): DeviceStates | undefined {
    return this.sources.stored.state?.devices;
  }

  /** As the boards show them; lanes whose board has not told its limits are left out. */
  get shown(): DeviceStates {
    const { played, boards } = this.sources;
    return new Map(
      (played.detail?.lanes ?? []).flatMap(({ deviceId }) => {
        const limits = boards.of(deviceId)?.limits;
        return limits ? [[deviceId, deviceStateOf(limits)] as const] : [];
      }),
    );
  }

  /** By the armed boards where they can be seen, else as they were stored. */
  get secondsLeft(): readonly number[] {
    const { stored = new Map(), shown } = this;
    const left = this.sources.boards.areLocked ? stored : new Map([...stored, ...shown]);
    return [...left.values()].map(({ remainingTimeSeconds }) => remainingTimeSeconds);
  }

  /** Nothing unless every lane's board has told its limits. */
  get allShown(): DeviceStates | undefined {
    const { shown } = this;
    const lanes = this.sources.played.detail?.lanes ?? [];
    return lanes.length > 0 && shown.size === lanes.length ? shown : undefined;
  }

  /** A pause before the boards' first word goes on with the limits that were just written. */
  async keepLaunched({ lanes, bleIdsByDevice }: LaunchConfiguration): Promise<void> {
    const devices = new Map(
      [...bleIdsByDevice].flatMap(([deviceId, bleId]) => {
        const lane = lanes.find((candidate) => candidate.bleId === bleId);
        return lane ? [[deviceId, deviceStateOf(lane)] as const] : [];
      }),
    );
    await this.sources.stored.change((state) => state.copyWith({ devices, boardsLocked: false }));
  }

  /** Before a pause: every lane's board must have told what it has left. */
  async keepAll(): Promise<void> {
    if (!this.allShown) throw resumeLimitsUnavailable();
    await this.keepShown();
  }

  /** Memory changes at once, before the first wait. */
  keepShown({ blockedByConsole = this.sources.boards.areLocked } = {}): Promise<void> {
    return this.sources.stored.change((state) => this.withShown(state, { blockedByConsole }));
  }

  /**
   * What is known now; what was stored of the other boards. A board at 0/0 that the console has blocked did not run
   * out, and one of a paused game that counts again has unlocked itself: their stored remainders stay.
   */
  withShown(
    state: RangeActiveGameRuntimeState,
    { blockedByConsole }: { readonly blockedByConsole: boolean },
  ): RangeActiveGameRuntimeState {
    const isPaused = this.sources.played.detail?.game.status === 'paused';
    const devices = new Map(state.devices);
    let { shotExhaustionProofInvalidated } = state;
    for (const [deviceId, shown] of this.shown) {
      const stored = devices.get(deviceId);
      const isBlocked = shown.remainingShots === 0 && shown.remainingTimeSeconds === 0;
      if (stored && (isBlocked ? blockedByConsole : isPaused || hasRestarted(stored, shown))) continue;
      devices.set(deviceId, shown);
      // Stopped with shots left, for all that is known: nobody may conclude later that they were fired.
      if (isBlocked && stored && stored.remainingShots > 0) shotExhaustionProofInvalidated = true;
    }
    return state.copyWith({ devices, shotExhaustionProofInvalidated });
  }

  /** What a board was given on top. */
  keepCorrected(serverDeviceId: string, limits: KeloLimitsSnapshot): void {
    this.sources.stored.changeUnawaited((state) =>
      state.copyWith({ devices: new Map(state.devices).set(serverDeviceId, deviceStateOf(limits)) }),
    );
  }

  /** Shots were added: the stored remainders no longer prove that a lane ran out. */
  async invalidateProof(): Promise<void> {
    const { stored } = this.sources;
    if (stored.state?.shotExhaustionProofInvalidated) return;
    await stored.change((state) => state.copyWith({ shotExhaustionProofInvalidated: true }));
  }

  /** An attempt to read them has shown that the boards were switched off meanwhile. */
  takeBack(devices: DeviceStates | undefined): void {
    this.sources.stored.changeUnawaited((state) => state.copyWith({ devices }));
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

/** A game's counters only go down: a board that shows more was switched off and on, and has unlocked itself. */
function hasRestarted(stored: RangeActiveGameDeviceRuntimeState, shown: RangeActiveGameDeviceRuntimeState): boolean {
  return shown.remainingShots > stored.remainingShots || shown.remainingTimeSeconds > stored.remainingTimeSeconds;
}
