import { useEffect, useRef } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { openSheet, overlays, showSnack, useAlive, useShown } from '@/core/ui';
import type { TargetHub } from '../../../hardware/application/target-hub';
import type { TargetAccess } from '../../details/opened-target';
import { BatchProgressDialog, FirmwareUpdatesDialog } from './batch-dialogs';
import { BatchProgress } from './batch-progress';
import { availableBatch, batchOfTarget, type FirmwareBatch, isStillAvailable } from './firmware-batch';
import { installBatch } from './install-batch';

/** Hubs with a question or a batch under way: it goes on when its screen is left, and another screen begins no second. */
const occupied = new WeakSet<TargetHub>();

/**
 * Offers new firmware by itself, each set of updates once, while nobody plays and the operator does nothing else. The
 * result updates one target at once.
 */
export function useFirmwareBatch(
  hub: TargetHub,
  access: TargetAccess,
  hasGamesNow: () => boolean,
): (address: number) => void {
  const offered = useRef<{ readonly hub: TargetHub; readonly signature: string | undefined }>(undefined);
  const alive = useAlive();
  const isShown = useShown();
  const isCovered = useNotifier(overlays).list.length > 0;
  const mayStart = () => access.canConfigureNow() && !access.boardFirmwareBusyNow() && !hasGamesNow();

  const offer = async (batch: FirmwareBatch) => {
    offered.current = { hub, signature: batch.signature };
    const isWanted = await openSheet<boolean>((close) => (
      <FirmwareUpdatesDialog hub={hub} batch={batch} mayStart={mayStart} onAnswer={close} />
    ));
    if (isWanted && alive() && mayStart() && isStillAvailable(hub, batch)) await install(batch);
  };
  const install = async (batch: FirmwareBatch) => {
    const hasSucceeded = await runBatch(hub, batch, () => {
      // What is left after a failure is not offered again at once.
      offered.current = { hub, signature: availableBatch(hub)?.signature };
    });
    if (hasSucceeded && alive()) showSnack(successText(batch), { tone: 'success' });
  };

  useEffect(() => {
    if (!isShown || isCovered || occupied.has(hub) || !mayStart()) return;
    const batch = availableBatch(hub);
    if (!batch || (offered.current?.hub === hub && offered.current.signature === batch.signature)) return;
    occupy(hub, () => offer(batch));
  });

  return (address) => {
    const batch = batchOfTarget(hub, address);
    if (batch && !occupied.has(hub) && access.canConfigureNow()) occupy(hub, () => install(batch));
  };
}

function occupy(hub: TargetHub, work: () => Promise<void>): void {
  occupied.add(hub);
  unawaited(
    work().finally(() => occupied.delete(hub)),
    'update the firmware of targets',
  );
}

/** Ends when the operator has closed the result. */
async function runBatch(hub: TargetHub, batch: FirmwareBatch, onInstalled: () => void): Promise<boolean> {
  const progress = new BatchProgress(hub, batch.offers);
  const closed = openSheet((close) => <BatchProgressDialog hub={hub} progress={progress} onClose={close} />);
  await installBatch(hub, batch, progress);
  onInstalled();
  await closed;
  progress.dispose();
  return progress.failures.length === 0;
}

function successText({ offers: [first, ...others] }: FirmwareBatch): string {
  const isOneTarget = others.length === 0 && first?.address !== undefined;
  return isOneTarget ? 'Прошивка мишени обновлена и проверена' : 'Все прошивки обновлены и проверены';
}
