import { seedBoards } from './seed-boards';
import type { VirtualBoard } from './virtual-board';

/** All boards of one range. */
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
}
