import { useState } from 'react';
import { useAlive } from './hooks';
import { operatorText } from './operator-text';
import { useOverlay } from './overlays/overlay-host';

export interface Saving {
  /** Saves; the sheet or dialog closes with true only after success, and stays locked meanwhile. */
  readonly onSave: () => Promise<unknown>;
  /** What the operator reads of a failure. */
  readonly errorText?: (error: unknown) => string;
}

/** The life of a form that saves by itself and shows the failure inside. */
export function useSaving({ onSave, errorText }: Saving) {
  const overlay = useOverlay();
  const alive = useAlive();
  const [busy, setBusy] = useState(false);
  const [error, setError] = useState<string>();
  const save = async () => {
    if (busy) return;
    setBusy(true);
    setError(undefined);
    try {
      await onSave();
      if (alive()) overlay?.close(true);
    } catch (failure) {
      if (alive()) setError(errorText?.(failure) ?? operatorText(failure, 'Не удалось сохранить.', { state: true }));
    } finally {
      if (alive()) setBusy(false);
    }
  };
  return { busy, error, save, forgetError: () => setError(undefined) };
}
