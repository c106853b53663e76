export interface TimedShotInit {
  readonly deviceIdentity: string;
  readonly bootId: string;
  readonly sessionId: number;
  readonly sequence: number;
  readonly timeUs: number;
  /** Half the width of the span in which it fell; infinite when its clock cannot be trusted. */
  readonly uncertaintyUs: number;
}

/** A board's shot on the time line. */
export class TimedShot implements TimedShotInit {
  readonly deviceIdentity: string;
  readonly bootId: string;
  readonly sessionId: number;
  readonly sequence: number;
  readonly timeUs: number;
  readonly uncertaintyUs: number;

  constructor(init: TimedShotInit) {
    this.deviceIdentity = init.deviceIdentity;
    this.bootId = init.bootId;
    this.sessionId = init.sessionId;
    this.sequence = init.sequence;
    this.timeUs = init.timeUs;
    this.uncertaintyUs = init.uncertaintyUs;
  }

  get bootIdKey(): string {
    return this.bootId.toUpperCase();
  }

  /** The same as that of the event the board reported. */
  get captureKey(): string {
    return `${this.deviceIdentity}:${this.bootIdKey}:${this.sessionId}:${this.sequence}`;
  }
}

export interface TimedTargetTransitionInit {
  readonly address: number;
  readonly sequence: number;
  readonly raised: boolean;
  readonly timeUs: number;
  readonly uncertaintyUs: number;
  /** The target's motor moved it, no bullet. */
  readonly actuatorDriven: boolean;
  readonly hubSerial?: string | undefined;
  readonly hubBootId?: number | undefined;
  readonly syncId: number;
  readonly targetLocalUs: number;
  readonly targetUid?: string | undefined;
  readonly targetSerial?: string | undefined;
  readonly firmwareVersion?: string | undefined;
  readonly cabinet?: number | undefined;
  readonly shelf?: number | undefined;
  readonly position?: number | undefined;
  /** Only in the newer form of the hub's journal. */
  readonly journalEpoch?: number | undefined;
}

/** A target that rose or fell, from the hub's journal, on the time line. */
export class TimedTargetTransition implements TimedTargetTransitionInit {
  readonly address: number;
  readonly sequence: number;
  readonly raised: boolean;
  readonly timeUs: number;
  readonly uncertaintyUs: number;
  readonly actuatorDriven: boolean;
  readonly hubSerial: string | undefined;
  readonly hubBootId: number | undefined;
  readonly syncId: number;
  readonly targetLocalUs: number;
  readonly targetUid: string | undefined;
  readonly targetSerial: string | undefined;
  readonly firmwareVersion: string | undefined;
  readonly cabinet: number | undefined;
  readonly shelf: number | undefined;
  readonly position: number | undefined;
  readonly journalEpoch: number | undefined;

  constructor(init: TimedTargetTransitionInit) {
    this.address = init.address;
    this.sequence = init.sequence;
    this.raised = init.raised;
    this.timeUs = init.timeUs;
    this.uncertaintyUs = init.uncertaintyUs;
    this.actuatorDriven = init.actuatorDriven;
    this.hubSerial = init.hubSerial;
    this.hubBootId = init.hubBootId;
    this.syncId = init.syncId;
    this.targetLocalUs = init.targetLocalUs;
    this.targetUid = init.targetUid;
    this.targetSerial = init.targetSerial;
    this.firmwareVersion = init.firmwareVersion;
    this.cabinet = init.cabinet;
    this.shelf = init.shelf;
    this.position = init.position;
    this.journalEpoch = init.journalEpoch;
  }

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
