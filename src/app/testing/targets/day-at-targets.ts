import { afterEach, beforeEach } from 'vitest';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { until } from '@/features/devices/testing/simulated-fleet';
import { WholeConsole } from '../whole-console';

type Result = readonly [board: string, target: string | undefined];

/** What the server knows of `fireDuel`. */
export const duelAtThreeTargets: readonly Result[] = [
  ['dev_1', 'tgt_1_1_1'],
  ['dev_2', 'tgt_1_1_2'],
  ['dev_1', 'tgt_1_1_3'],
  ['dev_2', undefined],
];

/** A console and the range's hub, and what the server learns of the shots. */
export class DayAtTargets {
  readonly tablet: WholeConsole;
  private readonly shotsBefore: number;

  private constructor(tablet: WholeConsole) {
    this.tablet = tablet;
    this.shotsBefore = tablet.wire.server.world.shots.length;
  }

  private static async begin(): Promise<DayAtTargets> {
    const tablet = await WholeConsole.signedIn();
    await tablet.withHub();
    return new DayAtTargets(tablet);
  }

  /** A day of its own for each test of the file, in faked time. */
  static forEachTest(begun: (day: DayAtTargets) => void): void {
    let day: DayAtTargets;
    withFakeTime();
    beforeEach(async () => {
      day = await DayAtTargets.begin();
      begun(day);
    });
    afterEach(() => day.end());
  }

  async end(): Promise<void> {
    await this.tablet.end();
    this.tablet.hub?.switchPower(false);
  }

  /** Two shots of each player. */
  async fireDuel(between = async () => {}): Promise<void> {
    await this.tablet.shoot(1, 1);
    await this.tablet.shoot(2, 2);
    await between();
    await this.tablet.shoot(1, 3);
    await this.tablet.shoot(2);
  }

  /** Of every shot of the day. */
  get results(): readonly Result[] {
    const { shots } = this.tablet.wire.server.world;
    return shots
      .slice(this.shotsBefore)
      .sort((a, b) => a.shotAt - b.shotAt)
      .map(({ event, targetId }) => [String(event.device_id), targetId] as const);
  }

  async settled(hits: number): Promise<void> {
    await until(() => this.results.filter(([, target]) => target !== undefined).length === hits, `${hits} hits`);
  }
}
