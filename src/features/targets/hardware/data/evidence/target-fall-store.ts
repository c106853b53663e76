/*
 * Keeps a list of falls as one JSON text under a single preferences key. Each write replaces the
 * whole list, so keep must be given all falls that still matter, not just new ones. The text last
 * read or written is remembered, which spares a write when nothing has changed. Failures are
 * logged and not thrown; load then gives an empty list.
 */
import { parseJson } from '@/core/errors';
import { Fields } from '@/core/json';
import { logFailure } from '@/core/log';
import type { OpenPreferences } from '@/platform/ports';
import { evidenceFamily, TimedTargetTransition } from '../../domain';

/**
 * Keeps the falls of a location's targets until it is known which shots caused them: the hub tells of each only once. Like
 * everything about hits it never fails.
 */
export class SharedPreferencesTargetFallStore {
  private readonly key: string;
  private readonly open: OpenPreferences;
  /**
   * Starts as the text of an empty list, so keeping no falls in a fresh store writes nothing.
   */
  private stored = '[]';

  constructor({ scopeKey, open }: { readonly scopeKey: string; readonly open: OpenPreferences }) {
    // ReleasedEvidence reads its falls from a key of the same form.
    this.key = `kelo.target-falls.v1.${scopeKey}`;
    this.open = open;
  }

  async load(): Promise<readonly TimedTargetTransition[]> {
    try {
      const stored = await (await this.open()).get(this.key);
      if (typeof stored !== 'string') return [];
      const falls = parseJson(stored);
      this.stored = stored;
      return Array.isArray(falls) ? falls.map(fallIn) : [];
    } catch (error) {
      logFailure('read the falls of targets', error);
      return [];
    }
  }

  async keep(falls: readonly TimedTargetTransition[]): Promise<void> {
    const text = JSON.stringify(falls);
    if (text === this.stored) return;
    try {
      // Remembered only once set has reported success, so the same falls are tried again at the
      // next keep.
      if (await (await this.open()).set(this.key, text)) this.stored = text;
    } catch (error) {
      logFailure('keep the falls of targets', error);
    }
  }
}

function fallIn(json: unknown): TimedTargetTransition {
  const f = new Fields(json, evidenceFamily, 'fall');
  return new TimedTargetTransition({
    address: f.int('address'),
    sequence: f.int('sequence'),
    raised: f.flag('raised'),
    timeUs: f.real('timeUs'),
    uncertaintyUs: f.real('uncertaintyUs'),
    actuatorDriven: f.flag('actuatorDriven'),
    hubSerial: f.text('hubSerial'),
    hubBootId: f.int('hubBootId'),
    syncId: f.int('syncId'),
    targetLocalUs: f.int('targetLocalUs'),
    targetUid: f.text('targetUid'),
    targetSerial: f.textOpt('targetSerial'),
    firmwareVersion: f.textOpt('firmwareVersion'),
    cabinet: f.intOpt('cabinet'),
    shelf: f.intOpt('shelf'),
    position: f.intOpt('position'),
    journalEpoch: f.intOpt('journalEpoch'),
  });
}
