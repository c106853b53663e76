/*
 * Connects the buttons of the cards with the operations behind them. `flows` names one operation
 * for each button, and `ListActions` turns these into functions without arguments, made once for
 * each board id and kept. `allowed` hands a card those its permissions admit; a tap then goes
 * through `run`, which looks the board up again and starts the operation without waiting for it.
 */
import { unawaited } from '@/core/log';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import type { BleId } from '@/platform/ports';
import type { CompactDeviceCardProps } from '../card/card-inputs';
import { openFirmwareUpdates } from '../firmware/firmware-flow';
import { openDeviceInformation } from '../information/open-device-information';
import { addLimitAllowance } from '../lane-actions/add-limits';
import { resumeGame } from '../lane-actions/resume-game';
import { chooseAndStartGame, startDefaultGame } from '../lane-actions/start-game';
import { endWithoutBoard, stopGame, takeOverBoard } from '../lane-actions/stop-game';
import type { CardPermissions } from './card-state';
import type { DeviceList } from './device-list';
import { listedDevices } from './merge-devices';

type Flow = (list: DeviceList, board: KeloDeviceSnapshot) => Promise<void>;

/** What each button of a card runs. */
const flows = {
  // Being `async`, it gives the promise that `Flow` asks for, and a throw becomes a rejection that
  // reaches `unawaited`.
  onFingerOnPlay: async ({ fleet }, { id }) => fleet.reachAhead(id),
  onStartDefaultGame: startDefaultGame,
  onChooseGame: chooseAndStartGame,
  onStop: stopGame,
  onEndWithoutBoard: endWithoutBoard,
  onTakeOver: takeOverBoard,
  onEditLimits: addLimitAllowance,
  onResume: resumeGame,
  onFirmwareUpdates: openFirmwareUpdates,
  onOpenDetails: openDeviceInformation,
  onRetryPairing: ({ fleet }, { id }) => fleet.retryPairing(id),
} satisfies Partial<Record<keyof CompactDeviceCardProps, Flow>>;

type BoardActions = Readonly<Record<keyof typeof flows, () => void>>;

/**
 * The actions of every card. A board's functions stay the same from one drawing to the next, so that a card whose data
 * did not change is not drawn again; each takes the board as it is at the tap.
 */
export class ListActions {
  private readonly list: DeviceList;
  /**
   * Keyed by id, since the snapshot of a board is replaced whenever its data changes.
   */
  private readonly known = new Map<string, BoardActions>();

  constructor(list: DeviceList) {
    this.list = list;
  }

  /** Those that may be taken now. */
  allowed(boardId: BleId, may: CardPermissions): Partial<BoardActions> {
    const { onOpenDetails, onFirmwareUpdates, onRetryPairing, ...game } = this.of(boardId);
    const { onFingerOnPlay, onStartDefaultGame, onChooseGame, onStop, onEndWithoutBoard } = game;
    const { onTakeOver, onEditLimits, onResume } = game;
    // Spreading `false` adds nothing, so a forbidden action is missing altogether. A board held
    // elsewhere with only `retryPairing` set gets just `onOpenDetails` and `onRetryPairing`. A new
    // entry in `flows` needs its line here to reach a card.
    return {
      onOpenDetails,
      ...(may.start && { onFingerOnPlay, onStartDefaultGame, onChooseGame }),
      ...(may.stop && { onStop }),
      ...(may.endWithoutBoard && { onEndWithoutBoard }),
      ...(may.takeOver && { onTakeOver }),
      ...(may.editLimits && { onEditLimits }),
      ...(may.resume && { onResume }),
      ...(may.updateFirmware && { onFirmwareUpdates }),
      ...(may.retryPairing && { onRetryPairing }),
    };
  }

  private of(boardId: BleId): BoardActions {
    const known = this.known.get(boardId);
    if (known) return known;
    const entries = Object.entries(flows).map(([name, flow]) => [name, () => this.run(boardId, name, flow)]);
    // The compiler does not check the names here; they are complete because they come from `flows`
    // itself.
    const actions: BoardActions = Object.fromEntries(entries);
    this.known.set(boardId, actions);
    return actions;
  }

  private run(boardId: BleId, name: string, flow: Flow): void {
    // A board that has left the list since the card was drawn is not found, and the tap does
    // nothing.
    const board = listedDevices(this.list).find(({ id }) => id === boardId);
    if (board) unawaited(flow(this.list, board), `run ${name} on ${boardId}`);
  }
}
