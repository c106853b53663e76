/** Runs beside the page on the audio thread and cuts what the microphone hears into chunks of 20 ms. */

interface ProcessorHost {
  AudioWorkletProcessor: new () => { readonly port: MessagePort };
  registerProcessor(name: string, processor: unknown): void;
}

const host = globalThis as unknown as ProcessorHost;
const chunkSamples = 960;

class PcmRecorder extends host.AudioWorkletProcessor {
  private chunk = new Int16Array(chunkSamples);
  private filled = 0;

  process([input]: Float32Array[][]): boolean {
    for (const level of input?.[0] ?? []) this.add(level);
    return true;
  }

  private add(level: number): void {
    this.chunk[this.filled++] = Math.max(-32768, Math.min(32767, Math.round(level * 32768)));
    if (this.filled < chunkSamples) return;
    this.port.postMessage(this.chunk, [this.chunk.buffer]);
    this.chunk = new Int16Array(chunkSamples);
    this.filled = 0;
  }
}

host.registerProcessor('pcm-recorder', PcmRecorder);
