/*
 * Lists the boards whose place the server has not yet accepted and offers to tell it again. The
 * list lives in the places object, which redraws the notice when it changes; here just the busy
 * state of the button is kept. Boards are grouped by the reason of their failure, so a reason
 * shared by several is written once with all their addresses.
 */
import Alert from '@mui/material/Alert';
import Button from '@mui/material/Button';
import { useState } from 'react';
import { useNotifier } from '@/core/state';
import { showSnack, useAlive } from '@/core/ui';
import type { UntoldBoard, UntoldPlaces } from '../../application/untold-places';
import { untoldReason } from '../target-error-text';

interface UntoldPlacesNoticeProps {
  readonly places: Pick<UntoldPlaces, 'open' | 'tell' | 'listen' | 'version'>;
  readonly canConfigure: boolean;
}

/** Boards that know their place while the server does not yet. It stands until both agree. */
export function UntoldPlacesNotice({ places, canConfigure }: UntoldPlacesNoticeProps) {
  const { open } = useNotifier(places);
  const alive = useAlive();
  const [isBusy, setBusy] = useState(false);
  // Stands after the hooks, since React needs them called in the same order at every render.
  if (open.length === 0) return null;
  const retry = async () => {
    setBusy(true);
    await places.tell();
    if (!alive()) return;
    setBusy(false);
    // Asks `places.open` afresh: the `open` above belongs to the render in which the button was
    // pressed and still has the boards that were told since.
    if (places.open.length === 0) showSnack('Серверная привязка обновлена', { tone: 'success' });
  };
  return (
    <Alert
      data-testid="targets-unrecorded"
      severity="error"
      variant="outlined"
      sx={{ m: 1, flex: 'none' }}
      action={
        canConfigure && (
          <Button color="inherit" size="small" disabled={isBusy} onClick={() => void retry()}>
            Повторить
          </Button>
        )
      }
    >
      {[...new Set(open.map(reasonOf))].map((reason) => (
        <div key={reason}>
          {noticeOf(
            open.filter((board) => reasonOf(board) === reason).map(({ address }) => address),
            reason,
          )}
        </div>
      ))}
    </Alert>
  );
}

/**
 * A board without a recorded failure has simply not been told yet. Such boards form a group of
 * their own, for which `noticeOf` speaks of waiting and not of an unfinished binding.
 */
function reasonOf({ failure }: UntoldBoard): string {
  return failure === undefined ? '' : untoldReason(failure);
}

function noticeOf(addresses: readonly number[], reason: string): string {
  const which = addresses.map((address) => `№${address}`).join(', ');
  if (reason === '') {
    return `Размещение или адрес менялись: RS-485 ${which}. Сервер узнает об этом, когда он, Target Hub и мишень будут на связи.`;
  }
  const written = addresses.length === 1 ? 'Мишень уже записана' : 'Мишени уже записаны';
  return `${written} во Flash по RS-485 ${which}, но серверная привязка не завершена. ${reason}`;
}
