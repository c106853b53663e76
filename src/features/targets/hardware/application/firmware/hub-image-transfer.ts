/*
 * Carries a firmware image to the hub piece by piece. The hub first gets the size and the SHA-256
 * of the image; then the payload length its session reports picks the way: windows of unanswered
 * packets with a query after each window, or chunks that are answered one by one. Ending or
 * aborting the transfer is left to the caller, and a failed step throws.
 */
import { sleep } from '@/core/async';
import { sha256 } from '@/core/crypto';
import { fleetOperations, HubFirmwareStatus, maxFirmwareChunkLength, requireFleetOk } from '@/platform/hub-wire';
import { TargetHubException } from '../../domain';
import type { PinnedDevice } from './pinned-device';

const windowSize = 4096;
const stallWaitMs = 40;
const maxStalls = 12;

/** `sent`: how many bytes the hub has. */
type OnSent = (sent: number, options: { readonly isFast: boolean }) => void;

/** Gives the hub an image. It does nothing with it before it is told that the image is whole. */
export async function sendHubImage(hub: PinnedDevice, image: Uint8Array, onSent: OnSent): Promise<void> {
  const begin = { sha256: sha256(image), size: image.length };
  requireFleetOk(await hub.ask(({ firmware }) => firmware.beginHubOta(begin)), fleetOperations.hubFirmwareBegin);
  const chunkSize = hub.session.firmware.maximumFastHubOtaPayloadLength;
  if (chunkSize > 0) await sendFast(hub, image, { chunkSize, onSent });
  else await sendAcknowledged(hub, image, onSent);
}

async function sendAcknowledged(hub: PinnedDevice, image: Uint8Array, onSent: OnSent): Promise<void> {
  for (let offset = 0; offset < image.length; offset += maxFirmwareChunkLength) {
    const chunk = image.subarray(offset, offset + maxFirmwareChunkLength);
    const result = await hub.ask(({ firmware }) => firmware.writeHubOtaChunk(chunk, offset));
    requireFleetOk(result, fleetOperations.hubFirmwareChunk);
    onSent(offset + chunk.length, { isFast: false });
  }
}

/** Nobody answers the single packets: after some of them the hub is asked how far it has come, and goes on from there. */
async function sendFast(
  hub: PinnedDevice,
  image: Uint8Array,
  { chunkSize, onSent }: { chunkSize: number; onSent: OnSent },
): Promise<void> {
  let received = 0;
  let stalls = 0;
  while (received < image.length) {
    // With 10000 bytes and no loss the windows end at 4096, 8192 and 10000. If the hub has only
    // 3000 after the first, the next runs from 3000 to 7096.
    const end = Math.min(received + windowSize, image.length);
    for (let offset = received; offset < end; offset += chunkSize) {
      const chunk = image.subarray(offset, Math.min(offset + chunkSize, end));
      await hub.ask(({ firmware }) => firmware.writeFastOtaChunk(chunk, offset));
    }
    const { bytesDone, bytesTotal } = HubFirmwareStatus.decode(
      await hub.ask((session) => session.fleetRequest(HubFirmwareStatus.request)),
    );
    // The position becomes the next offset, so it must belong to an image of this size and lie
    // between the last position and the end of the window.
    if (bytesTotal !== image.length || bytesDone < received || bytesDone > end) {
      throw new TargetHubException('Target Hub вернул некорректную позицию быстрой OTA');
    }
    // One byte gained starts the count anew; only the twelfth window in a row without gain gives
    // up.
    stalls = bytesDone === received ? stalls + 1 : 0;
    if (stalls === maxStalls) {
      throw new TargetHubException('Быстрая передача OTA остановилась: Hub не принимает данные');
    }
    if (stalls > 0) await hub.ask(() => sleep(stallWaitMs));
    received = bytesDone;
    onSent(received, { isFast: true });
  }
}
