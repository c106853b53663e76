/*
 * Supplies the work behind the sign-in with its dialogs, notices and update sheet, so that
 * RangeWork receives them as arguments. The application runtime calls the function after loading
 * it and keeps the one result.
 */
import { showBlePairingCompletedDialog } from '@/core/bluetooth/pairing-dialog';
import { showSnack } from '@/core/ui';
import { showRangeAppUpdateSheet } from '@/features/shell/presentation/update/update-sheets';
import { targetsLeavingNotice } from '@/features/targets/presentation/hub/leaving-notice';
import { type BeginWork, RangeWork } from './range-work';

export const beginWork: BeginWork = (platform, session) =>
  new RangeWork(platform, session, {
    showPairingNotice: showBlePairingCompletedDialog,
    leavingNotice: targetsLeavingNotice,
    update: {
      ask: showRangeAppUpdateSheet,
      tellFailure: () => showSnack('Не удалось открыть страницу обновления', { tone: 'error' }),
    },
  });
