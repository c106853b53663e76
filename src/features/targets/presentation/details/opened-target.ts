import { logLine } from '@/core/log';
import { Broadcast, ChangeNotifier, Pace, type Watchable } from '@/core/state';
import { targetCommands } from '@/platform/hub-wire';
import type { ShownHubSession } from '../../hardware/application/hub/hub-connection';
import type { TargetHub } from '../../hardware/application/target-hub';
import {
  TargetCommandException,
  TargetHubBusyException,
  TargetHubException,
  type TargetNode,
} from '../../hardware/domain';
import { isTargetUnreachable, targetErrorText } from '../target-error-text';

/** `recovering`: the link or the list of targets is being built anew, the same target may come back. */
type TargetIdentityState = 'verified' | 'recovering' | 'changed';

/** What is asked again at every use: a right may be lost while a sheet is open. */
export interface TargetAccess {
  readonly canControlNow: () => boolean;
  /** Why not, where it is not for want of a right. */
  readonly controlRefusal?: () => string | undefined;
  readonly canConfigureNow: () => boolean;
  /** A shot-counting board is being updated and has the radio for itself. */
  readonly boardFirmwareBusyNow: () => boolean;
  /** What changes the answers above. */
  readonly rebuildSources?: readonly Watchable[];
}

export interface OperationError {
  readonly text: string;
  /** It is over as soon as the target answers, once somebody had time to read it. */
  readonly passesAtMs?: number;
  readonly retry?: () => Promise<unknown>;
  /** Asked whenever it is shown: it may be mended elsewhere. */
  readonly isStillTrue?: () => boolean;
}

interface OperationOptions {
  /** Needs the right to configure and a hub that knows all its targets. */
  readonly configure?: boolean;
  /** The operator may repeat it after a failure. */
  readonly retrySafe?: boolean;
  /** For its failure; see `OperationError`. */
  readonly isStillTrue?: () => boolean;
}

const uidLength = 24;
const readWithinMs = 8000;
export const targetIsSilent = 'Мишень не отвечает. Проверьте её питание и кабель.';
const restarted = 'Связь была перезапущена. Команда не повторена; проверьте состояние мишени.';

/**
 * The target that a sheet was opened for: this board behind this hub. When another one stands in its place, nothing of
 * it is shown and nothing is sent to it; to work with that one the operator opens it.
 */
export class OpenedTarget extends ChangeNotifier {
  readonly hub: TargetHub;
  /** The hub connected anew, or another board answers: whatever was read before is void. */
  readonly renewed = new Broadcast<void>();
  readonly uid: string | undefined;
  private readonly access: TargetAccess;
  private readonly hubRemoteId: string | undefined;
  private readonly hubSerial: string | undefined;
  private presentAddress: number;
  private seenSession: ShownHubSession | undefined;
  private seenUid: string | undefined;
  private isShown = false;
  private operationRuns = false;
  private operationError: OperationError | undefined;

  constructor(hub: TargetHub, address: number, access: TargetAccess) {
    super();
    this.hub = hub;
    this.access = access;
    this.presentAddress = address;
    this.hubRemoteId = hub.link.session?.peripheral.remoteId;
    this.hubSerial = hub.link.fleetInfo?.serialNumber;
    this.uid = this.node?.identity.uidHex;
    this.seenSession = hub.link.session;
    this.seenUid = this.uid;
  }

  /** Follows the hub until the result is called. */
  open(): () => void {
    this.isShown = true;
    const pace = new Pace(() => this.notify());
    const sources = [...(this.access.rebuildSources ?? [])];
    const endings = [
      this.hub.listen(() => this.follow(pace)),
      ...sources.map((source) => source.listen(pace.tell)),
      () => pace.end(),
    ];
    this.follow(pace);
    return () => {
      this.isShown = false;
      for (const end of endings) end();
    };
  }

  get isOpen(): boolean {
    return this.isShown;
  }

  get address(): number {
    return this.presentAddress;
  }

  get node(): TargetNode | undefined {
    return this.hub.targets.nodes.get(this.presentAddress);
  }

  get isBusy(): boolean {
    return this.operationRuns;
  }

  get error(): OperationError | undefined {
    const error = this.operationError;
    return error?.isStillTrue?.() === false ? undefined : error;
  }

  get identityState(): TargetIdentityState {
    const { session, phase, fleetInfo } = this.hub.link;
    const untilReady = phase === 'ready' ? 'changed' : 'recovering';
    if (this.hubRemoteId === undefined || this.uid?.length !== uidLength) return 'changed';
    if (!session) return 'recovering';
    if (session.peripheral.remoteId !== this.hubRemoteId) return 'changed';
    if (this.hubSerial !== undefined && fleetInfo?.serialNumber !== this.hubSerial) {
      return fleetInfo ? 'changed' : untilReady;
    }
    const identity = this.node?.identity;
    // One that does not answer is still the same.
    if (!identity?.uidHex) return 'recovering';
    return identity.address === this.address && identity.uidHex === this.uid ? 'verified' : 'changed';
  }

  get isVerified(): boolean {
    return this.identityState === 'verified';
  }

  get isOnline(): boolean {
    return this.isVerified && this.node?.online === true;
  }

  get isRecovering(): boolean {
    return this.identityState !== 'changed' && !this.isOnline;
  }

  /** Nothing but the target itself is missing. */
  get isSilent(): boolean {
    return this.isRecovering && this.hub.link.phase === 'ready';
  }

  /** The hub moves its targets itself, and lets nothing but a stop through. */
  get isInDemo(): boolean {
    return this.hub.demonstration.isRunning;
  }

  /** It can be asked for its settings and readings. */
  get isReadable(): boolean {
    return this.isReachable && this.hub.link.phase === 'ready';
  }

  get canControl(): boolean {
    return !this.isBusy && this.mayRun({ configure: false });
  }

  get canConfigure(): boolean {
    return !this.isBusy && this.mayRun({ configure: true });
  }

  /** Nothing else runs, and the target answers questions. */
  get canRead(): boolean {
    return !this.isBusy && this.isReadable;
  }

  get controlRefusal(): string | undefined {
    return this.access.controlRefusal?.();
  }

  get hasConfigureRight(): boolean {
    return this.access.canConfigureNow();
  }

  /**
   * Whatever else runs, whoever looks on, before the target has said again who it is, and while the link is away: the
   * next one brings it. Only another board is left alone.
   */
  get canStop(): boolean {
    return this.hub.link.isSought && this.identityState !== 'changed';
  }

  /**
   * Runs an operation on the target, one at a time. True when it is certain that it happened, and to this target; the
   * sheet shows every failure. Nothing is ever repeated by itself.
   */
  async perform(work: () => Promise<void>, options: OperationOptions = {}): Promise<boolean> {
    if (this.isBusy) return false;
    const { configure = false } = options;
    if (!this.mayRun({ configure })) {
      // Somebody took the line since the button was drawn. What else may be in the way is shown anyway.
      const hasRight = configure ? this.access.canConfigureNow() : this.access.canControlNow();
      if (this.isOnline && hasRight) this.showError({ text: targetErrorText(new TargetHubBusyException()) });
      return false;
    }
    const { session } = this.hub.link;
    this.operationRuns = true;
    this.showError(undefined);
    try {
      await work();
      this.requireSame(session);
      return true;
    } catch (error) {
      const isRepeatable = options.retrySafe && this.hub.link.session === session;
      const retry = isRepeatable ? () => this.perform(work, options) : undefined;
      this.explain(error, session, { retry, isStillTrue: options.isStillTrue });
      return false;
    } finally {
      this.operationRuns = false;
      this.notify();
    }
  }

  /** At once, also while an operation runs. False when the target may still be moving. */
  async stop(failure = 'Не удалось остановить мишень'): Promise<boolean> {
    try {
      await this.hub.targets.commands.runTargetCommand(this.address, targetCommands.stop);
      return true;
    } catch (error) {
      this.showError({ text: `${failure}: ${targetErrorText(error)}` });
      return false;
    }
  }

  showError(error: OperationError | undefined): void {
    this.operationError = error;
    this.notify();
  }

  /** The target answers: what was said of its link is no longer true. */
  answered(): void {
    const { passesAtMs = Number.POSITIVE_INFINITY } = this.operationError ?? {};
    if (performance.now() >= passesAtMs) this.showError(undefined);
  }

  /** The same board answers at another address now. */
  moveTo(address: number): void {
    this.presentAddress = address;
    this.seenUid = this.uid;
    this.notify();
  }

  private get isReachable(): boolean {
    const { targets, firmware, maintenanceGate } = this.hub;
    const isHubTaken = targets.busyAddress !== undefined || firmware.isAtWork || this.isInDemo;
    const isRadioTaken = maintenanceGate.held || this.access.boardFirmwareBusyNow() || this.hub.externalBleBusy();
    return this.isOnline && !isHubTaken && !isRadioTaken;
  }

  private mayRun({ configure }: { configure: boolean }): boolean {
    if (configure) return this.isReadable && this.access.canConfigureNow();
    const isReady = this.hub.link.phase === 'ready' || this.hub.link.phase === 'discovering';
    const isAnswering = isReady && this.hub.targets.commands.targetVerifiedForQuickCommands(this.address);
    return this.isReachable && isAnswering && this.access.canControlNow();
  }

  private requireSame(session: ShownHubSession | undefined): void {
    if (this.hub.link.session !== session) throw new TargetHubException(restarted);
    if (this.isSilent) throw new TargetHubException(targetIsSilent);
    if (!this.isVerified) throw new TargetHubException('Подключение изменилось. Откройте мишень заново.');
  }

  private explain(error: unknown, session: ShownHubSession | undefined, more: Omit<OperationError, 'text'>): void {
    if (error instanceof TargetCommandException) {
      logLine(`Target ${this.address} command failed: ${error}`);
      const isOfLink = isTargetUnreachable(error);
      this.showError({
        text: targetErrorText(error),
        ...(isOfLink && { passesAtMs: performance.now() + readWithinMs }),
      });
    } else {
      this.showError({ text: this.hub.link.session === session ? targetErrorText(error) : restarted, ...more });
    }
  }

  /** A change of its address may have been broken off after the board had obeyed. */
  private followBoard(): void {
    const { link, targets } = this.hub;
    if (link.phase !== 'ready' || this.uid?.length !== uidLength || this.node?.identity.uidHex === this.uid) return;
    const board = targets.ordered.find(({ online, identity }) => online && identity.uidHex === this.uid);
    if (board) this.presentAddress = board.identity.address;
  }

  /** Targets that move tell of themselves many times a second. */
  private follow(pace: Pace): void {
    const { session } = this.hub.link;
    this.followBoard();
    const uid = this.node?.identity.uidHex;
    if (session !== this.seenSession || uid !== this.seenUid) {
      // Why the last operation broke off stands until the next one; only its repeat belonged to the old link.
      if (this.operationError) this.operationError = { text: this.operationError.text };
      this.seenSession = session;
      this.seenUid = uid;
      this.renewed.emit();
    }
    pace.tell();
  }
}
