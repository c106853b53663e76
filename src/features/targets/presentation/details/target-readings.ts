/*
 * Keeps the last known settings, sensors and lifetime count of one target and tells listeners when
 * they change. A timer asks for the sensors, with the settings added when they are needed, and one
 * question runs at a time. An answer is stored only if the target is still open, idle and verified
 * and no operation has raised the epoch meanwhile. Operations report back through learn or
 * forgetSensors, which drop the sensors until the next reading.
 */
import { logLine } from '@/core/log';
import { ChangeNotifier } from '@/core/state';
import { toMs } from '@/core/time/instant';
import {
  TargetCommandException,
  type TargetConfiguration,
  type TargetHallCalibration,
  type TargetSensorSnapshot,
  type TargetStatus,
} from '../../hardware/domain';
import { targetErrorText } from '../target-error-text';
import type { OpenedTarget } from './opened-target';

const pollMs = 1000;
/**
 * Three polls long, so a single late answer does not yet make the sensors count as old.
 */
const freshMs = 3000;
/** An older target does not know the question. */
const unknownCommand = 3;

/** What the opened target says of itself, read once a second while the sheet can be seen. */
export class TargetReadings extends ChangeNotifier {
  configuration: TargetConfiguration | undefined;
  hallCalibration: TargetHallCalibration | undefined;
  sensors: TargetSensorSnapshot | undefined;
  sensorError: string | undefined;
  lifetimeCycles: string | undefined;
  isReadingLifetime = false;
  private readonly target: OpenedTarget;
  /**
   * Starts true so that the first reading brings the settings as well.
   */
  private needsSettings = true;
  private isReading = false;
  /** Grows when an operation may have changed what a running question will answer. */
  private epoch = 0;

  constructor(target: OpenedTarget) {
    super();
    this.target = target;
  }

  open(): () => void {
    // A renewed target may hold other settings, so nothing read earlier is kept.
    const forget = this.target.renewed.listen(() => this.forgetAll());
    // The event fires on hiding too. Then the refresh only notes that settings are needed and
    // returns, and the next one, when the page is shown again, reads them.
    const reveal = () => void this.refresh({ full: true });
    const timer = setInterval(() => {
      // Old sensors are dropped even when no new question can be asked, for instance while the
      // page is hidden or the link is down.
      if (this.sensors && !this.isRecent(this.sensors)) this.forgetSensors();
      void this.refresh();
    }, pollMs);
    document.addEventListener('visibilitychange', reveal);
    void this.refresh();
    return () => {
      clearInterval(timer);
      document.removeEventListener('visibilitychange', reveal);
      forget();
    };
  }

  get isFresh(): boolean {
    return this.target.isOnline && !this.sensorError && this.sensors !== undefined && this.isRecent(this.sensors);
  }

  /** As just read, else as the hub last heard it. */
  get status(): TargetStatus | undefined {
    // Both sources are needed: the hub's status still tells of a movement when the sensors have
    // become too old to use.
    return this.isFresh ? this.sensors?.status : this.target.node?.status;
  }

  /** Something moves by itself, as far as is known: also what a broken link has left running. */
  get isMoving(): boolean {
    return this.target.node !== undefined && (this.status?.operation ?? 'none') !== 'none';
  }

  /** Nothing moves, as far as was seen within the last seconds. */
  get isIdle(): boolean {
    const { status } = this;
    // Not the opposite of isMoving: with stale readings both can be false, because rest has to be
    // seen while movement may be assumed from the last status.
    return this.isFresh && status?.operation === 'none' && !status.motorEnabled;
  }

  /** `full`: with the settings, not the sensors alone. */
  async refresh({ full = false } = {}): Promise<void> {
    // Noted before the early return, so a full request that comes at a bad moment is not lost but
    // met by the next reading that gets through.
    this.needsSettings ||= full;
    const isHidden = document.visibilityState === 'hidden';
    if (isHidden || this.isReading || !this.target.isOpen || this.target.isBusy || !this.target.isReadable) return;
    const { epoch } = this;
    // If the epoch was 4 when the question went out and an operation has made it 5, the answer
    // describes the time before that operation and is dropped.
    const isStillAsked = () => this.target.isOpen && !this.target.isBusy && this.epoch === epoch;
    this.isReading = true;
    try {
      const show = await this.read();
      // Reading and storing are separate steps, so a late answer can be discarded here without
      // having touched any field.
      if (isStillAsked() && this.target.isVerified) {
        show();
        this.sensorError = undefined;
        this.target.answered();
        this.notify();
      }
    } catch (error) {
      if (isStillAsked()) this.explain(error);
    } finally {
      // Released on failure as well, or the timer would never ask again.
      this.isReading = false;
    }
  }

  async refreshLifetime(): Promise<void> {
    const { target } = this;
    if (this.isReadingLifetime || !target.isOpen || !target.isReadable) return;
    this.isReadingLifetime = true;
    this.notify();
    // Remembered so that an answer which arrives after the link has begun another session is not
    // stored.
    const { session } = target.hub.link;
    // Both outcomes become a text, so a failed read is shown in place of the count and does not
    // reject.
    const text = await target.hub.targets.settings.readTargetLifetimeStatistics(target.address).then(
      ({ completedCycles }) => String(completedCycles),
      (error) =>
        error instanceof TargetCommandException && error.targetStatus === unknownCommand
          ? 'Требуется прошивка мишени 1.12 или новее'
          : 'Не удалось прочитать счётчик циклов',
    );
    this.isReadingLifetime = false;
    if (target.isVerified && target.hub.link.session === session) this.lifetimeCycles = text;
    this.notify();
  }

  /** Keeps what an operation has given; the sensors must be read again after it. */
  learn(news: Partial<Pick<TargetReadings, 'configuration' | 'hallCalibration'>>): void {
    // News from an operation is kept only while the target is verified, but the sensors are
    // dropped in either case.
    if (this.target.isVerified) Object.assign(this, news);
    this.forgetSensors();
  }

  forgetSensors(): void {
    // Raising the epoch is what makes a question already on its way lose its answer.
    this.epoch += 1;
    this.sensors = undefined;
    this.notify();
  }

  private forgetAll(): void {
    this.needsSettings = true;
    this.configuration = undefined;
    this.hallCalibration = undefined;
    this.sensorError = undefined;
    this.lifetimeCycles = undefined;
    this.forgetSensors();
  }

  private isRecent({ readAt }: TargetSensorSnapshot): boolean {
    // Sensors read at 10 000 ms are still recent at 12 999 and no longer at 13 000.
    return Date.now() - toMs(readAt) < freshMs;
  }

  /** Gives what shows the answer. */
  private async read(): Promise<() => void> {
    const { hub, address } = this.target;
    if (!this.needsSettings) {
      const sensors = await hub.targets.settings.readTargetSensors(address);
      return () => {
        this.sensors = sensors;
      };
    }
    const { configuration, hallCalibration, sensors } = await hub.targets.settings.readTargetSettings(address);
    return () => {
      // Cleared only when the answer is accepted, so a dropped or failed reading of the settings
      // is tried again.
      this.needsSettings = false;
      Object.assign(this, { configuration, hallCalibration, sensors });
    };
  }

  private explain(error: unknown): void {
    const { target } = this;
    if (error instanceof TargetCommandException) {
      logLine(`Target ${target.address} sensor read failed: ${error}`);
      // The sheet already warns about another device, so no second message is set.
      if (target.identityState === 'changed') return;
      this.sensorError = 'Не удалось обновить показания. Связь восстанавливается.';
      this.forgetSensors();
    } else if (target.isReadable) {
      // Other errors leave the sensors in place, but the error text alone is enough to make
      // isFresh false.
      this.sensorError = targetErrorText(error);
      this.notify();
    }
  }
}
