import { SingleFlight, sleep } from '@/core/async';
import type { AudioOutput, AudioVoice } from '@/platform/ports';

const asset = 'audio/shot.wav';
/** Eight boards, each with a sound every 70 ms that lasts four times as long: none cuts another one off. */
const voiceCount = 32;
const pauseMs = 70;

/** Plays the sound of a shot without delay. */
export class AssetRangeShotSoundPlayer {
  private readonly audio: AudioOutput;
  private readonly preparing = new SingleFlight<void>();
  private voices: readonly AudioVoice[] = [];
  private next = 0;
  private isPrepared = false;
  private isCapturing = false;
  private disposed = false;

  constructor(audio: AudioOutput) {
    this.audio = audio;
  }

  async prepare(): Promise<void> {
    if (!this.disposed && !this.isPrepared) await this.preparing.run(() => this.load());
  }

  /** Begins the sound; completes when the next one of the same gun may follow. */
  async play(): Promise<void> {
    if (!this.isPrepared) await this.prepare();
    const voice = this.voices[this.next];
    if (this.disposed || !voice) return;
    this.next = (this.next + 1) % this.voices.length;
    try {
      await voice.stop();
      if (!this.disposed) await voice.restart();
    } catch (error) {
      this.isPrepared = false;
      throw error;
    }
    await sleep(pauseMs);
  }

  /** While the microphone listens, some systems need to know that both are wanted. */
  async setAcousticCaptureActive(active: boolean): Promise<void> {
    if (this.disposed || this.isCapturing === active) return;
    this.isCapturing = active;
    await this.audio.setMode(active ? 'capture' : 'normal');
  }

  async dispose(): Promise<void> {
    if (this.disposed) return;
    this.disposed = true;
    await this.preparing.idle();
    await Promise.all(this.voices.map((voice) => voice.dispose()));
  }

  private async load(): Promise<void> {
    if (this.voices.length === 0) this.voices = Array.from({ length: voiceCount }, () => this.audio.voice());
    await Promise.all(this.voices.map((voice) => voice.load(asset)));
    this.isPrepared = true;
  }
}
