import { RangeApiException } from '@/core/api';
import type { Work } from '@/core/async';
import type { WorkspaceContext } from './context';

/** A change of the location and the saving of one exclude each other: both end in the same records. */
export function requireNoChange(context: WorkspaceContext): void {
  if (context.isChangingLocation) {
    throw conflict('location_change_in_progress', 'Дождитесь завершения переключения точки.');
  }
  if (context.updatingLocationId !== undefined) {
    throw conflict('location_update_in_progress', 'Дождитесь сохранения точки.');
  }
}

function conflict(code: string, message: string): RangeApiException {
  return new RangeApiException({ code, message, statusCode: 409 });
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
