import type { VirtualTarget } from '@sim/hub/target/virtual-target';
import type { SeedRandom } from '@sim/server/seed/random';
import { targetsOf } from '@sim/server/targets/targets';
import { onTestFinished } from 'vitest';
import { hexUpper } from '@/core/bytes';
import { Broadcast } from '@/core/state';
import { oneOf } from '@/features/range/testing/random-play';
import type { WholeConsole } from './whole-console';

/** Of two shots that are nearer to each other nobody can say which of them made a target fall. */
const twinMs = 100;
/** So long after a shot a target may still fall by it. */
const longestFallMs = 450;

export interface Bullet {
  readonly at: number;
  readonly board: number;
  /** As the board's memory names its shot; undefined: nobody had told the board to remember its shots. */
  readonly key: string | undefined;
  /** The board of the target that fell by it, if the hub could hear of that. */
  fell?: string;
}

interface BulletsOptions {
  readonly tablet: WholeConsole;
  readonly boards: readonly number[];
  readonly random: SeedRandom;
  readonly note: (text: string) => void;
  /** Whoever looks for the hits of the first one hears nothing of the second: no board remembers it, or it is another console's. */
  readonly isUnheard?: (bullet: Bullet, other: Bullet) => boolean;
}

/** The truth about every shot of these boards, beside what consoles find out: most of them fly at a target. */
export class Bullets {
  readonly all: Bullet[] = [];
  readonly fired = new Broadcast<Bullet>();
  private readonly tablet: WholeConsole;
  private readonly random: SeedRandom;
  private readonly note: (text: string) => void;
  private readonly isUnheard: NonNullable<BulletsOptions['isUnheard']>;
  /** Where the boards of the targets have hung by the server's structure: the hub tells of a fall without its place. */
  private readonly places = new Map<string, Set<string>>();

  constructor({ tablet, boards, random, note, isUnheard = (_, { key }) => !key }: BulletsOptions) {
    this.tablet = tablet;
    this.random = random;
    this.note = note;
    this.isUnheard = isUnheard;
    for (const number of boards) this.follow(number);
    this.notePlaces();
  }

  get targets(): readonly VirtualTarget[] {
    return this.tablet.hub?.bus.targets ?? [];
  }

  raiseTargets(): void {
    for (const { drive } of this.targets) if (!drive.raised && !drive.busy) drive.raise();
  }

  private follow(number: number): void {
    const board = this.tablet.board(number);
    let counted = board.statistics.totalShots;
    const leave = board.statisticsChanged.listen(({ totalShots }) => {
      if (totalShots > counted) this.fly(number);
      counted = totalShots;
    });
    onTestFinished(leave);
  }

  private fly(number: number): void {
    const { clock, ring } = this.tablet.board(number);
    const { active, sessionId, newestSequence } = ring.state;
    const key = active ? `${clock.bootId} ${sessionId} ${newestSequence}` : undefined;
    const bullet: Bullet = { at: performance.now(), board: number, key };
    this.all.push(bullet);
    this.fired.emit(bullet);
    const target = this.random.next() < 0.7 ? oneOf(this.random, this.targets) : undefined;
    this.note(`shot ${number} ${key} at ${target?.address}`);
    if (target) setTimeout(() => this.hit(target, bullet), target.fallTime.next());
  }

  private hit(target: VirtualTarget, bullet: Bullet): void {
    const { drive, uid, online } = target;
    const isHeard = online && this.tablet.hub?.running;
    if (drive.busy || !drive.hit() || !isHeard) return;
    bullet.fell = hexUpper(uid);
    this.note(`target ${target.address} fell`);
  }

  /** For whenever somebody has hung a target elsewhere. */
  notePlaces(): void {
    for (const { id, hardwareUid } of targetsOf(this.tablet.wire.server.world, 'loc_arena')) {
      if (hardwareUid) this.places.set(hardwareUid, (this.places.get(hardwareUid) ?? new Set()).add(id));
    }
  }

  /** The server's rows by the keys of their shots. */
  get rows() {
    return new Map(this.tablet.wire.server.world.shots.map((shot) => [memoryKey(shot.event.payload), shot]));
  }

  /** What the server has not, or has otherwise than it was. */
  faults({
    mayBeLost = () => false,
    mayBeMissed = () => false,
  }: {
    /** Nobody had to read its shot. */
    readonly mayBeLost?: (bullet: Bullet) => boolean;
    /** Nobody had to learn what it hit. */
    readonly mayBeMissed?: (bullet: Bullet) => boolean;
  } = {}): readonly string[] {
    this.notePlaces();
    const { rows } = this;
    const { targetHits } = this.tablet.wire.server.world;
    return this.all.flatMap((bullet) => {
      if (!bullet.key) return [];
      const row = rows.get(bullet.key);
      const name = `${Math.round(bullet.at)} board ${bullet.board}, ${bullet.key}`;
      if (!row) return mayBeLost(bullet) ? [] : [`${name}: not on the server`];
      const hits = targetHits.filter(({ shotClientEventId }) => shotClientEventId === row.event.client_event_id);
      if (hits.length > 1) return [`${name}: ${hits.length} hits`];
      const places = bullet.fell && this.places.get(bullet.fell);
      const isRight = places ? places.has(row.targetId ?? '') : row.targetId === undefined;
      if (isRight || this.isDoubtful(bullet)) return [];
      if (row.targetId === undefined && mayBeMissed(bullet)) return [];
      return [`${name}: ${row.targetId}, not ${[...(places ?? ['any'])]}`];
    });
  }

  /** Another one was fired at the same time, or a target fell by a shot of which nobody can tell. */
  isDoubtful(bullet: Bullet): boolean {
    return this.all.some((other) => {
      if (other === bullet) return false;
      const laterMs = other.at - bullet.at;
      return (
        Math.abs(laterMs) < twinMs ||
        (other.fell && this.isUnheard(bullet, other) && laterMs > 0 && laterMs < longestFallMs)
      );
    });
  }
}

function memoryKey(payload: unknown): string {
  const { firmware_boot_id, firmware_session_id, firmware_event_seq } = { ...(payload as Record<string, unknown>) };
  return `${firmware_boot_id} ${firmware_session_id} ${firmware_event_seq}`;
}
