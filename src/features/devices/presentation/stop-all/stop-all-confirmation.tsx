/*
 * Draws the sheet that asks the operator before all games are stopped, and hands the answer to its
 * caller. The wording comes from one of three fixed question records, chosen from the props; the
 * rest of the layout is shared. The component keeps no state and sends no command: `stopAllGames`
 * starts the stop from within `onAnswer(true)` and closes the sheet itself. A second press may
 * call `onAnswer` again, and the caller still starts just one stop for each sheet.
 */
import LockClockIcon from '@mui/icons-material/LockClock';
import ReplayIcon from '@mui/icons-material/Replay';
import ShieldIcon from '@mui/icons-material/Shield';
import SportsEsportsIcon from '@mui/icons-material/SportsEsports';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Typography from '@mui/material/Typography';
import type { ReactElement } from 'react';
import { Sheet } from '@/core/ui';

interface Question {
  readonly title: string;
  readonly body: string;
  /**
   * The one line of the impact list that differs between the questions. Its keys are those of
   * `Impact`'s props, because it is spread into that component.
   */
  readonly games: { readonly icon: ReactElement; readonly text: string };
  readonly note: string;
  readonly confirm: string;
}

/**
 * The base wording, for a first stop by somebody who may end games. `pauseOfAll` spreads it, so a
 * change of the title or the button label here changes that question too.
 */
const firstStop: Question = {
  title: 'Остановить все игры?',
  body: 'Команда будет отправлена всем приводам этой точки. Текущие игры завершатся одновременно.',
  games: { icon: <SportsEsportsIcon />, text: 'Активные игры будут завершены' },
  note: 'Продолжить остановленные игры будет нельзя.',
  confirm: 'ОСТАНОВИТЬ ВСЕ',
};

/** By somebody who may not end games. */
const pauseOfAll: Question = {
  ...firstStop,
  body: 'Команда будет отправлена всем приводам этой точки. Текущие игры остановятся одновременно.',
  games: { icon: <SportsEsportsIcon />, text: 'Завершить или продолжить их сможет сотрудник с правом на игры' },
  note: 'Остаток каждой игры сохранится.',
};

/**
 * Shares nothing with `firstStop`: a retry checks the boards again and repeats the command just
 * where the limits are not yet 0 / 0.
 */
const anotherStop: Question = {
  title: 'Повторить проверку остановки?',
  body: 'Приложение ещё раз проверит привода и повторит команду остановки там, где лимиты не равны 0 / 0.',
  games: { icon: <ReplayIcon />, text: 'Команда остановки будет отправлена повторно' },
  note: 'Новые игры будут недоступны до завершения проверки.',
  confirm: 'ПОВТОРИТЬ ПРОВЕРКУ',
};

interface StopAllGamesConfirmationProps {
  /**
   * Boards with a game, not games: a duel on two boards counts as 2. On a retry it is not shown.
   */
  readonly count: number;
  /** The last stop did not complete. */
  readonly isRetry: boolean;
  /**
   * Chooses the wording and nothing else. The confirm button works the same either way.
   */
  readonly mayEndGames: boolean;
  /**
   * Gets true from the confirm button, and false from the cancel button as well as from closing
   * the sheet.
   */
  readonly onAnswer: (yes: boolean) => void;
}

export function StopAllGamesConfirmation({ count, isRetry, mayEndGames, onAnswer }: StopAllGamesConfirmationProps) {
  // The retry is tested first, so after a failed stop the rights do not matter: `isRetry` true
  // with `mayEndGames` false gives `anotherStop`, not `pauseOfAll`.
  const { title, body, games, note, confirm } = isRetry ? anotherStop : mayEndGames ? firstStop : pauseOfAll;
  return (
    <Sheet
      testId="stop-all-games-confirmation"
      closeTestId="close-stop-all-games"
      closeTitle="Не останавливать"
      title={title}
      name="Подтверждение остановки всех игр"
      subtitle="ОБЩАЯ ОСТАНОВКА"
      barrier={0.72}
      onClose={() => onAnswer(false)}
      footer={
        <Box sx={{ display: 'grid', gap: 1 }}>
          <Button
            data-testid="confirm-stop-all-games"
            variant="contained"
            color="error"
            onClick={() => onAnswer(true)}
            sx={{ minHeight: 60 }}
          >
            {confirm}
          </Button>
          <Button data-testid="cancel-stop-all-games" color="inherit" onClick={() => onAnswer(false)}>
            НЕ ОСТАНАВЛИВАТЬ
          </Button>
        </Box>
      }
    >
      <Box sx={{ display: 'grid', gap: 1.5 }}>
        <Typography>{body}</Typography>
        <Typography
          data-testid="stop-all-games-active-count"
          sx={{ p: 1.5, borderRadius: 1, fontWeight: 700, color: 'error.main', border: 1, borderColor: 'divider' }}
        >
          {isRetry ? 'Требуется повторная проверка приводов' : `Активных приводов: ${count}`}
        </Typography>
        <Typography variant="caption" color="textSecondary" component="h3">
          ПОСЛЕ ПОДТВЕРЖДЕНИЯ
        </Typography>
        <Impact testId="finish" {...games} />
        <Impact testId="limits" icon={<ShieldIcon />} text="Привода получат лимиты 0 / 0" />
        <Impact testId="play" icon={<LockClockIcon />} text="Новый запуск станет доступен после проверки" />
        <Typography variant="body2" color="textSecondary">
          {note}
        </Typography>
      </Box>
    </Sheet>
  );
}

/**
 * `testId` is only the ending of the test id: "limits" becomes "stop-all-games-impact-limits". The
 * icon arrives as a finished element, so its colour is set from the surrounding box through the
 * `svg` selector.
 */
function Impact({ testId, icon, text }: { testId: string; icon: ReactElement; text: string }) {
  return (
    <Box
      data-testid={`stop-all-games-impact-${testId}`}
      sx={{ display: 'flex', alignItems: 'center', gap: 1.5, '& svg': { color: 'primary.main' } }}
    >
      {icon}
      <Typography>{text}</Typography>
    </Box>
  );
}
