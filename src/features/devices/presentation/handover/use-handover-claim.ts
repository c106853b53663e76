/*
 * Sends handover claims for a form and keeps its state: busy while the server decides, then either
 * the accepted device goes to onAccepted or the error becomes a refusal to show.
 */
import { useRef, useState } from 'react';
import { logFailure } from '@/core/log';
import { useAlive } from '@/core/ui';
import type { RangeDeviceHandoverClaim, RangeDeviceRecord } from '@/features/range/domain';
import { type ClaimRefusal, claimRefusal } from './handover-claim';

export type AcceptHandover = (claim: RangeDeviceHandoverClaim) => Promise<RangeDeviceRecord>;

/** One claim at a time goes to the server, and none after a final refusal. */
export function useHandoverClaim(accept: AcceptHandover, onAccepted: (device: RangeDeviceRecord) => void) {
  const isAlive = useAlive();
  // A ref changes at once, while isBusy waits for the next render and would let a quick second tap
  // through.
  const isSubmitting = useRef(false);
  const [isBusy, setBusy] = useState(false);
  const [refusal, setRefusal] = useState<ClaimRefusal>();
  const submit = async (claim: () => RangeDeviceHandoverClaim) => {
    if (isSubmitting.current || refusal?.isFinal) return;
    isSubmitting.current = true;
    setBusy(true);
    setRefusal(undefined);
    try {
      // The claim is built inside the try, so a failure to build it also ends as a refusal.
      onAccepted(await accept(claim()));
    } catch (error) {
      logFailure('accept a device handover', error);
      if (isAlive()) setRefusal(claimRefusal(error));
    } finally {
      isSubmitting.current = false;
      if (isAlive()) setBusy(false);
    }
  };
  return { isBusy, refusal, submit };
}
