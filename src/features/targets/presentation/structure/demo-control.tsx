/*
 * Draws the panel from which the hub's own target modes are started, stopped and set up. It keeps
 * no mode state itself: the props say what is going on, and presses go back through the callbacks.
 * While a mode runs, one large stop button replaces both start buttons and the settings are
 * disabled. The status line and its colour follow the same rule about when an error counts.
 */
import MotionIcon from '@mui/icons-material/Animation';
import CrosshairIcon from '@mui/icons-material/GpsFixed';
import PlayIcon from '@mui/icons-material/PlayArrow';
import SettingsIcon from '@mui/icons-material/Settings';
import StopIcon from '@mui/icons-material/Stop';
import CarouselIcon from '@mui/icons-material/ViewCarousel';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import CircularProgress from '@mui/material/CircularProgress';
import IconButton from '@mui/material/IconButton';
import Stack from '@mui/material/Stack';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { twoLines } from '@/core/theme/app-theme';
import { useJustEnded } from '@/core/ui';
import { targetErrorText } from '../target-error-text';

export interface DemoControlProps {
  readonly isRunning: boolean;
  /** It is being started or stopped. */
  readonly isBusy: boolean;
  /**
   * Changes the label and the icon of the stop button, not whether it can be pressed.
   */
  readonly isStopping: boolean;
  /** It may go on, but the hub is not there to say so. */
  readonly isOutOfSight: boolean;
  readonly statusText: string | undefined;
  /**
   * Shown while nothing is running. During a run the status text takes its place.
   */
  readonly error: unknown;
  readonly mayStart: boolean;
  /**
   * Concerns the random range alone; the ordinary demonstration can start without it.
   */
  readonly hasRandomRange: boolean;
  readonly onStart: () => void;
  readonly onStop: () => void;
  readonly onSettings: () => void;
  readonly onRandomRange: () => void;
}

/** Shows that the hub plays with its targets by itself. */
export function TargetDemoControl(props: DemoControlProps) {
  const { isRunning, isBusy, error, hasRandomRange } = props;
  const hasJustEnded = useJustEnded(isRunning);
  // One condition for both start buttons, so neither can be pressed while another start or stop is
  // under way or while useJustEnded still reports the end of a run.
  const mayStart = props.mayStart && !isBusy && !hasJustEnded;
  const Icon = isRunning ? MotionIcon : CarouselIcon;
  // An old error does not colour a running mode, because demoText does not show it then. Losing
  // sight of the hub does so in either state.
  const isWarning = props.isOutOfSight || (!isRunning && !!error);
  return (
    <Box
      data-testid="target-sequential-demo-control"
      sx={{
        p: 1.5,
        borderRadius: 1,
        border: 1,
        borderColor: props.isOutOfSight ? 'error.main' : isRunning ? 'primary.main' : 'divider',
        bgcolor: 'background.paper',
      }}
    >
      <Stack direction="row" useFlexGap spacing={1} sx={{ alignItems: 'center', flexWrap: 'wrap' }}>
        <Icon color="primary" />
        <Box sx={{ flex: '1 1 140px', minWidth: 0 }}>
          <Typography sx={{ fontWeight: 700 }}>Режимы мишеней</Typography>
          <Typography
            variant="body2"
            sx={isWarning ? { color: 'error.main' } : { ...twoLines, color: 'text.secondary' }}
          >
            {demoText(props)}
          </Typography>
        </Box>
        <Tooltip title="Настройки демо">
          <span>
            <IconButton
              data-testid="target-sequential-demo-settings"
              aria-label="Настройки демо"
              disabled={isRunning || isBusy}
              onClick={props.onSettings}
            >
              <SettingsIcon />
            </IconButton>
          </span>
        </Tooltip>
        {!isRunning && (
          <Button
            data-testid="target-sequential-demo-start"
            variant="contained"
            startIcon={<PlayIcon />}
            disabled={!mayStart}
            onClick={props.onStart}
          >
            Демо
          </Button>
        )}
      </Stack>
      {isRunning ? (
        <StopButton {...props} />
      ) : (
        <Tooltip
          title={
            hasRandomRange
              ? 'Новая случайная мишень после падения или через 30 секунд. Работает на Hub без телефона.'
              : 'Требуется Target Hub 2.1.26 или новее'
          }
        >
          <span>
            <Button
              data-testid="target-random-range-start"
              variant="outlined"
              fullWidth
              startIcon={<CrosshairIcon />}
              disabled={!mayStart || !hasRandomRange}
              onClick={props.onRandomRange}
              sx={{ mt: 1 }}
            >
              Попади в цель
            </Button>
          </span>
        </Tooltip>
      )}
    </Box>
  );
}

/** Can be pressed again and again: who does not see the targets stop does not wait for an answer. */
function StopButton({ isStopping, onStop }: DemoControlProps) {
  // There is deliberately no disabled state here: with isStopping set, a press still calls onStop
  // and repeats the request.
  return (
    <Button
      data-testid="target-sequential-demo-stop"
      variant="contained"
      color="error"
      fullWidth
      startIcon={isStopping ? <CircularProgress size={18} color="inherit" aria-hidden /> : <StopIcon />}
      onClick={onStop}
      sx={{ mt: 1, minHeight: 56 }}
    >
      {isStopping ? 'Стоп…' : 'Остановить'}
    </Button>
  );
}

/**
 * Picks one line of text by priority. While running it is the status, or a general text without
 * one; the error is left aside.
 */
function demoText({ isRunning, error, statusText }: DemoControlProps): string {
  if (isRunning) return statusText ?? 'Демо выполняется…';
  // At rest an error wins over the status, and the invitation appears when neither gives a text.
  // With an error and a status both present, the status is not shown.
  return (error ? targetErrorText(error) : statusText) ?? 'Выберите сценарий тренировки';
}
