import { isUnreachable, RangeApiException, type RangeServerCalls, refusal } from '@/core/api';
import { Epoch, ExclusiveGuard, type Work } from '@/core/async';
import { ArgumentError } from '@/core/errors';
import { logFailure, unawaited } from '@/core/log';
import { ChangeNotifier } from '@/core/state';
import { RangeAccessPolicy, type RangeUser } from '@/features/auth/domain';
import type { RangeOutboxService } from '@/features/offline/application/outbox-service';
import type { TargetCommand, TargetLayout, TargetLayoutTemplate } from '@/features/range/domain';
import type { OpenPreferences } from '@/platform/ports';
import { TargetLayoutStore } from '../data/target-layout-store';
import { TargetStructureRepository } from '../data/target-structure-repository';
import { TargetHardwareBinding } from '../domain/hardware-binding';

export type TargetManagementState = 'idle' | 'loading' | 'ready' | 'error';

export interface TargetCommandReceipt {
  readonly clientRequestId: string;
}

type TargetOutbox = Pick<RangeOutboxService, 'enqueueTargetCommand' | 'synchronize'>;

interface TargetManagementInit {
  readonly openPreferences: OpenPreferences;
  readonly session: RangeServerCalls & { readonly user: RangeUser | undefined };
  /** Of the location for which this controller lives: what it sends never goes to another one. */
  readonly organizationId: string;
  readonly locationId: string;
  /** It may open later; see `attachOutbox`. */
  readonly outbox?: TargetOutbox | undefined;
}

export type BoardPlace = ConstructorParameters<typeof TargetHardwareBinding>[0];

const maxCommands = 500;

const notConfirmed = () =>
  refusal(
    'binding_refresh_failed',
    'Привязка записана на сервере, но обновлённая структура её не подтвердила. Повторите синхронизацию.',
  );

/** The structure of a location's targets as the range server keeps it. The hub is somebody else's. */
export class TargetManagementController extends ChangeNotifier {
  private readonly init: TargetManagementInit;
  private readonly server: TargetStructureRepository;
  private readonly store: TargetLayoutStore;
  private readonly mutations = new ExclusiveGuard('Дождитесь завершения текущей операции.');
  private readonly loads = new Epoch();
  private outbox: TargetOutbox | undefined;
  private presentState: TargetManagementState = 'idle';
  private lastLayout: TargetLayout | undefined;
  private lastError: string | undefined;

  constructor(init: TargetManagementInit) {
    super();
    const { session, organizationId, locationId, outbox } = init;
    this.init = init;
    const scope = { organization_id: organizationId, location_id: locationId };
    this.server = new TargetStructureRepository(session, scope);
    this.store = new TargetLayoutStore(init.openPreferences, scope);
    this.outbox = outbox;
  }

  get state(): TargetManagementState {
    return this.presentState;
  }

  /** The last one that arrived whole; before the server has answered, the one of an earlier day. */
  get layout(): TargetLayout | undefined {
    return this.lastLayout;
  }

  /** The last failure, for the operator. */
  get errorMessage(): string | undefined {
    return this.lastError;
  }

  get isBusy(): boolean {
    return this.mutations.busy;
  }

  get hasOutbox(): boolean {
    return this.outbox !== undefined;
  }

  get targetCount(): number {
    return this.lastLayout?.cabinets.reduce((count, cabinet) => count + cabinet.targetCount, 0) ?? 0;
  }

  get canConfigure(): boolean {
    const { organizationId, locationId } = this.init;
    return this.rights?.canConfigureEquipment(organizationId, locationId) ?? false;
  }

  get canSendCommands(): boolean {
    const { organizationId, locationId } = this.init;
    return this.rights?.canSeeLocation(organizationId, locationId) ?? false;
  }

  private get rights(): RangeAccessPolicy | undefined {
    const { user } = this.init.session;
    return user && new RangeAccessPolicy(user);
  }

  attachOutbox(outbox: TargetOutbox | undefined): void {
    this.outbox = outbox;
    this.notify();
  }

  /** Every failure shows in `state` and `errorMessage`. */
  async load(): Promise<void> {
    await this.recall();
    await this.reload();
  }

  /**
   * It counts as done also when the new structure cannot be read yet. After a failure there may be one all the same: of
   * somebody else, or the server's answer was lost.
   */
  createDefault(template: TargetLayoutTemplate): Promise<void> {
    return this.mutate(async () => {
      this.requireConfigure();
      try {
        await this.server.createDefault(template);
      } finally {
        await this.reload();
      }
    });
  }

  /**
   * Tells the server which boards hang where; its structure must show them afterwards. Gives what went wrong, by the
   * board's UID. Nobody has to wait for it: it is no operation of the person who taps on something meanwhile.
   */
  async bindHardware(places: readonly BoardPlace[]): Promise<ReadonlyMap<string, unknown>> {
    const failures = new Map<string, unknown>();
    const sent = new Map<string, TargetHardwareBinding>();
    let outage: unknown;
    for (const place of places) {
      try {
        if (outage !== undefined) throw outage;
        sent.set(place.hardwareUid, await this.bind(place));
      } catch (error) {
        logFailure('tell the server where a target hangs', error, '[Target] ');
        if (isUnreachable(error)) outage = error;
        failures.set(place.hardwareUid, error);
      }
    }
    if (sent.size === 0) return failures;
    const layout = await this.reload();
    for (const [uid, binding] of sent) if (!layout || !binding.isRecordedIn(layout)) failures.set(uid, notConfirmed());
    return failures;
  }

  private async bind(place: BoardPlace): Promise<TargetHardwareBinding> {
    this.requireOpen();
    this.requireConfigure();
    const binding = new TargetHardwareBinding(place);
    await this.server.bind(binding);
    return binding;
  }

  /** Queues the commands: the server passes them on when it is reached. */
  sendCommands(commands: readonly TargetCommand[]): Promise<readonly TargetCommandReceipt[]> {
    return this.mutate(async () => {
      if (!this.canSendCommands) {
        throw refusal('forbidden', 'У вас нет доступа к управлению мишенями этой точки.', 403);
      }
      if (commands.length < 1 || commands.length > maxCommands) {
        throw new ArgumentError(`must hold 1 to ${maxCommands} commands`, 'commands', commands.length);
      }
      const { outbox } = this;
      if (!outbox) {
        throw refusal('local_queue_unavailable', 'Локальная очередь ещё запускается. Повторите через секунду.');
      }
      const { organizationId, locationId } = this.init;
      const queued = new Set<number>();
      for (const command of commands) {
        queued.add((await outbox.enqueueTargetCommand({ command, organizationId, locationId })).id);
      }
      unawaited(this.followDelivery(outbox, queued), 'see what the commands have changed', '[Target] ');
      return commands.map(({ clientRequestId }) => ({ clientRequestId }));
    });
  }

  /** The server knows best what its targets do by then. Without it the structure is read again when it is back. */
  private async followDelivery(outbox: TargetOutbox, queued: ReadonlySet<number>): Promise<void> {
    const { deliveredIds } = await outbox.synchronize();
    if (!this.disposed && [...queued].some((id) => deliveredIds.has(id))) await this.load();
  }

  /** Without the server the targets of the last day serve: they can be moved, and their hits count. */
  private async recall(): Promise<void> {
    if (this.lastLayout) return;
    const stored = await this.store.read();
    if (!stored || this.lastLayout) return;
    this.lastLayout = stored;
    this.notify();
  }

  /** Gives the structure it read. Of several that run at once only the newest shows. */
  private async reload(): Promise<TargetLayout | undefined> {
    const newest = this.loads.next();
    this.lastError = undefined;
    this.show('loading');
    try {
      const layout = await this.server.layout();
      if (newest.live) {
        this.lastLayout = layout;
        this.show('ready');
        await this.store.write(layout);
      }
      return layout;
    } catch (error) {
      logFailure('load the structure of the targets', error, '[Target] ');
      if (newest.live) {
        const isRefused = error instanceof RangeApiException;
        this.lastError = isRefused ? error.message : 'Сервер вернул некорректную структуру мишеней.';
        this.show('error');
      }
      return undefined;
    }
  }

  /** A button of a screen that is gone must not change another location's targets. */
  private requireOpen(): void {
    if (this.disposed) throw refusal('location_closed', 'Эта точка уже закрыта на устройстве.');
  }

  private requireConfigure(): void {
    if (!this.canConfigure) throw refusal('forbidden', 'Настройка мишеней доступна владельцу и технику.', 403);
  }

  private mutate<T>(work: Work<T>): Promise<T> {
    const changed = () => {
      if (this.isBusy) this.lastError = undefined;
      this.notify();
    };
    return this.mutations.run(async () => {
      try {
        this.requireOpen();
        return await work();
      } catch (error) {
        if (error instanceof RangeApiException) this.lastError = error.message;
        throw error;
      }
    }, changed);
  }

  private show(state: TargetManagementState): void {
    this.presentState = state;
    this.notify();
  }
}
