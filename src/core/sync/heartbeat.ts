import { Rerun } from '@/core/async';
import { logFailure, unawaited } from '@/core/log';

const everyMs = 30_000;
/** While the server is out of reach. */
const searchingEveryMs = 5000;

interface HeartbeatWork {
  /** True: the server answers. */
  readonly probe: () => Promise<boolean>;
  /** Called after each beat that reached the server. `resumed`: for the first time after an outage, or on demand. */
  readonly reached: (beat: { readonly resumed: boolean }) => Promise<void>;
}

/** Asks regularly whether the server is there, more often while it is not. Beats never overlap. */
export class Heartbeat {
  private readonly work: HeartbeatWork;
  private readonly beats = new Rerun(() => this.beat());
  private timer?: ReturnType<typeof setTimeout>;
  private connected = true;
  private forced = false;
  private closed = false;

  constructor(work: HeartbeatWork) {
    this.work = work;
    this.arm();
  }

  /** False once a call found no server, until a beat finds it again. */
  get isConnected(): boolean {
    return this.connected;
  }

  /** Completes when one more beat has run that began after this call; at once when closed. */
  async force(): Promise<void> {
    if (this.closed) return;
    this.forced = true;
    await this.beats.request();
  }

  networkChanged(available: boolean): void {
    if (available) this.beatSoon();
    else this.connectionLost();
  }

  /** One answer may have been lost by chance: whether the server is gone shows the next beat. */
  answerLost(): void {
    this.connectionLost();
    this.beatSoon();
  }

  connectionLost(): void {
    this.connected = false;
    this.arm();
  }

  close(): void {
    this.closed = true;
    clearTimeout(this.timer);
  }

  private arm(): void {
    clearTimeout(this.timer);
    if (this.closed) return;
    this.timer = setTimeout(() => this.beatSoon(), this.connected ? everyMs : searchingEveryMs);
  }

  private beatSoon(): void {
    if (!this.closed) unawaited(this.beats.request(), 'look for the server');
  }

  private async beat(): Promise<void> {
    const { forced, connected: wasConnected } = this;
    this.forced = false;
    if (this.closed) return;
    try {
      this.connected = await this.work.probe();
      if (this.connected && !this.closed) await this.work.reached({ resumed: forced || !wasConnected });
    } catch (error) {
      logFailure('synchronize with the server', error);
    } finally {
      this.arm();
    }
  }
}
