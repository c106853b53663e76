/*
 * Registers tests for the ports that deal with sound, microphone, camera and files. The caller
 * supplies the implementation and a way to play the person or the surroundings: making a noise,
 * showing a code, choosing a file. Microphone and camera are tested alike: wait until something
 * arrives, stop, offer the same again and check that nothing is added.
 */
import { expect, it } from 'vitest';
import { StateError } from '@/core/errors';
import type { AudioOutput, FilePicker, PcmInput, QrCamera } from '@/platform/ports';

export function audioContract(audio: AudioOutput): void {
  it('plays a loaded sound again and again, and nothing without one', async () => {
    const voice = audio.voice();
    await expect(voice.restart()).rejects.toThrow(StateError);
    await voice.load('audio/shot.wav');
    await voice.restart();
    await voice.stop();
    // Stopping keeps the loaded sound, so it can be started again without another `load`; after
    // `dispose` a restart fails as it did before loading.
    await voice.restart();
    await voice.dispose();
    await expect(voice.restart()).rejects.toThrow(StateError);
  });
}

/** `hear` lets the microphone hear something that is not silence. */
export function microphoneContract(microphone: PcmInput, hear: () => void): void {
  it('delivers samples until it is stopped, without an end of its own', async () => {
    const chunks: Uint8Array[] = [];
    const ends: string[] = [];
    const on = {
      data: (bytes: Uint8Array) => chunks.push(bytes),
      error: () => ends.push('error'),
      end: () => ends.push('end'),
    };
    expect(microphone.supported).toBe(true);
    await microphone.start(on);
    hear();
    // The first chunks may be silence, so the test waits for a byte that is not zero instead of
    // looking at the first chunk.
    await expect.poll(() => chunks.some((chunk) => chunk.some((byte) => byte !== 0)), { timeout: 5000 }).toBe(true);
    // A chunk of odd length would cut a two-byte sample in half and shift those that follow.
    expect(chunks.every((chunk) => chunk.length % 2 === 0)).toBe(true);
    await microphone.stop();
    const heard = chunks.length;
    hear();
    // A late chunk would come after `stop` has resolved, so it is given 50 ms to show up.
    await new Promise((resolve) => setTimeout(resolve, 50));
    expect(chunks).toHaveLength(heard);
    expect(ends).toEqual([]);
  });
}

interface CameraStage {
  readonly camera: QrCamera;
  readonly view: HTMLVideoElement;
  show(code: string): void;
}

export function cameraContract(prepare: () => CameraStage): void {
  it('reports what it sees until it is closed', async () => {
    const { camera, view, show } = prepare();
    const reports: (readonly (string | null)[])[] = [];
    const watching = await camera.open(view, 260, (codes) => reports.push(codes));
    show('kelo-range://device-claim?v=1&token=abc');
    // Until the first report arrives the entry is undefined, and polling goes on. A report lists
    // the codes seen together, here a single one.
    await expect.poll(() => reports[0], { timeout: 5000 }).toEqual(['kelo-range://device-claim?v=1&token=abc']);
    watching.close();
    const seen = reports.length;
    show('kelo-range://device-claim?v=1&token=abc');
    await new Promise((resolve) => setTimeout(resolve, 500));
    expect(reports).toHaveLength(seen);
  });
}

/**
 * The result type is taken from the port, so it follows when the port changes. Null as the chosen
 * file stands for a cancel.
 */
export type Pick = (
  extension: 'bin' | 'fwpkg',
  chosen: Uint8Array<ArrayBuffer> | null,
) => ReturnType<FilePicker['pick']>;

/** `pick` asks for a file and lets the person choose this one, or cancel. */
export function filesContract(pick: Pick): void {
  it('reads the chosen file, and gives nothing when the person cancels', async () => {
    expect(await pick('fwpkg', new Uint8Array([1, 2, 3]))).toEqual(new Uint8Array([1, 2, 3]));
    expect(await pick('bin', null)).toBeNull();
  });
}
