/*
 * Chooses the buttons for a game from the orchestrator's phase and the control the operator is
 * given, and turns presses into orchestrator calls. A countdown comes first, then the restricted
 * views, then the full set. Finishing and cancelling from the full set may pass through a dialog
 * before the orchestrator is told. The promises go through `run`, so no button waits for its own
 * call: busy states are read back from the orchestrator.
 */
import PauseIcon from '@mui/icons-material/Pause';
import PlayArrowIcon from '@mui/icons-material/PlayArrow';
import StopIcon from '@mui/icons-material/Stop';
import Alert from '@mui/material/Alert';
import Box from '@mui/material/Box';
import Button, { type ButtonProps } from '@mui/material/Button';
import { unawaited } from '@/core/log';
import { confirmDialog, ProgressButton } from '@/core/ui';
import type { GameStatus } from '@/features/range/domain';
import { withoutBoardsQuestion } from '../../application/game/end/without-boards-question';
import type { RangeGameOrchestrator } from '../../application/game/game-orchestrator';
import { playedLanes } from '../../application/game/lanes/played-lanes';

/** `endOnly`: games are not started here any more, one that still runs can only be ended. */
export type ShownControls = 'full' | 'endOnly' | 'none';

interface GameControlsProps {
  readonly orchestrator: RangeGameOrchestrator;
  readonly status: GameStatus;
  readonly control: ShownControls;
}

export function GameControls({ orchestrator, status, control }: GameControlsProps) {
  // Checked before `control`, so the launch can be called off even with 'none' or 'endOnly'.
  // Moving it below the next line would take that button away from those without the right to
  // play.
  if (orchestrator.phase === 'countdown') return <CallOffButton orchestrator={orchestrator} />;
  if (control === 'none') return <StopForOthers orchestrator={orchestrator} />;
  return (
    <Box sx={{ display: 'flex', flexDirection: 'column', gap: 1 }}>
      {control === 'endOnly' ? (
        <EndOldGame orchestrator={orchestrator} status={status} />
      ) : (
        <PlayControls orchestrator={orchestrator} />
      )}
    </Box>
  );
}

/** Somebody may still be at the targets: it asks nothing, and a finger that comes too late ends the game. */
export function CallOffButton({ orchestrator }: { orchestrator: RangeGameOrchestrator }) {
  // Calls `finish`, not `cancel`: the same call ends a running game, so a press that lands just
  // after the countdown still has its effect. The busy look comes from `isLaunchGivenUp`, not from
  // `isBusy`.
  return (
    <ProgressButton
      testId="call-off-duel-button"
      color="error"
      icon={<StopIcon />}
      label="Отменить запуск"
      busyLabel="Отменяем запуск…"
      busy={orchestrator.isLaunchGivenUp}
      onClick={() => run(orchestrator.finish(), 'call off a duel')}
      sx={{ minHeight: 56 }}
    />
  );
}

/** Whoever stands there may stop, also without the right to play. */
function StopForOthers({ orchestrator }: { orchestrator: RangeGameOrchestrator }) {
  // In other phases, such as 'paused', there is no button here. While running it is not disabled
  // by `isBusy`, unlike the buttons in PlayControls.
  if (orchestrator.phase !== 'running') return null;
  return (
    <LargeButton
      data-testid="stop-duel-button"
      color="error"
      startIcon={<StopIcon />}
      onClick={() => run(orchestrator.finish(), 'stop the game')}
    >
      Остановить игру
    </LargeButton>
  );
}

function PlayControls({ orchestrator }: { orchestrator: RangeGameOrchestrator }) {
  const { phase } = orchestrator;
  // One flag for all the buttons below, so that no second command is given from here while the
  // orchestrator is busy. Finishing and cancelling do not depend on the phase and stay available
  // in 'paused' and 'error' too.
  const disabled = orchestrator.isBusy;
  return (
    <>
      {phase === 'running' && (
        <LargeButton
          data-testid="pause-duel-button"
          disabled={disabled}
          startIcon={<PauseIcon />}
          onClick={() => run(orchestrator.pause(), 'pause the game')}
        >
          Пауза и блокировка плат
        </LargeButton>
      )}
      {phase === 'paused' && (
        <LargeButton
          data-testid="resume-duel-button"
          disabled={disabled}
          startIcon={<PlayArrowIcon />}
          onClick={() => run(orchestrator.resume(), 'resume the game')}
        >
          Продолжить
        </LargeButton>
      )}
      <LargeButton
        data-testid="finish-duel-button"
        variant="outlined"
        color="error"
        disabled={disabled}
        startIcon={<StopIcon />}
        onClick={() => run(finishOrAsk(orchestrator), 'finish the game')}
      >
        Завершить игру
      </LargeButton>
      <Button
        data-testid="cancel-duel-button"
        color="inherit"
        disabled={disabled}
        onClick={() => run(cancelAfterQuestion(orchestrator), 'cancel the game')}
      >
        Отменить игру
      </Button>
    </>
  );
}

/**
 * Handed to `finish` or `cancel` as their argument, which the other buttons leave out.
 */
const oldLaunch = 'legacy_card_launch_migration';

function EndOldGame({ orchestrator, status }: Omit<GameControlsProps, 'control'>) {
  // Decided by the status of the game, not by the orchestrator's phase. 'created' and 'countdown'
  // lead to `cancel`, any other status to `finish`; neither way asks first.
  const hasBegun = status !== 'created' && status !== 'countdown';
  const end = () => (hasBegun ? orchestrator.finish(oldLaunch) : orchestrator.cancel(oldLaunch));
  return (
    <>
      <Alert severity="warning" variant="outlined">
        Эта игра была запущена старой общей кнопкой. Завершите её здесь; новые игры запускаются только из карточки
        нужного рубежа.
      </Alert>
      <LargeButton
        data-testid="stop-old-game-button"
        color="error"
        disabled={orchestrator.isBusy}
        startIcon={<StopIcon />}
        onClick={() => run(end(), 'end an old game')}
      >
        Остановить старую игру
      </LargeButton>
    </>
  );
}

function LargeButton(props: ButtonProps) {
  // The order of the props matters: a caller may replace 'contained', as the finish button does
  // with 'outlined', but an `sx` from a caller is overridden by the one here.
  return <Button variant="contained" {...props} sx={{ minHeight: 56 }} />;
}

async function finishOrAsk(orchestrator: RangeGameOrchestrator): Promise<unknown> {
  if (orchestrator.absentBoards.length === 0) return orchestrator.finish();
  // Called before the question, so that blocking does not wait for the operator to answer.
  // Declining ends no game, but this call has been made by then.
  orchestrator.blockGuns();
  const isSure = await confirmDialog(withoutBoardsQuestion(orchestrator, playedLanes(orchestrator)));
  // With absent boards the plain `finish` is not used: a yes leads to `finishWithoutBoards`, a no
  // just yields false.
  return isSure && orchestrator.finishWithoutBoards();
}

async function cancelAfterQuestion(orchestrator: RangeGameOrchestrator): Promise<void> {
  // Read once, before the dialog opens: its text tells how things stood at the press and does not
  // change if a board comes back meanwhile. The answer leads to the same `cancel` in both cases.
  const isAnyAway = orchestrator.absentBoards.length > 0;
  const guns = isAnyAway
    ? 'Связи с платой нет. Когда она появится, мы её заблокируем.'
    : 'Все платы получат нулевые лимиты.';
  const isSure = await confirmDialog({
    title: 'Отменить игру?',
    text: `${guns}\n\n${priceText(orchestrator)}`,
    cancel: 'Назад',
    confirm: 'Отменить игру',
    confirmTestId: 'confirm-cancel-game',
    destructive: true,
  });
  if (isSure) await orchestrator.cancel();
}

/** A cancelled game costs what any other does. */
function priceText({ hasShots }: RangeGameOrchestrator): string {
  return hasShots
    ? 'Выстрелы уже были: стоимость игры останется в выручке.'
    : 'Если выстрелов не было, игра не оплачивается.';
}

/** The orchestrator shows its failures itself. */
const run = unawaited;
