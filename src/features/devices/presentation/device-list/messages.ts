import type { RangeApiException } from '@/core/api';
import { logFailure } from '@/core/log';
import { operatorText, showSnack } from '@/core/ui';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import type { RangeServerGame } from '@/features/range/domain';
import type { BleId } from '@/platform/ports';
import { spokenLane } from '../card/game-control';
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

interface MessageOptions {
  readonly isError?: boolean;
  readonly about?: KeloDeviceSnapshot;
}

export function showGameMessage({ state }: Shown, text: string, { isError, about }: MessageOptions = {}): void {
  if (state.isShown) showSnack(text, { tone: isError ? 'error' : 'info', about: about && spokenLane(about) });
}

/** In the board's card. */
export function showSuccessNotice({ state }: Shown, boardId: BleId, message: string): void {
  state.showNotice(boardId, { message, tone: 'success' }, successMs);
}

function showErrorNotice({ state }: Shown, boardId: BleId, message: string): void {
  state.showNotice(boardId, { message, tone: 'error' }, errorMs);
}

/** A failed game command: in the log, in the board's card after `prefix`, and below. */
export function reportFailure(
  list: Shown,
  { board, action, prefix, error }: { board: KeloDeviceSnapshot; action: string; prefix: string; error: unknown },
): void {
  logFailure(`${action} on ${board.id}`, error);
  const text = gameErrorMessage(error);
  showErrorNotice(list, board.id, prefix + text);
  showGameMessage(list, text, { isError: true, about: board });
}

/** Its money is in doubt, and the server keeps its lanes from the next duel. */
export function tellRefusedEnd({ title }: RangeServerGame): void {
  const game = title ? `игры «${title}»` : 'игры';
  showSnack(`Сервер не принял завершение ${game}. Сообщите администратору.`, { tone: 'error' });
}

/** Somebody has set a price that nobody will pay. */
export function tellRefusedEdits({ message }: RangeApiException): void {
  showSnack(`Сервер не принял изменения игр, действует его список. ${message}`, { tone: 'error' });
}
