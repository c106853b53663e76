import { RangeApiException, refusal } from '@/core/api';
import { StateError } from '@/core/errors';
import { KeloDeviceFilter, type KeloDeviceSnapshot, maxLimit, playedElsewhereText } from '@/features/devices/domain';

interface Refusal {
  /** With `text`: what a refused start fails with. The name of the board comes first where there are several. */
  readonly code?: string;
  readonly text?: string;
  /** 409 unless it says otherwise. */
  readonly status?: number | 'none';
  /** What the lane's card says before anybody taps; otherwise the same text. */
  readonly card?: string;
}

export const maxLanes = 8;

/** Every reason of the console not to start a game. The server and the offline grant add their own words. */
const refusals = {
  // --- Now
  stoppingAll: { code: 'hardware_quiescing', text: 'Запуск временно заблокирован: выполняется остановка рубежей.' },
  notAllowed: { code: 'forbidden', text: 'Недостаточно прав для запуска игры на рубеже.', status: 403 },
  gameInPlay: { code: 'active_game_exists', text: 'Сначала завершите или отмените активную игру.' },
  laneInPlay: { code: 'lane_game_already_active', text: 'На этом рубеже уже запущена игра.' },
  startNotTakenBack: {
    code: 'active_game_exists',
    text: 'Найден незавершённый запуск. Отмените игру перед созданием новой.',
  },
  recovering: { card: 'Восстанавливаем игру: блокируем плату и читаем RAM-буфер Palvex…' },
  recoveringAway: { card: 'Плата отключена. Ожидаем переподключение и чтение RAM-буфера Palvex…' },

  // --- The board
  playedElsewhere: { card: playedElsewhereText },
  boardPreparing: { card: 'Подготавливаем плату…' },
  boardAway: { code: 'device_not_ready', text: 'плата не подключена по BLE.', card: 'Плата не подключена' },
  boardLost: { code: 'device_disconnected', text: 'связь с платой потеряна, игра не началась.' },
  limitsUnknown: { card: 'Проверяем поддержку безопасных лимитов платы…' },
  firmwareTooOld: {
    card: 'Для игр обновите прошивку платы: текущая версия не умеет подтверждать остановку 0/0.',
  },
  limitsUnsupported: {
    card: 'Плата не поддерживает безопасное управление лимитами. Требуется совместимая прошивка.',
  },
  safetyStop: {
    code: 'safety_stop_required',
    text: 'сначала дождитесь подтверждения безопасной блокировки платы.',
    card: 'Проверяем безопасную блокировку платы после разрыва связи…',
  },
  limitsNotRead: { card: 'Проверяем подтверждённые лимиты платы…' },
  notStopped: {
    code: 'device_not_canonically_stopped',
    text: 'Плата не подтвердила состояние остановки 0/0. Сначала нажмите Stop.',
  },
  shotSourceUnknown: {
    code: 'shot_telemetry_capability_unknown',
    text: 'не удалось определить поддержку RPC выстрелов Palvex.',
    card: 'Проверяем поддержку RPC выстрелов Palvex…',
  },
  foreignName: {
    code: 'unsupported_bluetooth_name',
    text: 'имя Bluetooth должно содержать Kelo, а устройства Tornvale не поддерживаются.',
  },

  // --- Its place in the location
  serialUnknown: {
    code: 'device_serial_unavailable',
    text: 'Не удалось определить серийный номер привода. Дождитесь полного подключения платы.',
  },
  notBound: {
    code: 'device_not_bound',
    text: 'Привод ещё не привязан к выбранной точке. Дождитесь автоматической привязки или добавьте его через «Привода» в карточке точки на экране «Аккаунт».',
    card: 'Привод ещё не закреплён за текущей точкой',
  },
  boundNoMore: { code: 'device_not_bound', text: 'Привод больше не закреплён за текущей точкой.' },
  laneBoundNoMore: { code: 'device_not_ready', text: 'Привод дорожки больше не привязан к точке.' },

  // --- The server or the offline grant
  locationLoading: { card: 'Загружаем данные точки…' },
  needsInternetOnce: {
    code: 'offline_game_start_unavailable',
    text: 'Для подготовки автономного доступа нужен интернет один раз.',
  },
  notGrantedOffline: { code: 'offline_game_not_authorized' },
  serverRefuses: { code: 'device_not_ready', text: 'Сервер временно не разрешает запуск игры' },
  serverGivesNoLeave: { code: 'device_not_ready', text: 'сервер не разрешил запуск игры.' },

  // --- This console's storage
  storageMissing: {
    code: 'local_queue_unavailable',
    text: 'Локальное хранилище статистики ещё не готово. Повторите запуск через несколько секунд.',
    card: 'Подготавливаем локальное хранилище статистики…',
  },
  offlineStorageMissing: {
    code: 'offline_storage_unavailable',
    text: 'Автономное хранилище игр ещё не готово.',
    status: 'none',
  },

  // --- What was asked for
  laneCount: { code: 'invalid_lane_count', text: `Для одной игры выберите от 1 до ${maxLanes} приводов.`, status: 422 },
  noLimit: {
    code: 'invalid_unlimited_limits',
    text: 'Нельзя запустить игру с двумя бесконечными лимитами.',
    status: 422,
  },
  shotsBeyondBoard: {
    code: 'device_not_ready',
    text: `Прошивка платы поддерживает от 1 до ${maxLimit} выстрелов за один запуск.`,
  },
  secondsBeyondBoard: {
    code: 'device_not_ready',
    text: `Прошивка платы поддерживает от 1 до ${maxLimit} секунд за один запуск.`,
  },
} as const satisfies Record<string, Refusal>;

export type StartRefusal = keyof typeof refusals;

/** `board`: its name, where one of several boards is in the way. `text`: the words of whoever refuses. */
export function refuseStart(
  reason: StartRefusal,
  { board, text }: { readonly board?: string | undefined; readonly text?: string | undefined } = {},
): RangeApiException {
  const known: Refusal = refusals[reason];
  const words = text ?? known.text ?? cardText(reason);
  const status = known.status === 'none' ? undefined : (known.status ?? 409);
  return refusal(known.code ?? 'device_not_ready', board ? `${board}: ${words}` : words, status);
}

/** Somebody has stopped the game, or the whole location, before it could begin, go on or get more. */
export class StartCalledOff extends StateError {
  constructor() {
    super('Запуск игры отменён.');
  }
}

/** True only as long as it lasts; the lanes say so themselves meanwhile. */
export function isRefusedDuringStop(error: unknown): boolean {
  return error instanceof RangeApiException && error.code === refusals.stoppingAll.code;
}

export function cardText(reason: StartRefusal): string {
  const { card, text }: Refusal = refusals[reason];
  return card ?? text ?? '';
}

const boardRules: readonly (readonly [reason: StartRefusal, applies: (board: KeloDeviceSnapshot) => boolean])[] = [
  ['playedElsewhere', ({ playedElsewhere }) => playedElsewhere],
  ['boardPreparing', ({ phase }) => phase === 'readingInfo'],
  ['boardAway', ({ phase }) => phase !== 'ready'],
  ['limitsUnknown', ({ limitsSafetyCapability }) => limitsSafetyCapability === 'unknown'],
  ['firmwareTooOld', ({ limitsSafetyCapability }) => limitsSafetyCapability === 'firmwareUpdateRequired'],
  ['limitsUnsupported', ({ limitsSafetyCapability }) => limitsSafetyCapability === 'unavailable'],
  ['safetyStop', ({ requiresSafetyStop }) => requiresSafetyStop],
  ['limitsNotRead', ({ limits }) => limits === undefined],
  ['notStopped', ({ hasCanonicalIdleLimits }) => !hasCanonicalIdleLimits],
  [
    'shotSourceUnknown',
    ({ sourceShotCapability }) => sourceShotCapability === 'unknown' || sourceShotCapability === 'error',
  ],
  ['foreignName', ({ name }) => !KeloDeviceFilter.acceptsNames([name])],
];

/** The first thing about the board that speaks against a start, of those that are asked for. */
export function boardRefusal(
  board: KeloDeviceSnapshot,
  asked: (reason: StartRefusal) => boolean,
): StartRefusal | undefined {
  return boardRules.find(([reason, applies]) => asked(reason) && applies(board))?.[0];
}
