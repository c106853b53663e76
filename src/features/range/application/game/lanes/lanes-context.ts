import { SingleFlight } from '@/core/async';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import { serialKey } from '@/features/devices/domain';
import { ClientIdGenerator, type RangeDeviceRecord } from '@/features/range/domain';
import type { RangeOperationsController } from '../../operations-controller';
import type { GameCollaborators, GameOutbox, GameServer } from '../collaborators';
import type { RangeGameOrchestrator } from '../game-orchestrator';

export interface LaneGamesCollaborators
  extends Omit<GameCollaborators, 'operations' | 'ownershipKey' | 'idGenerator' | 'hardwareArmGuard'> {
  readonly operations: GameServer & Pick<RangeOperationsController, 'refresh' | 'listen'>;
  /** Names, together with the id of the lane's device, all that a lane's game stores. At most 130 characters. */
  readonly ownershipKeyPrefix?: string | undefined;
}

interface Audience {
  readonly disposed: boolean;
  /** At once. */
  notify(): void;
  /** Once for all changes of this turn. */
  notifySoon(): void;
}

/** The one-lane games of a location, and what runs on its boards. Boards go by their Bluetooth ids. */
export class LanesContext {
  readonly collaborators: LaneGamesCollaborators;
  readonly audience: Audience;
  readonly ids = new ClientIdGenerator();
  outbox: GameOutbox | undefined;

  /** By server device, in the order in which they were made. A device that leaves the location keeps its game. */
  readonly games = new Map<string, RangeGameOrchestrator>();
  /** By serial number; of two devices with the same one the first counts. */
  devicesBySerial: ReadonlyMap<string, RangeDeviceRecord> = new Map();

  initialized = false;
  /** Nothing may arm a board. */
  halted = false;
  /** The halt is to be lifted as soon as everything in reach is blocked. */
  resumeDue = false;
  /** Boards with a command under way. */
  readonly commands = new Set<string>();
  /** They never fail. */
  readonly starts = new Set<Promise<void>>();
  readonly refreshes = new SingleFlight<void>();
  /** Lanes that look for a game of before, by server device. They never fail. */
  readonly restores = new Map<string, Promise<void>>();
  readonly stopAll = new SingleFlight<void>();

  /** By board: the text of the last failure. */
  readonly boardErrors = new Map<string, string>();
  /** By server device. */
  readonly restoreErrors = new Map<string, string>();

  constructor(collaborators: LaneGamesCollaborators, outbox: GameOutbox | undefined, audience: Audience) {
    this.collaborators = collaborators;
    this.outbox = outbox;
    this.audience = audience;
  }

  get disposed(): boolean {
    return this.audience.disposed;
  }

  notify(): void {
    this.audience.notify();
  }

  get boards(): readonly KeloDeviceSnapshot[] {
    return this.collaborators.fleet.devices;
  }

  /** The board as it is now. */
  board(id: string): KeloDeviceSnapshot | undefined {
    return this.boards.find((board) => board.id === id);
  }

  deviceOf(board: KeloDeviceSnapshot): RangeDeviceRecord | undefined {
    const serial = serialKey(board.serialNumber);
    return serial === null ? undefined : this.devicesBySerial.get(serial);
  }

  gameOf(board: KeloDeviceSnapshot): RangeGameOrchestrator | undefined {
    const device = this.deviceOf(board);
    return device && this.games.get(device.id);
  }
}
