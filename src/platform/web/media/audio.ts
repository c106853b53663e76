import { StateError } from '@/core/errors';
import { unawaited } from '@/core/log';
import type { AudioOutput, AudioVoice } from '@/platform/ports';

const sampleRate = 48_000;

/** Plays short sounds without delay. Silent until the first tap: before it the browser lets no page sound. */
export class WebAudioOutput implements AudioOutput {
  private readonly sounds = new Map<string, Promise<AudioBuffer>>();
  private context?: AudioContext;

  constructor() {
    for (const touch of ['pointerup', 'keydown']) addEventListener(touch, () => this.wake(), { capture: true });
    document.addEventListener('visibilitychange', () => this.context && this.wake());
  }

  get delayMs(): number {
    const { baseLatency = 0, outputLatency = 0 } = this.context ?? {};
    return (baseLatency + outputLatency) * 1000;
  }

  voice(): AudioVoice {
    let sound: AudioBuffer | undefined;
    let source: AudioBufferSourceNode | undefined;
    const stop = () => {
      source?.stop();
      source = undefined;
    };
    return {
      load: async (asset) => {
        sound = await this.load(asset);
      },
      stop: async () => stop(),
      restart: async () => {
        if (!sound) throw new StateError('The voice has no sound.');
        stop();
        source = this.play(sound);
      },
      dispose: async () => {
        stop();
        sound = undefined;
      },
    };
  }

  async setMode(): Promise<void> {
    // A browser mixes playing and recording by itself.
  }

  private wake(): void {
    // An open output costs the tablet power, also when nobody wants to hear anything.
    if (this.sounds.size === 0) return;
    this.context ??= new AudioContext({ latencyHint: 'interactive' });
    if (this.context.state !== 'running') unawaited(this.context.resume(), 'resume the sound');
  }

  /** A sound that cannot be heard now is dropped: later it would come in a burst with all the others. */
  private play(sound: AudioBuffer): AudioBufferSourceNode | undefined {
    if (this.context?.state !== 'running') return undefined;
    const source = new AudioBufferSourceNode(this.context, { buffer: sound });
    source.connect(this.context.destination);
    source.start();
    return source;
  }

  private load(asset: string): Promise<AudioBuffer> {
    const sound = this.sounds.get(asset) ?? fetchSound(asset);
    this.sounds.set(asset, sound);
    sound.catch(() => this.sounds.delete(asset));
    return sound;
  }
}

async function fetchSound(asset: string): Promise<AudioBuffer> {
  const response = await fetch(import.meta.env.BASE_URL + asset);
  if (!response.ok) throw new Error(`Sound ${asset} is missing (${response.status}).`);
  // Decoding needs no permission to sound, so it does not have to wait for the first tap.
  return new OfflineAudioContext(1, 1, sampleRate).decodeAudioData(await response.arrayBuffer());
}
