export type HubOccupation = 'demo' | 'download' | 'transfer' | 'update' | 'numbering' | 'calibration';

interface Occupation {
  /** Not even a command to a single target passes, except a stop. */
  readonly isAlone: boolean;
  /** Read by whoever wants to begin something else. */
  readonly meanwhile: string;
  /** Read by whoever leaves the targets. */
  readonly leaving?: string;
}

const firmware = {
  meanwhile: 'Обновляются прошивки. Дождитесь окончания.',
  leaving: 'Обновление прошивок мишеней прервётся: устройство, которое сейчас обновляется, вернётся к прежней версии.',
};

/** What has the hub for itself for a while, also between its single operations: nothing else is begun meanwhile. */
export const hubOccupations: Readonly<Record<HubOccupation, Occupation>> = {
  /** The hub plays with the targets. */
  demo: {
    isAlone: true,
    meanwhile: 'Мишенями управляет демо. Сначала остановите его.',
    leaving: 'Демо мишеней продолжится и без планшета. Остановите его, если к мишеням подойдут люди.',
  },
  /** Firmware for the hub or a target is fetched. */
  download: { isAlone: true, ...firmware },
  /** It goes to the device. */
  transfer: { isAlone: true, ...firmware },
  /** All of it, from the first device to the restart of the last one. */
  update: { isAlone: false, ...firmware },
  numbering: { isAlone: false, meanwhile: 'Нумеруется полка. Сначала завершите нумерацию.' },
  calibration: { isAlone: false, meanwhile: 'Калибруется мишень. Дождитесь окончания.' },
};
