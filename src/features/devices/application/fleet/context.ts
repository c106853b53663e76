import type { SerialQueue } from '@/core/async';
import type { BlePairingCompleted } from '@/core/bluetooth/pairing';
import { StateError, TimeoutError } from '@/core/errors';
import type { Broadcast, Unsubscribe } from '@/core/state';
import type { BoardConnector, KeloShotLimitDecreaseEvent, KeloSourceShotEvent } from '@/features/devices/domain';
import { isUpdating, serialKey } from '@/features/devices/domain';
import type { BoardFirmwareCatalog } from '@/features/firmware/domain';
import { BoardLinkError } from '@/platform/board-connection';
import { type BleCentral, type BleId, type Clock, HttpError, type OpenPreferences } from '@/platform/ports';
import type { ArmedBoards } from '../../data/armed-boards';
import type { LeftShots } from '../../data/left-shots';
import type { EquipmentMaintenanceGate } from '../equipment-maintenance-gate';
import { type BoardLink, endsLink } from './board-link';
import type { FleetBoard } from './fleet-board';
import type { Schedule } from './schedule';
import type { BoardClocks, ServerClock, ServerTimeline } from './shots/board-clock';

export interface MultiKeloFleetOptions extends ServerClock {
  readonly ble: BleCentral;
  readonly boards: BoardConnector;
  readonly clock: Clock;
  readonly boardClocks: BoardClocks;
  readonly openPreferences: OpenPreferences;
  readonly firmwareCatalog: BoardFirmwareCatalog;
  readonly maintenanceGate: EquipmentMaintenanceGate;
  readonly armedBoards: ArmedBoards;
  /** Shared with the target hub; see `runBlePairingHandshake`. */
  readonly pairingQuestions: SerialQueue;
}

/** Boards whose game stands on a card of this console, by serial number. */
export interface BoardsInPlay {
  readonly all: ReadonlySet<string | null>;
  readonly paused: ReadonlySet<string | null>;
  /** Their games are over, and nobody has read their last shots. */
  readonly unread: ReadonlySet<string | null>;
}

/** For what this console needs its boards. */
export interface BoardUse {
  /** Nothing until the games of before are known. */
  inPlay: BoardsInPlay | undefined;
  /** By serial number; a board that is none of them is left to whoever may add it. Nothing: any board is welcome. */
  welcome: ReadonlySet<string | null> | undefined;
  /** Somebody works with the boards here. */
  isStaffed: boolean;
}

/** What the procedures of the fleet share. */
export interface FleetContext {
  readonly options: MultiKeloFleetOptions;
  readonly boards: Map<string, FleetBoard>;
  readonly schedule: Schedule;
  readonly use: BoardUse;
  readonly serverTime: ServerTimeline;
  readonly leftShots: LeftShots;
  readonly sourceShotEvents: Broadcast<KeloSourceShotEvent>;
  readonly shotLimitDecreaseEvents: Broadcast<KeloShotLimitDecreaseEvent>;
  readonly pairingCompletedEvents: Broadcast<BlePairingCompleted>;
  readonly disposed: boolean;
  changed(): void;
  /** Time has passed: a silence tells something, too. */
  lookAgain(): void;
  listen(listener: () => void): Unsubscribe;
}

export const logPrefix = '[FleetScan] ';

export function knownBoard(fleet: FleetContext, deviceId: BleId): FleetBoard {
  const board = fleet.boards.get(deviceId);
  if (!board) throw new StateError('Плата больше не доступна');
  return board;
}

/** The browser may know one under two names. */
export function boardsWith({ boards }: FleetContext, serialNumber: string): readonly FleetBoard[] {
  return [...boards.values()].filter(({ snapshot }) => serialKey(snapshot.serialNumber) === serialKey(serialNumber));
}

export function anyUpdating(fleet: FleetContext): boolean {
  return [...fleet.boards.values()].some((board) => isUpdating(board.snapshot));
}

/** Waits for a state of the fleet; false when it does not come in time, or the fleet ends. */
export function becomes(fleet: FleetContext, state: () => boolean, withinMs: number): Promise<boolean> {
  if (state()) return Promise.resolve(true);
  return new Promise((resolve) => {
    const stop = fleet.listen(() => state() && settle(true));
    const settle = (reached: boolean) => {
      stop();
      resolve(reached);
    };
    void fleet.schedule.pause(withinMs).then(() => settle(false));
  });
}

/** A board that is there has its next link by then. */
export const nextLinkMs = 4000;

/** After a link that broke in the middle of something. Nothing when it does not come soon, or is not wanted any more. */
export async function nextLink(
  fleet: FleetContext,
  board: FleetBoard,
  after: BoardLink,
  { withinMs = nextLinkMs, isWanted = () => true }: { readonly withinMs?: number; readonly isWanted?: () => boolean },
): Promise<BoardLink | undefined> {
  const isBack = () => board.readyLink !== undefined && board.readyLink !== after;
  await becomes(fleet, () => isBack() || !isWanted(), withinMs);
  return isBack() && isWanted() ? board.readyLink : undefined;
}

/** Whoever has paid waits for it: what one link did not live to see is done over the next one. `lost`: why that one broke. */
export async function overNextLink(
  fleet: FleetContext,
  board: FleetBoard,
  link: BoardLink,
  work: (over: BoardLink, lost?: unknown) => Promise<void>,
  isWanted?: () => boolean,
): Promise<void> {
  try {
    await work(link);
  } catch (error) {
    const next = endsLink(error) && (await nextLink(fleet, board, link, { isWanted }));
    if (!next) throw error;
    await work(next, error);
  }
}

/** By what has gone wrong with the link. */
export type FailureTexts = Readonly<Partial<Record<string, string>> & Record<'otherwise', string>>;

/** The failure in the operator's words. Refusals already are. */
export function inWords(error: unknown, texts: FailureTexts): StateError {
  if (error instanceof StateError) return error;
  const kind =
    error instanceof TimeoutError
      ? 'timeout'
      : error instanceof BoardLinkError || error instanceof HttpError
        ? error.kind
        : 'otherwise';
  return new StateError(texts[kind] ?? texts.otherwise);
}
