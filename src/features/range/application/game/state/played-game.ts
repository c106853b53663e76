import { Epoch, type EpochMark, type Work } from '@/core/async';
import { StateError } from '@/core/errors';
import { GameStatus, type RangeGameDetail, type RangeGameDraft } from '@/features/range/domain';
import { refuseStart } from '../start/start-refusals';

type LaunchPhase = 'preflight' | 'creating' | 'blocking' | 'countdown';
/** What is just being done with a game. */
export type GameAction = 'starting' | 'stopping' | 'resuming';
export type RangePlayPhase = 'idle' | LaunchPhase | 'running' | 'paused' | 'finishing' | 'finished' | 'error';

const launchPhases: ReadonlySet<RangePlayPhase> = new Set(['preflight', 'creating', 'blocking', 'countdown']);

/** Why shots that were fired are not recorded. */
const losses = {
  power: 'Плата теряла питание.',
  away: 'Платы нет на связи: последние выстрелы допишем, когда она появится.',
  reach: 'Плата слишком долго была без связи.',
  server: 'Сервер не принял часть выстрелов.',
} as const;

type ShotLoss = keyof typeof losses;

interface Shown {
  readonly phase: RangePlayPhase;
  /** A finished game stays until the next one begins. */
  readonly detail?: RangeGameDetail | undefined;
  /** What the game was started with; after a restart it may be unknown. */
  readonly draft?: RangeGameDraft | undefined;
  /** The last failure, in the operator's words. */
  readonly errorMessage?: string | undefined;
  /** Fired, and not recorded. */
  readonly lostShots: number;
  readonly lastLoss?: ShotLoss;
  readonly isPauseRequested: boolean;
  readonly isArming: boolean;
  readonly isResuming: boolean;
  readonly countdownRemainingMs: number;
  /** It ended in an earlier run, and its score was not read since. */
  readonly isScoreOld: boolean;
  /** In these words somebody has read its result. */
  readonly resultReadAs?: string | undefined;
}

const nothing: Shown = {
  phase: 'idle',
  lostShots: 0,
  isPauseRequested: false,
  isArming: false,
  isResuming: false,
  countdownRemainingMs: 0,
  isScoreOld: false,
};

/** The game that the operator sees, and its phase. Every change of phase is one of the verbs below. */
export class PlayedGame {
  private shown = nothing;
  /** Starts and resumes. */
  private readonly attempts = new Epoch();
  private launched: EpochMark | undefined;
  private readonly changed: () => void;

  constructor(changed: () => void) {
    this.changed = changed;
  }

  get phase(): RangePlayPhase {
    return this.shown.phase;
  }

  get detail(): RangeGameDetail | undefined {
    return this.shown.detail;
  }

  get draft(): RangeGameDraft | undefined {
    return this.shown.draft;
  }

  get errorMessage(): string | undefined {
    const { errorMessage, lostShots, lastLoss = 'power' } = this.shown;
    if (errorMessage !== undefined || lostShots === 0) return errorMessage;
    return `${losses[lastLoss]} Не записано выстрелов: ${lostShots}.`;
  }

  get lostShots(): number {
    return this.shown.lostShots;
  }

  get isPauseRequested(): boolean {
    return this.shown.isPauseRequested;
  }

  /** A start, a resume or a correction lets its guns fire just now, and can still be stopped. */
  get isArming(): boolean {
    return this.shown.isArming;
  }

  get countdownRemainingMs(): number {
    return this.shown.countdownRemainingMs;
  }

  get isScoreOld(): boolean {
    return this.shown.isScoreOld;
  }

  get resultReadAs(): string | undefined {
    return this.shown.resultReadAs;
  }

  get isLaunching(): boolean {
    return launchPhases.has(this.phase);
  }

  /** Somebody has called the start off, or it has failed: what it has done is being taken back. */
  get isLaunchGivenUp(): boolean {
    return this.isLaunching && this.launched?.live === false;
  }

  get action(): GameAction | undefined {
    const { phase, isPauseRequested, isResuming } = this.shown;
    if (this.isLaunchGivenUp || phase === 'finishing' || (phase === 'running' && isPauseRequested)) return 'stopping';
    if (this.isLaunching) return 'starting';
    return isResuming ? 'resuming' : undefined;
  }

  /** It is played, or still needs the operator. */
  get isOpen(): boolean {
    return this.detail !== undefined && this.phase !== 'idle' && this.phase !== 'finished';
  }

  /** Nothing until it is over. Somebody may have fired before the gun had heard that the start was called off. */
  get outcome(): 'played' | 'unplayed' | undefined {
    if (this.phase !== 'finished') return undefined;
    return this.detail?.game.status === 'finished' ? 'played' : 'unplayed';
  }

  /** After its end a game hears nothing more: its boards may serve the next one. */
  get isOver(): boolean {
    return this.phase === 'finished' || !this.detail || GameStatus.isTerminal(this.detail.game.status);
  }

  /** A finished game only shows its result. */
  require(): RangeGameDetail {
    if (!this.detail || this.phase === 'finished') throw new StateError('Активная игра не найдена.');
    return this.detail;
  }

  // --- Start

  /** The mark is live until the start fails or is given up. A paid game in play never gives way to the next one. */
  launch(draft: RangeGameDraft): EpochMark {
    if (this.isOpen) throw refuseStart('gameInPlay');
    this.shown = { ...nothing, draft };
    this.enter('preflight');
    this.launched = this.attempts.next();
    return this.launched;
  }

  /** As for a start: guns are about to go live. */
  beginResume(): EpochMark {
    return this.attempts.next();
  }

  enter(phase: LaunchPhase): void {
    this.change({ phase });
  }

  countDown(countdownRemainingMs: number): void {
    this.change({ phase: 'countdown', countdownRemainingMs });
  }

  arming(arm: Work<void>): Promise<void> {
    return this.during('isArming', arm);
  }

  resuming(resume: Work<void>): Promise<void> {
    return this.during('isResuming', resume);
  }

  /** Whatever is under way to let the guns fire must not do so any more. */
  giveUpArming(): void {
    this.attempts.next();
    if (this.isLaunching) this.changed();
  }

  // --- The game

  /** Started now or by an earlier run. What becomes of it is said next. */
  take(detail: RangeGameDetail, draft: RangeGameDraft | undefined): void {
    const lostShots = detail.game.id === this.detail?.game.id ? this.shown.lostShots : 0;
    this.change({ detail, draft, lostShots, phase: this.phase === 'finished' ? 'idle' : this.phase });
  }

  /** The same game, as it is known now. */
  update(detail: RangeGameDetail): void {
    this.change({ detail });
  }

  run(detail = this.detail): void {
    this.change({ phase: 'running', detail, isPauseRequested: false, errorMessage: undefined });
  }

  pause(detail = this.detail, errorMessage?: string): void {
    this.change({ phase: 'paused', detail, errorMessage });
  }

  /** It waits for its boards or for the operator. */
  fail(errorMessage = this.shown.errorMessage): void {
    this.change({ phase: 'error', errorMessage });
  }

  /** When the end fails the game is what it was before. */
  async finishing<T>(end: Work<T>): Promise<T> {
    const { phase } = this;
    this.change({ phase: 'finishing' });
    try {
      return await end();
    } catch (error) {
      this.change({ phase });
      throw error;
    }
  }

  /** It goes on showing its result. */
  end(detail: RangeGameDetail): void {
    this.change({ phase: 'finished', detail, isScoreOld: false, resultReadAs: undefined });
  }

  /** The result of an earlier run, which nobody has read. */
  recall(detail: RangeGameDetail): void {
    this.change({ phase: 'finished', detail, isScoreOld: true });
  }

  /** As the server has it now. */
  showScore(detail: RangeGameDetail): void {
    this.change({ detail, isScoreOld: false });
  }

  readResult(resultReadAs: string): void {
    this.change({ resultReadAs });
  }

  /** Nothing of it stays on the screen but a failure. */
  forget(): void {
    this.shown = { ...nothing, errorMessage: this.shown.errorMessage };
    this.changed();
  }

  /** Another game has begun on its lane: whoever reads there of a failure would take it for that one's. */
  forgetFailure(): void {
    if (!this.isOpen && this.errorMessage !== undefined) this.change({ errorMessage: undefined, lostShots: 0 });
  }

  // --- Beside the phase

  /** Nothing: the last failure is forgotten. */
  say(errorMessage: string | undefined): void {
    this.change({ errorMessage });
  }

  /** The operator is told for as long as the game can be seen. */
  loseShots(count: number, lastLoss: ShotLoss): void {
    if (count > 0) this.change({ lostShots: this.shown.lostShots + count, lastLoss });
  }

  /** They have been recorded after all. */
  findShots(gameId: string, count: number): void {
    const { detail, lostShots } = this.shown;
    if (detail?.game.id === gameId) this.change({ lostShots: Math.max(0, lostShots - count) });
  }

  /** Live input stops at once, long before the boards do, and goes on when the game runs on after all. */
  async stoppingInput<T>(work: Work<T>): Promise<T> {
    this.change({ isPauseRequested: true });
    try {
      return await work();
    } finally {
      if (this.phase === 'running') this.change({ isPauseRequested: false });
    }
  }

  private async during(flag: 'isArming' | 'isResuming', work: Work<void>): Promise<void> {
    this.change({ [flag]: true });
    try {
      await work();
    } finally {
      this.change({ [flag]: false });
    }
  }

  private change(change: Partial<Shown>): void {
    this.shown = { ...this.shown, ...change };
    this.changed();
  }
}
