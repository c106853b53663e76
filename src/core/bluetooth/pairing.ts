import type { BleId } from '@/platform/ports';
/** What a device tells of its pairing with this phone. */
export class BlePairingStatus {
  /** The device holds the keys of an earlier pairing. */
  readonly bonded: boolean;
  readonly pairedInThisConnection: boolean;
  readonly encrypted: boolean;

  private constructor(flags: number) {
    this.bonded = (flags & 1) !== 0;
    this.pairedInThisConnection = (flags & 2) !== 0;
    this.encrypted = (flags & 4) !== 0;
  }

  static tryParse(bytes: Uint8Array): BlePairingStatus | undefined {
    const [format, flags] = bytes;
    return format === 2 && flags !== undefined ? new BlePairingStatus(flags) : undefined;
  }
}

export type BlePairingDeviceKind = 'palvex' | 'targetHub';

export interface BlePairingCompleted {
  readonly remoteId: BleId;
  readonly displayName: string;
  readonly kind: BlePairingDeviceKind;
}

export type BlePairingRecoveryReason = 'phoneBondMissing' | 'pairingRequestFailed' | 'securityVerificationFailed';

export interface BlePairingRecoveryIssue {
  readonly remoteId: BleId;
  readonly reason: BlePairingRecoveryReason;
}

/** Pairing failed and needs the operator. */
export class BlePairingRecoveryRequiredException extends Error {
  override readonly name = 'BlePairingRecoveryRequiredException';
  readonly issue: BlePairingRecoveryIssue;

  constructor(issue: BlePairingRecoveryIssue) {
    super(`Pairing with ${issue.remoteId} needs the operator: ${issue.reason}`);
    this.issue = issue;
  }
}

/** The link has to be built again, for example after a stale bond was removed. */
export class BlePairingReconnectRequiredException extends Error {
  override readonly name = 'BlePairingReconnectRequiredException';

  constructor(remoteId: BleId) {
    super(`Pairing with ${remoteId} needs a new connection.`);
  }
}
