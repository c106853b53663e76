import { kept, record } from '@/core/record';
import { halfWidthOf, type TimeSpan } from '@/core/time/device-clock';

/**
 * A tablet may speak with a device every 50 ms only. That leaves a moment of the device in doubt by half of it, and by a
 * third more on a bad day. The rest must not cost a hit: the pairing can bear so much.
 */
const bearableUs = 24_000;
const slowestRadioUs = 36_000;

/** Half the width of the span, as the pairing takes it. */
export function doubtOf(span: TimeSpan): number {
  const doubtUs = halfWidthOf(span);
  return doubtUs > bearableUs && doubtUs <= slowestRadioUs ? bearableUs : doubtUs;
}

const shot = {
  deviceIdentity: kept<string>(),
  bootId: kept<string>(),
  sessionId: kept<number>(),
  sequence: kept<number>(),
  /** By the console's running clock, as everything that is compared here. */
  timeUs: kept<number>(),
  /** Half the width of the span in which it fell; infinite when its clock cannot be trusted. */
  uncertaintyUs: kept<number>(),
};

/** A board's shot. */
export class TimedShot extends record(shot) {
  get bootIdKey(): string {
    return this.bootId.toUpperCase();
  }

  /** The same as that of the event the board reported. */
  get captureKey(): string {
    return `${this.deviceIdentity}:${this.bootIdKey}:${this.sessionId}:${this.sequence}`;
  }
}

const transition = {
  address: kept<number>(),
  sequence: kept<number>(),
  raised: kept<boolean>(),
  timeUs: kept<number>(),
  uncertaintyUs: kept<number>(),
  /** The target's motor moved it, no bullet. */
  actuatorDriven: kept<boolean>(),
  hubSerial: kept<string | undefined>(),
  hubBootId: kept<number | undefined>(),
  /** By the hub's clock, which begins anew when the hub does. */
  hubTimeUs: kept<number | undefined>(),
  syncId: kept<number>(),
  targetLocalUs: kept<number>(),
  targetUid: kept<string | undefined>(),
  /** Of the server, by the structure of that time: somebody may hang the target elsewhere since. */
  targetId: kept<string | undefined>(),
  targetSerial: kept<string | undefined>(),
  firmwareVersion: kept<string | undefined>(),
  cabinet: kept<number | undefined>(),
  shelf: kept<number | undefined>(),
  position: kept<number | undefined>(),
  /** Only in the newer form of the hub's journal. */
  journalEpoch: kept<number | undefined>(),
};

/** A target that rose or fell, from the hub's journal. */
export class TimedTargetTransition extends record(transition) {
  get isHitEligible(): boolean {
    return !this.raised && !this.actuatorDriven;
  }

  /** Names the transition however often and after whatever restart the journal is read; none while its origin is unknown. */
  get provenanceKey(): string | undefined {
    const { hubSerial, hubBootId, targetUid, journalEpoch, sequence } = this;
    if (hubSerial === undefined || hubBootId === undefined || targetUid === undefined) return undefined;
    if (journalEpoch !== undefined) return `${targetUid}:${journalEpoch}:${sequence}`;
    const reading = [this.syncId, sequence, this.targetLocalUs, this.raised].join(':');
    return `${hubSerial}:${hubBootId}:${targetUid}:legacy:${reading}`;
  }
}
