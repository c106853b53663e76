import { logFailure } from '@/core/log';
import { operatorText, showSnack } from '@/core/ui';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import type { DeviceList } from './device-list';

const successMs = 4000;
const errorMs = 6000;

type Shown = Pick<DeviceList, 'state'>;

export function gameErrorMessage(error: unknown): string {
  return operatorText(error, 'Не удалось выполнить игровую команду', { any: true });
}

/** Needs the board of the card: the fleet's own snapshot may name another lane. */
export function gameLaneLabel({ laneNumber, name }: KeloDeviceSnapshot): string {
  return laneNumber === undefined ? `рубеж «${name}»` : `Рубеж ${laneNumber}`;
}

export function showGameMessage({ state }: Shown, text: string, { isError = false } = {}): void {
  if (state.isShown) showSnack(text, { tone: isError ? 'error' : 'info' });
}

/** In the board's card. */
export function showSuccessNotice({ state }: Shown, boardId: string, message: string): void {
  state.showNotice(boardId, { message, tone: 'success' }, successMs);
}

export function showErrorNotice({ state }: Shown, boardId: string, message: string): void {
  state.showNotice(boardId, { message, tone: 'error' }, errorMs);
}

/** A failed game command: in the log, in the board's card after `prefix`, and below. */
export function reportFailure(
  list: Shown,
  { boardId, action, prefix, error }: { boardId: string; action: string; prefix: string; error: unknown },
): void {
  logFailure(`${action} on ${boardId}`, error);
  const text = gameErrorMessage(error);
  showErrorNotice(list, boardId, prefix + text);
  showGameMessage(list, text, { isError: true });
}
