/*
 * Records the microphone as 16-bit samples and hands them to the listener in chunks of bytes.
 * `start` first closes an earlier recording, then `record` leads the stream through the worklet,
 * whose messages become `on.data`. The promise of the recording is kept rather than its result, so
 * `stop` can also end one that is still starting.
 */
import type { PcmInput } from '@/platform/ports';
import workletUrl from './pcm-worklet?worker&url';

type Listener = Parameters<PcmInput['start']>[0];

/** The detector needs the true peaks, so the browser must not improve anything. */
const untouched: MediaTrackConstraints = {
  channelCount: 1,
  autoGainControl: false,
  echoCancellation: false,
  noiseSuppression: false,
};

interface Recording {
  close(): Promise<void>;
}

export class WebMicrophone implements PcmInput {
  private recording?: Promise<Recording>;

  get supported(): boolean {
    return 'mediaDevices' in navigator && 'AudioWorkletNode' in globalThis;
  }

  async start(on: Listener): Promise<void> {
    await this.stop();
    const recording = record(on);
    this.recording = recording;
    await recording;
  }

  async stop(): Promise<void> {
    const { recording } = this;
    this.recording = undefined;
    // A recording that failed has already closed itself and told the caller of `start`, so its
    // error is dropped here.
    const running = await recording?.catch(() => undefined);
    await running?.close();
  }
}

async function record(on: Listener): Promise<Recording> {
  const stream = await navigator.mediaDevices.getUserMedia({ audio: untouched });
  // The worklet counts 960 samples to a chunk, which is 20 ms only at this rate.
  const context = new AudioContext({ sampleRate: 48_000 });
  let open = true;
  const close = async () => {
    open = false;
    for (const track of stream.getTracks()) track.stop();
    await context.close();
  };
  try {
    // The node can be created only after the module has registered its name.
    await context.audioWorklet.addModule(workletUrl);
    const recorder = new AudioWorkletNode(context, 'pcm-recorder');
    recorder.port.onmessage = ({ data }: MessageEvent<Int16Array>) => {
      // A last chunk may still be on its way when the recording ends.
      if (open) on.data(new Uint8Array(data.buffer));
    };
    recorder.onprocessorerror = (event) => on.error(event);
    for (const track of stream.getAudioTracks()) track.onended = () => on.end();
    // Only what leads to the speakers is processed: a silent way there.
    context.createMediaStreamSource(stream).connect(recorder);
    recorder.connect(new GainNode(context, { gain: 0 })).connect(context.destination);
    await context.resume();
    return { close };
  } catch (error) {
    await close();
    throw error;
  }
}
