import { SingleFlight, withTimeout } from '@/core/async';
import { logFailure, logLine, unawaited } from '@/core/log';
import type { Unsubscribe } from '@/core/state';
import { instantFromUs } from '@/core/time/instant';
import { KeloDeviceFilter, KeloDeviceSnapshot } from '@/features/devices/domain';
import type { BleAdapter, BleAdvertisement, BleId } from '@/platform/ports';
import type { Connector } from './connector';
import type { FleetContext } from './context';
import { logPrefix } from './context';
import { FleetBoard } from './fleet-board';
import { keepAfterUse } from './idle-boards';
import type { LaneNumbers } from './settings/lane-numbers';

/** Android silently gives nothing to an application that starts five scans within 30 s. */
const scanRetryMs = 10_000;
/** Android's own question sends the application to the background and back: that is no reason to ask again. */
const askAgainUs = 5e6;
/** The target hub waits for this scan too: a store that never opens must not hold it up. */
const preferencesMs = 5000;
/** Advertisements come several times a second: the list shows a new signal strength once a second. */
const signalEveryUs = 1e6;
const lookMs = 1000;
/** A machine that has heard nobody may hear all the same: it finds out when it lets go the boards that it has linked. */
const deafUs = 60e6;

const adapterProblems: Readonly<Record<BleAdapter, string | undefined>> = {
  on: undefined,
  off: 'Включите Bluetooth',
  unsupported: 'Bluetooth не поддерживается на этом устройстве',
  unauthorized: 'Разрешите доступ к Bluetooth',
  locationOff: 'Включите геолокацию: без неё Android не ищет устройства Bluetooth',
};

/** Finds the boards. The scan is shared: it hears every device, and ends with the fleet to spare the battery. */
export class FleetScan {
  /** What keeps the fleet from finding boards, in the operator's words. */
  problem: string | undefined;
  private readonly fleet: FleetContext;
  private readonly connector: Connector;
  private readonly lanes: LaneNumbers;
  private readonly bringingUp = new SingleFlight<void>();
  private subscriptions: Unsubscribe[] = [];
  private accessAskedUs: number | undefined;
  private retryDue = false;
  private listenedUs = Number.NEGATIVE_INFINITY;

  constructor(fleet: FleetContext, connector: Connector, lanes: LaneNumbers) {
    this.fleet = fleet;
    this.connector = connector;
    this.lanes = lanes;
  }

  /** Returns once the scan is under way. Fails when something is missing, which `problem` then names. */
  start(): Promise<void> {
    return this.bringingUp.run(async () => {
      await this.loadLanes();
      await this.askAccess();
      if (this.fleet.disposed) return;
      this.subscribe();
      await this.scan();
    });
  }

  /** The operator asks himself: missing rights may be asked for at once. */
  askAgain(): void {
    this.accessAskedUs = undefined;
  }

  /** Only from a tap. */
  async choose(): Promise<BleId | undefined> {
    const id = await this.fleet.options.ble.chooseDevice('board');
    const board = id && this.fleet.boards.get(id);
    if (board) {
      keepAfterUse(this.fleet, board);
      this.connector.want(board);
    }
    return id;
  }

  stop(): void {
    if (this.subscriptions.length === 0) return;
    for (const unsubscribe of this.subscriptions) unsubscribe();
    this.subscriptions = [];
    unawaited(this.fleet.options.ble.stopScan(), 'stop the scan', logPrefix);
  }

  private async loadLanes(): Promise<void> {
    try {
      const { armedBoards } = this.fleet.options;
      await withTimeout(Promise.all([this.lanes.load(), armedBoards.load()]), preferencesMs);
    } catch (error) {
      logLine(`Could not load board preferences: ${error}`);
      this.show('Не удалось загрузить настройки рубежей. Нажмите «Повторить»');
      throw error;
    }
  }

  /** Also later, while something is missing: the operator may have been to the settings. */
  private async askAccess(): Promise<void> {
    const { ble, clock } = this.fleet.options;
    const asked = this.accessAskedUs;
    if (asked !== undefined && (ble.adapter === 'on' || clock.monotonicUs() - asked < askAgainUs)) return;
    await ble.requestAccess();
    this.accessAskedUs = clock.monotonicUs();
  }

  private subscribe(): void {
    if (this.subscriptions.length > 0) return;
    const { ble } = this.fleet.options;
    this.subscriptions = [
      ble.onAdapter(() => void this.scan().catch((error) => logFailure('scan', error, logPrefix))),
      ble.onAdvertisement((advertisement) => this.hear(advertisement)),
    ];
    this.connector.watch();
    this.listenAgain();
  }

  private listenAgain(): void {
    const nowUs = this.fleet.options.clock.monotonicUs();
    const unheard = [...this.fleet.boards.values()].filter(
      ({ readyLink, presence }) => readyLink && presence.isAssumed,
    );
    if (unheard.length > 0 && nowUs - this.listenedUs >= deafUs) {
      this.listenedUs = nowUs;
      for (const { presence } of unheard) presence.isAssumed = false;
    }
    this.fleet.schedule.after(lookMs, () => this.listenAgain());
  }

  private async scan(): Promise<void> {
    const { ble, boards } = this.fleet.options;
    // Where no board can be reached the radio still finds the target hub.
    this.show(adapterProblems[boards.maxConnections > 0 ? ble.adapter : 'unsupported']);
    if (ble.adapter !== 'on') {
      // What was linked has not gone anywhere for that.
      for (const { presence } of this.fleet.boards.values()) presence.wentFromHere = false;
      return;
    }
    try {
      await ble.startScan();
    } catch (error) {
      this.show('Не удалось начать поиск плат');
      this.retryLater();
      throw error;
    }
    this.connector.connectNext();
  }

  private retryLater(): void {
    if (this.retryDue) return;
    this.retryDue = true;
    this.fleet.schedule.after(scanRetryMs, () => {
      this.retryDue = false;
      void this.scan().catch(() => {});
    });
  }

  private show(problem: string | undefined): void {
    if (this.problem === problem) return;
    this.problem = problem;
    this.fleet.changed();
  }

  private hear(advertisement: BleAdvertisement): void {
    const board = this.fleet.boards.get(advertisement.id) ?? this.discover(advertisement);
    if (!board) return;
    const name = shownName(board, advertisement);
    const lastSeenAt = this.now();
    if (name !== board.snapshot.name || lastSeenAt - board.snapshot.lastSeenAt >= signalEveryUs) {
      board.update({ name, rssi: advertisement.rssi, lastSeenAt });
    }
    const { isAssumed = false, connectable } = advertisement;
    const wasGone = board.presence.hear(this.fleet.options.clock.monotonicUs(), isAssumed);
    if (wasGone) board.isBack();
    if (connectable) this.connector.connectNext();
  }

  private discover(advertisement: BleAdvertisement): FleetBoard | undefined {
    if (!KeloDeviceFilter.acceptsAdvertisement(advertisement)) return undefined;
    const now = this.now();
    const snapshot = new KeloDeviceSnapshot({
      id: advertisement.id,
      name: advertisedName(advertisement),
      phase: 'discovered',
      firstSeenAt: now,
      lastSeenAt: now,
      rssi: advertisement.rssi,
      requiresSafetyStop: this.fleet.options.armedBoards.isAbandoned(advertisement),
    });
    const board = new FleetBoard(this.fleet, snapshot);
    this.fleet.boards.set(board.id, board);
    this.lanes.adopt(board);
    return board;
  }

  private now() {
    return instantFromUs(this.fleet.options.clock.wallUs());
  }
}

function advertisedName({ names }: BleAdvertisement): string {
  return names.find((name) => name.trim() !== '')?.trim() ?? '';
}

function shownName(board: FleetBoard, advertisement: BleAdvertisement): string {
  const name = advertisedName(advertisement);
  if (name === '' || name === board.outdatedName) return board.snapshot.name;
  board.outdatedName = undefined;
  return name;
}
