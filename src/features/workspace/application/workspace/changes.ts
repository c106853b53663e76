import { refusal } from '@/core/api';
import type { Work } from '@/core/async';
import type { WorkspaceContext } from './context';

/** A change of the location and the saving of one exclude each other: both end in the same records. */
export function requireNoChange(context: WorkspaceContext): void {
  if (context.isChangingLocation) {
    throw refusal('location_change_in_progress', 'Дождитесь завершения переключения точки.', 409);
  }
  if (context.updatingLocationId !== undefined) {
    throw refusal('location_update_in_progress', 'Дождитесь сохранения точки.', 409);
  }
}

export async function changingLocation(context: WorkspaceContext, change: Work<void>): Promise<void> {
  requireNoChange(context);
  context.isChangingLocation = true;
  context.notify();
  try {
    await change();
  } finally {
    context.isChangingLocation = false;
    context.notify();
  }
}
