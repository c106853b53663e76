/*
 * Replaces speaker, microphone, camera and file picker with objects that a test can drive and
 * inspect. Output is written down, as in `played` and `asked`; input goes the other way, from
 * calls like `hear` and `show` to the callback that the app handed over in `start` or `open`.
 * Without such a callback the input is silently dropped.
 */
import { StateError } from '@/core/errors';
import type { AudioOutput, AudioVoice, FilePicker, PcmInput, QrCamera } from '@/platform/ports';

interface PlayedSound {
  readonly voice: number;
  readonly asset: string;
  /** Milliseconds of the steady clock. */
  readonly at: number;
}

/** Writes down what would have been heard. */
export class MemoryAudio implements AudioOutput {
  readonly played: PlayedSound[] = [];
  mode: 'normal' | 'capture' = 'normal';
  delayMs = 0;
  private voices = 0;

  voice(): AudioVoice {
    // Numbered from 0 in order of creation, so `played` tells which voice sounded.
    const voice = this.voices++;
    let loaded: string | undefined;
    return {
      load: async (asset) => {
        loaded = asset;
      },
      stop: async () => undefined,
      restart: async () => {
        // True before the first `load` and again after `dispose`; the rejected call leaves no
        // entry in `played`.
        if (loaded === undefined) throw new StateError('The voice has no sound.');
        this.played.push({ voice, asset: loaded, at: performance.now() });
      },
      dispose: async () => {
        loaded = undefined;
      },
    };
  }

  async setMode(mode: 'normal' | 'capture'): Promise<void> {
    this.mode = mode;
  }
}

type PcmListener = Parameters<PcmInput['start']>[0];

/** A microphone that hears what a test makes it hear. */
export class MemoryMicrophone implements PcmInput {
  supported = true;
  startFailure?: Error;
  private listener?: PcmListener;

  get listening(): boolean {
    return this.listener !== undefined;
  }

  async start(on: PcmListener): Promise<void> {
    // Thrown before the listener is stored, so a failed start does not make `listening` true.
    if (this.startFailure) throw this.startFailure;
    this.listener = on;
  }

  async stop(): Promise<void> {
    this.listener = undefined;
  }

  /** Samples between -1 and 1, at 48 kHz. */
  hear(samples: ArrayLike<number>): void {
    const bytes = new DataView(new ArrayBuffer(samples.length * 2));
    for (let at = 0; at < samples.length; at++) {
      const level = Math.round((samples[at] ?? 0) * 32768);
      // 16-bit little-endian. 0.5 gives 16384 and -1 gives -32768, but 1 gives 32768, one more
      // than fits; without the clamp to 32767 it would wrap round to -32768.
      bytes.setInt16(at * 2, Math.max(-32768, Math.min(32767, level)), true);
    }
    this.listener?.data(new Uint8Array(bytes.buffer));
  }

  fail(error: unknown): void {
    this.listener?.error(error);
  }

  /** The system takes the microphone away. */
  end(): void {
    const { listener } = this;
    // Cleared before the callback, so `listening` is already false inside it and a `start` made
    // from there is not undone.
    this.listener = undefined;
    listener?.end();
  }
}

/** A camera that sees the codes handed to it. */
export class MemoryQrCamera implements QrCamera {
  openFailure?: Error;
  private found?: (codes: readonly (string | null)[]) => void;

  get watching(): boolean {
    return this.found !== undefined;
  }

  async open(_view: HTMLVideoElement, _windowPx: number, found: (codes: readonly (string | null)[]) => void) {
    if (this.openFailure) throw this.openFailure;
    this.found = found;
    return {
      close: () => {
        // A late `close` of an earlier opening must not stop the camera for a newer one with
        // another callback.
        if (this.found === found) this.found = undefined;
      },
    };
  }

  show(...codes: (string | null)[]): void {
    this.found?.(codes);
  }
}

/** Hands over the prepared files one after the other; without one the person cancels. */
export class MemoryFiles implements FilePicker {
  readonly next: Uint8Array[] = [];
  readonly asked: ('bin' | 'fwpkg')[] = [];

  async pick(extension: 'bin' | 'fwpkg'): Promise<Uint8Array | null> {
    this.asked.push(extension);
    // Each file is handed over once, oldest first. The extension is noted but not compared with
    // the file.
    return this.next.shift() ?? null;
  }
}
