import { BoardYard } from '@sim/boards/board-yard';
import type { VirtualBoard } from '@sim/boards/virtual-board';
import { seedHub } from '@sim/hub/seed-hub';
import type { VirtualHub } from '@sim/hub/virtual-hub';
import { RangeAir } from '@sim/radio/range-air';
import { SEED_PASSWORD } from '@sim/server/seed/accounts';
import type { SeedRandom } from '@sim/server/seed/random';
import { type Switches, setSwitches } from '@sim/server/switches';
import { Wire } from '@/features/auth/testing/tablet';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import type { CompactDeviceCardProps } from '@/features/devices/presentation/card/card-inputs';
import { type GameControl, gameControl } from '@/features/devices/presentation/card/game-control';
import { type InlineStatus, inlineStatus } from '@/features/devices/presentation/card/inline-status';
import { resolutionsBySerial } from '@/features/devices/presentation/device-list/bindings';
import { ListActions } from '@/features/devices/presentation/device-list/board-actions';
import { cardState } from '@/features/devices/presentation/device-list/card-state';
import type { DeviceList } from '@/features/devices/presentation/device-list/device-list';
import { DeviceListState } from '@/features/devices/presentation/device-list/device-list-state';
import { listedDevices } from '@/features/devices/presentation/device-list/merge-devices';
import { passTime, timerClock, until } from '@/features/devices/testing/simulated-fleet';
import { KillableSqlite } from '@/features/offline/testing/killable-sqlite';
import { GameRuleOverrides, RangeGameDraft, RangeGameLaneDraft } from '@/features/range/domain';
import { done } from '@/features/range/testing/game-tablet';
import { KillablePage } from '@/features/range/testing/killable-page';
import { GattBoardConnector } from '@/platform/boards/gatt-board-connector';
import type { BleId } from '@/platform/ports';
import { createMemoryPlatform, ServerHttp } from '@/platform/sim/memory';
import { DeviceNames, NamedAir } from '@/platform/sim/named-air';
import { SimCentral } from '@/platform/sim/sim-central';
import type { Weather } from '@/platform/sim/weather';
import { withWeatheredStorage } from '@/platform/sim/weathered-storage';
import { ApplicationRuntime } from '../application-runtime';
import type { LocationRuntime } from '../location/location-runtime';
import { RangeWork } from '../range-work';
import { presentScreen } from '../screens/present-screen';
import type { UserRuntime } from '../user/user-runtime';

/** The console from its root on, at a range of its own unless it stands beside another one. Goes with the timers of the test. */
export class WholeConsole {
  readonly wire: Wire;
  readonly yard: BoardYard;
  readonly platform;
  readonly pairingNotices: string[] = [];
  readonly offeredUpdates: string[] = [];
  /** What was read by whoever left the targets, and whether he leaves them when he is asked. */
  readonly leavingNotices: string[] = [];
  leavesTargets = true;
  application!: ApplicationRuntime;
  /** "Управление" is open. */
  showsEquipment = true;
  /** What the browser calls the boards and the hub. */
  private names = new DeviceNames();
  /** The tablet's Bluetooth. */
  radio!: SimCentral;
  private killPage = async () => {};
  /** Most days it is switched off. */
  private readonly hubs: VirtualHub[];

  constructor(beside?: WholeConsole) {
    this.wire = new Wire(beside?.wire.server);
    this.yard = beside?.yard ?? new BoardYard();
    this.hubs = beside?.hubs ?? [];
    this.platform = createMemoryPlatform({ http: new ServerHttp(this.wire), clock: timerClock });
    this.start();
  }

  static async signedIn(name = 'owner', beside?: WholeConsole): Promise<WholeConsole> {
    const console = new WholeConsole(beside);
    await console.signIn(name);
    await console.atLocation('loc_arena');
    return console;
  }

  async signIn(name: string): Promise<void> {
    await until(() => this.screen === 'signIn', 'the sign-in screen');
    const { session } = this.application;
    await done(session.login({ email: `${name}@range.test`, password: SEED_PASSWORD }));
  }

  /** Somebody switches the location's hub on; completes when the console knows its targets. `random`: see `seedHub`. */
  async withHub(random?: SeedRandom): Promise<VirtualHub> {
    const hub = this.switchHubOn(random);
    await until(() => this.location.targets.hub.link.phase === 'ready', 'the target hub');
    return hub;
  }

  /** Whichever console gets it. */
  switchHubOn(random?: SeedRandom): VirtualHub {
    if (!this.hubs[0]) this.hubs.push(seedHub(random));
    return this.hubs[0] as VirtualHub;
  }

  get hub(): VirtualHub | undefined {
    return this.hubs[0];
  }

  async restart(): Promise<void> {
    await this.end();
    this.start();
  }

  /** The page is killed in the middle of whatever it does, and the console starts again. */
  async crash(): Promise<void> {
    await this.die();
    this.start();
  }

  /** The tablet goes out in the middle of whatever it does. */
  async die(): Promise<void> {
    await done(this.killPage());
  }

  async end(): Promise<void> {
    await done(this.application.end());
  }

  /** The name of what fills the window; of a splash, its text. */
  get screen(): string {
    const screen = presentScreen(this.application);
    return screen.name === 'splash' ? screen.status : screen.name;
  }

  get user(): UserRuntime {
    if (!this.application.user) throw new Error('Nobody is at work.');
    return this.application.user;
  }

  get location(): LocationRuntime {
    const { runtime } = this.user.location;
    if (!runtime) throw new Error('No location is open.');
    return runtime;
  }

  async atLocation(locationId: string): Promise<void> {
    const isThere = () => this.application.user?.location.runtime?.operations.scope.locationId === locationId;
    await until(() => isThere() && this.location.operations.state === 'ready', `the location ${locationId}`);
  }

  play(switches: Switches & { readonly session?: 'revoke' | 'expire' }): void {
    setSwitches(this.wire.server.world, { ...switches });
  }

  /** By number: 1 is "PLX-0001". Boards 1 to 4 are switched on. */
  board(number: number): VirtualBoard {
    const board = this.yard.board(`PLX-000${number}`);
    if (!board) throw new Error(`There is no board ${number}.`);
    return board;
  }

  idOf(number: number): BleId {
    return this.names.of(this.board(number).make.radioId);
  }

  /** The board as the console sees it, once it is ready. */
  async seen(number: number): Promise<KeloDeviceSnapshot> {
    const find = () => this.user.fleet.devices.find(({ id, phase }) => id === this.idOf(number) && phase === 'ready');
    await until(() => find() !== undefined, `board ${number} to be ready`);
    return find() as KeloDeviceSnapshot;
  }

  /** The round button in the board's card, as the operator finds it in the list; nothing when it has no card. */
  buttonOf(number: number): GameControl | undefined {
    const card = this.cardOf(number);
    return card && gameControl(card);
  }

  /** The line under it. */
  statusOf(number: number): InlineStatus {
    const card = this.cardOf(number);
    return card && inlineStatus(card);
  }

  /** Also of a board that this console knows from the server alone. */
  cardOf(number: number): CompactDeviceCardProps | undefined {
    const { fleet } = this.user;
    const { operations, gameProfiles, laneGames } = this.location;
    const list: DeviceList = {
      ...{ fleet, operations, gameProfiles, laneGames, state: new DeviceListState() },
      canOperateGames: operations.canOperateGames,
      canConfigureEquipment: operations.canConfigureEquipment,
      operateGamesDeniedReason: 'Недостаточно прав.',
      onOpenDuelSetup: async () => undefined,
    };
    const { serialNumber } = this.board(number).make;
    const isIt = (board: KeloDeviceSnapshot) => board.id === this.idOf(number) || board.serialNumber === serialNumber;
    const card = listedDevices(list).find(isIt);
    if (!card) return undefined;
    const { shown, may } = cardState(list, card, resolutionsBySerial(operations.pendingDeviceResolutions));
    return { ...shown, ...new ListActions(list).allowed(card.id, may) };
  }

  /** Somebody plays the usual game of the location on the board. */
  async playOn(number: number): Promise<void> {
    const { laneGames, gameProfiles } = this.location;
    let board = await this.seen(number);
    const mayStart = () => {
      board = this.user.fleet.devices.find(({ id }) => id === board.id) ?? board;
      return laneGames.gameStartBlockedReason(board) === undefined;
    };
    await until(mayStart, 'a lane that may start');
    const profile = gameProfiles.defaultProfile;
    if (!profile || !gameProfiles.hasPrice(profile)) throw new Error('The location sells no games yet.');
    await done(laneGames.start(board, profile));
  }

  /** On the lanes of boards 1 and 2, until both are live. */
  async playDuel(
    shotLimit: number,
    start: 'createAndStart' | 'createAndStartOffline' = 'createAndStart',
  ): Promise<void> {
    for (const number of [1, 2]) await this.seen(number);
    const { orchestrator } = this.location;
    const lanes = ['dev_1', 'dev_2'].map((deviceId) => new RangeGameLaneDraft({ deviceId }));
    const rules = new GameRuleOverrides({ shotLimit });
    void orchestrator[start](new RangeGameDraft({ clientRequestId: `duel-${Date.now()}`, rules, lanes }));
    await until(() => !this.isBlocked(1) && !this.isBlocked(2) && orchestrator.phase === 'running', 'a duel');
  }

  /** At a target, by its address, or at nothing. */
  async shoot(number: number, address?: number): Promise<void> {
    if (!this.board(number).pullTrigger()) throw new Error(`Gun ${number} does not shoot.`);
    this.hub?.bus.targets.find((each) => each.address === address)?.shootAt();
    await passTime(1500);
  }

  /** Fair unless a test brings its own. Links keep the one in which they began. */
  get weather(): Weather {
    return this.wire.server.world.weather;
  }

  set weather(weather: Weather) {
    this.wire.server.world.usualWeather = weather;
  }

  isBlocked(number: number): boolean {
    const { shots, timeSeconds } = this.board(number).limits;
    return shots === 0 && timeSeconds === 0;
  }

  /** Also after its death. */
  start(): void {
    const platform = withWeatheredStorage(this.platform, () => this.weather);
    const page = new KillablePage();
    const others = () => this.hubs.map((hub) => hub.radio);
    this.names = new DeviceNames();
    const air = new RangeAir(this.yard, others, () => this.weather);
    const radio = new SimCentral(new NamedAir(air, this.names));
    const sqlite = new KillableSqlite(platform.sqlite);
    const application = new ApplicationRuntime(
      {
        ...platform,
        http: page.reach(platform.http),
        secure: page.reach(platform.secure),
        openPreferences: async () => page.reach(await platform.openPreferences()),
        sqlite,
        ble: radio,
        boards: new GattBoardConnector(radio, radio.maxLinks),
      },
      {
        loadWork: async () => (machine, session) =>
          new RangeWork(machine, session, {
            showPairingNotice: async ({ displayName }) => {
              this.pairingNotices.push(displayName);
            },
            leavingNotice: {
              ask: async (text) => {
                this.leavingNotices.push(text);
                return this.leavesTargets;
              },
              tell: (text) => void this.leavingNotices.push(text),
            },
            update: {
              ask: async ({ release }) => {
                this.offeredUpdates.push(release.displayVersion);
                return false;
              },
              tellFailure: () => {},
            },
          }),
      },
    );
    this.killPage = async () => {
      page.kill();
      radio.switchAdapter('off');
      await sqlite.kill();
      void application.user?.location.runtime?.dispose();
      application.user?.fleet.dispose();
      application.session.dispose();
      application.dispose();
    };
    application.listen(() => application.user?.equipmentUse.set('look', this.showsEquipment));
    application.start();
    this.application = application;
    this.radio = radio;
  }
}
