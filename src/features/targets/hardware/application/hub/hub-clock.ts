/*
 * Estimates how the hub's clock stands to the console's by timing questions and answers, and turns
 * moments of the hub into spans of the console's time. `synchronize` has to succeed while a link
 * is being set up; afterwards `keepInStep` repeats the comparison through `refresh`, where a
 * failure leaves the last estimate in use. What is learned is kept in `run`, which belongs to a
 * single start of the hub and is replaced as soon as another `bootId` turns up.
 */
import { SingleFlight, sleep } from '@/core/async';
import { messageOf } from '@/core/errors';
import { unawaited } from '@/core/log';
import { askBetweenTicks } from '@/core/time/clock-questions';
import { DeviceClock, halfWidthOf, type TimeSpan } from '@/core/time/device-clock';
import type { RunningClock } from '@/core/time/running-clock';
import { hubCapabilities } from '@/platform/hub-wire';
import type { HubTimeSyncExchange } from '../../data/client/fleet-requests';
import type { TargetHubSession } from '../../data/client/hub-session';
import { TargetHubException } from '../../domain';
import { type HubConnection, logPrefix } from './hub-connection';
import type { HubNews } from './hub-news';
import type { HubTraffic } from './hub-traffic';

const intervalMs = 30_000;
const attempts = 6;
/** Clocks count whole microseconds: the hub may seem to have worked a little longer than we waited. */
const roundingUs = 2;
const clockCapabilities = hubCapabilities.fleet | hubCapabilities.timeSync;

interface ClockParts {
  readonly clock: RunningClock;
  readonly connection: HubConnection;
  readonly traffic: HubTraffic;
  readonly news: HubNews;
  /** The hub's times can be understood from now on. */
  readonly known: () => void;
}

/** How the hub's clock, which begins anew with each start of the hub, stands to the console's. */
export class HubClock {
  private readonly parts: ClockParts;
  private readonly flight = new SingleFlight<void>();
  /**
   * `lastUs` is the hub's time at the end of the last accepted exchange, and 0 before one. `heard`
   * does not move it.
   */
  private run: { readonly bootId: number; readonly clock: DeviceClock; lastUs: number } | undefined;
  private timer: ReturnType<typeof setInterval> | undefined;
  private failure: unknown;

  constructor(parts: ClockParts) {
    this.parts = parts;
  }

  /** Half the width of the span in which a moment of the hub is known now. */
  get uncertaintyUs(): number | undefined {
    const span = this.run?.clock.at(this.run.lastUs);
    return span && halfWidthOf(span);
  }

  /** When the hub's clock showed this. Nothing for another run of the hub, or before it was asked. */
  at(hubTimeUs: number, bootId: number | undefined): TimeSpan | undefined {
    // Before the first run an undefined `bootId` equals the missing one, and the second `?.` still
    // gives nothing.
    return this.run?.bootId === bootId ? this.run?.clock.at(hubTimeUs) : undefined;
  }

  /** The hub has just told of a moment by itself. */
  heard(hubTimeUs: number, bootId: number): void {
    const { clock } = this.parts;
    // The moment is paired with the console's present time, so it is dropped while that clock is
    // in doubt. An unknown `bootId` begins a new run here too, without any question asked.
    if (!clock.isInDoubt) this.runOf(bootId).clock.heard(clock.nowUs, hubTimeUs);
  }

  async synchronize(session: TargetHubSession): Promise<void> {
    // Lets a comparison that is under way finish first: it may belong to another session.
    await this.flight.idle();
    await this.flight.run(() => this.compare(session));
  }

  /** From now on, until the session ends. */
  keepInStep(session: TargetHubSession): void {
    this.stop();
    if (!session.open || !session.offers(clockCapabilities)) return;
    this.timer = setInterval(() => unawaited(this.refresh(session), 'compare the clocks', logPrefix), intervalMs);
    session.onEnded(() => this.stop());
  }

  /** Completes when the hub is asked no more. */
  async pause(): Promise<void> {
    // The timer goes first, so that it cannot start another comparison during the wait.
    this.stop();
    await this.flight.idle();
  }

  /** Never fails: an older comparison still serves. */
  async refresh(session: TargetHubSession): Promise<void> {
    const { traffic, news } = this.parts;
    // This round is dropped without an error; the timer tries again after 30 seconds.
    if (!traffic.isRadioFree || traffic.isFirmwareAtWork) return;
    try {
      await this.synchronize(session);
      if (!session.open) return;
      news.clearError(this.failure);
      this.failure = undefined;
      news.changed();
    } catch (error) {
      // The end of a session is not reported as a failure of the clock.
      if (!session.open) return;
      this.failure = error;
      news.fail(error);
    }
  }

  private stop(): void {
    clearInterval(this.timer);
    this.timer = undefined;
  }

  private runOf(bootId: number) {
    if (this.run?.bootId !== bootId) this.run = { bootId, clock: new DeviceClock(), lastUs: 0 };
    return this.run;
  }

  private async compare(session: TargetHubSession): Promise<void> {
    let nonce = 0;
    let hasLearned = false;
    let failure: unknown;
    // Asks one question and returns its round trip in milliseconds: sent at 1,000 µs and answered
    // at 13,000 µs gives 12.
    const ask = async (pauseMs: number) => {
      if (pauseMs > 0) await session.run(() => sleep(pauseMs));
      // Checked before each question, since a transfer may have begun during the pause.
      await this.requireQuiet();
      // Counts on across the attempts, so no two questions of a comparison share a number.
      nonce += 1;
      const exchange = await this.exchange(session, nonce);
      this.learn(exchange);
      // One accepted exchange is enough: if a later question of the same round fails, the loop
      // ends and the comparison still counts.
      hasLearned = true;
      return (exchange.phoneReceiveUs - exchange.phoneSendUs) / 1000;
    };
    for (let attempt = 0; attempt < attempts && !hasLearned; attempt += 1) {
      try {
        await askBetweenTicks(ask);
      } catch (error) {
        if (!session.open) throw error;
        failure = error;
      }
    }
    if (!hasLearned) throw new TargetHubException(`Hub TIME_SYNC failed: ${messageOf(failure)}`);
    this.parts.known();
  }

  private learn({ sample, phoneSendUs, phoneReceiveUs }: HubTimeSyncExchange): void {
    const [hubReceiveUs, hubSendUs] = [Number(sample.hubReceiveUs), Number(sample.hubSendUs)];
    // Asked at 1,000 and answered at 2,400, with the hub busy from 7,000 to 7,400: 1,400 waited,
    // 400 worked, so 1,000 were spent on the way.
    const waitedUs = phoneReceiveUs - phoneSendUs;
    const workedUs = hubSendUs - hubReceiveUs;
    if (waitedUs < 0 || workedUs < 0) throw new TargetHubException('Non-monotonic clock exchange');
    // With 5,000 waited, 5,002 worked still passes and 5,003 is refused.
    if (workedUs - waitedUs > roundingUs) {
      throw new TargetHubException('Device processing exceeds the client round trip');
    }
    const run = this.runOf(sample.bootId);
    const question = { askedUs: phoneSendUs, answeredUs: phoneReceiveUs };
    // The span expected from earlier exchanges serves to check the new one. From here on the
    // checked times count, not the raw ones.
    const checked = this.parts.clock.check(question, run.clock.at(hubReceiveUs));
    if (!checked) throw new TargetHubException('The tablet may have slept during the clock exchange');
    const { askedUs: sentUs, answeredUs: heardUs } = checked;
    run.clock.exchanged({ sentUs, receivedUs: hubReceiveUs, toldUs: hubSendUs, heardUs });
    run.lastUs = hubSendUs;
  }

  private async requireQuiet(): Promise<void> {
    const { traffic } = this.parts;
    if (traffic.isRadioFree && !traffic.isOccupied('transfer')) return;
    throw new TargetHubException('TIME_SYNC приостановлен на время обновления прошивки');
  }

  private exchange(session: TargetHubSession, nonce: number): Promise<HubTimeSyncExchange> {
    const ask = () => session.fleet.synchronizeHubClock(this.parts.clock, nonce);
    // A single timeout counts as one fault only. With the default the connection would renew the
    // session at once.
    return this.parts.connection.exchange(session, ask, { wasResent: false });
  }
}
