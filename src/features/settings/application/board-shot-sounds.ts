import { unawaited } from '@/core/log';
import type { BleId } from '@/platform/ports';

/** The sounds that boards still owe. Those of one gun follow each other; no gun waits for another one. */
export class BoardShotSounds {
  /** Completes when the next sound of the same gun may begin. */
  private readonly play: () => Promise<void>;
  private owed = new Map<string, number>();

  constructor(play: () => Promise<void>) {
    this.play = play;
  }

  add(boardId: BleId, shots: number): void {
    if (shots <= 0) return;
    const before = this.owed.get(boardId);
    this.owed.set(boardId, (before ?? 0) + shots);
    if (before === undefined) unawaited(this.playAll(boardId), 'play the shots of a board');
  }

  /** Whatever sounds now is the last. */
  clear(): void {
    this.owed = new Map();
  }

  private async playAll(boardId: BleId): Promise<void> {
    const { owed } = this;
    for (let left = owed.get(boardId) ?? 0; left > 0 && owed === this.owed; left = owed.get(boardId) ?? 0) {
      owed.set(boardId, left - 1);
      await this.play();
    }
    owed.delete(boardId);
  }
}
