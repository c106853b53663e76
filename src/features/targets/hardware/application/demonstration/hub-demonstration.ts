import { sleep } from '@/core/async';
import { TimeoutError } from '@/core/errors';
import { unawaited } from '@/core/log';
import {
  fleetOperations,
  hubCapabilities,
  TargetFleetException,
  type TargetSequentialDemoStatus,
} from '@/platform/hub-wire';
import type { TargetHubSession } from '../../data/client/hub-session';
import { type TargetDemoSettings, TargetHubException, type UnseenDemonstration } from '../../domain';
import type { HubParts } from '../hub/hub-parts';
import type { Release } from '../hub/hub-traffic';
import { haveStopped } from '../hub/link/stop-order';
import { demoStatusText, stoppingStage } from './demo-status-text';

const pollEveryMs = 500;
/** A hub that was told to stop says within this time that it does. How long its targets then take is up to them. */
const stopping = { everyMs: 150, withinMs: 6000 };
const uidLength = 12;
/** More do not fit into the hub's order. */
const mostTargets = 125;

/** What screens see and use of it. */
export type ShownDemonstration = Pick<
  HubDemonstration,
  | 'isRunning'
  | 'isBusy'
  | 'isStopping'
  | 'isOutOfSight'
  | 'statusText'
  | 'error'
  | 'supportsExhibition'
  | 'supportsRandomRange'
  | 'startSequentialTargetDemo'
  | 'stopSequentialTargetDemo'
>;

/** The hub plays with its targets by itself. It goes on without the tablet, so the hub alone knows whether it runs. */
export class HubDemonstration {
  private readonly hub: HubParts;
  /** Held while the hub plays: nobody else moves its targets. */
  private playing: Release | undefined;
  private isStarting = false;
  /** How often the operator has asked for the end, and how many of these requests are under way. */
  private stopsAsked = 0;
  private stopsOpen = 0;
  private hubIsStopping = false;
  private text: string | undefined;
  private failure: unknown;
  private isOnlyPart = false;
  /** There is no link, and the hub played over the last one: whether it still does only its next word tells. */
  private unseen: UnseenDemonstration | undefined;
  /** What a page that is killed now leaves behind; not known before it is read what the last one has left. */
  private left: UnseenDemonstration | undefined | 'unread' = 'unread';
  /** With this word the hub itself has ended the demonstration. */
  private brokenOff: TargetFleetException | undefined;
  private timer: ReturnType<typeof setInterval> | undefined;
  private isAsking = false;

  constructor(hub: HubParts) {
    this.hub = hub;
    unawaited(this.recall(), 'find out whether a demonstration may still run');
  }

  private async recall(): Promise<void> {
    const left = await this.hub.options.placements.readDemonstration();
    if (this.left !== 'unread') return;
    this.left = left;
    this.unseen = left;
    if (left) this.hub.news.changed();
  }

  /** On disk before the hub is told: it goes on without the page. */
  private async leave(left: UnseenDemonstration | undefined): Promise<void> {
    if (left === this.left) return;
    this.left = left;
    await this.hub.options.placements.writeDemonstration(left);
  }

  /** As far as anybody knows: targets may move. */
  get isRunning(): boolean {
    return this.playing !== undefined || this.unseen !== undefined;
  }

  /** A start or a stop is being handed to the hub, or the hub is still stopping. */
  get isBusy(): boolean {
    return this.isStarting || this.isStopping;
  }

  get isStopping(): boolean {
    return this.stopsOpen > 0 || this.hubIsStopping || this.unseen === 'stopsLater';
  }

  /** It may go on, and the hub is looked for in vain. Whoever comes back to it has a link within a moment. */
  get isOutOfSight(): boolean {
    const isMissed = this.hub.news.lastError !== undefined;
    return this.unseen === 'stopsLater' || (this.unseen !== undefined && isMissed);
  }

  get statusText(): string | undefined {
    if (!this.unseen) return this.text;
    return this.isOutOfSight ? unseenTexts[this.unseen] : seekingText;
  }

  get error(): unknown {
    return (this.brokenOff && this.failure === this.brokenOff && this.culprit) || this.failure;
  }

  get supportsExhibition(): boolean {
    return this.offers(hubCapabilities.demoTiming | hubCapabilities.exhibitionDemo);
  }

  get supportsRandomRange(): boolean {
    return this.offers(hubCapabilities.sequentialDemo | hubCapabilities.randomRangeDemo);
  }

  // --- Start and stop

  async startSequentialTargetDemo(wanted: readonly number[], settings: TargetDemoSettings): Promise<void> {
    const session = this.requireStart(settings);
    const addresses = this.requireTargets([...new Set(wanted)].slice(0, mostTargets), settings);
    this.playing = this.hub.traffic.occupy('demo');
    this.isStarting = true;
    this.isOnlyPart = new Set(wanted).size > mostTargets;
    this.text = 'Передаём демо в Target Hub…';
    this.failure = undefined;
    this.hub.news.changed();
    try {
      this.heard(await this.hub.connection.exchange(session, () => this.play(session, addresses, settings)));
    } catch (error) {
      if (await this.playsAllTheSame(session)) return;
      if (session !== this.hub.connection.session) throw error;
      this.notPlaying();
      this.text = 'Не удалось запустить демо';
      this.failed(error);
      throw error;
    } finally {
      this.isStarting = false;
      this.hub.news.changed();
    }
  }

  /**
   * At once and every time, whatever else is under way. Asks the hub also while the console believes that nothing runs:
   * a start whose answer was lost may play on. A hub that is not there is told as soon as it is back.
   */
  async stopSequentialTargetDemo(): Promise<void> {
    const { session } = this.hub.connection;
    if (!session) return this.stopLater();
    if (!session.offers(hubCapabilities.sequentialDemo)) return;
    this.stopsAsked += 1;
    this.stopsOpen += 1;
    this.text = 'Останавливаем демо на Target Hub…';
    this.hub.news.changed();
    try {
      const { connection } = this.hub;
      this.heard(await haveStopped(connection, (one, withinMs) => one.demos.stopSequentialDemo(withinMs)));
      if (connection.session) await this.stopped(connection.session);
    } catch (error) {
      if (session !== this.hub.connection.session) return this.stopLater();
      this.failed(error instanceof TimeoutError ? unconfirmedStop() : error);
      throw this.failure;
    } finally {
      this.stopsOpen -= 1;
      this.hub.news.changed();
    }
  }

  private stopLater(): void {
    if (this.unseen) this.outOfSight('stopsLater');
    this.hub.news.changed();
  }

  // --- What the hub tells

  /** After a connection: what an earlier one started may still play, although somebody wanted its end. */
  async adopt({ demos }: TargetHubSession): Promise<void> {
    const hasPlayed = this.unseen !== undefined;
    this.heard(await (this.unseen === 'stopsLater' ? demos.stopSequentialDemo() : demos.getSequentialDemoStatus()));
    // Nobody has to read of the end of what nobody here has begun.
    if (!hasPlayed && !this.isRunning) this.text = undefined;
  }

  linkLost(): void {
    clearInterval(this.timer);
    if (this.isStopping) this.outOfSight('stopsLater');
    else if (this.isRunning) this.outOfSight('goesOn');
    this.isStarting = false;
    this.hubIsStopping = false;
    this.text = undefined;
    this.notPlaying();
  }

  private outOfSight(unseen: UnseenDemonstration): void {
    this.unseen = unseen;
    void this.leave(unseen);
  }

  private heard(status: TargetSequentialDemoStatus): void {
    const { running, phase, lastStatus } = status;
    this.unseen = undefined;
    void this.leave(running ? 'goesOn' : undefined);
    if (running) this.playing ??= this.hub.traffic.occupy('demo');
    else this.notPlaying();
    this.hubIsStopping = running && phase === stoppingStage;
    this.text = demoStatusText(status) + (running && this.isOnlyPart ? ` · первые ${mostTargets} мишеней` : '');
    const isFine = running || lastStatus === 'ok';
    this.brokenOff = isFine ? undefined : new TargetFleetException(fleetOperations.demo, lastStatus);
    this.failure = this.brokenOff;
    this.follow();
    this.hub.news.changed();
  }

  /** The hub only says that one of them failed it. */
  private get culprit(): TargetHubException | undefined {
    const nodes = this.hub.nodes.ordered.filter(({ placement }) => placement);
    const faulty = nodes.find(({ status }) => status && status.fault !== 'none');
    const node = faulty ?? nodes.find(({ online }) => !online);
    if (!node?.placement) return undefined;
    const { cabinet, shelf, position } = node.placement;
    const reason = faulty ? 'не двигается' : 'не отвечает';
    return new TargetHubException(`Мишень №${cabinet}-${shelf}-${position} ${reason}. Демо остановлено.`);
  }

  private notPlaying(): void {
    const release = this.playing;
    this.playing = undefined;
    release?.();
  }

  /** While the hub still tells its targets it is not asked for anything else. */
  follow(): void {
    clearInterval(this.timer);
    if (!this.playing || this.hub.connection.phase !== 'ready') return;
    this.timer = setInterval(() => unawaited(this.ask(), 'ask for the demonstration'), pollEveryMs);
  }

  private async ask(): Promise<void> {
    const { session } = this.hub.connection;
    if (!session || this.isAsking || this.isStarting || this.stopsOpen > 0) return;
    this.isAsking = true;
    try {
      const status = await this.hub.connection.exchange(session, () => session.demos.getSequentialDemoStatus());
      if (session === this.hub.connection.session) this.heard(status);
    } catch (error) {
      if (session !== this.hub.connection.session) return;
      this.failure = error;
      this.hub.news.changed();
    } finally {
      this.isAsking = false;
    }
  }

  // --- Steps of a start

  private requireStart({ mode }: TargetDemoSettings): TargetHubSession {
    const { connection, traffic } = this.hub;
    const { session } = connection;
    if (this.isRunning) throw new TargetHubException('Демо мишеней уже запущено');
    if (!session || connection.phase !== 'ready') throw new TargetHubException('Target Hub сейчас не готов к демо');
    if (!session.offers(hubCapabilities.sequentialDemo)) {
      throw new TargetHubException('Обновите прошивку Target Hub для автономного демо');
    }
    if (mode === 'exhibition' && !this.supportsExhibition) {
      throw new TargetHubException('Для режима «Выставка» обновите прошивку Target Hub');
    }
    if (mode === 'randomRange' && !this.supportsRandomRange) {
      throw new TargetHubException('Для режима «Попади в цель» нужен Hub 2.1.26 или новее');
    }
    traffic.requireFree();
    traffic.requireRadio();
    return session;
  }

  private requireTargets(addresses: readonly number[], { mode }: TargetDemoSettings): readonly number[] {
    if (mode === 'randomRange' && addresses.length < 2) {
      throw new TargetHubException('Для случайной смены нужны минимум две мишени');
    }
    if (addresses.length === 0) throw new TargetHubException('Нет мишеней для запуска демо');
    const missing = addresses.find((address) => {
      const node = this.hub.nodes.get(address);
      return !node?.online || node.identity.uid.length !== uidLength || !node.placement;
    });
    if (missing === undefined) return addresses;
    throw new TargetHubException(`Мишень RS-485 №${missing} недоступна или не пронумерована`);
  }

  private async play(
    session: TargetHubSession,
    addresses: readonly number[],
    settings: TargetDemoSettings,
  ): Promise<TargetSequentialDemoStatus> {
    const { demos } = session;
    const { stopsAsked } = this;
    await this.leave('goesOn');
    const isRandom = settings.mode === 'randomRange';
    if (!isRandom && session.offers(hubCapabilities.demoTiming)) await demos.configureSequentialDemoTiming(settings);
    // Who has stopped it before it began must not see it begin.
    if (this.stopsAsked !== stopsAsked) return demos.getSequentialDemoStatus();
    if (isRandom) return demos.startRandomRangeDemo(addresses);
    if (settings.mode === 'exhibition') return demos.startExhibitionDemo(addresses);
    return demos.startSequentialDemo(addresses);
  }

  /** The hub may have begun although its answer never came: then the operator must be able to stop it. */
  private async playsAllTheSame(session: TargetHubSession): Promise<boolean> {
    const status = await session.demos.getSequentialDemoStatus().catch(() => undefined);
    if (status?.running === false) void this.leave(undefined);
    if (!status?.running || session !== this.hub.connection.session) return false;
    this.heard(status);
    return true;
  }

  private failed(error: unknown): void {
    this.failure = error;
    this.hub.news.fail(error);
  }

  /** Waits until all targets have come to rest, for as long as the hub says that it sees to that. */
  private async stopped(session: TargetHubSession): Promise<void> {
    let obeyedAt = performance.now();
    while (this.isRunning && session === this.hub.connection.session) {
      if (this.hubIsStopping) obeyedAt = performance.now();
      if (performance.now() - obeyedAt > stopping.withinMs) throw unconfirmedStop();
      await sleep(stopping.everyMs);
      this.heard(await this.hub.connection.exchange(session, () => session.demos.getSequentialDemoStatus()));
    }
  }

  private offers(capabilities: number): boolean {
    return this.hub.connection.session?.offers(capabilities) ?? false;
  }
}

const seekingText = 'Связываемся с Target Hub. Демо может продолжаться: не подходите к мишеням.';

const unseenTexts: Readonly<Record<UnseenDemonstration, string>> = {
  goesOn: 'Связь с Target Hub прервалась. Демо может продолжаться: не подходите к мишеням.',
  stopsLater: 'Связь с Target Hub прервалась. Демо остановится, когда она вернётся: до этого не подходите к мишеням.',
};

function unconfirmedStop(): TargetHubException {
  return new TargetHubException('Target Hub не подтвердил остановку демо');
}
