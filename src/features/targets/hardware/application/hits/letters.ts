import { logFailure } from '@/core/log';
import { type RangeTarget, TargetHit } from '@/features/range/domain';
import { type Letter, letterId, type TargetWhereabouts } from '../../domain';
import { unknownTargetMs } from './what-a-shot-waits-for';

/** True once the letter is in the durable queue towards the server. */
type SendLetter = (letter: Letter) => Promise<boolean>;

/** What the server is still to be told of hits and movements. */
export class Letters {
  private readonly send: SendLetter;
  private readonly ready = new Map<string, Letter>();
  /** Hits at targets that the structure does not know. */
  private readonly unaddressed = new Map<string, Letter & { readonly kind: 'hit' }>();

  constructor(send: SendLetter) {
    this.send = send;
  }

  get areWaiting(): boolean {
    return this.ready.size > 0;
  }

  get gamesWithHits(): ReadonlySet<string> {
    return new Set([...this.ready.values()].flatMap((letter) => (letter.kind === 'hit' ? letter.gameId : [])));
  }

  /** The lanes of the game's hits at targets that the structure does not know; one that has made several comes as often. */
  unplacedOf(gameId: string): readonly string[] {
    const ofGame = [...this.unaddressed.values()].filter((letter) => letter.gameId === gameId);
    return ofGame.map(({ hit }) => hit.gameLaneId ?? '');
  }

  add(letters: readonly Letter[]): void {
    for (const letter of letters) {
      if (letter.kind === 'hit' && letter.unknownTarget) this.unaddressed.set(letterId(letter), letter);
      else this.ready.set(letterId(letter), letter);
    }
  }

  /** The structure may name some more targets now. Gives what has changed, and the ids of what is given up. */
  address(
    find: (target: TargetWhereabouts) => RangeTarget | undefined,
    nowUs: number,
  ): { readonly letters: readonly Letter[]; readonly lost: string[] } {
    const letters: Letter[] = [];
    const lost: string[] = [];
    for (const [id, letter] of this.unaddressed) {
      const target = letter.unknownTarget && find(letter.unknownTarget);
      const isOld = nowUs - letter.foundAtUs > unknownTargetMs * 1000;
      if (target) {
        const hit = new TargetHit({ ...letter.hit, targetId: target.id });
        letters.push({ ...letter, hit, unknownTarget: undefined });
      } else if (isOld) {
        lost.push(id);
      }
      if (target || isOld) this.unaddressed.delete(id);
    }
    this.add(letters);
    return { letters, lost };
  }

  /** Gives those that are in the queue now. One that cannot be queued holds nobody else back. */
  async deliver(): Promise<readonly Letter[]> {
    const delivered: Letter[] = [];
    for (const [id, letter] of this.ready) {
      try {
        if (!(await this.send(letter))) break;
        this.ready.delete(id);
        delivered.push(letter);
      } catch (error) {
        logFailure('queue what targets have told', error, '[TargetHub] ');
      }
    }
    return delivered;
  }
}
