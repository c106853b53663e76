import type { KeloLimitsSnapshot } from '@/features/devices/domain';
import { unlimited } from '@/features/devices/domain';
import type { BoardConnection } from '@/platform/board-connection';

/** Brings together what a board reports of its counters by itself and what it answers when asked. */
export class LimitsFollower {
  /** The console writes limits: a lower counter is no shot now. */
  writing = false;
  private reports = 0;
  private latest: KeloLimitsSnapshot | undefined;
  private knownShots: number | undefined;

  /** Gives the counter before the shot when the report tells of one. */
  report(limits: KeloLimitsSnapshot): number | undefined {
    const before = this.knownShots;
    this.reports += 1;
    this.latest = limits;
    this.knownShots = limits.shots;
    const blocked = limits.shots === 0 && limits.timeSeconds === 0;
    if (this.writing || blocked || before === undefined || before === unlimited) return undefined;
    return limits.shots < before ? before : undefined;
  }

  /** A report that overtook the answer is the newer one, and between two writes counters only fall. */
  async read(connection: BoardConnection, withinMs?: number) {
    const reportsBefore = this.reports;
    const answer = await connection.readLimits(withinMs);
    const newer = this.reports === reportsBefore ? answer : (this.latest ?? answer);
    const limits: KeloLimitsSnapshot = {
      shots: Math.min(answer.shots, newer.shots),
      timeSeconds: Math.min(answer.timeSeconds, newer.timeSeconds),
    };
    this.knownShots = limits.shots;
    return { limits, initialShots: answer.initialShots };
  }
}
