import type { StatusTone } from '@/core/theme/app-theme';
import {
  isConfirmedZero,
  isConnected,
  isUpdating,
  isZeroInDoubt,
  pausedElsewhereText,
  playedElsewhereText,
} from '@/features/devices/domain';
import type { CompactDeviceCardProps, CompactGameAction } from './card-inputs';
import { gameBlockedText, isPlayBlocked } from './game-control';

/** The one line under a board that says what matters most now. */
export interface LaneStatus {
  readonly slot: string;
  readonly testId: string;
  readonly tone: StatusTone;
  readonly message: string;
  readonly detail?: string;
  /** Read aloud before the message. */
  readonly spokenBefore?: string;
  /** The end of the message that changes every second: nobody wants to be read that. */
  readonly ticking?: string;
  readonly isBusy?: boolean;
  readonly progress?: number;
  readonly action?: { readonly label: string; readonly run: () => void };
}

export type InlineStatus = LaneStatus | 'firmware' | undefined;

/** The first one that has something to say is shown. */
const rules: readonly ((card: CompactDeviceCardProps) => InlineStatus)[] = [
  pairing,
  ({ device }) => (isUpdating(device) ? 'firmware' : undefined),
  // A live gun has its Stop, whatever game of this console waits for it.
  elsewhere,
  lastingStop,
  stopOutstanding,
  hardwareRecovery,
  countdown,
  gameAction,
  correction,
  ({ device }) => (device.firmwareUpdate.phase === 'failed' ? 'firmware' : undefined),
  (card) => (card.notice?.tone === 'error' ? transient(card) : undefined),
  gameFailure,
  binding,
  limitsFirmware,
  safetyStop,
  paused,
  transient,
  // News, while the reason below may be as old as the person's role.
  ({ device }) => (isFirmwareNews(device.firmwareUpdate) ? 'firmware' : undefined),
  playBlocked,
  away,
  battery,
];

export function inlineStatus(card: CompactDeviceCardProps): InlineStatus {
  for (const rule of rules) {
    const status = rule(card);
    if (status) return status;
  }
  return undefined;
}

function isFirmwareNews({ phase }: CompactDeviceCardProps['device']['firmwareUpdate']): boolean {
  return phase === 'success' || phase === 'handedOver';
}

/** Until somebody has helped, the board does not come back. */
function pairing({ device, onRetryPairing }: CompactDeviceCardProps): InlineStatus {
  if (!onRetryPairing) return undefined;
  return {
    slot: 'pairing',
    testId: `retry-pairing-${device.id}`,
    tone: 'warning',
    message: device.statusText ?? 'Сопряжение не завершено',
    action: { label: 'Повторить', run: onRetryPairing },
  };
}

/** Whoever has stopped a game wants to know one thing: whether its gun can still fire. */
function lastingStop({ pendingAction, stopDelay, device }: CompactDeviceCardProps): InlineStatus {
  if (pendingAction !== 'stopping' || (isConnected(device) && !stopDelay)) return undefined;
  if (!isConfirmedZero(device)) {
    return { ...command, tone: 'error', message: 'Остановка ещё не подтверждена', detail: mayFire };
  }
  if (stopDelay !== 'hangs') {
    return { ...command, tone: 'info', message: 'Оружие заблокировано · считываем последние выстрелы…' };
  }
  const detail = 'Если не пройдёт, перезапустите приложение';
  return { ...command, tone: 'warning', message: 'Оружие заблокировано, итог не сохранён', detail };
}

const mayFire = 'Оружие может стрелять · ждём ответа платы';
const command = { slot: 'game-action', testId: 'lane-game-action-status', isBusy: true } as const;

/** Nobody may take the lane for a stopped one: for all that is known its gun keeps its limits until it is in reach. */
function stopOutstanding({ awaitsStop, device }: CompactDeviceCardProps): InlineStatus {
  if (!awaitsStop) return undefined;
  const outstanding = { slot: 'stop-outstanding', testId: 'lane-stop-outstanding-status' };
  if (isConfirmedZero(device)) {
    const detail = 'Последние выстрелы допишем, когда она появится';
    return { ...outstanding, tone: 'warning', message: 'Оружие заблокировано · нет связи', detail };
  }
  return {
    ...outstanding,
    tone: 'error',
    message: 'Остановка не подтверждена · нет связи',
    detail: 'Может стрелять · остановим, как появится',
  };
}

/** A gun that may still fire, and no Stop reaches it: of all lanes this one needs somebody. */
export function isOutOfReach({
  device,
  awaitsStop,
  awaitingHardwareRecovery,
  gamePaused,
}: CompactDeviceCardProps): boolean {
  const hasNoShots = device.limits?.shots === 0 && !isZeroInDoubt(device);
  if (isConnected(device) || device.takenElsewhere || hasNoShots) return false;
  return Boolean(awaitsStop || (awaitingHardwareRecovery && !gamePaused));
}

function hardwareRecovery(card: CompactDeviceCardProps): InlineStatus {
  const { awaitingHardwareRecovery, device, gameError, recoveryRuns } = card;
  if (!awaitingHardwareRecovery) return undefined;
  if (isConnected(device) && device.requiresSafetyStop) return safetyStop(card);
  // A board that was switched off has another journal: the game is just finding that out.
  if (isConnected(device) && device.sourceShotCapability === 'error' && !recoveryRuns) {
    const detail = gameError ?? 'Плата на связи, её журнал выстрелов недоступен';
    return gameErrorStatus('Не удалось проверить выстрелы', detail);
  }
  return {
    slot: 'hardware-recovery',
    testId: 'lane-hardware-recovery-status',
    tone: 'info',
    isBusy: true,
    ...awaited(card),
  };
}

function awaited(card: CompactDeviceCardProps): Pick<LaneStatus, 'message' | 'detail'> {
  const { device, waitsForLanes, endsWhenBack, gameError, recoveryRuns, mayNeedChoice, pendingAction } = card;
  if (device.takenElsewhere && !isConnected(device)) {
    return { message: 'Плату взял другой планшет', detail: 'Игра отсюда сохранена' };
  }
  if (mayNeedChoice) {
    return { message: 'Нет связи с платой · игра сохранена', detail: 'Включите её или нажмите «Найти плату»' };
  }
  // It was to go live just now, and nobody knows whether it has heard that.
  const later = endsWhenBack ? 'завершим' : 'продолжим';
  const detail = pendingAction ? mayFire : `Игра сохранена · ${later} после подключения`;
  if (!isConnected(device)) return { message: 'Связь потеряна · переподключаем привод…', detail };
  if (waitsForLanes) return { message: `Ждём ${waitsForLanes} · нет связи`, detail };
  // Between two attempts: the tablet may be full, and only a person can help that. What was wrong before they were back says no more.
  const reason = recoveryRuns ? undefined : gameError;
  return {
    message: 'Плата подключена · проверяем выстрелы…',
    detail: reason ?? 'Проверяем игру и последние данные платы',
  };
}

/** Where the server has a game of another console on the lane it can be ended from here. */
function gameFailure({ gameError, onTakeOver }: CompactDeviceCardProps): InlineStatus {
  const status = gameErrorStatus(gameError?.trim());
  if (!status || status === 'firmware' || !onTakeOver) return status;
  return { ...status, detail: 'Осталась от другого планшета', action: { label: 'ЗАВЕРШИТЬ', run: onTakeOver } };
}

function gameErrorStatus(message: string | undefined, detail?: string): InlineStatus {
  return message ? { slot: 'game-error', testId: 'lane-game-error-status', tone: 'error', message, detail } : undefined;
}

const gameActionTexts: Readonly<Record<CompactGameAction, string>> = {
  starting: 'Запускаем игру · отправляем лимиты…',
  stopping: 'Останавливаем · считываем последние выстрелы…',
  resuming: 'Продолжаем игру · проверяем лимиты…',
};

function countdown({ countingDown }: CompactDeviceCardProps): InlineStatus {
  if (!countingDown) return undefined;
  const message = 'Обратный отсчёт · Stop отменит запуск';
  return { slot: 'countdown', testId: 'lane-countdown-status', tone: 'info', message };
}

function gameAction({ pendingAction }: CompactDeviceCardProps): InlineStatus {
  return pendingAction && { ...command, tone: 'info', message: gameActionTexts[pendingAction] };
}

function correction(card: CompactDeviceCardProps): InlineStatus {
  const { gameRunning, correctionProgress, correctionSecondsLeft, onEditLimits } = card;
  if (!gameRunning || correctionProgress === undefined) return undefined;
  const ticking = correctionSecondsLeft === undefined ? undefined : ` · осталось ${correctionSecondsLeft}\u00A0с`;
  return {
    slot: 'correction',
    testId: 'lane-correction-status',
    tone: 'info',
    message: ticking === undefined ? 'Можно изменить лимиты игры' : `Можно изменить лимиты${ticking}`,
    ticking,
    progress: correctionProgress,
    ...(onEditLimits && { detail: 'Или удерживайте Stop', action: { label: 'ИЗМЕНИТЬ', run: onEditLimits } }),
  };
}

function transient({ notice }: CompactDeviceCardProps): InlineStatus {
  return notice && { slot: 'transient', testId: 'lane-transient-notice', tone: notice.tone, message: notice.message };
}

function binding({ bindingBlockedReason }: CompactDeviceCardProps): InlineStatus {
  const message = bindingBlockedReason?.trim();
  return message ? { slot: 'binding', testId: 'device-binding-status', tone: 'warning', message } : undefined;
}

function elsewhere(card: CompactDeviceCardProps): InlineStatus {
  const { device, bindingBlockedReason, awaitingHardwareRecovery, onTakeOver } = card;
  if (!device.playedElsewhere || bindingBlockedReason) return undefined;
  return {
    slot: 'elsewhere',
    testId: 'lane-played-elsewhere-status',
    tone: 'info',
    message: device.pausedElsewhere ? pausedElsewhereText : playedElsewhereText,
    ...(awaitingHardwareRecovery && { detail: 'Игра отсюда сохранена' }),
    action: onTakeOver && { label: 'ОСТАНОВИТЬ', run: onTakeOver },
  };
}

function limitsFirmware({ device, onFirmwareUpdates }: CompactDeviceCardProps): InlineStatus {
  const messages: Partial<Record<typeof device.limitsSafetyCapability, string>> = {
    unavailable: 'Эта прошивка не поддерживает безопасный запуск игр',
    firmwareUpdateRequired: 'Обновите прошивку для безопасного запуска игр',
  };
  const message = messages[device.limitsSafetyCapability];
  if (!message) return undefined;
  // While an update waits, the card has a button for it.
  const hasButton = device.firmwareUpdate.phase === 'available';
  const action = hasButton || !onFirmwareUpdates ? undefined : { label: 'ОБНОВИТЬ', run: onFirmwareUpdates };
  return { slot: 'limits-firmware', testId: 'device-limits-firmware-status', tone: 'warning', message, action };
}

function safetyStop({ device }: CompactDeviceCardProps): InlineStatus {
  if (!device.requiresSafetyStop) return undefined;
  const message = 'Проверяем безопасную блокировку платы…';
  return { slot: 'safety-stop', testId: 'device-safety-stop-status', tone: 'info', isBusy: true, message };
}

function paused({ gamePaused }: CompactDeviceCardProps): InlineStatus {
  if (!gamePaused) return undefined;
  const message = 'Игра на паузе · можно продолжить или завершить';
  return { slot: 'paused', testId: 'lane-paused-status', tone: 'neutral', message };
}

/** Not while all lanes are being stopped: the panel below them says so, once. */
function playBlocked(card: CompactDeviceCardProps): InlineStatus {
  const message = gameBlockedText(card);
  if (card.allHalted || !isPlayBlocked(card) || message === card.bindingBlockedReason) return undefined;
  const spokenBefore = 'Запуск игры недоступен.';
  return { slot: 'play-blocked', testId: 'play-blocked-reason', tone: 'neutral', message, spokenBefore };
}

/** One that is just being linked says so by its sign. */
function away({ device, isLookedFor }: CompactDeviceCardProps): InlineStatus {
  if (device.phase === 'failed' && device.statusText) {
    return { slot: 'failed', testId: 'board-failed-status', tone: 'warning', message: device.statusText };
  }
  if (device.phase !== 'discovered' && device.phase !== 'reconnectWaiting') return undefined;
  const known = device.isCachedRecord ? isLookedFor && 'Ищем плату…' : device.statusText;
  return {
    slot: 'away',
    testId: 'lane-away-status',
    tone: 'neutral',
    message: known || 'Выключена или на другом планшете',
  };
}

function battery({ device: { batteryPercent } }: CompactDeviceCardProps): InlineStatus {
  if (batteryPercent === undefined || batteryPercent > 10) return undefined;
  return {
    slot: 'battery',
    testId: 'lane-battery-warning',
    tone: 'error',
    message: `Критически низкий заряд · ${batteryPercent}%`,
    detail: 'Зарядите привод перед следующей игрой',
  };
}
