/*
 * Draws a card with one switch for the shot sound and one for the microphone as its source, and
 * adds a button when the chosen microphone has a problem. The controller holds the settings; the
 * card subscribes to it, has its state put into words by the text functions, and sends each change
 * back as a call. Those calls pass through one helper that logs a failure and shows a snack. The
 * sound comes first: while it is off, the microphone switch cannot be used.
 */
import GraphicEqIcon from '@mui/icons-material/GraphicEq';
import MicIcon from '@mui/icons-material/Mic';
import MicOffIcon from '@mui/icons-material/MicOff';
import RefreshIcon from '@mui/icons-material/Refresh';
import SettingsIcon from '@mui/icons-material/Settings';
import VolumeOffIcon from '@mui/icons-material/VolumeOff';
import VolumeUpIcon from '@mui/icons-material/VolumeUp';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Divider from '@mui/material/Divider';
import Switch from '@mui/material/Switch';
import Typography from '@mui/material/Typography';
import type { ReactElement } from 'react';
import { logFailure } from '@/core/log';
import { useNotifier } from '@/core/state';
import { showSnack, useAlive } from '@/core/ui';
import type { RangeShotSoundController } from '../application/shot-sound-controller';
import { hasMicrophoneProblem, microphoneStatus, type ShotSoundView, soundSource } from './shot-sound-texts';

/** Lets the operator choose whether shots are heard, and by what the console knows of them. */
export function ShotSoundSettingsCard({ sound }: { sound: RangeShotSoundController }) {
  // The controller's fields are read directly below, so without this subscription a change in them
  // would not draw the card again.
  useNotifier(sound);
  const attempt = useAttempt();
  // Holds both switches until the settings are loaded and during a save, so that no second change
  // starts from a value still in motion.
  const isInteractive = sound.loaded && !sound.isSaving;
  const colour = sound.enabled ? 'primary.main' : 'text.secondary';
  return (
    <Box
      data-testid="shot-sound-settings"
      sx={{
        borderRadius: 1,
        border: 1,
        borderColor: sound.enabled ? 'primary.main' : 'divider',
        bgcolor: 'background.paper',
        transition: 'border-color 180ms',
      }}
    >
      <SwitchRow
        testId="shot-sound-switch"
        icon={<IconSquare colour={colour} icon={sound.enabled ? <VolumeUpIcon /> : <VolumeOffIcon />} />}
        title="Озвучка выстрелов"
        subtitle={soundSource(sound)}
        checked={sound.enabled}
        disabled={!isInteractive}
        onChange={(value) => attempt(sound.setEnabled(value), 'Не удалось сохранить настройку озвучки')}
      />
      <Divider />
      <SwitchRow
        testId="acoustic-shot-switch"
        statusTestId="acoustic-shot-status"
        icon={<MicrophoneStatusIcon view={sound} />}
        title="Распознавать выстрел по микрофону"
        subtitle={microphoneStatus(sound)}
        checked={sound.acousticEnabled}
        disabled={!isInteractive || !sound.enabled}
        isDimmed={!sound.enabled}
        onChange={(value) => attempt(sound.setAcousticEnabled(value), 'Не удалось сохранить настройку микрофона')}
      />
      {sound.enabled && sound.acousticEnabled && hasMicrophoneProblem(sound) && (
        <MicrophoneAction sound={sound} attempt={attempt} />
      )}
    </Box>
  );
}

/**
 * Takes work that has already begun, and returns nothing to wait for: the outcome shows in the
 * controller or in a snack.
 */
type Attempt = (work: Promise<unknown>, failure: string) => void;

/** The controller puts the switch back; here the operator learns why. */
function useAttempt(): Attempt {
  const alive = useAlive();
  return (work, failure) => {
    // The handlers drop the promise, so a rejection must end here or it would go unhandled. It is
    // logged in any case, but the snack is left out once the card is gone.
    work.catch((error) => {
      logFailure('change the shot sound', error);
      if (alive()) showSnack(failure, { tone: 'error' });
    });
  };
}

interface SwitchRowProps {
  readonly testId: string;
  readonly statusTestId?: string;
  readonly icon: ReactElement;
  readonly title: string;
  readonly subtitle: string;
  readonly checked: boolean;
  readonly disabled: boolean;
  /**
   * Apart from `disabled`, so that a save blocks the switch without making the row flicker.
   */
  readonly isDimmed?: boolean;
  readonly onChange: (value: boolean) => void;
}

/**
 * `control` is left with `checked` and `disabled`, which go to the switch as they are. The row is
 * a label element, so a tap on its text or icon flips the switch too.
 */
function SwitchRow({ testId, statusTestId, icon, title, subtitle, isDimmed, onChange, ...control }: SwitchRowProps) {
  return (
    <Box
      component="label"
      sx={{
        display: 'flex',
        alignItems: 'center',
        gap: 1.5,
        minHeight: 72,
        px: 1.5,
        py: 1,
        opacity: isDimmed ? 0.48 : 1,
        transition: 'opacity 160ms',
      }}
    >
      {icon}
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography sx={{ fontWeight: 700 }}>{title}</Typography>
        <Typography variant="body2" color="textSecondary" data-testid={statusTestId} aria-live="polite">
          {subtitle}
        </Typography>
      </Box>
      <Switch
        {...control}
        onChange={(_, value) => onChange(value)}
        slotProps={{ input: { 'data-testid': testId, 'aria-label': title } as object }}
      />
    </Box>
  );
}

/**
 * The background mixes in 14 % of `currentColor`, so the one `colour` sets both the icon and its
 * tint.
 */
function IconSquare({ colour, icon }: { colour: string; icon: ReactElement }) {
  return (
    <Box
      sx={{
        flex: 'none',
        display: 'grid',
        placeItems: 'center',
        width: 44,
        height: 44,
        borderRadius: 1,
        color: colour,
        bgcolor: 'color-mix(in srgb, currentColor 14%, transparent)',
        transition: 'color 180ms',
      }}
    >
      {icon}
    </Box>
  );
}

/**
 * The order decides: a problem turns the icon red whatever the switch says, listening comes next,
 * and only the remaining states take their colour from the switch.
 */
function MicrophoneStatusIcon({ view }: { view: ShotSoundView }) {
  if (hasMicrophoneProblem(view)) return <IconSquare colour="error.main" icon={<MicOffIcon />} />;
  if (view.acousticState === 'listening') return <IconSquare colour="success.main" icon={<GraphicEqIcon />} />;
  return <IconSquare colour={view.acousticEnabled ? 'primary.main' : 'text.secondary'} icon={<MicIcon />} />;
}

/** A browser opens its settings for no page. */
const whereToAllow =
  'Не удалось открыть настройки телефона. Разрешите микрофон в Chrome: «Настройки» › «Настройки сайтов» › «Микрофон».';

/** What helps against a refused or failed microphone. */
function MicrophoneAction({ sound, attempt }: { sound: RangeShotSoundController; attempt: Attempt }) {
  // After a permanent refusal another request would bring no prompt, so the button leads to the
  // settings; after a plain refusal or an error it tries the microphone again.
  const isFinal = sound.acousticState === 'permissionPermanentlyDenied';
  const openSettings = async () => {
    // A false result is no exception and would pass `attempt` unnoticed, so it gets its own snack,
    // shown for 12 seconds because it describes a path to follow by hand.
    if (!(await sound.openMicrophoneSettings())) showSnack(whereToAllow, { tone: 'warning', ms: 12_000 });
  };
  return (
    <Button
      data-testid="acoustic-shot-action"
      startIcon={isFinal ? <SettingsIcon /> : <RefreshIcon />}
      disabled={sound.isSaving}
      onClick={() =>
        isFinal
          ? attempt(openSettings(), 'Не удалось открыть настройки телефона')
          : attempt(sound.retryAcousticInput(), 'Не удалось включить микрофон')
      }
      sx={{ ml: 7, mb: 0.5 }}
    >
      {isFinal ? 'Открыть настройки' : 'Повторить'}
    </Button>
  );
}
