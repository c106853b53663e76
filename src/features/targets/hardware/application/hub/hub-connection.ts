import { letBegin, pollUntil, sleep, withTimeout } from '@/core/async';
import { messageOf, TimeoutError } from '@/core/errors';
import { logFailure, logLine, unawaited } from '@/core/log';
import { Broadcast } from '@/core/state';
import { type HubFleetInfo, hubCapabilities } from '@/platform/hub-wire';
import type { BleId } from '@/platform/ports';
import type { TargetHubSession } from '../../data/client/hub-session';
import {
  TargetCommandException,
  type TargetHubConnectionPhase,
  TargetHubException,
  TargetHubSessionEndedException,
} from '../../domain';
import type { ConnectionParts } from './link/connection-parts';
import { isLinkFault, needsOperator } from './link/link-failures';
import { bindingError, refusalOf } from './link/own-hub';

export const logPrefix = '[TargetHub] ';
const betweenAttempts = { leastMs: 100, everyMs: 50, withinMs: 2000 };

/** `open`: the session is of use as soon as the targets are known. */
type Step = Exclude<TargetHubConnectionPhase, 'discovering' | 'ready'> | 'open';

/** What screens may know of a session. A reconnect gives another object: compare it to notice one. */
export type ShownHubSession = Pick<
  TargetHubSession,
  'peripheral' | 'info' | 'sessionFlags' | 'offers' | 'firmwareRevision' | 'hardwareRevision' | 'modelNumber'
>;

/** What screens see and use of the link. */
export interface ShownLink
  extends Pick<HubConnection, 'phase' | 'fleetInfo' | 'retryNow' | 'isSought' | 'isForOperator'> {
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
  /** Somebody has just chosen the hub. */
  private isChosen = false;
  /** The last hub that has proved to be the location's own. */
  private ownHub: BleId | undefined;
  /** Tells of each session with the own hub, before anything else is asked in it. */
  private readonly ownSessions = new Broadcast<TargetHubSession>();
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

  /** There is a session, or there will be as soon as the hub can be reached. */
  get isSought(): boolean {
    const { options, traffic } = this.parts;
    const isNeeded = options.isInUse() || traffic.needsLink;
    return this.isStarted && !this.isDisposed && !this.needsOperator && isNeeded;
  }

  /** `retryNow` can do more than the console does by itself: the operator chooses the hub, or has mended something. */
  get isForOperator(): boolean {
    return !this.isTrying || !this.parts.options.client.searches;
  }

  /** The session, or the next one, for what has to reach the hub. Refused at once while nobody looks for a hub. */
  async awaitSession(withinMs: number): Promise<TargetHubSession> {
    const { session } = this;
    if (session?.open && session.peripheral.remoteId === this.ownHub) return session;
    if (!this.isSought) throw new TargetHubException('Target Hub сейчас не готов к командам');
    let leave = () => {};
    const next = new Promise<TargetHubSession>((resolve, reject) => {
      leave = this.ownSessions.listen(resolve, reject);
    });
    this.parts.options.client.hurry();
    return withTimeout(next, withinMs, 'Target Hub не отвечает').finally(leave);
  }

  // --- What is wanted

  start(): void {
    this.isStarted = true;
    this.seek();
  }

  /**
   * The operator's wish to connect again: nothing happens while a session is open. Where the machine does not search by
   * itself, they choose the hub, which may be another one than before. `isTapped`: a chooser opens only from a tap.
   */
  async retryNow({ isTapped = true } = {}): Promise<void> {
    const { options, news } = this.parts;
    if (this.isDisposed || this.link) return;
    this.needsOperator = false;
    this.isStarted = true;
    options.client.resetRejectedCandidates();
    const choice =
      isTapped && options.client.chooseHub().catch((error) => void logFailure('choose a hub', error, logPrefix));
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
    if (await choice) {
      this.isChosen = true;
      this.lose('reconnecting');
    }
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

  /** Somebody begins to work with the targets, or nobody does any more: then another console may have the hub. */
  followUse(): void {
    if (this.parts.options.isInUse()) this.seek();
    else unawaited(this.leave(), 'leave the target hub to other consoles', logPrefix);
  }

  /** What is being done to the hub or a target is finished first. */
  private async leave(): Promise<void> {
    const { options, traffic, news } = this.parts;
    await traffic.workDone(() => !options.isInUse());
    if (this.isDisposed || options.isInUse() || !this.link) return;
    const end = options.client.disconnect();
    this.lose('idle');
    news.clearError();
    news.changed();
    await end;
  }

  dispose(): void {
    this.isDisposed = true;
  }

  // --- Finding the hub

  private get isWanted(): boolean {
    return this.isSought && !this.link && !this.isRenewing;
  }

  /** Somebody wants to stop a target, or may have to. */
  private get isUrgent(): boolean {
    return this.ownSessions.hasListeners || this.parts.nodes.mayMove;
  }

  /** Looks for the hub until there is a session, unless somebody does already. */
  seek(): void {
    if (this.isTrying || !this.isWanted) return;
    this.isTrying = true;
    const tried = this.tryUntilConnected().finally(() => {
      this.isTrying = false;
      if (!this.parts.options.isInUse()) this.followUse();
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
        const reason = bindingError(options);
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
    const session = await options.client.connectAndHandshake({ isUrgent: this.isUrgent });
    if (this.isDisposed || !session.open) throw new TargetHubSessionEndedException('Target Hub disconnected');
    this.link = { session };
    this.step = 'handshaking';
    opened(session);
    news.changed();
    if (session.peripheral.remoteId === this.ownHub) await this.isOwn(session);
    if (session.offers(hubCapabilities.fleet)) {
      attempt.stage = 'HUB_INFO';
      const fleetInfo = await session.run(() => session.fleet.getHubFleetInfo());
      this.link = { session, fleetInfo };
    }
    attempt.stage = 'serial binding';
    this.requireOwnHub();
    await this.isOwn(session);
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

  /** Whoever waits for the hub speaks first. */
  private async isOwn(session: TargetHubSession): Promise<void> {
    this.ownHub = session.peripheral.remoteId;
    if (!this.ownSessions.hasListeners) return;
    this.ownSessions.emit(session);
    await letBegin();
  }

  private async giveUp(error: unknown, stage: string): Promise<boolean> {
    const { options, news } = this.parts;
    const isUnbound = !options.hubBindingReady();
    const reason = isUnbound ? bindingError(options) : error;
    const { session, fleetInfo } = this.link ?? {};
    const hub = `device=${session?.peripheral.remoteId ?? 'unknown'} serial=${fleetInfo?.serialNumber ?? 'unknown'}`;
    const origin = reason === error ? '' : ` (original: ${messageOf(error)})`;
    logLine(`${logPrefix}Connection failed stage=${stage} ${hub}: ${messageOf(reason)}${origin}`);
    const end = options.client.disconnect();
    this.lose('failed');
    this.needsOperator = needsOperator(reason);
    if (this.isChosen) news.clearError();
    else news.fail(reason);
    await end.catch(() => undefined);
    if (this.needsOperator) this.ownSessions.fail(reason);
    if (this.isDisposed || this.needsOperator) return false;
    if (isUnbound) {
      this.wasBindingReady = false;
      return options.hubBindingReady();
    }
    await this.pause({ isThere: error instanceof TargetHubSessionEndedException });
    if (this.isWanted) this.step = 'reconnecting';
    return true;
  }

  /** Short when the hub was there a moment ago, somebody waits for it, or has just chosen it. */
  private async pause({ isThere }: { readonly isThere: boolean }): Promise<void> {
    await sleep(betweenAttempts.leastMs);
    const isOver = () => isThere || this.isChosen || this.ownSessions.hasListeners || undefined;
    await pollUntil(isOver, betweenAttempts).catch(() => undefined);
    this.isChosen = false;
  }

  private requireOwnHub(): void {
    const { options } = this.parts;
    if (!options.hubBindingReady()) throw bindingError(options);
    const { session, fleetInfo } = this.link ?? {};
    if (!session) throw new TargetHubSessionEndedException('Target Hub disconnected');
    const refusal = refusalOf(options, fleetInfo);
    if (refusal === undefined) return;
    options.client.rejectCurrentCandidate();
    throw new TargetHubException(refusal);
  }

  /** The end of the session has told everybody else already. */
  private lose(step: 'reconnecting' | 'failed' | 'idle'): void {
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
