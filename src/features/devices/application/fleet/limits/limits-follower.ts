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
  private readOver: BoardConnection | undefined;
  private isSilent = false;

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

  /**
   * What the board has counted out of reach: once it is blocked it tells that no more. Nothing when it was read over this
   * link already. One that keeps silent is blocked over the next link without being asked.
   */
  async readUnheard(connection: BoardConnection): Promise<KeloLimitsSnapshot | undefined> {
    const { isSilent } = this;
    if (this.readOver === connection) return undefined;
    this.isSilent = !isSilent;
    if (isSilent) return undefined;
    const { limits } = await this.read(connection, connection.patienceMs);
    return limits;
  }

  /** A report that overtook the answer is the newer one, and between two writes counters only fall. */
  async read(connection: BoardConnection, withinMs?: number) {
    const reportsBefore = this.reports;
    const answer = await connection.readLimits(withinMs);
    this.readOver = connection;
    this.isSilent = false;
    const newer = this.reports === reportsBefore ? answer : (this.latest ?? answer);
    const limits: KeloLimitsSnapshot = {
      shots: Math.min(answer.shots, newer.shots),
      timeSeconds: Math.min(answer.timeSeconds, newer.timeSeconds),
    };
    this.knownShots = limits.shots;
    return { limits, initialShots: answer.initialShots };
  }
}
