import { SingleFlight } from '@/core/async';
import type { NamedLane } from '@/core/text';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import type { RangeDeviceRecord } from '@/features/range/domain';
import type { BleId } from '@/platform/ports';
import type { RangeOperationsController } from '../../operations-controller';
import type { GameServer } from '../collaborators';
import type { RangeGameOrchestrator } from '../game-orchestrator';
import { LocationGames, type LocationGamesInit } from '../location-games';
import { requireArming } from './board-command';
import { GamesOfBefore } from './games-of-before';
import type { LaneError } from './lane-errors';
import { RefusedEnds } from './refused-ends';

export interface LaneGamesCollaborators extends LocationGamesInit {
  readonly operations: GameServer & Pick<RangeOperationsController, 'refresh' | 'listen' | 'games'>;
}

interface Audience {
  readonly disposed: boolean;
  /** At once. */
  notify(): void;
  /** Once for all changes of this turn. */
  notifySoon(): void;
}

/** The games of a location, and what is being done with its boards. Boards go by their Bluetooth ids. */
export class LanesContext {
  readonly collaborators: LaneGamesCollaborators;
  readonly audience: Audience;
  readonly games: LocationGames;
  readonly before = new GamesOfBefore(this);
  readonly refusedEnds = new RefusedEnds(this);

  /** Nothing may arm a board. */
  halted = false;
  /** The halt is to be lifted as soon as everything in reach is blocked. */
  resumeDue = false;
  /** Boards with a command under way. */
  readonly commands = new Set<string>();
  /** They never fail. */
  readonly starts = new Set<Promise<void>>();
  readonly stopAll = new SingleFlight<readonly NamedLane[]>();
  /**
   * Boards of other consoles that were stopped here, by serial number, until somebody has them again; and whether
   * somebody had fired with them.
   */
  readonly takenOver = new Map<string | null, boolean>();

  /** By board: the last failure. */
  readonly boardErrors = new Map<string, LaneError>();

  constructor(collaborators: LaneGamesCollaborators, audience: Audience) {
    this.collaborators = collaborators;
    this.audience = audience;
    this.games = new LocationGames(collaborators, {
      armGuard: () => requireArming(this),
      changed: () => audience.notifySoon(),
    });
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
  board(id: BleId): KeloDeviceSnapshot | undefined {
    return this.boards.find((board) => board.id === id);
  }

  deviceOf(board: KeloDeviceSnapshot): RangeDeviceRecord | undefined {
    return this.games.deviceOf(board);
  }

  gameOf(board: KeloDeviceSnapshot): RangeGameOrchestrator | undefined {
    return this.games.gameOf(board);
  }
}
