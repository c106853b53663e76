/*
 * Plays the receiving end of a firmware upload and keeps it in memory. Bytes arrive at receive,
 * are put together into packets and go to answer, which picks the work by group and command and
 * sends one reply. Upload pieces gather in incoming until the length announced at offset 0 is
 * reached; then the image is checked and handed to the board's firmware. State requests list the
 * images or mark one for the next start, and a reset restarts the board.
 */
import { bytesOfHex, hex } from '@/core/bytes';
import type { Cbor } from '@/core/bytes/cbor';
import { sha256 } from '@/core/crypto';
import {
  type ManagementFields,
  ManagementPacket,
  ManagementReassembler,
  managementCommands,
  managementOperations,
} from '@/platform/board-wire';
import { type BoardImage, readBoardImage } from './board-image';
import type { VirtualBoard } from './virtual-board';

const WRITE_MS = 10;
const BAD_VALUE = 3;
const BAD_STATE = 6;

interface Incoming {
  readonly digest: string;
  readonly bytes: Uint8Array;
  received: number;
}

/** Takes firmware over the management protocol. What was received stays when the link is lost. */
export class BoardFlash {
  private readonly board: VirtualBoard;
  private readonly send: (value: Uint8Array) => void;
  private readonly reassembler = new ManagementReassembler();
  private incoming?: Incoming;

  constructor(board: VirtualBoard, send: (value: Uint8Array) => void) {
    this.board = board;
    this.send = send;
  }

  /**
   * Bytes that form no valid packet get no reply; the reassembler is emptied so that they do not
   * spoil the next packet.
   */
  receive(value: Uint8Array): void {
    let packet: ManagementPacket | undefined;
    try {
      packet = this.reassembler.add(value);
    } catch {
      this.reassembler.reset();
    }
    if (packet) this.answer(packet);
  }

  private answer(request: ManagementPacket): void {
    const { group, command, fields } = request;
    const is = (known: { readonly group: number; readonly command: number }) =>
      known.group === group && known.command === command;
    const reply = (answer: ManagementFields) =>
      this.send(ManagementPacket.encode({ ...request, operation: request.operation + 1, fields: answer }));
    if (is(managementCommands.imageUpload)) {
      const answer = this.take(fields);
      // The piece is already taken here; only the reply waits, so pieces sent in the meantime are
      // judged by the new offset.
      setTimeout(() => reply(answer), WRITE_MS);
    } else if (is(managementCommands.imageState)) {
      reply(request.operation === managementOperations.read ? this.images() : this.choose(fields));
    } else if (is(managementCommands.reset)) {
      // The reply goes out before the restart, while the board still runs.
      reply({});
      this.board.restart();
    } else reply({ rc: 8 });
  }

  /**
   * The offset in each reply tells the sender where to go on. With 512 of 2048 bytes received, a
   * piece at 0 with the same digest, or one at 1024, changes nothing and is answered with 512.
   */
  private take({ off, len, sha, data }: ManagementFields): ManagementFields {
    if (!(data instanceof Uint8Array) || typeof off !== 'number') return { rc: BAD_VALUE };
    if (off === 0) {
      if (typeof len !== 'number' || !(sha instanceof Uint8Array)) return { rc: BAD_VALUE };
      if (this.board.faults.firmware === 'rejected') return { rc: BAD_STATE };
      const digest = hex(sha);
      // The rest of an upload that was broken off.
      if (this.incoming?.digest === digest && this.incoming.received > 0) return { rc: 0, off: this.incoming.received };
      this.incoming = { digest, bytes: new Uint8Array(len), received: 0 };
    }
    const { incoming } = this;
    if (!incoming) return { rc: BAD_STATE };
    const isWanted = off === incoming.received && off + data.length <= incoming.bytes.length;
    if (!isWanted || (off > 0 && this.board.faults.firmware === 'stuck')) return { rc: 0, off: incoming.received };
    incoming.bytes.set(data, off);
    incoming.received += data.length;
    return incoming.received < incoming.bytes.length ? { rc: 0, off: incoming.received } : this.store(incoming);
  }

  /**
   * The digest covers the whole upload, unlike the image's own hash, which leaves out the trailer.
   * Incoming is cleared first, so a failed upload starts again at 0.
   */
  private store({ bytes, digest, received }: Incoming): ManagementFields {
    this.incoming = undefined;
    const isWhole = hex(sha256(bytes)) === digest;
    const image = isWhole ? imageFor(this.board.make.model, bytes) : undefined;
    if (!image) return { rc: BAD_VALUE };
    this.board.firmware.store(image);
    return { rc: 0, off: received };
  }

  private images(): ManagementFields {
    const { running, other, confirmed } = this.board.firmware.images;
    const active = { slot: 0, ...stateOf(running), active: true, confirmed };
    return { images: other ? [active, { slot: 1, ...stateOf(other), active: false, confirmed: false }] : [active] };
  }

  private choose({ hash, confirm }: ManagementFields): ManagementFields {
    const { firmware } = this.board;
    const { running, other } = firmware.images;
    // A request without a hash matches no image, so even a confirmation must name the running one.
    const isOf = (image: BoardImage | undefined) => hash instanceof Uint8Array && image?.hash === hex(hash);
    if (confirm === true && isOf(running)) firmware.confirm();
    else if (isOf(other)) firmware.choose();
    else return { rc: BAD_VALUE };
    return this.images();
  }
}

function stateOf({ version, hash }: BoardImage): { readonly [name: string]: Cbor } {
  return { version, hash: bytesOfHex(hash) };
}

/**
 * Damaged images and those for another model end alike, as undefined.
 */
function imageFor(model: string, bytes: Uint8Array): BoardImage | undefined {
  try {
    const image = readBoardImage(bytes);
    return image.model === model ? image : undefined;
  } catch {
    return undefined;
  }
}
