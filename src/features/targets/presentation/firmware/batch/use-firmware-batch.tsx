/*
 * Watches the hub for firmware it has not offered yet and puts up a dialog for it; the function it
 * returns skips the dialog and installs the batch of one target. The effect runs after each render
 * and looks for a batch once nothing stands in the way. Both paths go through updates.occupy and
 * end in install, which reports the outcome as a snack.
 */
import { useEffect } from 'react';
import { useNotifier } from '@/core/state';
import { openSheet, overlays, showSnack, useAlive, useShown } from '@/core/ui';
import type { TargetHub } from '../../../hardware/application/target-hub';
import type { TargetAccess } from '../../details/opened-target';
import { targetErrorText } from '../../target-error-text';
import { FirmwareUpdatesDialog } from './batch-dialogs';
import { availableBatch, batchOfTarget, type FirmwareBatch, isStillAvailable } from './firmware-batch';
import { HubUpdates } from './hub-updates';

/**
 * Offers new firmware by itself, each release once, while nobody plays and the operator does nothing else. The result
 * updates one target at once.
 */
export function useFirmwareBatch(
  hub: TargetHub,
  access: TargetAccess,
  hasGamesNow: () => boolean,
): (address: number) => void {
  const updates = useNotifier(HubUpdates.of(hub));
  const alive = useAlive();
  const isShown = useShown();
  const isCovered = useNotifier(overlays).list.length > 0;
  const mayStart = () => access.canConfigureNow() && !access.boardFirmwareBusyNow() && !hasGamesNow();

  const offer = async (batch: FirmwareBatch) => {
    // Marked before the dialog opens, so a refusal counts as an offer too.
    updates.markOffered(batch);
    const isWanted = await openSheet<boolean>((close) => (
      <FirmwareUpdatesDialog hub={hub} batch={batch} mayStart={mayStart} onAnswer={close} />
    ));
    // The answer may come long after the question, so everything that allowed the offer is asked
    // again.
    if (isWanted && alive() && mayStart() && isStillAvailable(hub, batch)) await install(batch);
  };
  const install = async (batch: FirmwareBatch) => {
    try {
      const hasSucceeded = await updates.install(batch);
      if (hasSucceeded && alive()) showSnack(successText(batch), { tone: 'success' });
    } catch (error) {
      // Somebody has begun something else in this moment.
      showSnack(targetErrorText(error), { tone: 'error' });
    }
  };

  useEffect(() => {
    // Without a dependency list this runs after each render; these checks keep it from opening a
    // second sheet.
    if (!isShown || isCovered || updates.isBusy || !mayStart()) return;
    const batch = availableBatch(hub, updates.isNew);
    if (batch) updates.occupy(() => offer(batch));
  });

  return (address) => {
    const batch = batchOfTarget(hub, address);
    if (batch && access.canConfigureNow()) updates.occupy(() => install(batch));
  };
}

function successText({ offers: [first, ...others] }: FirmwareBatch): string {
  // One offer with an address gets the text for a target; a single hub offer, having no address,
  // gets the general one.
  const isOneTarget = others.length === 0 && first?.address !== undefined;
  return isOneTarget ? 'Прошивка мишени обновлена и проверена' : 'Все прошивки обновлены и проверены';
}
