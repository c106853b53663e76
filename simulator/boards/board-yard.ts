import { pollUntil } from '@/core/async';
import { TimeoutError } from '@/core/errors';
import { type BoardConnection, BoardLinkError } from '@/platform/board-connection';
import type { BleAdvertisement } from '@/platform/ports';
import { BoardLink } from './board-link';
import { seedBoards } from './seed-boards';
import type { VirtualBoard } from './virtual-board';

const CONNECT_POLL_MS = 50;

/** All boards of one range, and the air between them and the console. */
export class BoardYard {
  private standing: readonly VirtualBoard[];

  constructor(boards: readonly VirtualBoard[] = seedBoards()) {
    this.standing = boards;
  }

  get boards(): readonly VirtualBoard[] {
    return this.standing;
  }

  /** By its serial number. */
  board(serialNumber: string): VirtualBoard | undefined {
    return this.standing.find(({ make }) => make.serialNumber === serialNumber);
  }

  /** The boards of the seed world, as they stand in the morning. */
  reset(): void {
    for (const board of this.standing) board.switchPower(false);
    this.standing = seedBoards();
  }

  get advertisements(): readonly BleAdvertisement[] {
    return this.standing.filter(({ isOnAir }) => isOnAir).map(advertisementOf);
  }

  /** Waits for a board that is not there yet, as a phone does. */
  async connect(radioId: string, timeoutMs: number): Promise<BoardConnection> {
    try {
      return await pollUntil(() => this.linkTo(radioId), { everyMs: CONNECT_POLL_MS, withinMs: timeoutMs });
    } catch (error) {
      if (!(error instanceof TimeoutError)) throw error;
      throw new BoardLinkError('timeout', 'The board does not answer.');
    }
  }

  private linkTo(radioId: string): BoardConnection | undefined {
    const board = this.standing.find(({ make }) => make.radioId === radioId);
    return board?.isOnAir ? new BoardLink(board) : undefined;
  }
}

function advertisementOf(board: VirtualBoard): BleAdvertisement {
  return { id: board.make.radioId, names: [board.shownName], services: [], rssi: board.rssi, connectable: true };
}
