import { ArgumentError } from '@/core/errors';
import { unawaited } from '@/core/log';
import { type KeloDeviceSnapshot, serialKey } from '@/features/devices/domain';
import { ClientIdGenerator, type RangeDeviceRecord, type RangeServerGameLane } from '@/features/range/domain';
import type { GameCollaborators, GameOutbox } from './collaborators';
import { UnreadGuns } from './elsewhere/unread-guns';
import { RangeGameOrchestrator } from './game-orchestrator';

/** A board, or the server's record of it. */
type Numbered = Pick<KeloDeviceSnapshot, 'serialNumber'>;
type Shared = Omit<GameCollaborators, 'ownershipKey' | 'idGenerator' | 'hardwareArmGuard' | 'keepUnreadGun'>;

export interface LocationGamesInit extends Shared {
  /** Names all that a duel stores. */
  readonly ownershipKey?: string | undefined;
  /** Names, together with the id of the lane's device, all that a lane's game stores. At most 130 characters. */
  readonly ownershipKeyPrefix?: string | undefined;
  readonly outbox?: GameOutbox | undefined;
  /** Lanes with a game of before, by server device: the location's list may not have their boards any more. */
  readonly playedBefore?: readonly string[];
}

interface Surroundings {
  /** Refuses by failing while boards must stay blocked. */
  readonly armGuard: () => void;
  /** One of the games is not what it was. */
  readonly changed: () => void;
}

const maxPrefixLength = 130;

/** Every game of a location: that of each lane, and the duel, which takes two lanes for its time. */
export class LocationGames {
  readonly ids = new ClientIdGenerator();
  readonly duel: RangeGameOrchestrator;
  readonly unreadGuns: UnreadGuns;
  private readonly shared: Shared;
  private readonly prefix: string | undefined;
  private readonly surroundings: Surroundings;
  /** By server device, in the order in which they were made. A device that leaves the location keeps its game. */
  private readonly ofLanes = new Map<string, RangeGameOrchestrator>();
  /** By serial number; of two devices with the same one the first counts. */
  private devices: ReadonlyMap<string, RangeDeviceRecord> = new Map();
  private queue: GameOutbox | undefined;

  constructor(
    { ownershipKey, ownershipKeyPrefix, outbox, playedBefore = [], ...shared }: LocationGamesInit,
    surroundings: Surroundings,
  ) {
    this.shared = shared;
    this.prefix = normalizeOwnershipPrefix(ownershipKeyPrefix);
    this.surroundings = surroundings;
    this.queue = outbox;
    this.unreadGuns = new UnreadGuns(shared, {
      keyOf: (serverDeviceId) => this.prefix && `${this.prefix}:${serverDeviceId}:unread`,
      outbox: () => this.queue,
      changed: surroundings.changed,
    });
    this.duel = this.create(ownershipKey);
    this.duel.listen(() => this.followDuel());
    for (const serverDeviceId of playedBefore) this.ofLane(serverDeviceId);
  }

  get outbox(): GameOutbox | undefined {
    return this.queue;
  }

  get all(): readonly RangeGameOrchestrator[] {
    return [...this.ofLanes.values(), this.duel];
  }

  /**
   * The board's game, from its start on and whatever the list says of the board by now; otherwise the one that would be
   * played on its lane.
   */
  gameOf(board: Numbered): RangeGameOrchestrator | undefined {
    const device = this.deviceOf(board);
    const own = device && this.ofLanes.get(device.id);
    if (own?.hasActiveGame) return own;
    return this.all.find((game) => isPlayedOn(game, board) || isBeingStartedOn(game, device)) ?? own;
  }

  /** Also of boards that somebody has taken off the location meanwhile. */
  get lanesInPlay(): readonly RangeServerGameLane[] {
    return this.all.flatMap((game) => (game.hasActiveGame && game.activeGame?.lanes) || []);
  }

  deviceOf({ serialNumber }: Numbered): RangeDeviceRecord | undefined {
    const serial = serialKey(serialNumber);
    return serial === null ? undefined : this.devices.get(serial);
  }

  /** The game of the lane itself. */
  ofLane(serverDeviceId: string): RangeGameOrchestrator {
    const known = this.ofLanes.get(serverDeviceId);
    if (known) return known;
    const game = this.create(this.prefix && `${this.prefix}:${serverDeviceId}`);
    this.ofLanes.set(serverDeviceId, game);
    unawaited(this.unreadGuns.recall(serverDeviceId), 'look for a gun with unread shots');
    return game;
  }

  /** Follows the location's list: every device that a board can be recognised by has its game. Gives the new ones. */
  follow(devices: readonly RangeDeviceRecord[]): readonly RangeGameOrchestrator[] {
    const bySerial = new Map<string, RangeDeviceRecord>();
    for (const device of devices) {
      const serial = serialKey(device.serialNumber);
      if (serial !== null && !bySerial.has(serial)) bySerial.set(serial, device);
    }
    this.devices = bySerial;
    const added = [...bySerial.values()].filter(({ id }) => !this.ofLanes.has(id));
    return added.map(({ id }) => this.ofLane(id));
  }

  attachOutbox(outbox: GameOutbox): void {
    this.queue = outbox;
    for (const game of this.all) game.attachOutbox(outbox);
  }

  dispose(): void {
    this.unreadGuns.dispose();
    for (const game of this.all) game.dispose();
  }

  private followDuel(): void {
    const { isLaunching, activeDraft } = this.duel;
    if (!isLaunching) return;
    for (const { deviceId } of activeDraft?.lanes ?? []) this.ofLanes.get(deviceId)?.forgetFailure();
  }

  private create(ownershipKey: string | undefined): RangeGameOrchestrator {
    const game = new RangeGameOrchestrator({
      ...this.shared,
      ownershipKey,
      outbox: this.queue,
      idGenerator: this.ids,
      hardwareArmGuard: this.surroundings.armGuard,
      keepUnreadGun: (gun) => this.unreadGuns.keep(gun),
    });
    game.listen(this.surroundings.changed);
    return game;
  }
}

function isPlayedOn({ hasActiveGame, activeGame }: RangeGameOrchestrator, { serialNumber }: Numbered): boolean {
  const serial = serialKey(serialNumber);
  if (serial === null || !hasActiveGame) return false;
  return activeGame?.lanes.some((lane) => serialKey(lane.serialNumber) === serial) === true;
}

function isBeingStartedOn({ isLaunching, activeDraft }: RangeGameOrchestrator, device?: RangeDeviceRecord): boolean {
  return isLaunching && activeDraft?.lanes.some(({ deviceId }) => deviceId === device?.id) === true;
}

function normalizeOwnershipPrefix(prefix: string | undefined): string | undefined {
  const trimmed = prefix?.trim();
  if (trimmed && trimmed.length > maxPrefixLength) {
    throw new ArgumentError(`must contain at most ${maxPrefixLength} characters`, 'ownershipKeyPrefix', prefix);
  }
  return trimmed || undefined;
}
