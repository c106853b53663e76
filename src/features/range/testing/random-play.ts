import type { VirtualBoard } from '@sim/boards/virtual-board';
import { SeedRandom } from '@sim/server/seed/random';
import { onTestFinished } from 'vitest';

/** How fast a weapon fires while its trigger is held. */
export const automaticMs = 77;

/**
 * What a random test plays: the usual seeds but the unmended ones. SEEDS=500 plays the first 500, FIRST=101 SEEDS=100
 * the second hundred, SEED=7,9 just these two.
 */
export function seedsToPlay({
  usual,
  unmended = [],
}: {
  readonly usual: number;
  readonly unmended?: readonly number[];
}): readonly number[] {
  const { SEED, FIRST = 1, SEEDS } = process.env;
  if (SEED) return SEED.split(',').map(Number);
  const seeds = Array.from({ length: Number(SEEDS ?? usual) }, (_, index) => Number(FIRST) + index);
  return SEEDS ? seeds : seeds.filter((seed) => !unmended.includes(seed));
}

/** Unlike a spy it keeps no line: hundreds of evenings in one run write millions. */
export function hearLog(listener: (line: string) => void = () => undefined): void {
  const { debug } = console;
  console.debug = (line) => listener(String(line).split('\n')[0] ?? '');
  onTestFinished(() => {
    console.debug = debug;
  });
}

export function oneOf<T>(random: SeedRandom, things: readonly T[]): T {
  return things[random.between(0, things.length - 1)] as T;
}

/** A tablet's storage, from none to 50 ms for each write. Draws for itself, so that a write more changes no deed. */
export function drawWriteTimes(random: SeedRandom): () => number {
  const slowestMs = oneOf(random, [0, 0, 10, 50]);
  const own = new SeedRandom(random.between(1, 1_000_000));
  return () => own.between(0, slowestMs);
}

/** Some boards unlock themselves when they are switched on. The older ones cannot. */
export function drawPowerOnSetting(random: SeedRandom, board: VirtualBoard): void {
  const initialShots = oneOf(random, [0, 0, 30]);
  board.initialShots = board.variant === 'current' ? initialShots : 0;
}

/** Watches a weapon from outside, to know what the console has to answer for. */
export class WatchedWeapon {
  readonly board: VirtualBoard;
  private readonly shotsBefore: number;
  /** Fired while the board kept no shots: nobody had told it to, so nobody can read them. */
  private unkept = 0;

  constructor(board: VirtualBoard) {
    this.board = board;
    this.shotsBefore = board.statistics.totalShots;
    let counted = this.shotsBefore;
    const leave = board.statisticsChanged.listen(({ totalShots }) => {
      if (totalShots > counted && board.abilities.shotRing && !board.ring.state.active) this.unkept += 1;
      counted = totalShots;
    });
    onTestFinished(leave);
  }

  get fired(): number {
    return this.board.statistics.totalShots - this.shotsBefore;
  }

  get readable(): number {
    return this.fired - this.unkept;
  }
}
