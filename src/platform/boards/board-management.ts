/*
 * Sends a firmware image to a board, starts it and confirms it, by commands that travel as packets
 * and are answered by notifications. Each command goes through `ask`, which subscribes first,
 * writes one packet and waits for the answer with the same sequence number. An upload follows the
 * offsets that the board names. After it comes `activate`, which resets the board, and
 * `confirmRunning` is for the time when the new image runs.
 */
import { hex } from '@/core/bytes';
import type { Cbor } from '@/core/bytes/cbor';
import { sha256 } from '@/core/crypto';
import { FormatError } from '@/core/errors';
import type { Unsubscribe } from '@/core/state';
import {
  type ManagementFields,
  ManagementPacket,
  ManagementReassembler,
  managementCommands,
  managementOperations,
} from '@/platform/board-wire';
import { type BleDevice, type GattCharacteristic, GattError } from '@/platform/ports';
import { Answers } from './answers';
import { answerMs } from './board-services';

/**
 * An ATT write spends three bytes of the MTU on its opcode and handle.
 */
const attHeader = 3;
/** Every board agrees on this much; a browser does not tell of more. */
const leastMtu = 128;
/** A length takes up to so many bytes more than that of an empty part. */
const longerLength = 2;
/** The board may ask for a part again that got lost, but not for ever: nobody can play meanwhile. */
const mostRepeats = 10;

type Command = (typeof managementCommands)[keyof typeof managementCommands];

interface ImageState {
  readonly hash: Uint8Array;
  readonly active: boolean;
  readonly confirmed: boolean;
}

/** Installs firmware: the board keeps the old one until the new one was confirmed. */
export class BoardManagement {
  private readonly device: BleDevice;
  private readonly packets: GattCharacteristic;
  /**
   * Sequence numbers run from 1 to 255, then go on with 0, so that they fit into one byte.
   */
  private readonly answers = new Answers<ManagementPacket>(({ sequence }) => sequence, 0x100);
  private readonly reassembler = new ManagementReassembler();
  /**
   * The promise itself is kept, so later commands wait for the same subscription instead of making
   * another.
   */
  private listening: Promise<Unsubscribe> | undefined;

  constructor(device: BleDevice, packets: GattCharacteristic) {
    this.device = device;
    this.packets = packets;
  }

  end(): void {
    this.answers.end();
  }

  /** Goes on where an upload of the same image was broken off. */
  async upload(image: Uint8Array, progress: (fraction: number) => void): Promise<void> {
    let offset = 0;
    let furthest = 0;
    // Counts answers in a row that bring nothing new. For 1000 bytes, the answers 400, 200, 400,
    // 700 give 0, 1, 2, 0, while the progress stays at 0.4 and then rises to 0.7.
    let repeats = 0;
    while (furthest < image.length) {
      const answer = await this.ask(managementCommands.imageUpload, 'write', this.partOf(image, offset));
      const next = answer.off;
      // An offset beyond the end would otherwise end the loop as if the upload were complete.
      if (typeof next !== 'number' || next > image.length) throw new FormatError('The board lost its place.');
      repeats = next > furthest ? 0 : repeats + 1;
      if (repeats > mostRepeats) throw new GattError('The board takes no more of its firmware.');
      offset = next;
      furthest = Math.max(furthest, next);
      progress(furthest / image.length);
    }
  }

  /** As much as fits into one packet. The first one says what is coming, too. */
  private partOf(image: Uint8Array, off: number): ManagementFields {
    const fields = { ...(off === 0 ? { image: 0, len: image.length, sha: sha256(image) } : {}), off };
    const packet = { ...managementCommands.imageUpload, operation: managementOperations.write, sequence: 0 };
    // This packet is only measured: its length without data tells how much room is left. With an
    // MTU of 185 and a head of 40 bytes, 185 - 3 - 40 - 2 leaves 140 for the data.
    const head = ManagementPacket.encode({ ...packet, fields: { ...fields, data: new Uint8Array() } });
    const room = Math.max(this.device.mtu, leastMtu) - attHeader - head.length - longerLength;
    return { ...fields, data: image.subarray(off, off + room) };
  }

  /** The board starts the new image on trial. */
  async activate(): Promise<void> {
    const fresh = (await this.images()).find(({ active }) => !active);
    if (!fresh) throw new GattError('The board holds no new firmware.');
    // The image has to be marked before the reset, since the reset is what makes the board start
    // it.
    await this.ask(managementCommands.imageState, 'write', { hash: fresh.hash, confirm: false });
    await this.ask(managementCommands.reset, 'write', {});
  }

  async isOnTrial(): Promise<boolean> {
    return (await this.unconfirmed()) !== undefined;
  }

  async confirmRunning(): Promise<void> {
    const onTrial = await this.unconfirmed();
    if (onTrial) await this.ask(managementCommands.imageState, 'write', { hash: onTrial.hash, confirm: true });
  }

  /**
   * Undefined when the running image is confirmed already, so `confirmRunning` may be called again
   * and then writes nothing.
   */
  private async unconfirmed(): Promise<ImageState | undefined> {
    return (await this.images()).find(({ active, confirmed }) => active && !confirmed);
  }

  private async images(): Promise<readonly ImageState[]> {
    const { images } = await this.ask(managementCommands.imageState, 'read', {});
    if (!Array.isArray(images)) throw new FormatError('The board does not name its images.');
    return images.map(imageOf);
  }

  private async ask(
    command: Command,
    operation: 'read' | 'write',
    fields: ManagementFields,
  ): Promise<ManagementFields> {
    // Must stand before the write: an answer that came before the subscription would not be heard.
    this.listening ??= this.listen();
    await this.listening;
    const request = { ...command, operation: managementOperations[operation], fields };
    const send = async (sequence: number) => {
      const packet = ManagementPacket.encode({ ...request, sequence });
      await this.packets.write(packet, false, answerMs);
    };
    const [answer] = await this.answers.ask(send, () => true);
    // A missing `rc` or `err` counts as success. Both are taken out, so callers see just the
    // fields of the answer itself.
    const { rc = 0, err = null, ...rest } = answer?.fields ?? {};
    if (rc !== 0 || err !== null) throw new GattError(`The board refuses its firmware: ${JSON.stringify(rc || err)}.`);
    return rest;
  }

  private listen(): Promise<Unsubscribe> {
    const hear = (value: Uint8Array) => {
      try {
        // A packet may come in several pieces, and nothing is passed on until it is whole. After a
        // damaged piece the collected rest is dropped, and the open question waits on until its
        // time is up.
        const packet = this.reassembler.add(value);
        if (packet) this.answers.hear(packet);
      } catch {
        this.reassembler.reset();
      }
    };
    return this.packets.notify(hear, () => undefined, answerMs);
  }
}

/**
 * A null entry becomes an empty record and fails for want of a hash. Flags that are absent count
 * as false, so a running image without `confirmed` is taken to be on trial.
 */
function imageOf(value: Cbor): ImageState {
  const { hash, active, confirmed } = (value ?? {}) as { readonly [name: string]: Cbor };
  if (!(hash instanceof Uint8Array) || hex(hash) === '') throw new FormatError('An image without its hash.');
  return { hash, active: active === true, confirmed: confirmed === true };
}
