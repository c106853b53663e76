import { isBlocked } from '@sim/boards/limit-counters';
import type { VirtualBoard } from '@sim/boards/virtual-board';
import type { SimGame } from '@sim/server/games/game-records';
import { SeedRandom } from '@sim/server/seed/random';
import type { ServerWorld } from '@sim/server/world';
import { onTestFinished } from 'vitest';
import { type Weather, weathers } from '@/platform/sim/weather';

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

/**
 * As at a real range, with a tablet's storage from none to half a second for each write. Draws for itself, so that a
 * packet more changes no deed.
 */
export function drawWeather(random: SeedRandom): Weather {
  const slowestMs = oneOf(random, [0, 0, 10, 50, 50, 500]);
  return { ...weathers.ordinary, writeMs: [0, slowestMs], random: new SeedRandom(random.between(1, 1_000_000)) };
}

/** Some boards unlock themselves when they are switched on. The older ones cannot. */
export function drawPowerOnSetting(random: SeedRandom, board: VirtualBoard): void {
  const initialShots = oneOf(random, [0, 0, 30]);
  board.initialShots = board.variant === 'current' ? initialShots : 0;
}

const none = () => 0;

/** Nobody has ended these games: their limits had run out. */
const ranOut = ['shot_limit', 'time_limit', 'both_limits', 'limits_reached', 'recovered_limit'];

/**
 * Fails when somebody got more shots than were sold, or fewer though the game ended by itself before its time, or pays
 * for none at all.
 * By server device: shots that may have been fired and forgotten, or given without a record.
 */
export function requireWhatWasSold(
  games: readonly SimGame[],
  shots: ServerWorld['shots'],
  { lost, given }: Record<'lost' | 'given', (serverDeviceId: string) => number> = { lost: none, given: none },
): void {
  const unfair = games.flatMap((game) =>
    game.lanes.flatMap((lane) => {
      const added = game.adjustments.filter(({ laneId }) => laneId === lane.id);
      const sold = (lane.shotLimit ?? Infinity) + added.reduce((sum, { shotsAmount }) => sum + shotsAmount, 0);
      const seconds = (lane.timeLimitMs ?? Infinity) + added.reduce((sum, { timeAmountMs }) => sum + timeAmountMs, 0);
      const got = shots.filter(({ laneId }) => laneId === lane.id).length;
      // Pauses included: of the end of one the server may have heard long after it.
      const playedMs = Number(game.endedAt) - Number(game.startedAt);
      const isShort = ranOut.includes(String(game.endReason)) && got < sold && playedMs < seconds - 1000;
      const hasEnough = !isShort || got + lost(lane.deviceId) >= sold;
      const text = `${game.id} ${game.endReason} ${lane.deviceId}: ${got} of ${sold} shots, ${playedMs} of ${seconds} ms`;
      return got <= sold + given(lane.deviceId) && hasEnough ? [] : [text];
    }),
  );
  const hasShots = ({ id, lanes }: SimGame) =>
    shots.some(({ gameId }) => gameId === id) || lanes.some(({ deviceId }) => lost(deviceId) > 0);
  const unshot = games.filter((game) => game.status === 'finished' && !hasShots(game));
  unfair.push(...unshot.map(({ id, endReason }) => `${id} ${endReason}: paid without a shot`));
  if (unfair.length > 0) throw new Error(`Not what was sold: ${unfair.join('; ')}`);
}

/** Watches a weapon from outside, to know what the console has to answer for. */
export class WatchedWeapon {
  readonly board: VirtualBoard;
  private readonly shotsBefore: number;
  /** Fired while the board kept no shots: nobody had told it to, so nobody can read them. */
  private unkept = 0;
  /** Fired in games of another console. */
  private firedElsewhere = 0;
  /** Since this start of the board another console plays with it. */
  private lentInBoot: string | undefined;
  /** Shots by the session of its memory in which they were fired: each start and each resume opens one. */
  private readonly sessions = new Map<number | null, number>();
  private readonly excused = new Set<number | null>();
  /** That its counter has taken from its players. */
  playedSeconds = 0;
  /** Each time it was let go. */
  rounds = 0;

  constructor(board: VirtualBoard) {
    this.board = board;
    this.shotsBefore = board.statistics.totalShots;
    let counted = this.shotsBefore;
    onTestFinished(
      board.statisticsChanged.listen(({ totalShots }) => {
        if (totalShots > counted) this.countShot();
        counted = totalShots;
      }),
    );
    let before = board.limits;
    onTestFinished(
      board.limitsChanged.listen((limits) => {
        if (isBlocked(limits)) this.lentInBoot = undefined;
        if (isBlocked(before)) this.rounds += 1;
        else if (limits.timeSeconds === before.timeSeconds - 1) this.playedSeconds += 1;
        before = limits;
      }),
    );
  }

  private countShot(): void {
    const { active, sessionId } = this.board.ring.state;
    if (this.isLent) this.firedElsewhere += 1;
    else if (this.board.abilities.shotRing && !active) this.unkept += 1;
    else this.sessions.set(sessionId, (this.sessions.get(sessionId) ?? 0) + 1);
  }

  /** Another console arms it. It is that one's until it is blocked or starts anew. */
  async lend(arm: () => Promise<void>): Promise<void> {
    this.lentInBoot = this.board.clock.bootId;
    await arm().finally(() => {
      if (isBlocked(this.board.limits)) this.lentInBoot = undefined;
    });
  }

  get isLent(): boolean {
    return this.lentInBoot === this.board.clock.bootId;
  }

  get session(): number | null {
    return this.board.ring.state.sessionId;
  }

  /** Nobody has to answer for what it fires in the session that it keeps now. */
  excuse(): void {
    this.excused.add(this.session);
  }

  /** At least so many shots must be on record. */
  get owed(): number {
    return [...this.sessions].reduce((sum, [id, shots]) => sum + (this.excused.has(id) ? 0 : shots), 0);
  }

  get playedGames(): number {
    return this.sessions.size;
  }

  /** In games of this console, or of nobody. */
  get fired(): number {
    return this.board.statistics.totalShots - this.shotsBefore - this.firedElsewhere;
  }

  /** Those that the board would forget if somebody else began a game on it, or took its battery out. */
  get kept(): number {
    const { sessionId, newestSequence } = this.board.ring.state;
    return this.sessions.has(sessionId) ? newestSequence : 0;
  }

  get readable(): number {
    return this.fired - this.unkept;
  }
}
