import { sleep, withTimeout } from '@/core/async';
import { type BlePairingRecoveryReason, BlePairingRecoveryRequiredException } from '@/core/bluetooth/pairing';
import { FormatError, messageOf, TimeoutError } from '@/core/errors';
import { logFailure, logLine, unawaited } from '@/core/log';
import { type HubFleetInfo, hubCapabilities } from '@/platform/hub-wire';
import { GattError } from '@/platform/ports';
import type { TargetHubSession } from '../../data/client/hub-session';
import {
  TargetCommandException,
  TargetHubChoiceException,
  type TargetHubConnectionPhase,
  TargetHubException,
  TargetHubSessionEndedException,
} from '../../domain';
import type { HubNews } from './hub-news';
import type { TargetHubOptions } from './hub-options';
import type { HubTraffic } from './hub-traffic';
import type { TargetNodes } from './target-nodes';

export const logPrefix = '[TargetHub] ';
const retryAfterMs = 2000;

/** One thing to be done with a new session before it is of use. */
export interface ArrivalStep {
  /** For the log. */
  readonly stage: string;
  /** `hubCapabilities` without which it is left out. */
  readonly needs?: number;
  run(session: TargetHubSession): Promise<void>;
}

interface ConnectionParts {
  readonly options: TargetHubOptions;
  readonly news: HubNews;
  readonly traffic: HubTraffic;
  readonly nodes: TargetNodes;
  readonly arrival: readonly ArrivalStep[];
  /** There is a session; how it fares is still to be seen. */
  readonly opened: (session: TargetHubSession) => void;
  readonly readTargets: (session: TargetHubSession) => Promise<void>;
  /** The hub is there, with its targets. */
  readonly ready: (session: TargetHubSession) => void;
}

/** `open`: the session is of use as soon as the targets are known. */
type Step = Exclude<TargetHubConnectionPhase, 'discovering' | 'ready'> | 'open';

/** The structure of the location's targets is missing: no hub can be told from another. */
class TargetHubBindingUnavailableException extends TargetHubException {}

const stopsSearch: Readonly<Record<BlePairingRecoveryReason, boolean>> = {
  phoneBondMissing: true,
  pairingRequestFailed: true,
  securityVerificationFailed: false,
};

/** Only the operator can mend it. */
function isForOperator(reason: unknown): boolean {
  if (reason instanceof BlePairingRecoveryRequiredException) return stopsSearch[reason.issue.reason];
  return reason instanceof TargetHubChoiceException;
}

/** What screens may know of a session. A reconnect gives another object: compare it to notice one. */
export type ShownHubSession = Pick<
  TargetHubSession,
  'peripheral' | 'info' | 'sessionFlags' | 'offers' | 'firmwareRevision' | 'hardwareRevision' | 'modelNumber'
>;

/** What screens see and use of the link. */
export interface ShownLink extends Pick<HubConnection, 'phase' | 'fleetInfo' | 'retryNow'> {
  readonly session: ShownHubSession | undefined;
}

/** Keeps one session with the location's hub, for as long as it is wanted. */
export class HubConnection {
  private readonly parts: ConnectionParts;
  private step: Step = 'idle';
  private link: { readonly session: TargetHubSession; fleetInfo?: HubFleetInfo } | undefined;
  private isStarted = false;
  private isDisposed = false;
  private isTrying = false;
  private isRenewing = false;
  private needsOperator = false;
  private wasBindingReady: boolean | undefined;
  private faults = 0;
  private lastFault: unknown;

  constructor(parts: ConnectionParts) {
    this.parts = parts;
    parts.options.client.disconnections.listen(() => {
      if (this.isDisposed) return;
      this.lose('reconnecting');
      parts.news.changed();
      this.seek();
    });
    parts.options.client.errors.listen((error) => {
      if (this.isDisposed) return;
      this.hubFailed(error, this.session);
      parts.news.fail(error);
    });
  }

  get phase(): TargetHubConnectionPhase {
    if (this.step !== 'open') return this.step;
    return this.parts.nodes.isComplete ? 'ready' : 'discovering';
  }

  /** The session that is open now. */
  get session(): TargetHubSession | undefined {
    return this.link?.session;
  }

  /** None on hubs that do not speak the fleet protocol. */
  get fleetInfo(): HubFleetInfo | undefined {
    return this.link?.fleetInfo;
  }

  get disposed(): boolean {
    return this.isDisposed;
  }

  // --- What is wanted

  start(): void {
    this.isStarted = true;
    this.seek();
  }

  /** The operator's wish to connect again: nothing happens while a session is open. */
  async retryNow(): Promise<void> {
    const { options, news } = this.parts;
    if (this.isDisposed || this.link) return;
    this.needsOperator = false;
    this.isStarted = true;
    options.client.resetRejectedCandidates();
    const choice = options.client.chooseHub().catch((error) => logFailure('choose a hub', error, logPrefix));
    if (!options.hubBindingReady()) {
      try {
        await options.reloadHubBinding();
      } catch (error) {
        if (this.isDisposed) return;
        this.step = 'failed';
        news.fail(error);
        return;
      }
    }
    await choice;
    if (this.isDisposed || this.link) return;
    // Somebody may have given up while the operator chose.
    this.needsOperator = false;
    this.step = 'reconnecting';
    news.changed();
    this.seek();
  }

  hubBindingChanged(): void {
    if (this.isDisposed) return;
    const { options } = this.parts;
    const isReady = options.hubBindingReady();
    const becameReady = isReady && this.wasBindingReady === false;
    this.wasBindingReady = isReady;
    if (!this.isStarted) return;
    if (becameReady) options.client.resetRejectedCandidates();
    if (isReady) this.seek();
  }

  dispose(): void {
    this.isDisposed = true;
  }

  // --- Finding the hub

  private get isWanted(): boolean {
    return this.isStarted && !this.isDisposed && !this.needsOperator && !this.link && !this.isRenewing;
  }

  /** Looks for the hub until there is a session, unless somebody does already. */
  seek(): void {
    if (this.isTrying || !this.isWanted) return;
    this.isTrying = true;
    const tried = this.tryUntilConnected().finally(() => {
      this.isTrying = false;
    });
    unawaited(tried, 'keep the connection with the target hub', logPrefix);
  }

  private async tryUntilConnected(): Promise<void> {
    const { options, traffic, news } = this.parts;
    while (this.isWanted) {
      if (this.step !== 'reconnecting') this.step = 'scanning';
      news.changed();
      await traffic.radioFree(() => this.isWanted);
      if (!this.isWanted) return;
      if (!options.hubBindingReady()) {
        const reason = this.bindingError();
        logLine(`${logPrefix}Waiting for point configuration: ${reason.message}`);
        this.step = 'failed';
        news.fail(reason);
        return;
      }
      this.wasBindingReady = true;
      const mayGoOn = await this.tryOnce();
      if (!mayGoOn) return;
    }
  }

  /** False when there is nothing more to try for the time being. */
  private async tryOnce(): Promise<boolean> {
    const { news, ready } = this.parts;
    const attempt = { stage: 'BLE/HELLO' };
    try {
      // Why the last attempt failed stays to be read until one succeeds.
      this.step = 'connecting';
      news.changed();
      const session = await this.arrive(attempt);
      if (this.session !== session) return true;
      this.parts.options.client.acceptCurrentCandidate();
      news.clearError();
      this.faults = 0;
      ready(session);
      news.changed();
      return true;
    } catch (error) {
      return !this.isDisposed && this.giveUp(error, attempt.stage);
    }
  }

  private async arrive(attempt: { stage: string }): Promise<TargetHubSession> {
    const { options, news, opened, arrival, readTargets } = this.parts;
    const session = await options.client.connectAndHandshake();
    if (this.isDisposed || !session.open) throw new TargetHubSessionEndedException('Target Hub disconnected');
    this.link = { session };
    this.step = 'handshaking';
    opened(session);
    news.changed();
    if (session.offers(hubCapabilities.fleet)) {
      attempt.stage = 'HUB_INFO';
      const fleetInfo = await session.run(() => session.fleet.getHubFleetInfo());
      this.link = { session, fleetInfo };
    }
    attempt.stage = 'serial binding';
    this.requireOwnHub();
    for (const { stage, needs = 0, run } of arrival) {
      if (!session.offers(needs)) continue;
      attempt.stage = stage;
      await session.run(() => run(session));
      this.requireOwnHub();
    }
    attempt.stage = 'inventory';
    this.step = 'open';
    await session.run(() => readTargets(session));
    this.requireOwnHub();
    return session;
  }

  private async giveUp(error: unknown, stage: string): Promise<boolean> {
    const { options, news } = this.parts;
    const isUnbound = !options.hubBindingReady();
    const reason = isUnbound ? this.bindingError() : error;
    const { session, fleetInfo } = this.link ?? {};
    const hub = `device=${session?.peripheral.remoteId ?? 'unknown'} serial=${fleetInfo?.serialNumber ?? 'unknown'}`;
    const origin = reason === error ? '' : ` (original: ${messageOf(error)})`;
    logLine(`${logPrefix}Connection failed stage=${stage} ${hub}: ${messageOf(reason)}${origin}`);
    const end = options.client.disconnect();
    this.lose('failed');
    this.needsOperator = isForOperator(reason);
    news.fail(reason);
    await end.catch(() => undefined);
    if (this.isDisposed || this.needsOperator) return false;
    if (isUnbound) {
      this.wasBindingReady = false;
      return options.hubBindingReady();
    }
    await sleep(retryAfterMs);
    if (this.isWanted) this.step = 'reconnecting';
    return true;
  }

  private bindingError(): TargetHubException {
    const waiting = 'Ожидание загрузки структуры мишеней этой точки. Подключение продолжится после загрузки.';
    return new TargetHubBindingUnavailableException(this.parts.options.hubBindingErrorText() ?? waiting);
  }

  /** Another location's hub may be nearer than the own one. */
  private requireOwnHub(): void {
    const { options } = this.parts;
    if (!options.hubBindingReady()) throw this.bindingError();
    const { session, fleetInfo } = this.link ?? {};
    if (!session) throw new TargetHubSessionEndedException('Target Hub disconnected');
    const refusal = fleetInfo ? this.refusalOf(fleetInfo) : this.refusalOfNameless();
    if (refusal === undefined) return;
    options.client.rejectCurrentCandidate();
    throw new TargetHubException(refusal);
  }

  private refusalOf({ serialNumber }: HubFleetInfo): string | undefined {
    const isOwn = this.parts.options.hubSerialAllowed(serialNumber);
    return isOwn ? undefined : `Target Hub ${serialNumber} не привязан к этой точке`;
  }

  private refusalOfNameless(): string | undefined {
    const isNameNeeded = this.parts.options.hubSerialBindingRequired();
    return isNameNeeded
      ? 'Эта прошивка Target Hub не сообщает serial; привязка точки не может быть проверена'
      : undefined;
  }

  /** The end of the session has told everybody else already. */
  private lose(step: 'reconnecting' | 'failed'): void {
    this.link = undefined;
    this.faults = 0;
    this.step = step;
  }

  // --- How the hub answers

  /** An exchange with the hub. A hub that does not answer, or answers nonsense, gets a new session. */
  async exchange<T>(session: TargetHubSession, work: () => Promise<T>, { wasResent = true } = {}): Promise<T> {
    try {
      const result = await session.run(work);
      this.faults = 0;
      return result;
    } catch (error) {
      this.hubFailed(error, session, { wasResent });
      throw error;
    }
  }

  /** `wasResent`: the hub let the same question go unanswered twice. */
  hubFailed(error: unknown, session: TargetHubSession | undefined, { wasResent = true } = {}): void {
    if (error instanceof TargetCommandException) this.faults = 0;
    if (!session || session !== this.session || !isLinkFault(error) || error === this.lastFault) return;
    this.lastFault = error;
    this.faults += 1;
    const isLost = this.faults >= 2 || (error instanceof TimeoutError && wasResent);
    if (isLost && !this.isRenewing) unawaited(this.renew(error), 'renew the session with the target hub', logPrefix);
  }

  private async renew(error?: unknown): Promise<void> {
    const { options, news } = this.parts;
    this.isRenewing = true;
    const end = options.client.disconnect();
    this.lose('reconnecting');
    if (error === undefined) news.changed();
    else news.fail(error);
    try {
      await withTimeout(end, 10_000);
    } catch (failure) {
      logFailure('disconnect from the target hub', failure, logPrefix);
      if (!this.isDisposed) news.fail(failure);
    } finally {
      this.isRenewing = false;
      this.seek();
    }
  }

  /** The hub restarts. `passesOver`: this is another hub than the one that is awaited. */
  reconnect(session: TargetHubSession, { passesOver = false } = {}): void {
    if (session !== this.session || this.isRenewing) return;
    if (passesOver) this.parts.options.client.rejectCurrentCandidate();
    unawaited(this.renew(), 'connect with the target hub again', logPrefix);
  }
}

/** The hub does not answer, or answers nonsense. */
function isLinkFault(error: unknown): boolean {
  return error instanceof TimeoutError || error instanceof FormatError || error instanceof GattError;
}
