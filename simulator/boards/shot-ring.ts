import type { BufferedShot } from '@/platform/board-connection';

type KeptShot = Omit<BufferedShot, 'bootId'>;

interface Session {
  readonly id: number;
  active: boolean;
  newestSequence: number;
}

/** The last shots of one session, in memory that a restart loses. */
export class ShotRing {
  private session?: Session;
  private shots: KeptShot[] = [];
  private size = 256;

  get capacity(): number {
    return this.size;
  }

  /** A smaller ring forgets its oldest shots at once. */
  set capacity(size: number) {
    this.size = size;
    this.shots = this.shots.slice(-size);
  }

  get state() {
    return {
      sessionId: this.session?.id ?? null,
      active: this.session?.active ?? false,
      oldestSequence: this.shots[0]?.sequence ?? 0,
      newestSequence: this.session?.newestSequence ?? 0,
    };
  }

  open(id: number): void {
    this.session = { id, active: true, newestSequence: 0 };
    this.shots = [];
  }

  /** The shots stay readable. */
  end(): void {
    if (this.session) this.session.active = false;
  }

  forget(): void {
    this.session = undefined;
    this.shots = [];
  }

  add(shot: Omit<KeptShot, 'sequence'>): void {
    if (!this.session?.active) return;
    this.session.newestSequence += 1;
    this.shots = [...this.shots, { sequence: this.session.newestSequence, ...shot }].slice(-this.size);
  }

  /** Undefined when the session is not the one that is kept. */
  read(sessionId: number, fromSequence: number): readonly KeptShot[] | undefined {
    if (this.session?.id !== sessionId) return undefined;
    return this.shots.filter(({ sequence }) => sequence >= fromSequence);
  }
}
