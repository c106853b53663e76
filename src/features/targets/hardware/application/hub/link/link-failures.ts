/*
 * Sorts errors by their class into those that an operator has to mend and those that count as a
 * fault of the link. An error of neither kind gets false from both.
 */
import { type BlePairingRecoveryReason, BlePairingRecoveryRequiredException } from '@/core/bluetooth/pairing';
import { FormatError, TimeoutError } from '@/core/errors';
import { GattError } from '@/platform/ports';
import { TargetHubChoiceException } from '../../../domain';

/**
 * Being a full `Record`, it does not compile until each new reason is decided here.
 */
const stopsSearch: Readonly<Record<BlePairingRecoveryReason, boolean>> = {
  phoneBondMissing: true,
  pairingRequestFailed: true,
  securityVerificationFailed: false,
};

/** Only the operator can mend it. */
export function needsOperator(reason: unknown): boolean {
  if (reason instanceof BlePairingRecoveryRequiredException) return stopsSearch[reason.issue.reason];
  return reason instanceof TargetHubChoiceException;
}

/** The hub does not answer, or answers nonsense. */
export function isLinkFault(error: unknown): boolean {
  return error instanceof TimeoutError || error instanceof FormatError || error instanceof GattError;
}
