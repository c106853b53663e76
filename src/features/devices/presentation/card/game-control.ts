/*
 * Works out from a card's inputs what its one round button is: identity, look, texts and handlers.
 * A request to end without the board comes first; otherwise the state of the game picks the
 * resume, stop or start button, and `gameControl` adds the texts. `permissions` is the one place
 * that decides what is allowed, and the buttons, the labels and `isPlayBlocked` all rest on it.
 * Everything is computed afresh from the card, and nothing is kept between calls.
 */
import { isUpdating, type KeloDeviceSnapshot } from '@/features/devices/domain';
import type { CompactDeviceCardProps, CompactGameAction } from './card-inputs';

/**
 * In seconds; the upper bound of the time left that is shown or spoken.
 */
const longestCorrection = 30;

/** The one round button of a card: what it looks like, says and does now. */
export interface GameControl {
  readonly testId: 'resume-game-button' | 'stop-game-button' | 'start-game-button' | 'end-without-board-button';
  /** `end`: a word instead of a sign. It leads to a question, not to a stop. */
  readonly look: 'start' | 'stop' | 'unavailable' | 'end';
  /** For who cannot see in whose card the button stands. */
  readonly lane?: string;
  readonly isEnabled: boolean;
  /** Also the reason why it is disabled. */
  readonly label: string;
  readonly tooltip: string;
  readonly spokenDetail: string | undefined;
  readonly busyAction: CompactGameAction | undefined;
  /** The elapsed share of the time for corrections, drawn as a ring. */
  readonly correction: number | undefined;
  readonly onFinger?: (() => void) | undefined;
  /**
   * Undefined while the button is disabled; `GameButton` then shows the label as the reason,
   * unless an action is running.
   */
  readonly onTap: (() => void) | undefined;
  readonly onLongPress: (() => void) | undefined;
  /** Nothing is behind it for a finger that stays, and that one did not mean to end the game of two people. */
  readonly isTapOnly?: boolean;
  /** Beside a paused game: ends it. */
  readonly finish: { readonly run: (() => void) | undefined } | undefined;
}

const busyLabels: Readonly<Record<CompactGameAction, string>> = {
  starting: 'Запускаем игру…',
  stopping: 'Останавливаем игру…',
  resuming: 'Продолжаем игру…',
};

export function gameControl(card: CompactDeviceCardProps): GameControl {
  // Goes before everything else, so neither the phase of the board nor `permissions` can disable
  // this way out.
  if (card.onEndWithoutBoard) return endControl(card, card.onEndWithoutBoard);
  const busyAction = busyActionOf(card);
  // The handlers are taken out of the spread so that they can be put back only if the button is
  // enabled.
  const { onTap, onLongPress, ...button } = buttonOf(card, busyAction);
  const { isEnabled } = button;
  // A running action outranks both the offer and the reason for a block.
  const label = busyAction ? busyLabels[busyAction] : isEnabled ? enabledLabel(card) : gameBlockedText(card);
  // Only a running game has limits to change by a hold. On Play the hold chooses a game, and there
  // this hint would be false.
  const mayEdit = Boolean(card.gameRunning) && isEnabled && card.onEditLimits !== undefined;
  return {
    ...button,
    lane: spokenLane(card.device),
    label,
    tooltip: mayEdit ? `${label}\n${editHint(card)}` : label,
    spokenDetail: spokenDetail(card, mayEdit),
    busyAction,
    onTap: isEnabled ? onTap : undefined,
    onLongPress: isEnabled ? onLongPress : undefined,
  };
}

function busyActionOf({ gameBusy, pendingAction }: CompactDeviceCardProps): CompactGameAction | undefined {
  // A pending action counts only while the game is busy; one left over without `gameBusy` is
  // ignored.
  return gameBusy ? pendingAction : undefined;
}

type Button = Pick<
  GameControl,
  'testId' | 'look' | 'isEnabled' | 'correction' | 'onFinger' | 'onTap' | 'onLongPress' | 'isTapOnly' | 'finish'
>;

function buttonOf(card: CompactDeviceCardProps, busyAction: CompactGameAction | undefined): Button {
  // Asked before `gameRunning`, so a card with both flags set offers to resume.
  if (card.gamePaused) return resumeButton(card, busyAction);
  return card.gameRunning ? stopButton(card, busyAction) : startButton(card, busyAction);
}

function resumeButton(card: CompactDeviceCardProps, busyAction: CompactGameAction | undefined): Button {
  // While paused, Stop moves to the small button beside. That one is gone during any action, and
  // without the permission it is there but has no handler. If the pending action is a stop, the
  // round button looks like Stop but keeps its `testId`.
  const may = permissions(card);
  return {
    testId: 'resume-game-button',
    look: busyAction === 'stopping' ? 'stop' : 'start',
    isEnabled: may.resume,
    correction: undefined,
    onTap: card.onResume,
    onLongPress: undefined,
    finish: busyAction ? undefined : { run: may.stop ? card.onStop : undefined },
  };
}

function stopButton(card: CompactDeviceCardProps, busyAction: CompactGameAction | undefined): Button {
  const isEnabled = permissions(card).stop;
  // No ring while an action runs. Otherwise the share is held between 0 and 1, so 1.2 draws a full
  // ring.
  const correction = busyAction ? undefined : card.correctionProgress;
  // `isTapOnly` is left false during the countdown of a duel: a long press then still calls it
  // off.
  return {
    testId: 'stop-game-button',
    look: 'stop',
    isEnabled,
    correction: correction === undefined ? undefined : Math.min(Math.max(correction, 0), 1),
    onTap: card.onStop,
    onLongPress: card.onEditLimits,
    isTapOnly: isEnabled && card.inDuel === true && !card.countingDown,
    finish: undefined,
  };
}

function startButton(card: CompactDeviceCardProps, busyAction: CompactGameAction | undefined): Button {
  const isEnabled = permissions(card).start;
  // The game may already be gone while its stop is still pending. Keeping Stop's `testId` until
  // then lets `GameButton` see one lasting Stop instead of a Play that comes too early.
  const isStopping = busyAction === 'stopping';
  const isIdle = busyAction === undefined;
  // `unavailable` is only for an idle button that may not start. During an action the button is
  // disabled as well, but keeps its colour.
  return {
    testId: isStopping ? 'stop-game-button' : 'start-game-button',
    look: isStopping ? 'stop' : isIdle && !isEnabled ? 'unavailable' : 'start',
    isEnabled,
    correction: undefined,
    onFinger: isEnabled ? card.onFingerOnPlay : undefined,
    onTap: card.onStartDefaultGame,
    onLongPress: card.onChooseGame,
    finish: undefined,
  };
}

/** Where Stop stood: nobody can be stopped there, but whoever does not want to wait may end the game. */
function endControl({ device, pendingAction }: CompactDeviceCardProps, onTap: () => void): GameControl {
  // Reads `pendingAction` directly, without asking for `gameBusy` as the other buttons do.
  const label = pendingAction ? busyLabels[pendingAction] : 'Завершить игру без платы';
  return {
    testId: 'end-without-board-button',
    look: 'end',
    isEnabled: true,
    lane: spokenLane(device),
    label,
    tooltip: label,
    spokenDetail: undefined,
    busyAction: pendingAction,
    correction: undefined,
    onTap,
    onLongPress: undefined,
    finish: undefined,
  };
}

export function spokenLane({ laneNumber, name }: Pick<KeloDeviceSnapshot, 'laneNumber' | 'name'>): string {
  // Compared with `undefined`, so a lane number 0 would still be spoken as a number.
  return laneNumber === undefined ? name : `Рубеж ${laneNumber}`;
}

function permissions(card: CompactDeviceCardProps) {
  const { device } = card;
  const hasGame = card.gameRunning || card.gamePaused;
  // A busy game or a firmware update forbids all three actions.
  const isFree = !card.gameBusy && !isUpdating(device);
  const isReady = isFree && device.phase === 'ready';
  // A handler that is not given counts as a permission that is not given. A safety stop blocks
  // resuming, but not stopping.
  return {
    start: !hasGame && isFree && device.hasCanonicalIdleLimits && card.onStartDefaultGame !== undefined,
    stop: Boolean(hasGame) && isReady && card.onStop !== undefined,
    resume: Boolean(card.gamePaused) && isReady && !device.requiresSafetyStop && card.onResume !== undefined,
  };
}

/** No game, the board is there, and still nothing can start. */
export function isPlayBlocked(card: CompactDeviceCardProps): boolean {
  // `gameBusy` is excluded because a start that is under way also takes the permission away,
  // without anything being blocked.
  const isIdle = !card.gameRunning && !card.gamePaused && !card.gameBusy;
  return isIdle && card.device.phase === 'ready' && !permissions(card).start;
}

/** Why the button does nothing. */
export function gameBlockedText(card: CompactDeviceCardProps): string {
  const { device, blockedReason } = card;
  // With a game on, the texts speak of controlling it. An update is named first, even if the card
  // gives a reason of its own.
  if (card.gameRunning || card.gamePaused) {
    if (isUpdating(device)) return 'Управление недоступно во время обновления';
    return blockedReason ?? 'Для продолжения дождитесь подключения платы';
  }
  // The card's reason counts only if there is no start handler. With one, the obstacle lies with
  // the board, and the board's own reason is told.
  return blockedReason !== undefined && !card.onStartDefaultGame ? blockedReason : ownReason(card);
}

function ownReason({ device }: CompactDeviceCardProps): string {
  if (device.requiresSafetyStop) return 'Проверяем безопасную блокировку платы…';
  // A ready board without confirmed idle limits: if it has reported limits, it must be stopped
  // first; if it has reported none, they are still being checked.
  if (device.phase === 'ready' && !device.hasCanonicalIdleLimits) {
    return device.limits
      ? 'Сначала остановите плату до подтверждённых лимитов 0/0'
      : 'Проверяем подтверждённые лимиты платы…';
  }
  return isUpdating(device) ? 'Игра недоступна во время обновления' : 'Плата не подключена';
}

function enabledLabel({ gameRunning, gamePaused, countingDown, correctionProgress }: CompactDeviceCardProps): string {
  // Comes first because a countdown may go together with a running game, and there the tap calls
  // off the start.
  if (countingDown) return 'Отменить запуск';
  if (gamePaused) return 'Продолжить игру';
  if (!gameRunning) return 'Запустить игру';
  return correctionProgress === undefined ? 'Остановить игру' : 'Завершить игру сейчас';
}

function isCorrecting({ gameRunning, correctionProgress }: CompactDeviceCardProps): boolean {
  // Compared with `undefined`, since a share of 0 is the very beginning of the time for
  // corrections.
  return Boolean(gameRunning) && correctionProgress !== undefined;
}

function correctionSeconds({ correctionSecondsLeft = 0 }: CompactDeviceCardProps): number {
  // No value counts as 0; 45 is told as 30, and -2 as 0.
  return Math.min(Math.max(correctionSecondsLeft, 0), longestCorrection);
}

function editHint(card: CompactDeviceCardProps): string {
  // A reason of nothing but spaces counts as none. A real one replaces the whole hint, with the
  // seconds.
  const reason = card.limitEditBlockedReason?.trim();
  if (reason) return reason;
  const left = isCorrecting(card) ? ` · осталось ${correctionSeconds(card)} с` : '';
  return `Удерживайте, чтобы изменить лимиты${left}`;
}

function spokenDetail(card: CompactDeviceCardProps, mayEdit: boolean): string | undefined {
  const hint = card.limitEditBlockedReason?.trim() ? 'Узнать, почему нельзя изменить лимиты' : 'Изменить лимиты игры';
  // With 12 seconds left and editing allowed, both parts are joined by a full stop: first the
  // seconds, then what a hold does. Parts that do not apply are `false` and fall out, and if none
  // remains the result is `undefined` instead of an empty text.
  const parts = [
    isCorrecting(card) && `Осталось ${correctionSeconds(card)} секунд для изменения лимитов`,
    mayEdit && `Удерживайте: ${hint}`,
  ];
  return parts.filter(Boolean).join('. ') || undefined;
}
