import type { Instant } from '@/core/time/instant';
import type { Letter, TimedTargetTransition } from '../../domain';
import { stateRecord, stateWord } from './hit-records';
import type { RecordedTargets } from './recorded-targets';

/** Movements of targets that the structure does not know may become known. So many of them are kept. */
const mostUnknown = 1024;

/** How the targets moved, in the words of the server. */
export class Movements {
  private readonly serverTime: (runningUs: number) => Instant | undefined;
  private readonly lastStates = new Map<string, string>();
  private unknown: TimedTargetTransition[] = [];

  constructor(serverTime: (runningUs: number) => Instant | undefined) {
    this.serverTime = serverTime;
  }

  /** What cannot be told yet is kept for the next time. Gives what can be told, and of which movements it tells. */
  describe(movements: readonly TimedTargetTransition[], targets: RecordedTargets | undefined) {
    const letters: Letter[] = [];
    const told: string[] = [];
    const waiting: TimedTargetTransition[] = [];
    for (const movement of [...this.unknown, ...movements]) {
      const { provenanceKey } = movement;
      if (provenanceKey === undefined) continue;
      const letter = targets && this.letterOf(movement, targets);
      if (letter) {
        letters.push(letter);
        told.push(provenanceKey);
      } else {
        waiting.push(movement);
      }
    }
    this.unknown = waiting.slice(-mostUnknown);
    return { letters, told };
  }

  private letterOf(movement: TimedTargetTransition, targets: RecordedTargets): Letter | undefined {
    const target = targets.find(movement);
    const at = this.serverTime(movement.timeUs);
    if (!target || at === undefined) return undefined;
    const known = target.mechanicalState === 'unknown' ? '' : target.mechanicalState;
    const previousValue = this.lastStates.get(target.id) ?? known;
    this.lastStates.set(target.id, stateWord(movement));
    return { kind: 'movement', event: stateRecord(movement, at, { id: target.id, previousValue }) };
  }
}
