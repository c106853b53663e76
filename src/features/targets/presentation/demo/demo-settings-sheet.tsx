/*
 * Lets the user choose a demo mode and set the pauses of its scenario in a sheet. Opening it gives
 * a promise; edits live in the sheet's own state, and only the save button passes them on. The
 * mode decides which pauses get a slider and how short each may be. Picking a mode loads a whole
 * preset, and moving a slider then changes one field of it.
 */
import SettingsIcon from '@mui/icons-material/Settings';
import Alert from '@mui/material/Alert';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Slider from '@mui/material/Slider';
import Stack from '@mui/material/Stack';
import ToggleButton from '@mui/material/ToggleButton';
import ToggleButtonGroup from '@mui/material/ToggleButtonGroup';
import Typography from '@mui/material/Typography';
import { useState } from 'react';
import { pauseLabel } from '@/core/text';
import { surfaces } from '@/core/theme/app-theme';
import { openSheet, Sheet } from '@/core/ui';
import { defaultTargetDemoSettings, type TargetDemoDelay, type TargetDemoSettings } from '../../hardware/domain';

/**
 * The mode is part of the settings, so loading a preset switches mode and pauses together. Keys
 * match the values of the toggle buttons.
 */
const presets: Readonly<Record<'sequential' | 'exhibition', TargetDemoSettings>> = {
  sequential: defaultTargetDemoSettings,
  exhibition: {
    startDelayMs: 0,
    betweenRaisesMs: 100,
    allRaisedHoldMs: 1000,
    betweenLowersMs: 100,
    allLoweredHoldMs: 5000,
    mode: 'exhibition',
  },
};

interface Pause {
  /**
   * Names the field of the settings that the slider reads and writes, and serves as its React key
   * too.
   */
  readonly key: TargetDemoDelay;
  readonly testId: string;
  readonly title: string;
  readonly hint: string;
  /**
   * Upper end of the slider in milliseconds: 60,000 allows a full minute.
   */
  readonly most: number;
  /** The exhibition has holds of its own, and never moves two targets at once. */
  readonly inExhibition?: { readonly least: number };
}

/**
 * Sliders appear in this order, which follows one cycle from start to rest. An entry without
 * `inExhibition` is hidden in that mode, which leaves three of the five. `{ least: 0 }` is an
 * object and so truthy, which keeps the start delay visible although its minimum is zero.
 */
const pauses: readonly Pause[] = [
  {
    key: 'startDelayMs',
    testId: 'demo-start-delay',
    title: 'Перед стартом',
    hint: 'Пауза после запуска первого цикла',
    most: 10_000,
    inExhibition: { least: 0 },
  },
  {
    key: 'betweenRaisesMs',
    testId: 'demo-between-raises',
    title: 'Между подъёмами',
    hint: 'Сколько ждать перед следующей мишенью',
    most: 10_000,
    inExhibition: { least: 100 },
  },
  {
    key: 'allRaisedHoldMs',
    testId: 'demo-all-raised-hold',
    title: 'Все мишени подняты',
    hint: 'Сколько держать их перед опусканием',
    most: 60_000,
  },
  {
    key: 'betweenLowersMs',
    testId: 'demo-between-lowers',
    title: 'Между опусканиями',
    hint: 'Сколько ждать перед следующей мишенью',
    most: 10_000,
    inExhibition: { least: 100 },
  },
  {
    key: 'allLoweredHoldMs',
    testId: 'demo-all-lowered-hold',
    title: 'Перед новым циклом',
    hint: 'Пауза, когда все мишени опущены',
    most: 60_000,
  },
];

/**
 * The two support flags only choose which notice is shown, so settings can be saved ahead of a
 * firmware update. `demoRunning` is what locks the save button and the choice of mode.
 */
interface DemoSettingsQuestion {
  readonly initialSettings: TargetDemoSettings;
  readonly timingSupported: boolean;
  readonly exhibitionSupported: boolean;
  readonly demoRunning: boolean;
}

/** Gives the changed settings; nothing when the sheet was closed. */
export function showTargetDemoSettingsSheet(question: DemoSettingsQuestion): Promise<TargetDemoSettings | undefined> {
  // Saving closes the sheet with the settings as its result, so `onSave` and `close` are the same
  // function.
  return openSheet<TargetDemoSettings>((close) => <TargetDemoSettingsSheet {...question} onSave={close} />);
}

/**
 * Choosing a mode replaces all the settings, including pauses already adjusted. The group reports
 * null when the selected button is pressed again, and the `mode &&` check then keeps the edits.
 * Hidden pauses stay in the settings and are saved with the rest: in a freshly loaded exhibition
 * preset the holds remain 1000 and 5000 ms.
 */
function TargetDemoSettingsSheet(props: DemoSettingsQuestion & { onSave: (settings: TargetDemoSettings) => void }) {
  const { timingSupported, exhibitionSupported, demoRunning } = props;
  // The initial settings are read on the first render only; a later change of the prop does not
  // overwrite what the user has edited.
  const [settings, setSettings] = useState(props.initialSettings);
  const isExhibition = settings.mode === 'exhibition';
  return (
    <Sheet
      icon={<SettingsIcon color="primary" />}
      title="Настройки демо"
      subtitle="Только паузы сценария. Скорость задаётся в мишенях."
      maxHeight={0.88}
      footer={
        <Button
          data-testid="demo-settings-save"
          variant="contained"
          fullWidth
          disabled={demoRunning}
          onClick={() => props.onSave(settings)}
        >
          Сохранить
        </Button>
      }
    >
      <Stack spacing={2}>
        {!timingSupported && (
          <Alert severity="info">Настройки сохранятся. Для их применения обновите прошивку Target Hub.</Alert>
        )}
        <ToggleButtonGroup
          data-testid="demo-mode-selector"
          exclusive
          fullWidth
          disabled={demoRunning}
          value={isExhibition ? 'exhibition' : 'sequential'}
          onChange={(_, mode: keyof typeof presets | null) => mode && setSettings(presets[mode])}
        >
          <ToggleButton value="sequential">По очереди</ToggleButton>
          <ToggleButton value="exhibition">Выставка</ToggleButton>
        </ToggleButtonGroup>
        {isExhibition && (
          <Typography variant="body2" color="textSecondary">
            {exhibitionSupported
              ? 'Весь показ ≈ 2 минуты, включая интро и 5 с отдыха. Интро ≈ 18 с: все подняты, белая подсветка, затем опускание всех. Далее пять разных целей → все подняты → случайная подсветка по 1 с → опускание всех. В конце 5 с отдыха. Телефон можно отключить.'
              : 'Режим «Выставка» требует обновления Target Hub. Настройки можно сохранить заранее.'}
          </Typography>
        )}
        {pauses
          .filter(({ inExhibition }) => !isExhibition || inExhibition)
          .map((pause) => (
            <PauseSlider
              key={pause.key}
              pause={pause}
              least={isExhibition ? (pause.inExhibition?.least ?? 0) : 0}
              valueMs={settings[pause.key]}
              onChange={(ms) => setSettings({ ...settings, [pause.key]: ms })}
            />
          ))}
      </Stack>
    </Sheet>
  );
}

interface PauseSliderProps {
  readonly pause: Pause;
  /**
   * Lower end of the slider in milliseconds: 0 in sequential mode, the pause's own minimum in the
   * exhibition.
   */
  readonly least: number;
  readonly valueMs: number;
  readonly onChange: (ms: number) => void;
}

/**
 * Holds no state: the number, the thumb and the spoken value all come from `valueMs`. A slider
 * with a single value reports a single number, which is why the cast in `onChange` holds; a range
 * slider would report an array.
 */
function PauseSlider({ pause: { testId, title, hint, most }, least, valueMs, onChange }: PauseSliderProps) {
  // Keeps the thumb and the label within the slider's range: with a range of 100 to 10,000, a
  // value of 50 shows as 100 and 12,000 shows as 10,000. The clamp is for display, and the
  // settings change only when the slider is moved.
  const shown = Math.min(Math.max(valueMs, least), most);
  return (
    <Box data-testid={testId}>
      <Stack direction="row" spacing={1} sx={{ alignItems: 'center' }}>
        <Box sx={{ flex: 1, minWidth: 0 }}>
          <Typography sx={{ fontWeight: 700 }}>{title}</Typography>
          <Typography variant="caption" color="textSecondary">
            {hint}
          </Typography>
        </Box>
        <Typography
          sx={{
            minWidth: 58,
            px: 1,
            borderRadius: 1,
            textAlign: 'center',
            color: 'primary.main',
            bgcolor: surfaces.chosen,
          }}
        >
          {pauseLabel(shown)}
        </Typography>
      </Stack>
      <Box sx={{ px: 1.25 }}>
        <Slider
          aria-label={title}
          min={least}
          max={most}
          step={100}
          value={shown}
          getAriaValueText={pauseLabel}
          onChange={(_, value) => onChange(value as number)}
        />
      </Box>
    </Box>
  );
}
