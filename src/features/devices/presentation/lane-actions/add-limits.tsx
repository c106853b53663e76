/*
 * Lets the operator add shots or seconds to a running game. `addLimitAllowance` checks the game
 * and reserves an edit, then `chooseAndAdd` works out the bounds, asks in a sheet, checks the
 * answer against fresh bounds and sends it through `commandLane`. A refusal is shown as an error
 * message and ends the flow; an exception that escapes these steps is reported in
 * `addLimitAllowance`.
 */
import { ofShotsWord, onLanes, shotsAndTime } from '@/core/text';
import { openSheet } from '@/core/ui';
import { type KeloDeviceSnapshot, KeloLimitAllowanceChange } from '@/features/devices/domain';
import type { AllowanceBounds, ManualLimitAllowanceSelection } from '@/features/games/presentation/allowance-choice';
import { ManualLimitAllowanceSheet } from '@/features/games/presentation/manual-limit-allowance-sheet';
import type { RangeShotAllowanceEditReservation } from '@/features/range/application/game/lanes/lane-games-controller';
import { commandInProgress } from '@/features/range/application/game/operation-gate';
import { currentDevice, type DeviceList, isGameBusy } from '../device-list/device-list';
import { gameLaneLabel, reportFailure, showGameMessage } from '../device-list/messages';
import { commandLane } from './lane-command';

const failedPrefix = 'Лимиты не изменены · ';

/** Gives the customer of a running game more shots or seconds. `board` is the card's: its lane is the one shown. */
export async function addLimitAllowance(list: DeviceList, board: KeloDeviceSnapshot): Promise<void> {
  const { laneGames } = list;
  const current = currentDevice(list, board);
  if (!laneGames.isRunning(current)) return;
  // A busy lane gets the common text, and the controller is asked for its own reason only when the
  // lane is free.
  const blockedReason = isGameBusy(list, current) ? commandInProgress : laneGames.limitAllowanceBlockedReason(current);
  if (blockedReason) return refuse(list, blockedReason);
  const edit = laneGames.beginLimitAllowanceEdit(current);
  // The reservation can be refused although no reason was found a moment ago, so the reason is
  // asked for again with the board as it is now.
  if (!edit) {
    const reason = laneGames.limitAllowanceBlockedReason(currentDevice(list, board));
    return refuse(list, reason ?? 'Состояние игры изменилось. Удерживайте Stop ещё раз.');
  }
  // The reservation is held from here on, also while the sheet is open. Each early return in
  // `chooseAndAdd` relies on `finally` to give it back.
  try {
    await chooseAndAdd(list, board, edit);
  } catch (error) {
    reportFailure(list, { board, action: 'add game limits', prefix: failedPrefix, error });
  } finally {
    edit.release();
  }
}

/** The game goes on while the operator chooses, so what may be added is asked again afterwards. */
async function chooseAndAdd(
  list: DeviceList,
  board: KeloDeviceSnapshot,
  edit: RangeShotAllowanceEditReservation,
): Promise<void> {
  const bounds = allowanceBounds(list, board);
  // One bound at zero still leaves the other to choose from, so only two zeros refuse before the
  // sheet opens.
  if (bounds.maxShots === 0 && bounds.maxTimeSeconds === 0) {
    return refuse(list, 'Сейчас увеличить лимиты игры нельзя.');
  }
  const laneLabel = gameLaneLabel(board);
  const selection = await openSheet<ManualLimitAllowanceSelection>((close) => (
    <ManualLimitAllowanceSheet laneLabel={laneLabel} {...bounds} onClose={close} />
  ));
  if (!selection || !list.state.isShown) return;
  const excess = excessReason(selection, allowanceBounds(list, board));
  if (excess) return refuse(list, excess);
  await commandLane(list, board, {
    shownAs: 'resuming',
    action: 'add game limits',
    failedPrefix,
    run: async () => {
      // The texts of success are built after this call has resolved, so a failed command cannot
      // announce added limits.
      await edit.addLimits(new KeloLimitAllowanceChange(selection));
      const added = shotsAndTime(selection);
      return {
        notice: `Лимиты изменены · +${added}`,
        message: `Добавлено ${added} ${onLanes([board])}. Игра отмечена как изменённая.`,
      };
    },
  });
}

/**
 * Reads the board anew on each call, because its limits fall while the game goes on. A part is
 * required when none of it is left and some may be added: 0 shots left with 7 allowed gives
 * `shotsRequired`. With unknown limits neither part is required.
 */
function allowanceBounds(list: DeviceList, board: KeloDeviceSnapshot): AllowanceBounds {
  const current = currentDevice(list, board);
  const maxShots = list.laneGames.maxLimitShotAllowanceAddition(current);
  const maxTimeSeconds = list.laneGames.maxLimitTimeAllowanceAdditionSeconds(current);
  return {
    maxShots,
    maxTimeSeconds,
    shotsRequired: maxShots > 0 && current.limits?.shots === 0,
    timeRequired: maxTimeSeconds > 0 && current.limits?.timeSeconds === 0,
  };
}

/** Nothing while the selection can still be added. */
function excessReason(
  { shots, timeSeconds }: ManualLimitAllowanceSelection,
  { maxShots, maxTimeSeconds }: Pick<AllowanceBounds, 'maxShots' | 'maxTimeSeconds'>,
): string | undefined {
  // Both parts have to fit. If 10 shots were chosen and only 7 can still be added, the message
  // names 7; if nothing can be added, there is no amount to name and the second text is used.
  if (shots <= maxShots && timeSeconds <= maxTimeSeconds) return undefined;
  const possible = shotsAndTime({ shots: maxShots, timeSeconds: maxTimeSeconds }, ofShotsWord);
  return possible ? `Сейчас можно добавить не более ${possible}.` : 'Лимиты больше нельзя увеличить.';
}

function refuse(list: DeviceList, reason: string): void {
  showGameMessage(list, reason, { isError: true });
}
