/*
 * Shows the rear camera in a video element and reports the codes seen in a centred square window.
 * `open` starts the picture and chooses a decoder side by side, then `look` cuts out the window,
 * decodes it and sets the timer for the next look. The `open` flag ends this chain, and `close`
 * also releases the camera when the page is left.
 */
import { logFailure } from '@/core/log';
import type { QrCamera } from '@/platform/ports';

/**
 * An empty list means that no code was seen; null stands for a code without text.
 */
type Decoder = (picture: ImageData) => Promise<(string | null)[]>;

interface BarcodeDetectorClass {
  new (options: { formats: string[] }): { detect(image: ImageData): Promise<{ rawValue: string }[]> };
  getSupportedFormats(): Promise<string[]>;
}

const lookEveryMs = 200;

export const webQrCamera: QrCamera = {
  async open(view, windowPx, found) {
    const stream = await navigator.mediaDevices.getUserMedia({ video: { facingMode: 'environment' } });
    let open = true;
    const close = () => {
      open = false;
      for (const track of stream.getTracks()) track.stop();
      // The element may show another stream by now, which must stay.
      if (view.srcObject === stream) view.srcObject = null;
      removeEventListener('pagehide', close);
    };
    addEventListener('pagehide', close);
    try {
      view.srcObject = stream;
      const [decode] = await Promise.all([chooseDecoder(), view.play()]);
      const look = async () => {
        const picture = pictureInWindow(view, windowPx);
        const codes = picture ? await decode(picture).catch(unreadable) : [];
        // Checked again because the camera may have been closed during the decoding. The next
        // timer is set only afterwards, so a slow decoder never has two looks at once.
        if (open && codes.length > 0) found(codes);
        if (open) setTimeout(look, lookEveryMs);
      };
      setTimeout(look, lookEveryMs);
      return { close };
    } catch (error) {
      close();
      throw error;
    }
  },
};

function unreadable(error: unknown): [] {
  logFailure('look for a code', error);
  return [];
}

/** The video covers its element and is cut at the sides: finds the pixels that lie in the centred window. */
function pictureInWindow(view: HTMLVideoElement, windowPx: number): ImageData | undefined {
  const { videoWidth, videoHeight, clientWidth, clientHeight } = view;
  // Both are 0 while the video has no picture yet or its element is not laid out.
  if (!videoWidth || !clientWidth) return undefined;
  const scale = Math.max(clientWidth / videoWidth, clientHeight / videoHeight);
  // A 640 x 480 picture in a 400 x 800 element has scale 1.67, so a window of 260 takes 156
  // pixels, starting at 242, 162.
  const size = Math.round(Math.min(windowPx / scale, videoWidth, videoHeight));
  const pen = new OffscreenCanvas(size, size).getContext('2d', { willReadFrequently: true });
  pen?.drawImage(view, (videoWidth - size) / 2, (videoHeight - size) / 2, size, size, 0, 0, size, size);
  return pen?.getImageData(0, 0, size, size);
}

/** Chromium has a decoder of its own on Android, but not everywhere. */
async function chooseDecoder(): Promise<Decoder> {
  const { BarcodeDetector } = globalThis as { BarcodeDetector?: BarcodeDetectorClass };
  const formats = (await BarcodeDetector?.getSupportedFormats()) ?? [];
  if (BarcodeDetector && formats.includes('qr_code')) {
    const detector = new BarcodeDetector({ formats: ['qr_code'] });
    return async (picture) => (await detector.detect(picture)).map(({ rawValue }) => rawValue || null);
  }
  const { default: jsQr } = await import('jsqr');
  return async ({ data, width, height }) => {
    const code = jsQr(data, width, height);
    return code ? [code.data || null] : [];
  };
}
