import { delayAt, SingleFlight, type Work } from '@/core/async';
import { logFailure, unawaited } from '@/core/log';

/** What is still to be done with the boards of a game that an earlier run has left. */
export interface RestoredEnd {
  /** `pause`: block the boards again. `finish`: the game ran out. `cleanup`: it has ended elsewhere. */
  readonly action: 'pause' | 'finish' | 'cleanup';
  /** Nothing of the game stays on the screen. */
  readonly forgetToIdle?: boolean;
}

interface StopRule {
  /**
   * What becomes of a game that has not run out. `paused`: the operator goes on with it. `over`: the whole location is
   * shut down, and the next person needs its lanes, so it ends unless only a person may end it. `cancelled`: it had
   * never begun, unless a player alone on his lane has fired: then as `paused`.
   */
  readonly leaves: 'paused' | 'over' | 'cancelled';
  /** Somebody wants its guns blocked now. Others wait for a board with which the game goes on. */
  readonly isStop?: true;
  /** How a game that it ends before its time is recorded; as one that ran out where nothing is given. */
  readonly endedAs?: string;
  /** What is tried once the game's boards are ready again, when the boards could not be closed. */
  readonly retry: 'stop' | 'settleRestored' | 'goOn';
  /** Why it stands; nothing where the card shows it. */
  readonly stoppedText?: string;
  /** The boards could not be closed. */
  readonly pendingText: string;
}

const waitsForBoard =
  'Не удалось подтвердить остановку и получить все выстрелы. Игра сохранена; ожидаем готовность платы.';

export const sessionLost =
  'Журнал выстрелов платы недоступен. Игра сохранена; продолжение заблокировано до проверки данных платы.';

const gameTrouble = {
  leaves: 'paused',
  retry: 'stop',
  pendingText: waitsForBoard,
} as const satisfies StopRule;
const endOfAll = {
  ...gameTrouble,
  isStop: true,
  leaves: 'over',
  stoppedText: 'Связь с платой потеряна. Рубеж остановлен.',
} as const satisfies StopRule;

/** Every reason to stop a game or to leave it waiting, and what follows from it. */
const stopRules = {
  device_disconnected: gameTrouble,
  shot_rpc_failure: {
    ...gameTrouble,
    stoppedText: 'Не удалось прочитать журнал выстрелов платы. Рубеж остановлен.',
    pendingText: 'Не удалось прочитать журнал выстрелов. Игра сохранена; проверяем данные платы.',
  },
  local_statistics_failure: {
    ...gameTrouble,
    stoppedText: 'Рубеж остановлен: не удалось надёжно сохранить статистику.',
  },
  // The end or the pause that somebody wanted has failed half-way; he has read why.
  stop_failed: { ...gameTrouble, isStop: true },
  // Whoever has stopped it may not end it.
  stopped_without_right: { ...gameTrouble, isStop: true },
  // The lane was given shots or seconds that nobody could record, or that its board has not confirmed.
  correction_failed: gameTrouble,

  // The page was killed in the middle of a start, or a resume failed and its boards could not be blocked then.
  start_rollback_pending: { ...gameTrouble, isStop: true, leaves: 'cancelled' },
  start_called_off: { ...gameTrouble, isStop: true, leaves: 'over', endedAs: 'manual' },
  resume_rollback_pending: { ...gameTrouble, isStop: true },

  // A game of an earlier run waits for its boards.
  restored_terminal_recovery_pending: { ...gameTrouble, retry: 'settleRestored' },
  volatile_shot_buffer_recovery_pending: { ...gameTrouble, retry: 'goOn' },

  operator_stop_all: endOfAll,
  user_logout: endOfAll,
  session_ended: endOfAll,
  account_deleted: endOfAll,
  scope_access_lost: endOfAll,
} as const satisfies Record<string, StopRule>;

export type StopReason = keyof typeof stopRules;

export function stopRule(reason: StopReason): StopRule {
  return stopRules[reason];
}

/** The whole location is being shut down. */
export function isStopOfAll(reason: StopReason): boolean {
  return stopRule(reason).leaves === 'over';
}

/** An attempt may itself make a board look away for a moment. */
const retryPausesMs = [1000, 2000, 5000, 10_000, 30_000];

/** For what no operator could do better: a full tablet has room again, a server answers. Completes with the first attempt. */
export async function insist(work: Work<unknown>, { what, isOver }: { what: string; isOver: () => boolean }) {
  const attempt = async (failures: number) => {
    try {
      await work();
    } catch (error) {
      logFailure(what, error);
      const again = () => isOver() || unawaited(attempt(failures + 1), what);
      setTimeout(again, delayAt(retryPausesMs, failures));
    }
  };
  await attempt(0);
}

interface Pending {
  readonly reason: StopReason;
  readonly restoredEnd?: RestoredEnd | undefined;
}

/** Boards, or the end of a game, that still wait for a safe moment. */
export class Recovery {
  private pending: Pending | undefined;
  private stoppingFor: StopReason | undefined;
  private attempts = 0;
  private missing = '';
  private pause: ReturnType<typeof setTimeout> | undefined;
  private readonly changed: () => void;
  private readonly retryDue: () => void;
  /** Whoever asks for an emergency stop shares the one that runs, unless it leaves more of the game than he wants. */
  readonly stops = new SingleFlight<void>();
  readonly restores = new SingleFlight<void>();
  readonly retries = new SingleFlight<void>();

  constructor(changed: () => void, retryDue: () => void) {
    this.changed = changed;
    this.retryDue = retryDue;
  }

  get reason(): StopReason | undefined {
    return this.pending?.reason;
  }

  /** Why its guns are to be blocked now, as long as nobody knows that they are. */
  get stopsFor(): StopReason | undefined {
    return this.reason ?? this.stoppingFor;
  }

  get isPending(): boolean {
    return this.pending !== undefined;
  }

  get restoredEnd(): RestoredEnd | undefined {
    return this.pending?.restoredEnd;
  }

  /** The stop that runs is one of the whole location. */
  get isStoppingAll(): boolean {
    return this.stoppingFor !== undefined && isStopOfAll(this.stoppingFor);
  }

  /** An emergency stop runs or waits for its turn. */
  get isStopping(): boolean {
    return this.stoppingFor !== undefined;
  }

  /** The game is being stopped, or taken back, without anybody's command. */
  get isAtWork(): boolean {
    return this.stops.busy || this.restores.busy || this.retries.busy;
  }

  /** Resuming and live input are off until the boards are safe. It is tried again as long as it waits. */
  wait(reason: StopReason, restoredEnd?: RestoredEnd): void {
    this.pending = { reason, restoredEnd };
  }

  done(): void {
    this.pending = undefined;
    this.retrySoon();
  }

  dispose(): void {
    this.endPause();
  }

  /** Whenever a board comes or goes there is a new reason to try. */
  miss(boards: readonly string[]): void {
    const missing = boards.join();
    if (missing !== this.missing) this.retrySoon();
    this.missing = missing;
  }

  retrySoon(): void {
    this.endPause();
    this.attempts = 0;
  }

  /** True when it is time for an attempt: less and less often while that does not help. */
  takeRetry(): boolean {
    if (this.pause !== undefined) return false;
    this.pause = setTimeout(
      () => {
        this.endPause();
        this.retryDue();
      },
      delayAt(retryPausesMs, this.attempts),
    );
    this.attempts += 1;
    return true;
  }

  private endPause(): void {
    clearTimeout(this.pause);
    this.pause = undefined;
  }

  async stoppingNow(reason: StopReason, stop: Work<void>): Promise<void> {
    this.stoppingFor = reason;
    try {
      await stop();
    } finally {
      this.stoppingFor = undefined;
      this.changed();
    }
  }
}
