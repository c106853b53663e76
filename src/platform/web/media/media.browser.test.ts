/*
 * Runs the shared contracts for sound, microphone, camera and files against the browser's
 * implementations, and adds cases for sound before the first tap and for a code outside the camera
 * window. The camera is a canvas whose stream `getUserMedia` is made to return, and the file
 * chooser is a mocked click on the input. After each test the spies are taken away and the
 * repainting ends, so that the next one inherits neither.
 */
import { afterEach, describe, expect, it, vi } from 'vitest';
import { userEvent } from 'vitest/browser';
import { audioContract, cameraContract, filesContract, microphoneContract } from '@/platform/contracts/media';
import { WebAudioOutput } from './audio';
import { webFilePicker } from './file-picker';
import { WebMicrophone } from './microphone';
import { webQrCamera } from './qr-camera';

let camera: ReturnType<typeof setInterval> | undefined;
afterEach(() => {
  vi.restoreAllMocks();
  clearInterval(camera);
});

describe('audio', () => {
  const audio = new WebAudioOutput();
  audioContract(audio);

  it('drops what cannot be heard before the first tap', async () => {
    const start = vi.spyOn(AudioBufferSourceNode.prototype, 'start');
    const voice = audio.voice();
    await voice.load('audio/shot.wav');
    await voice.restart();
    expect(start).not.toHaveBeenCalled();
    await userEvent.click(document.body);
    await expect
      .poll(async () => {
        // Each try starts at most one sound, and none while the output is not running yet, so the
        // count goes from 0 to 1 and cannot jump past it.
        await voice.restart();
        return start.mock.calls.length;
      })
      .toBe(1);
  });
});

describe('microphone', () => microphoneContract(new WebMicrophone(), () => undefined));

/** "kelo-range://device-claim?v=1&token=abc", a row of modules in each number. */
const code = `1fc4667f 105c2841 1750495d 1749545d 175dec5d 10556241 1fd5557f 00160e00 1a63f076 0b2b91e7
  05e352e2 110fb67e 02c65fc2 092286ae 0a76c1eb 1a0a0fb0 1345aba2 0509d4cf 15ff48f3 029d4a48
  11c835f4 0012571b 1fdc0156 104c7515 17410df3 17570e7e 17411d95 1055df12 1fd2cd7a`
  .split(/\s+/)
  .map((row) => Number.parseInt(row, 16).toString(2).padStart(29, '0'));

/** A camera picture of 640 x 480 with the code around its middle, or beside it. */
function paint(canvas: HTMLCanvasElement, offset: number): void {
  const pen = canvas.getContext('2d');
  if (!pen) return;
  pen.fillStyle = 'white';
  pen.fillRect(0, 0, canvas.width, canvas.height);
  pen.fillStyle = 'black';
  const size = 4;
  // The code has 29 rows of 4 pixels, 116 in all: with offset 0 it covers 262 to 378 across and
  // 182 to 298 down. Offset 1000 puts it at 1262, off the canvas.
  const left = (canvas.width - code.length * size) / 2 + offset;
  const top = (canvas.height - code.length * size) / 2;
  code.forEach((row, y) => {
    [...row].forEach((module, x) => {
      if (module === '1') pen.fillRect(left + x * size, top + y * size, size, size);
    });
  });
}

/** Like a real one it goes on delivering pictures: a browser may drop the first. */
function fakeCamera() {
  const canvas = document.createElement('canvas');
  canvas.width = 640;
  canvas.height = 480;
  let offset = 1000;
  const show = (next: number) => {
    offset = next;
    paint(canvas, offset);
  };
  show(offset);
  // The timer reads `offset` anew each time, so it goes on painting whatever `show` has set last.
  camera = setInterval(() => paint(canvas, offset), 50);
  vi.spyOn(navigator.mediaDevices, 'getUserMedia').mockResolvedValue(canvas.captureStream(30));
  const view = document.createElement('video');
  view.muted = true;
  view.style.cssText = 'width: 400px; height: 800px; object-fit: cover';
  document.body.append(view);
  return { view, show };
}

describe('camera', () => {
  cameraContract(() => {
    const { view, show } = fakeCamera();
    return { camera: webQrCamera, view, show: () => show(0) };
  });

  it('sees nothing beside the window', async () => {
    const { view, show } = fakeCamera();
    const found = vi.fn();
    const watching = await webQrCamera.open(view, 260, found);
    // The view scales the picture by 800 / 480, so a window of 260 is 156 picture pixels wide,
    // from 242 to 398. The shifted code spans 382 to 498: four of its columns lie inside, too few
    // to read. With offset 0 it lies inside completely.
    show(120);
    await new Promise((resolve) => setTimeout(resolve, 600));
    expect(found).not.toHaveBeenCalled();
    show(0);
    await expect.poll(() => found.mock.calls.length).toBeGreaterThan(0);
    watching.close();
  });
});

describe('files', () =>
  filesContract((extension, chosen) => {
    vi.spyOn(HTMLInputElement.prototype, 'click').mockImplementationOnce(function (this: HTMLInputElement) {
      const transfer = new DataTransfer();
      if (chosen) transfer.items.add(new File([chosen], `firmware.${extension}`));
      // The picker reads `files` in its listener, so they must be set before the event goes out.
      this.files = transfer.files;
      this.dispatchEvent(new Event(chosen ? 'change' : 'cancel'));
    });
    return webFilePicker.pick(extension);
  }));
