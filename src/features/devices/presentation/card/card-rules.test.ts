/*
 * Checks the rules behind a board's card as plain functions, without drawing anything: the game
 * button, the out-of-reach alarm, the status line, the limits, the firmware rail and the
 * comparison that decides on a redraw. The cases about a card start from one free, connected board
 * and name only what differs from it, so a change to that base shifts what many of them mean. The
 * expected texts are exact, so new wording in the rules has to be repeated here.
 */
import { describe, expect, it, vi } from 'vitest';
import { instantFromUs } from '@/core/time/instant';
import { KeloDeviceSnapshot, type KeloDeviceSnapshotFields } from '@/features/devices/domain';
import { bleId } from '@/platform/ports';
import type { CompactDeviceCardProps } from './card-inputs';
import { firmwareRailLook } from './firmware-rail';
import { gameControl } from './game-control';
import { inlineStatus, isOutOfReach } from './inline-status';
import { formatShots, formatTime, limitShare, timeLeft } from './limit-values';
import { sameCard } from './same-card';

type Fields = Partial<KeloDeviceSnapshotFields>;
type Props = Omit<CompactDeviceCardProps, 'device'>;

const seen = instantFromUs(0);
/**
 * Ready, at 0/0 and with limits that can be read back: the state in which the button may start a
 * game. Cases below take these conditions away one at a time.
 */
const free: KeloDeviceSnapshotFields = {
  id: bleId('b'),
  name: 'Kelo 1',
  phase: 'ready',
  firstSeenAt: seen,
  lastSeenAt: seen,
  limits: { shots: 0, timeSeconds: 0 },
  limitsSafetyCapability: 'verifiedReadback',
};
const action = () => {};
/**
 * A card may do what it has a callback for, so these stand for a console that is allowed to act.
 */
const all: Props = { onStartDefaultGame: action, onStop: action, onResume: action, onEditLimits: action };

/**
 * The later spread wins, even with an explicit undefined. That is how a case takes away a limit or
 * an action: `onStartDefaultGame: undefined` removes the one from the base.
 */
const card = (device: Fields = {}, props: Props = {}): CompactDeviceCardProps => ({
  ...all,
  ...props,
  device: new KeloDeviceSnapshot({ ...free, ...device }),
});

describe('the game button', () => {
  // Limits above zero mean that the board lets the gun fire. Without gameRunning the same board is
  // one that has to be stopped first.
  const playing = { limits: { shots: 9, timeSeconds: 60 } };
  const updating: Fields = { firmwareUpdate: { phase: 'installing' } };
  const lost: Fields = { phase: 'reconnectWaiting' };
  // A game that ran out but may still be corrected: gameRunning stays true although the base board
  // already stands at 0/0.
  const window = { gameRunning: true, correctionProgress: 0.5, correctionSecondsLeft: 45 };

  // The columns are the case, the board's fields, the card's props, whether the button can be
  // pressed, and its label. Some cases also fix a precedence: an update in progress disables the
  // button even while a game runs.
  it.each<[string, Fields, Props, boolean, string]>([
    ['starts on a free board', {}, {}, true, 'Запустить игру'],
    ['stops a game', playing, { gameRunning: true }, true, 'Остановить игру'],
    ['ends a game that ran out', {}, window, true, 'Завершить игру сейчас'],
    ['resumes', {}, { gamePaused: true }, true, 'Продолжить игру'],
    ['waits for a command', {}, { gameBusy: true, pendingAction: 'starting' }, false, 'Запускаем игру…'],
    [
      'waits for the end',
      playing,
      { gameRunning: true, gameBusy: true, pendingAction: 'stopping' },
      false,
      'Останавливаем игру…',
    ],
    ['needs a blocked board', playing, {}, false, 'Сначала остановите плату до подтверждённых лимитов 0/0'],
    ['needs known limits', { limits: undefined }, {}, false, 'Проверяем подтверждённые лимиты платы…'],
    ['needs certainty', { requiresSafetyStop: true }, {}, false, 'Проверяем безопасную блокировку платы…'],
    ['needs a board', lost, {}, false, 'Плата не подключена'],
    ['needs a board to go on', lost, { gamePaused: true }, false, 'Для продолжения дождитесь подключения платы'],
    ['leaves an update alone', updating, { gameRunning: true }, false, 'Управление недоступно во время обновления'],
    ['says what the list knows', {}, { blockedReason: 'Нет.', onStartDefaultGame: undefined }, false, 'Нет.'],
  ])('%s', (_, device, props, isEnabled, label) => {
    const control = gameControl(card(device, props));
    // A button with a command under way counts as one that can't be pressed, whatever isEnabled
    // says, so both are folded into one flag.
    expect([control.isEnabled && !control.busyAction, control.label]).toEqual([isEnabled, label]);
  });

  it('tells how a running game is corrected, or why it cannot be', () => {
    // The hint is the second line of the tooltip. If there is only one line, the index gives
    // undefined, which the last expectation relies on.
    const hint = (props: Props) => gameControl(card(playing, { ...window, ...props })).tooltip.split('\n')[1];
    expect(hint({})).toBe('Удерживайте, чтобы изменить лимиты · осталось 30 с');
    expect(hint({ limitEditBlockedReason: ' Рано. ' })).toBe('Рано.');
    expect(hint({ onEditLimits: undefined })).toBeUndefined();
  });

  it('ends a paused game only while its board can be stopped', () => {
    const onStop = vi.fn();
    expect(gameControl(card({}, { gamePaused: true, onStop })).finish?.run).toBe(onStop);
    // Without a link finish is still an object, only with no run. The card draws its finish button
    // whenever finish is there, so the button stays in place and merely has nothing to call.
    expect(gameControl(card(lost, { gamePaused: true, onStop })).finish).toEqual({ run: undefined });
  });
});

/**
 * Out of reach, and by the last reading still with shots and time to fire.
 */
const away: Fields = { phase: 'reconnectWaiting', limits: { shots: 9, timeSeconds: 60 } };

// The alarm needs a missing link and a gun that may fire. Zero shots settle it even with 9 seconds
// left, but unknown limits do not, nor does a 0/0 reading that requiresSafetyStop puts in doubt. A
// paused game raises no alarm either.
it.each<[string, Fields, Props, boolean]>([
  ['a game whose board is away', away, { awaitingHardwareRecovery: true }, true],
  ['a board that was to be stopped while it was away', away, { awaitsStop: true }, true],
  ['one of which nothing is known', { ...away, limits: undefined }, { awaitsStop: true }, true],
  ['one that has fired its last shot', { ...away, limits: { shots: 0, timeSeconds: 9 } }, { awaitsStop: true }, false],
  [
    'one without shots when last read, in doubt since',
    { ...away, limits: { shots: 0, timeSeconds: 0 }, requiresSafetyStop: true },
    { awaitsStop: true },
    true,
  ],
  ['a paused game', away, { awaitingHardwareRecovery: true, gamePaused: true }, false],
  ['a board with a Stop', { ...away, phase: 'ready' }, { awaitingHardwareRecovery: true }, false],
])('whether no Stop reaches a gun that may fire: %s', (_, device, props, isAlarm) => {
  expect(isOutOfReach(card(device, props))).toBe(isAlarm);
});

// The steps pile up, so each message has to win against all the conditions still in force below
// it. A step may also overwrite an earlier key, as requiresSafetyStop goes from true to false. A
// step put in the middle therefore changes the input of all that follow.
describe('the line under a board', () => {
  /** From the least to the most important. Each next one adds to all before it. */
  const steps: readonly [Fields, Props, string | undefined][] = [
    [{}, {}, undefined],
    [{ batteryPercent: 11 }, {}, undefined],
    [{ batteryPercent: 10 }, {}, 'Критически низкий заряд · 10%'],
    [{ phase: 'failed', statusText: 'Плата не подходит' }, {}, 'Плата не подходит'],
    [{ phase: 'ready' }, { onStartDefaultGame: undefined, blockedReason: 'Нет прав.' }, 'Нет прав.'],
    [{}, { allHalted: true }, 'Критически низкий заряд · 10%'],
    [{}, { allHalted: false }, 'Нет прав.'],
    [{ firmwareUpdate: { phase: 'success' } }, {}, 'firmware'],
    [{}, { notice: { tone: 'success', message: 'Игра завершена' } }, 'Игра завершена'],
    [{}, { gamePaused: true }, 'Игра на паузе · можно продолжить или завершить'],
    [{ requiresSafetyStop: true }, {}, 'Проверяем безопасную блокировку платы…'],
    [{ limitsSafetyCapability: 'firmwareUpdateRequired' }, {}, 'Обновите прошивку для безопасного запуска игр'],
    [{}, { bindingBlockedReason: 'Чужая' }, 'Чужая'],
    [{}, { gameError: ' Сбой ' }, 'Сбой'],
    [{}, { notice: { tone: 'error', message: 'Запуск не выполнен' } }, 'Запуск не выполнен'],
    [{ firmwareUpdate: { phase: 'failed' } }, {}, 'firmware'],
    [
      {},
      { gameRunning: true, correctionProgress: 0, correctionSecondsLeft: 45 },
      'Можно изменить лимиты · осталось 45\u00A0с',
    ],
    [{}, { pendingAction: 'resuming' }, 'Продолжаем игру · проверяем лимиты…'],
    [{}, { awaitingHardwareRecovery: true }, 'Проверяем безопасную блокировку платы…'],
    [{ requiresSafetyStop: false }, {}, 'Плата подключена · проверяем выстрелы…'],
    [{ phase: 'reconnectWaiting' }, {}, 'Связь потеряна · переподключаем привод…'],
    [{}, { mayNeedChoice: true }, 'Нет связи с платой · игра сохранена'],
    [{ takenElsewhere: true }, {}, 'Плату взял другой планшет'],
    [{}, { awaitsStop: true }, 'Оружие заблокировано · нет связи'],
    [{ limits: { shots: 9, timeSeconds: 60 } }, {}, 'Остановка не подтверждена · нет связи'],
    [{ firmwareUpdate: { phase: 'installing' } }, {}, 'firmware'],
    [{ statusText: 'Сопряжение не выполнено.' }, { onRetryPairing: action }, 'Сопряжение не выполнено.'],
  ];

  it('says what matters most', () => {
    // Both live outside the map because each step builds on the merged result of the one before.
    // With allHalted set, the blocked reason falls silent and the battery warning from the earlier
    // step shows again; once it is false, the reason is back.
    let device: Fields = {};
    let props: Props = {};
    const shown = steps.map(([nextDevice, nextProps]) => {
      device = { ...device, ...nextDevice };
      props = { ...props, ...nextProps };
      const status = inlineStatus(card(device, props));
      // The status is either an object with a message, the word 'firmware', for which the card
      // draws the update rail, or undefined for an empty line. The last two stand for themselves
      // in the table.
      return typeof status === 'object' ? status.message : status;
    });
    // Comparing the whole list at once shows in a failure where the order of importance broke.
    expect(shown).toEqual(steps.map(([, , message]) => message));
  });

  // Only 0/0 without doubt allows the words that the gun is blocked, and it does so even while the
  // board is still connecting. Otherwise the text speaks of a stop that goes on or is not
  // confirmed yet; without a link it says so at once, with no stopDelay needed.
  it.each<[string, Fields, Props, string]>([
    ['just begun', { limits: { shots: 9, timeSeconds: 60 } }, {}, 'Останавливаем · считываем последние выстрелы…'],
    ['slow', { limits: { shots: 9, timeSeconds: 60 } }, { stopDelay: 'lasts' }, 'Остановка ещё не подтверждена'],
    ['without a link', away, {}, 'Остановка ещё не подтверждена'],
    [
      'blocked when last read, in doubt since',
      { requiresSafetyStop: true },
      { stopDelay: 'lasts' },
      'Остановка ещё не подтверждена',
    ],
    ['confirmed', {}, { stopDelay: 'lasts' }, 'Оружие заблокировано · считываем последние выстрелы…'],
    [
      'confirmed, and kept by a storage that hangs',
      {},
      { stopDelay: 'hangs' },
      'Оружие заблокировано, итог не сохранён',
    ],
    ['confirmed, and being read', { phase: 'connecting' }, {}, 'Оружие заблокировано · считываем последние выстрелы…'],
  ])('tells of a stop whether the gun can still fire: %s', (_, device, props, message) => {
    expect(inlineStatus(card(device, { pendingAction: 'stopping', ...props }))).toMatchObject({ message });
  });

  it('promises nothing of a start whose board has gone meanwhile: its gun may be live', () => {
    // The base leaves the last reading at 0/0. It was taken before the start, which may have
    // reached the board since, so it must not be used to call the gun blocked.
    const lost = card({ phase: 'reconnectWaiting' }, { awaitingHardwareRecovery: true, pendingAction: 'starting' });
    expect(inlineStatus(lost)).toMatchObject({ detail: 'Оружие может стрелять · ждём ответа платы' });
  });

  it('tells between two attempts what a stopped game waits for, since a full tablet needs a person', () => {
    const full = 'Память планшета заполнена. Освободите место.';
    // The same error is held back while a recovery runs and shown between attempts; only
    // recoveryRuns differs.
    const detail = (recoveryRuns: boolean) =>
      inlineStatus(card({}, { awaitingHardwareRecovery: true, gameError: full, recoveryRuns }));
    expect(detail(true)).toMatchObject({ detail: 'Проверяем игру и последние данные платы' });
    expect(detail(false)).toMatchObject({ detail: full });
  });

  it('tells that the shots of a board that came back cannot be read, once the game has tried', () => {
    const status = (recoveryRuns: boolean) =>
      inlineStatus(card({ sourceShotCapability: 'error' }, { awaitingHardwareRecovery: true, recoveryRuns }));
    // The slot changes together with the text: the failure takes the place of a game error, not
    // that of a recovery in progress.
    expect(status(true)).toMatchObject({ slot: 'hardware-recovery' });
    expect(status(false)).toMatchObject({ slot: 'game-error', message: 'Не удалось проверить выстрелы' });
  });
});

// The shares are taken with a maximum of 0 for shots and 120 for seconds. A maximum of 0 is not
// divided by: 127 shots give 0.5, as 127 of 254 would. 90 of 120 seconds give 0.75, and 254 of 120
// is capped at 1. The time 4:14 is 4 × 60 + 14 = 254 seconds.
it.each([
  [{ shots: 0, timeSeconds: 255 }, ['0', '0:00', 0, 0]],
  [{ shots: 127, timeSeconds: 90 }, ['127', '1:30', 0.5, 0.75]],
  [{ shots: 255, timeSeconds: 254 }, ['∞', '4:14', 1, 1]],
])('the limits %o are shown as %o', (limits, shown) => {
  const seconds = timeLeft(limits);
  const shares = [limitShare(limits.shots, 0), limitShare(seconds, 120)];
  expect([formatShots(limits.shots), formatTime(seconds), ...shares]).toEqual(shown);
});

// 0.125 is 12.5 percent and is rounded up to 13. While installing, a progress of 1 gives no
// percent at all. An update that is merely available has no rail, since the card offers a button
// for it.
it('a firmware update tells its stage and, where it is known, how far it is', () => {
  const sending = firmwareRailLook({ phase: 'transferring', progress: 0.125 });
  expect(sending).toMatchObject({ percent: '13%', spoken: 'Передача прошивки в плату, 13%' });
  expect(firmwareRailLook({ phase: 'installing', progress: 1 })?.percent).toBeUndefined();
  expect(firmwareRailLook({ phase: 'success', targetVersion: '2.0' })?.title).toBe('Обновлено до 2.0');
  const handedOver = firmwareRailLook({ phase: 'handedOver', resultVersion: '2.0' });
  expect(handedOver?.title).toBe('Прошивка 2.0 передана · ждём плату');
  expect(firmwareRailLook({ phase: 'available' })).toBeUndefined();
});

// True means that memo skips the drawing, so a wrong true would leave an old card on the screen.
// Each call builds new limits and notice objects, so equal content has to count as the same. An
// action that disappears must count as a change.
it('a card is drawn again for what it shows, and for nothing else', () => {
  const before = card({ rssi: -60 }, { notice: { tone: 'info', message: 'a' } });
  const withChange = (device: Fields, props: Props = {}) =>
    card({ rssi: -60, ...device }, { notice: { tone: 'info', message: 'a' }, ...props });
  // The time of the last contact differs here and alone must not cause a redraw.
  const later = instantFromUs(9);
  expect(sameCard(before, withChange({ lastSeenAt: later, limits: { shots: 0, timeSeconds: 0 } }))).toBe(true);
  expect(sameCard(before, withChange({ limits: { shots: 1, timeSeconds: 0 } }))).toBe(false);
  expect(sameCard(before, withChange({}, { notice: { tone: 'info', message: 'b' } }))).toBe(false);
  expect(sameCard(before, withChange({}, { onStop: undefined }))).toBe(false);
});
