const firmware = 'Обновляются прошивки. Дождитесь окончания.';

/**
 * What has the hub for itself for a while, also between its single operations: nothing else is begun meanwhile, and
 * whoever wants to reads why not. `isAlone`: not even a command to a single target passes, except a stop.
 */
export const hubOccupations = {
  /** The hub plays with the targets. */
  demo: { isAlone: true, meanwhile: 'Мишенями управляет демо. Сначала остановите его.' },
  /** Firmware for the hub or a target is fetched. */
  download: { isAlone: true, meanwhile: firmware },
  /** It goes to the device. */
  transfer: { isAlone: true, meanwhile: firmware },
  /** All of it, from the first device to the restart of the last one. */
  update: { isAlone: false, meanwhile: firmware },
  numbering: { isAlone: false, meanwhile: 'Нумеруется полка. Сначала завершите нумерацию.' },
  calibration: { isAlone: false, meanwhile: 'Калибруется мишень. Дождитесь окончания.' },
} as const;

export type HubOccupation = keyof typeof hubOccupations;
