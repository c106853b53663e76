/*
 * Plays a sound for each shot it learns of from two sources: counts reported by the boards and
 * impulses heard by the microphone. Counts go into a queue for each board, heard shots go straight
 * to the player, and counts are dropped while the microphone listens or has just heard something,
 * so that one shot does not sound twice. Two stored switches rule this, and until they are loaded
 * nothing sounds. Changes of the games, the window and the switches are passed on to the listener,
 * which decides by itself whether to open the microphone.
 */
import { SingleFlight } from '@/core/async';
import { StorageFullError } from '@/core/errors';
import { logError, logFailure, unawaited } from '@/core/log';
import { ChangeNotifier, type Unsubscribe } from '@/core/state';
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import type { KeloShotLimitDecreaseEvent } from '@/features/devices/domain';
import type { BleId, Platform } from '@/platform/ports';
import { BoardShotSounds } from './board-shot-sounds';
import { MicrophoneRangeAcousticAudioInput } from './microphone-input';
import { type RangeAcousticShotState, type Reconsideration, ShotListener } from './shot-listener';
import { AssetRangeShotSoundPlayer } from './shot-sound-player';

export type { RangeAcousticShotState };

/** The boards tell of a shot that was heard a little later. */
const sameShotMs = 700;

type Switch = 'sound' | 'microphone';

/**
 * The names under which the switches are stored. With another name the stored choice would no
 * longer be found and the switch would load as off.
 */
const keys: Readonly<Record<Switch, string>> = {
  sound: 'kelo.range.shot_sound_enabled.v1',
  microphone: 'kelo.range.acoustic_shot_enabled.v1',
};

/** The games of a location, as far as their shots are heard. */
interface AudibleGames {
  /** A game runs whose shots the microphone may hear. */
  readonly acceptsLiveAcousticInput: () => boolean;
  readonly isActivelyRunningGameDevice: (boardId: BleId) => boolean;
}

type ShotSoundNeeds = Pick<Platform, 'audio' | 'microphone' | 'permissions' | 'openPreferences'>;

/** Lets everybody hear that a shot counted: as the boards tell it, or at once where the microphone may listen. */
export class RangeShotSoundController extends ChangeNotifier {
  private readonly needs: ShotSoundNeeds;
  private readonly player: AssetRangeShotSoundPlayer;
  private readonly listener: ShotListener;
  private readonly boardSounds = new BoardShotSounds(() => this.playSafely());
  private readonly loading = new SingleFlight<void>();
  private readonly heardSound = new SingleFlight<void>();
  private switches: Readonly<Record<Switch, boolean>> = { sound: false, microphone: false };
  private isLoaded = false;
  private saving = false;
  /**
   * Makes the time since the last heard shot infinite at first. With 0, counts in the first 700 ms
   * of the page's clock would be taken for shots already heard.
   */
  private heardAt = Number.NEGATIVE_INFINITY;
  private games: AudibleGames | undefined;
  private leaveFleet: Unsubscribe = () => {};

  constructor(needs: ShotSoundNeeds) {
    super();
    this.needs = needs;
    this.player = new AssetRangeShotSoundPlayer(needs.audio);
    this.listener = new ShotListener({
      input: new MicrophoneRangeAcousticAudioInput(needs),
      // Asked anew at each decision of the listener, so `isLoaded` and `switches` must be up to
      // date before it is told to reconsider.
      isWanted: () => this.isLoaded && this.switches.sound && this.switches.microphone,
      hasGame: () => this.games?.acceptsLiveAcousticInput() ?? false,
      setCaptureMode: (active) => this.player.setAcousticCaptureActive(active),
      outputDelayMs: () => needs.audio.delayMs,
      onShot: () => this.answerHeardShot(),
      onChange: () => this.notify(),
    });
  }

  get loaded(): boolean {
    return this.isLoaded;
  }

  get enabled(): boolean {
    return this.switches.sound;
  }

  /** Counts only while the shot sound is on. */
  get acousticEnabled(): boolean {
    return this.switches.microphone;
  }

  get isSaving(): boolean {
    return this.saving;
  }

  get acousticState(): RangeAcousticShotState {
    return this.listener.state;
  }

  /** A load that failed is tried again with the next call. */
  async initialize(): Promise<void> {
    if (!this.isLoaded && !this.disposed) await this.loading.run(() => this.load());
  }

  attachFleet(fleet: Pick<MultiKeloFleetController, 'shotLimitDecreaseEvents'>, games: AudibleGames): void {
    if (this.disposed) return;
    // Leaves the former fleet first; otherwise its boards would go on sounding next to the new
    // ones.
    this.detachFleet();
    this.games = games;
    this.leaveFleet = fleet.shotLimitDecreaseEvents.listen(
      (event) => this.answerCountedShots(event),
      (error) => logError('Shot sound event stream failed', error),
    );
    this.refreshGameActivity({ force: true });
  }

  detachFleet(): void {
    // Sounds still owed by the boards of this location are not played after it was left.
    this.boardSounds.clear();
    this.leaveFleet();
    this.games = undefined;
    this.refreshGameActivity({ force: true });
  }

  refreshGameActivity(why?: Reconsideration): void {
    unawaited(this.listener.reconsider(why), 'follow the games with the microphone');
  }

  setAppForeground(isForeground: boolean): void {
    unawaited(this.listener.setForeground(isForeground), 'follow the window with the microphone');
  }

  async setEnabled(value: boolean): Promise<void> {
    await this.change('sound', value, async () => {
      if (value) await this.prepareSafely();
    });
  }

  async setAcousticEnabled(value: boolean): Promise<void> {
    await this.change('microphone', value, async () => {
      // The permission may change while the switch is off, so the old answer is not kept for the
      // next time.
      if (!value) this.listener.forgetPermission();
      // While the sound is off the microphone would not be opened anyway, so the person is not
      // asked.
      await this.listener.reconsider({ force: true, requestPermission: value && this.enabled });
    });
  }

  async retryAcousticInput(): Promise<void> {
    await this.initialize();
    if (!this.disposed && this.enabled && this.acousticEnabled) await this.listener.retry();
  }

  async openMicrophoneSettings(): Promise<boolean> {
    return !this.disposed && this.needs.permissions.openAppSettings();
  }

  override dispose(): void {
    if (this.disposed) return;
    this.detachFleet();
    super.dispose();
    // While closing, the listener still switches the capture mode of the player back, so the
    // player is disposed of last, and also when closing fails.
    unawaited(
      this.listener.dispose().finally(() => this.player.dispose()),
      'close the shot sound',
    );
  }

  private async load(): Promise<void> {
    const preferences = await this.needs.openPreferences();
    // Only a stored `true` switches on; a missing or different value counts as off.
    const read = async (name: Switch) => (await preferences.get(keys[name])) === true;
    this.switches = { sound: await read('sound'), microphone: await read('microphone') };
    if (this.enabled) await this.prepareSafely();
    // The controller may have been disposed of during the awaits above; then nobody is notified
    // and the microphone stays closed.
    if (this.disposed) return;
    // Must be set before the listener reconsiders, which wants no microphone until the switches
    // are loaded.
    this.isLoaded = true;
    this.notify();
    await this.listener.reconsider({ force: true });
  }

  /** The switch moves at once, and back when it could not be stored. */
  private async change(name: Switch, value: boolean, follow: () => Promise<void>): Promise<void> {
    await this.initialize();
    // A change that comes while another one is being saved is dropped, not queued. As the value is
    // known to differ here, `!value` below is exactly the former one.
    if (this.disposed || !this.isLoaded || this.saving || this.switches[name] === value) return;
    this.saving = true;
    this.turn(name, value);
    try {
      // Stored before the follow-up, so the person is not asked for the microphone on behalf of a
      // switch that could not be kept.
      await this.store(name, value);
      await follow();
    } catch (error) {
      this.turn(name, !value);
      throw error;
    } finally {
      this.saving = false;
      // Listeners were last told while `saving` was true, so they need to hear that it has ended.
      this.notify();
    }
  }

  private turn(name: Switch, value: boolean): void {
    this.switches = { ...this.switches, [name]: value };
    // Switching the sound off also drops what the boards still owe, so only a sound already
    // playing finishes.
    if (!this.enabled) this.boardSounds.clear();
    this.notify();
    this.refreshGameActivity({ force: true });
  }

  private async store(name: Switch, value: boolean): Promise<void> {
    const preferences = await this.needs.openPreferences();
    // A refused write is reported by the result and not by an exception, so it is turned into one
    // here to make `change` move the switch back.
    if (!(await preferences.set(keys[name], value))) throw new StorageFullError();
  }

  private answerCountedShots({ deviceId, previousShots, shots }: KeloShotLimitDecreaseEvent): void {
    if (!this.isLoaded || !this.enabled || !this.games?.isActivelyRunningGameDevice(deviceId)) return;
    if (this.acousticEnabled && this.isHeardByMicrophone()) return;
    // A fall from 20 to 15 owes 5 sounds.
    this.boardSounds.add(deviceId, previousShots - shots);
  }

  private isHeardByMicrophone(): boolean {
    // The time matters once the microphone has stopped listening. If it heard a shot at 1000 ms
    // and was then lost, a count at 1500 ms is still taken for that shot, while one at 1700 ms
    // sounds.
    return this.acousticState === 'listening' || performance.now() - this.heardAt < sameShotMs;
  }

  private answerHeardShot(): void {
    // Noted before the sound starts, because the time of the shot counts and not the end of its
    // answer.
    this.heardAt = performance.now();
    unawaited(
      this.heardSound.run(() => this.playSafely()),
      'answer a shot',
    );
  }

  private async playSafely(): Promise<void> {
    // Checked for every single sound, since a queue may come to its next one after the switch was
    // turned off.
    if (this.disposed || !this.enabled) return;
    // A rejection must not get out: it would end the loop of the board's queue before its entry is
    // removed, and later counts of that board would then start no new loop.
    await this.player.play().catch((error) => logFailure('play shot sound', error));
  }

  private async prepareSafely(): Promise<void> {
    // Only logged, so that a player that could not be prepared neither makes the load fail nor
    // turns the switch back.
    await this.player.prepare().catch((error) => logFailure('prepare shot sound', error));
  }
}
