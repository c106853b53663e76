/*
 * Turns the course of a batch into one fraction and a number of seconds left. start, end and the
 * hub's own notifications all run through follow, which measures the active device, weighs the
 * devices by their expected seconds and raises the stored fraction; finish then ends the
 * following. Expected seconds come from fixed timings until a device of the same kind has ended
 * with a usable duration. stageOf stands apart and reads the stage from the hub's status text.
 */
import { ChangeNotifier } from '@/core/state';
import { hubCapabilities } from '@/platform/hub-wire';
import type { TargetHub } from '../../../hardware/application/target-hub';
import type { FirmwareOffer } from './firmware-batch';

type Ended = 'completed' | 'failed' | 'skipped';

interface BatchItem {
  readonly offer: FirmwareOffer;
  readonly outcome: 'pending' | 'active' | Ended;
  readonly startedAtMs?: number;
  readonly elapsedSeconds?: number;
  /** Why it was skipped, where nobody asked for that. */
  readonly note?: string | undefined;
}

/** How long the steps of an update take, in seconds, and at which transfer progress (0 to 1) they end. */
interface Timing {
  readonly download: number;
  readonly steps: readonly { readonly seconds: number; readonly until: number }[];
}

/**
 * The first number is the download, the pairs are the transfer steps in order. The target row adds
 * up to 3 + 4 + 34 + 1 + 3 = 45 seconds. Each `until` must exceed the one before, because
 * transferSeconds divides by the difference.
 */
const timing = (download: number, ...steps: (readonly [seconds: number, until: number])[]): Timing => ({
  download,
  steps: steps.map(([seconds, until]) => ({ seconds, until })),
});
/** Start, transfer, finish, restart. */
const timings = {
  target: timing(3, [4, 0.03], [34, 0.95], [1, 0.98], [3, 1]),
  fastHub: timing(3, [2, 0.02], [42, 0.94], [3, 0.96], [15, 1]),
  slowHub: timing(10, [10, 0.02], [390, 0.94], [25, 0.96], [45, 1]),
};
/** A device that was through sooner had nothing to install. */
const shortestSampleSeconds = 10;

const limited = (part: number) => Math.min(Math.max(part, 0), 1);
const total = (numbers: readonly number[]) => numbers.reduce((sum, number) => sum + number, 0);

/** How far a batch of updates is and how long it will still take. What it shows never goes back. */
export class BatchProgress extends ChangeNotifier {
  private readonly hub: TargetHub;
  /** Asked before the hub restarts: without a session nobody can say. */
  private readonly hubTiming: Timing;
  private shown: readonly BatchItem[];
  private index = -1;
  /**
   * Undefined until finish, so this doubles as the finished flag; an empty list means an end
   * without failures.
   */
  private texts: readonly string[] | undefined;
  private endsEarly = false;
  private reachedOfCurrent = 0;
  private reached = 0;
  private readonly stopFollowing: () => void;

  constructor(hub: TargetHub, offers: readonly FirmwareOffer[]) {
    super();
    this.hub = hub;
    this.hubTiming = hub.link.session?.offers(hubCapabilities.fastFirmware) ? timings.fastHub : timings.slowHub;
    this.shown = offers.map((offer) => ({ offer, outcome: 'pending' }));
    this.stopFollowing = hub.listen(() => this.follow());
  }

  get items(): readonly BatchItem[] {
    return this.shown;
  }

  /** Of the device that was begun or ended last; -1 before the first. */
  get currentIndex(): number {
    return this.index;
  }

  get finished(): boolean {
    return this.texts !== undefined;
  }

  get failures(): readonly string[] {
    return this.texts ?? [];
  }

  get succeeded(): boolean {
    return this.finished && this.shown.every(({ outcome }) => outcome === 'completed');
  }

  /** Somebody wants no further device to be begun. */
  get isStopRequested(): boolean {
    return this.endsEarly;
  }

  stopAfterCurrent(): void {
    this.endsEarly = true;
    this.notify();
  }

  /** 0 to 1 */
  get overall(): number {
    return this.finished ? 1 : this.reached;
  }

  get remainingSeconds(): number {
    if (this.finished) return 0;
    const open = this.shown.filter(({ outcome }) => outcome === 'pending' || outcome === 'active');
    return Math.ceil(total(open.map((item) => this.expectedSeconds(item) * (1 - this.partOf(item)))));
  }

  get elapsedSeconds(): number {
    // A running device counts 0 until its end. Rounding down comes before adding, so 70.9 and 8.9
    // seconds make 78, not 79.
    return total(this.shown.map(({ elapsedSeconds = 0 }) => Math.floor(elapsedSeconds)));
  }

  start(offer: FirmwareOffer): void {
    // Must come before change, which calls follow: there Math.max would carry the previous
    // device's part over to this one.
    this.reachedOfCurrent = 0;
    this.change(offer, { outcome: 'active', startedAtMs: performance.now() });
  }

  end(offer: FirmwareOffer, outcome: Ended, note?: string): void {
    const startedAtMs = this.shown.find((item) => item.offer === offer)?.startedAtMs;
    const elapsedSeconds = startedAtMs === undefined ? 0 : (performance.now() - startedAtMs) / 1000;
    this.change(offer, { outcome, elapsedSeconds, note });
  }

  finish(failures: readonly string[]): void {
    this.texts = [...failures];
    this.stopFollowing();
    this.notify();
  }

  private change(offer: FirmwareOffer, changes: Partial<BatchItem>): void {
    // Found by identity, so callers must pass the very offer object given to the constructor; an
    // equal copy would change no item and set the index to -1.
    this.index = this.shown.findIndex((item) => item.offer === offer);
    this.shown = this.shown.map((item) => (item.offer === offer ? { ...item, ...changes } : item));
    this.follow();
  }

  private follow(): void {
    const current = this.shown[this.index];
    if (current?.outcome === 'active') {
      // When the transfer disappears, the measured part drops; the maximum holds the value reached
      // before.
      this.reachedOfCurrent = Math.max(this.reachedOfCurrent, limited(this.measuredPart(current)));
    }
    // Weights are computed anew each time, as a finished device changes them: a target that took
    // 70 seconds, with another one waiting, gives 70 / (70 + 70) = 0.5. The maximum below keeps
    // the result from dropping when the weights shift.
    const weights = this.shown.map((item) => this.expectedSeconds(item));
    const done = total(this.shown.map((item, index) => this.partOf(item) * (weights[index] ?? 0)));
    this.reached = Math.max(this.reached, limited(done / total(weights)));
    this.notify();
  }

  private partOf({ outcome }: BatchItem): number {
    if (outcome === 'pending') return 0;
    return outcome === 'active' ? this.reachedOfCurrent : 1;
  }

  private measuredPart({ offer }: BatchItem): number {
    const { release, transfer } = this.hub.firmware;
    const timing = this.timingOf(offer);
    const whole = wholeSeconds(timing);
    // The order matters: a known download progress wins, then a transfer, which implies the whole
    // download; a release with neither counts as downloaded. For a target, download progress 0.5
    // gives 1.5 / 45, and transfer 0.5 gives about (3 + 21.4) / 45 = 0.54.
    if (release?.progress !== undefined) return (timing.download * limited(release.progress)) / whole;
    if (transfer) return (timing.download + transferSeconds(timing, transfer.fraction)) / whole;
    return release ? timing.download / whole : 0;
  }

  /** As long as others of its kind took in this batch. */
  private expectedSeconds({ offer }: BatchItem): number {
    const isHub = offer.address === undefined;
    // Failed devices are samples too if they ran long enough. After 70 and 61 seconds the next one
    // is expected to take 131 / 2 = 65.5, rounded to 66.
    const samples = this.shown.flatMap(({ offer: { address }, elapsedSeconds = 0 }) =>
      (address === undefined) === isHub && elapsedSeconds > shortestSampleSeconds ? [Math.floor(elapsedSeconds)] : [],
    );
    return samples.length > 0 ? Math.round(total(samples) / samples.length) : wholeSeconds(this.timingOf(offer));
  }

  private timingOf({ address }: FirmwareOffer): Timing {
    return address === undefined ? this.hubTiming : timings.target;
  }
}

function wholeSeconds({ download, steps }: Timing): number {
  return download + total(steps.map(({ seconds }) => seconds));
}

function transferSeconds({ steps }: Timing, progress: number): number {
  // A step already passed adds all its seconds, a later one none, the present one its share. For a
  // target at 0.5 that is 4 + 34 * (0.5 - 0.03) / (0.95 - 0.03), about 21.4.
  return total(
    steps.map(({ seconds, until }, index) => {
      const from = steps[index - 1]?.until ?? 0;
      return seconds * limited((progress - from) / (until - from));
    }),
  );
}

/**
 * The position is the number that stageNumber returns, so the order here and the numbers there
 * must change together.
 */
export const stageNames = [
  'Скачивание и проверка файла',
  'Передача на устройство',
  'Перезапуск и переподключение',
  'Подтверждение новой версии',
] as const;

/** Which of the stages the device is in, and how much of it is done where that is known. */
export function stageOf(hub: TargetHub, status: string): { readonly stage: number; readonly part?: number } {
  const { release, transfer } = hub.firmware;
  const stage = stageNumber(status.toLowerCase(), transfer?.fraction);
  if (stage === 0) return { stage, part: release?.progress && limited(release.progress) };
  if (stage !== 1) return { stage };
  const percent = /(\d{1,3})%/.exec(status)?.[1];
  const part = percent === undefined ? transfer?.fraction : Number(percent) / 100;
  return { stage, part: part && limited(part) };
}

function stageNumber(status: string, transferred: number | undefined): number {
  // The first match decides, so the order carries meaning: the text about CRC and the trial slot
  // also contains `slot` and would fall to stage 1 if the last line came first. The patterns are
  // in lower case because stageOf lowers the text.
  if (/подтвержден|установлена/.test(status)) return 3;
  if (/переподключ|перезапуска|ожидаю запуск/.test(status)) return 2;
  if (status.includes('проверяю') && (transferred ?? 0) >= 0.94) return 3;
  if (/crc|trial slot/.test(status)) return 3;
  return transferred !== undefined || /передач|загрузчик|slot/.test(status) ? 1 : 0;
}
