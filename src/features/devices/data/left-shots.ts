import { SerialQueue } from '@/core/async';
import { parseJson, StorageFullError } from '@/core/errors';
import { logFailure } from '@/core/log';
import {
  type KeloSourceShotCapture,
  type KeloSourceShotEvent,
  readSourceShot,
  writeSourceShot,
} from '@/features/devices/domain';
import type { OpenPreferences } from '@/platform/ports';

const prefix = 'kelo.left_shots.v1.';
/** Of one board. Most belong to games that have ended, and nobody asks for them. */
const keptSessions = 8;

type Session = readonly KeloSourceShotEvent[];

/**
 * What boards still had in memory when their next game began. The game that it belongs to may be another person's, who
 * comes back for it later.
 */
export class LeftShots {
  private readonly openPreferences: OpenPreferences;
  private readonly writes = new SerialQueue();

  constructor(openPreferences: OpenPreferences) {
    this.openPreferences = openPreferences;
  }

  async of({ deviceIdentity, sessionKey }: KeloSourceShotCapture): Promise<Session> {
    const sessions = await this.read(deviceIdentity);
    return sessions.find(([first]) => first?.sessionKey === sessionKey) ?? [];
  }

  /** Fails unless they are on disk: the board is about to forget them. */
  async keep(shots: Session): Promise<void> {
    const [first] = shots;
    if (!first) return;
    await this.writes.run(async () => {
      const others = (await this.read(first.deviceIdentity)).filter(
        ([other]) => other?.sessionKey !== first.sessionKey,
      );
      const sessions = [...others, shots].slice(-keptSessions);
      const text = JSON.stringify(sessions.map((session) => session.map(writeSourceShot)));
      const preferences = await this.openPreferences();
      if (!(await preferences.set(prefix + first.deviceIdentity, text))) throw new StorageFullError();
    });
  }

  private async read(deviceIdentity: string): Promise<readonly Session[]> {
    const text = await (await this.openPreferences()).get(prefix + deviceIdentity);
    if (typeof text !== 'string') return [];
    try {
      return (parseJson(text) as readonly (readonly unknown[])[]).map((session) => session.map(readSourceShot));
    } catch (error) {
      logFailure('decode the shots that were left on a board', error);
      return [];
    }
  }
}
