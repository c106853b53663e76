import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import { StartCalledOff } from '@/features/range/application/game/start/start-refusals';
import type { CompactGameAction } from '../card/card-inputs';
import type { DeviceList } from '../device-list/device-list';
import { reportFailure, showGameMessage, showSuccessNotice } from '../device-list/messages';

/** In the board's card, and below. */
export interface Told {
  readonly notice: string;
  readonly message: string;
}

interface LaneCommand {
  readonly shownAs: CompactGameAction;
  /** For the log: "start game". */
  readonly action: string;
  readonly failedPrefix: string;
  /** Gives what the operator reads of the success; nothing when the command was refused with a text of its own. */
  readonly run: () => Promise<Told | undefined>;
}

/** One command of the operator for a board: shown in its card while it runs, and told when it has ended. */
export async function commandLane(list: DeviceList, board: KeloDeviceSnapshot, command: LaneCommand): Promise<void> {
  if (!list.state.beginCommand(board.id, command.shownAs)) return;
  try {
    const success = await command.run();
    if (!success) return;
    showSuccessNotice(list, board.id, success.notice);
    showGameMessage(list, success.message, { about: board });
  } catch (error) {
    if (error instanceof StartCalledOff) return;
    reportFailure(list, { board, action: command.action, prefix: command.failedPrefix, error });
  } finally {
    list.state.endCommand(board.id, command.shownAs);
  }
}
