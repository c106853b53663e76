import { SingleFlight } from '@/core/async';
import { messageOf } from '@/core/errors';
import { unawaited } from '@/core/log';
import { hubCapabilities } from '@/platform/hub-wire';
import {
  ClockDomainEstimate,
  type HubTimeSyncExchange,
  type MicrosecondClock,
  TargetHubException,
  type TargetHubSession,
} from '../../domain';
import { type HubConnection, logPrefix } from './hub-connection';
import type { HubNews } from './hub-news';
import type { HubTraffic } from './hub-traffic';

const intervalMs = 30_000;
const attempts = 6;
const enoughSamples = 3;
/** The time of a fall is of use only when it is known much better than a bullet flies. */
const goodEnoughUs = 10_000;
/** Clocks count whole microseconds: the hub may seem to have worked a little longer than we waited. */
const roundingUs = 2;
export const clockCapabilities = hubCapabilities.fleet | hubCapabilities.timeSync;

interface ClockParts {
  readonly clock: MicrosecondClock;
  readonly connection: HubConnection;
  readonly traffic: HubTraffic;
  readonly news: HubNews;
  /** The hub's times can be understood from now on. */
  readonly known: () => void;
}

/** How the hub's clock stands to the server's. */
export class HubClock {
  private readonly parts: ClockParts;
  private readonly flight = new SingleFlight<void>();
  private last: { readonly session: TargetHubSession; readonly estimate: ClockDomainEstimate } | undefined;
  private timer: ReturnType<typeof setInterval> | undefined;
  private failure: unknown;

  constructor(parts: ClockParts) {
    this.parts = parts;
  }

  get estimate(): ClockDomainEstimate | undefined {
    return this.last?.session.open ? this.last.estimate : undefined;
  }

  async synchronize(session: TargetHubSession): Promise<void> {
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
    this.stop();
    await this.flight.idle();
  }

  /** Never fails: an older comparison still serves. */
  async refresh(session: TargetHubSession): Promise<void> {
    const { traffic, news } = this.parts;
    if (!traffic.isRadioFree || traffic.isFirmwareAtWork) return;
    try {
      await this.synchronize(session);
      if (!session.open) return;
      news.clearError(this.failure);
      this.failure = undefined;
      news.changed();
    } catch (error) {
      if (!session.open) return;
      this.failure = error;
      news.fail(error);
    }
  }

  private stop(): void {
    clearInterval(this.timer);
    this.timer = undefined;
  }

  private async compare(session: TargetHubSession): Promise<void> {
    const samples: ClockDomainEstimate[] = [];
    let failure: unknown;
    for (let attempt = 1; attempt <= attempts && !isEnough(samples); attempt += 1) {
      await this.requireQuiet();
      try {
        samples.push(estimateOf(await this.exchange(session, attempt)));
      } catch (error) {
        if (!session.open) throw error;
        failure = error;
      }
    }
    const [first, ...others] = samples;
    if (!first) throw new TargetHubException(`Hub TIME_SYNC failed: ${messageOf(failure)}`);
    const best = others.reduce((best, one) => (one.uncertaintyUs < best.uncertaintyUs ? one : best), first);
    this.last = { session, estimate: this.betterThan(best) ?? best };
    this.parts.known();
  }

  /** A slow answer of the radio does not spoil what is known well already. */
  private betterThan(fresh: ClockDomainEstimate): ClockDomainEstimate | undefined {
    const { estimate } = this;
    if (estimate?.bootId !== fresh.bootId) return undefined;
    const nowUs = estimate.uncertaintyAtDeviceUs(fresh.sampledAtUs - fresh.offsetUs);
    return nowUs < fresh.uncertaintyUs ? estimate : undefined;
  }

  private async requireQuiet(): Promise<void> {
    const { traffic } = this.parts;
    if (traffic.isRadioFree && !traffic.isOccupied('transfer')) return;
    throw new TargetHubException('TIME_SYNC приостановлен на время обновления прошивки');
  }

  private exchange(session: TargetHubSession, nonce: number): Promise<HubTimeSyncExchange> {
    const ask = () => session.fleet.synchronizeHubClock(this.parts.clock, nonce);
    return this.parts.connection.exchange(session, ask, { wasResent: false });
  }
}

function isEnough(samples: readonly ClockDomainEstimate[]): boolean {
  return samples.length >= enoughSamples && samples.some(({ uncertaintyUs }) => uncertaintyUs <= goodEnoughUs);
}

function estimateOf({ sample, phoneSendUs, phoneReceiveUs }: HubTimeSyncExchange): ClockDomainEstimate {
  const [hubReceiveUs, hubSendUs] = [Number(sample.hubReceiveUs), Number(sample.hubSendUs)];
  const waitedUs = phoneReceiveUs - phoneSendUs;
  const workedUs = hubSendUs - hubReceiveUs;
  if (waitedUs < 0 || workedUs < 0) throw new TargetHubException('Non-monotonic clock exchange');
  if (workedUs - waitedUs > roundingUs) {
    throw new TargetHubException('Device processing exceeds the client round trip');
  }
  return new ClockDomainEstimate({
    bootId: sample.bootId,
    offsetUs: (phoneSendUs + phoneReceiveUs) / 2 - (hubReceiveUs + hubSendUs) / 2,
    uncertaintyUs: Math.max(0, waitedUs - workedUs) / 2 + 1,
    sampledAtUs: phoneReceiveUs,
  });
}
