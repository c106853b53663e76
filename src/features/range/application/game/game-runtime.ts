import { RangeApiException, refusal } from '@/core/api';
import { SingleFlight, type Work } from '@/core/async';
import { StateError } from '@/core/errors';
import type { Instant } from '@/core/time/instant';
import { ClientIdGenerator } from '@/features/range/domain';
import type { GameAudience, GameCollaborators, GameOutbox } from './collaborators';
import { GameCommands } from './operation-gate';
import { Recovery, type StopReason } from './recovery';
import { ShotCaptures } from './shots/shot-captures';
import { ShotIntake } from './shots/shot-intake';
import { observeShotTelemetry } from './shots/shot-telemetry';
import { isRefusedDuringStop, StartCalledOff } from './start/start-refusals';
import { ArmedCounters } from './state/armed-counters';
import { CorrectionWindow } from './state/correction-window';
import { GameBoards } from './state/game-boards';
import { GameClock } from './state/game-clock';
import { type GameEnd, GameEnds } from './state/game-ends';
import { GameRecords } from './state/game-records';
import { PlayedGame } from './state/played-game';
import { Remainders } from './state/remainders';
import { StoredGame } from './state/stored-game';

/**
 * Procedures that others start without waiting for them: a shot that cannot be stored stops the game, a stopped game
 * is retried. Tied together by the orchestrator, so that the modules need not import each other in circles.
 */
interface BackgroundProcedures {
  /** Its failure is recorded as the game's error. */
  emergencyStop(reason: StopReason): void;
  /** Finishes the game when its limits ran out. */
  checkLimits(): void;
  /** Retries a pending recovery once the game's boards are ready. */
  retryRecovery(): void;
}

/** The parts of one game. Each owns its state; the procedures of the game call their verbs. */
export class GameRuntime {
  readonly collaborators: GameCollaborators;
  readonly background: BackgroundProcedures;
  readonly ids: ClientIdGenerator;
  readonly commands: GameCommands;

  readonly played: PlayedGame;
  readonly clock: GameClock;
  readonly stored: StoredGame;
  readonly boards: GameBoards;
  readonly counters: ArmedCounters;
  readonly remainders: Remainders;
  readonly correction: CorrectionWindow;
  readonly records: GameRecords;
  readonly captures: ShotCaptures;
  readonly intake: ShotIntake;
  readonly recovery: Recovery;
  readonly ends = new GameEnds();
  readonly scoreboardRefreshes = new SingleFlight<boolean>();

  private readonly audience: GameAudience;

  constructor({
    collaborators,
    outbox,
    audience,
    background,
  }: {
    readonly collaborators: GameCollaborators;
    readonly outbox?: GameOutbox | undefined;
    readonly audience: GameAudience;
    readonly background: BackgroundProcedures;
  }) {
    const { fleet, clock, activeGameStore: store, ownershipKey } = collaborators;
    const changed = () => audience.notify();
    const now = () => this.now();
    const tick = () => {
      this.remainders.keepPlayed();
      background.checkLimits();
    };
    this.collaborators = collaborators;
    this.audience = audience;
    this.background = background;
    this.ids = collaborators.idGenerator ?? new ClientIdGenerator();
    this.commands = new GameCommands(audience);

    const played = new PlayedGame(changed);
    this.clock = new GameClock({ played, clock, now, tick });
    const stored = new StoredGame({ store, ownershipKey, played });
    const boards = new GameBoards({ fleet, played, stored });
    const records = new GameRecords(collaborators, outbox, now);
    const captures = new ShotCaptures({ fleet, boards, records });
    const counters = new ArmedCounters({ played, boards, captures, stored });
    const remainders = new Remainders({ played, boards, stored, counters, captures, clock: this.clock });
    const refused = () => {
      if (played.phase === 'running' && !this.recovery.isStopping) background.emergencyStop('local_statistics_failure');
    };
    this.played = played;
    this.stored = stored;
    this.boards = boards;
    this.counters = counters;
    this.remainders = remainders;
    this.records = records;
    this.captures = captures;
    const observe = () => observeShotTelemetry(this);
    this.intake = new ShotIntake({ played, fleet, boards, records, captures, refused, observe });
    this.correction = new CorrectionWindow({
      stored,
      remainders,
      now,
      changed,
      checkLimits: () => background.checkLimits(),
    });
    this.recovery = new Recovery(changed, () => background.retryRecovery());
  }

  dispose(): void {
    this.played.giveUpArming();
    this.clock.dispose();
    this.correction.reset();
    this.intake.dispose();
    this.recovery.dispose();
    this.captures.abandon();
    this.records.recorder?.dispose();
  }

  get disposed(): boolean {
    return this.audience.disposed;
  }

  now(): Instant {
    return this.collaborators.serverClock.nowUtc();
  }

  /** For what is recorded of the game: the server's clock may step back, a game never does. */
  nowInGame(): Instant {
    const { startedAt = 0, pausedAt = 0 } = this.played.detail?.game ?? {};
    return Math.max(this.now(), startedAt, pausedAt) as Instant;
  }

  /** Runs the body of an operation: one at a time, its failure shown and passed on. */
  exclusive<T>(work: Work<T>): Promise<T> {
    return this.commands.exclusive(async () => {
      this.played.say(undefined);
      try {
        return await work();
      } catch (error) {
        this.sayFailure(error);
        throw error;
      }
    });
  }

  sayFailure(error: unknown): void {
    if (!isRefusedDuringStop(error) && !(error instanceof StartCalledOff)) this.played.say(operatorMessage(error));
  }

  /** A request to the range server, one at a time over all games of the location. */
  server<T>(request: Work<T>): Promise<T> {
    return this.collaborators.serverGate.run(request);
  }

  requireCanOperateGames(): void {
    if (this.collaborators.operations.canOperateGames) return;
    throw refusal('forbidden', 'Недостаточно прав для управления игрой.', 403);
  }

  /** The game can only be ended, though its end has failed so far. */
  get isEnding(): boolean {
    return this.begunEnd !== undefined;
  }

  get begunEnd(): GameEnd | undefined {
    return this.ends.begunOf(this.played.detail?.game.id);
  }
}

/** Errors of the system speak to the operator; all others are for the log. */
function operatorMessage(error: unknown): string {
  if (error instanceof RangeApiException || error instanceof StateError) return error.message;
  return 'Не удалось выполнить операцию с игрой.';
}
