/*
 * Decides whether the microphone should be open, opens or closes it, and reports the shots found
 * in its stream. Callers only record what has changed, through `reconsider`, `setForeground` or
 * `retry`, and request a pass; `settle` then reads the newest flags and ends in `rest` or `open`.
 * Callbacks of a stream count only while its epoch is live, so late data of a closed stream is
 * ignored. A failure is remembered until listening is no longer wanted or `retry` is called, which
 * keeps a broken microphone from being opened over and over.
 */
import { Epoch, Rerun } from '@/core/async';
import { StateError } from '@/core/errors';
import { logError, logFailure, unawaited } from '@/core/log';
import { RangeAcousticImpulseDetector } from '../domain/acoustic-impulse-detector';
import type { MicrophoneRangeAcousticAudioInput, RangeMicrophonePermission } from './microphone-input';

export type RangeAcousticShotState =
  | 'disabled'
  | 'waitingForGame'
  | 'background'
  | 'requestingPermission'
  | 'starting'
  | 'listening'
  /** May be asked again. */
  | 'permissionDenied'
  /** Only the settings of the system can change it. */
  | 'permissionPermanentlyDenied'
  | 'error';

interface ShotListenerNeeds {
  readonly input: MicrophoneRangeAcousticAudioInput;
  /** Both switches are on. */
  readonly isWanted: () => boolean;
  /** A game runs whose shots may be heard. */
  readonly hasGame: () => boolean;
  readonly setCaptureMode: (active: boolean) => Promise<void>;
  readonly outputDelayMs: () => number;
  readonly onShot: () => void;
  readonly onChange: () => void;
}

export interface Reconsideration {
  /** Even when nothing seems to have changed. */
  readonly force?: boolean;
  /** The permission may be another one now. */
  readonly checkPermission?: boolean;
  /** The person may be asked for it. */
  readonly requestPermission?: boolean;
}

/** Keeps the microphone open exactly while shots are to be heard, and says why when it cannot. */
export class ShotListener {
  private readonly needs: ShotListenerNeeds;
  private readonly detector = new RangeAcousticImpulseDetector();
  private readonly passes = new Rerun(() => this.settle());
  private readonly streams = new Epoch();
  private shown: RangeAcousticShotState = 'disabled';
  private permission: RangeMicrophonePermission | undefined;
  private isForeground = true;
  private shouldListen = false;
  private isOpen = false;
  /** Until the next game, or until the person tries again. */
  private hasFailed = false;
  private asks = false;
  private checks = false;
  private disposed = false;

  constructor(needs: ShotListenerNeeds) {
    this.needs = needs;
  }

  get state(): RangeAcousticShotState {
    return this.shown;
  }

  /** Called with every change of the games. */
  async reconsider({ force, checkPermission, requestPermission }: Reconsideration = {}): Promise<void> {
    if (this.disposed) return;
    const before = this.shouldListen;
    this.shouldListen = this.isForeground && this.needs.isWanted() && this.needs.hasGame();
    if (!this.shouldListen) this.hasFailed = false;
    // This runs at every change of the games, so a call that alters nothing and asks for nothing
    // ends here without a pass.
    if (before === this.shouldListen && !force && !checkPermission && !requestPermission) return;
    // Added to what earlier calls asked for, because several calls may come before the next pass
    // reads the flags. A plain call must not wipe out a pending question to the person.
    this.checks ||= checkPermission ?? false;
    this.asks ||= requestPermission ?? false;
    await this.passes.request();
  }

  async setForeground(isForeground: boolean): Promise<void> {
    if (this.isForeground === isForeground) return;
    this.isForeground = isForeground;
    // While the app was in the background the permission may have been changed in the system
    // settings, so it is read again on return.
    await this.reconsider({ force: true, checkPermission: isForeground });
  }

  async retry(): Promise<void> {
    // Has to come before the pass, which would otherwise end in `error` again without trying to
    // open.
    this.hasFailed = false;
    await this.reconsider({ force: true, requestPermission: true });
  }

  forgetPermission(): void {
    this.permission = undefined;
  }

  async dispose(): Promise<void> {
    this.disposed = true;
    // Stops `hear` at once and keeps an opening that is still under way from being shown as
    // listening.
    this.shouldListen = false;
    // A pass that runs closes what it has opened.
    await this.passes.request();
    // Comes after the pass, which also restores the capture mode; disposing of the input alone
    // would not do that.
    await this.needs.input.dispose();
  }

  private async settle(): Promise<void> {
    // Taken and cleared before the first await, so that a request made during this pass is kept
    // for the next one.
    const { asks, checks } = this;
    this.asks = false;
    this.checks = false;
    // The order of these checks decides which reason is shown: switched off goes before
    // background, then the permission, then the missing game, and a former failure comes last.
    if (this.disposed || !this.needs.isWanted()) return this.rest('disabled');
    if (!this.isForeground) return this.rest('background');
    // Without a game the permission is read only if somebody asked for that. Until the first
    // reading it is undefined, which passes the checks below and ends in `waitingForGame`.
    if ((asks || checks || this.shouldListen) && !(await this.learnPermission(asks))) return this.rest('error');
    if (this.permission === 'denied') return this.rest('permissionDenied');
    if (this.permission === 'permanentlyDenied' || this.permission === 'restricted') {
      return this.rest('permissionPermanentlyDenied');
    }
    if (!this.shouldListen) return this.rest('waitingForGame');
    return this.hasFailed ? this.rest('error') : this.open();
  }

  private async learnPermission(request: boolean): Promise<boolean> {
    if (request) this.show('requestingPermission');
    try {
      this.permission = await this.needs.input.permission(request);
      return true;
    } catch (error) {
      logFailure('check microphone permission', error);
      this.hasFailed = true;
      return false;
    }
  }

  private async open(): Promise<void> {
    if (this.isOpen) return this.show('listening');
    this.show('starting');
    const stream = this.streams.next();
    const fail = (error: unknown) => stream.live && this.lose(error);
    // Set before anything is awaited, so that after a failed start `rest` still switches the
    // capture mode back.
    this.isOpen = true;
    try {
      await this.needs.setCaptureMode(true);
      await this.needs.input.start({
        data: (bytes) => stream.live && this.hear(bytes),
        error: fail,
        end: () => fail(new StateError('Поток микрофона неожиданно завершён.')),
      });
    } catch (error) {
      logFailure('start microphone shot detection', error);
      this.hasFailed = true;
      return this.rest('error');
    }
    // Whatever changed meanwhile has asked for another pass, which closes the microphone again.
    if (stream.live && this.shouldListen) this.show('listening');
  }

  private hear(bytes: Uint8Array): void {
    // However many impulses one chunk holds, they count as one shot. Chunks that arrive before the
    // state is `listening` do not reach the detector.
    if (!this.shouldListen || this.shown !== 'listening' || this.detector.add(bytes) === 0) return;
    // Comes before `onShot`, whose answering sound the open microphone could otherwise take for
    // another shot.
    this.detector.suppressFor(this.needs.outputDelayMs());
    this.needs.onShot();
  }

  /** The microphone was unplugged, or the permission taken away. */
  private lose(error: unknown): void {
    logError('Microphone shot stream failed', error);
    // Ends the epoch, so an `end` that follows an `error` is not handled twice. `isOpen` stays
    // true for the pass requested below, which closes the microphone. That pass reads the
    // permission again: if it is still granted the state stays `error`, if it was taken away the
    // state names that instead.
    this.streams.next();
    this.hasFailed = true;
    this.show('error');
    unawaited(this.passes.request(), 'close the microphone');
  }

  /** Closes the microphone and says why. */
  private async rest(state: RangeAcousticShotState): Promise<void> {
    if (this.isOpen) {
      this.isOpen = false;
      this.streams.next();
      this.detector.reset();
      // A failed stop is only logged, so that the capture mode is still restored and the reason
      // still shown.
      await this.needs.input.stop().catch((error) => logFailure('stop microphone shot detection', error));
      await this.needs.setCaptureMode(false).catch((error) => logFailure('restore shot-sound audio session', error));
    }
    this.show(state);
  }

  private show(state: RangeAcousticShotState): void {
    if (this.shown === state) return;
    this.shown = state;
    this.needs.onChange();
  }
}
