/*
 * Switches the front light, the background colour and the two indicators of a target. Each toggle
 * works out the complete wanted state from the last one read and passes it as a command to the run
 * callback. Nothing is changed locally, so a button shows its new state only when a new node
 * arrives through the props. A state that was never read is shown as unknown, not as off.
 */
import CheckIcon from '@mui/icons-material/Check';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import ButtonBase from '@mui/material/ButtonBase';
import FormControlLabel from '@mui/material/FormControlLabel';
import Stack from '@mui/material/Stack';
import Switch from '@mui/material/Switch';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import type { ReactNode } from 'react';
import { colours, surfaces } from '@/core/theme/app-theme';
import type { TestLeds } from '@/platform/hub-wire';
import type { TargetCommands } from '../../../hardware/application/operations/hub-targets';
import { type TargetIdentity, TargetLighting, type TargetNode } from '../../../hardware/domain';

/**
 * The swatch is only what the button looks like; red, green and blue are what is sent and
 * compared. Each preset needs its own triple, since two with the same one would appear selected
 * together.
 */
const presets = [
  { id: 'red', label: 'Красный фон', swatch: '#FF6868', red: 255, green: 0, blue: 0 },
  { id: 'green', label: 'Зелёный фон', swatch: '#B0F83A', red: 0, green: 255, blue: 0 },
  { id: 'blue', label: 'Синий фон', swatch: '#6B9FFF', red: 0, green: 0, blue: 255 },
  { id: 'white', label: 'Белый фон', swatch: '#FFFFFF', red: 255, green: 255, blue: 255 },
  { id: 'amber', label: 'Жёлтый фон', swatch: '#FFD569', red: 255, green: 255, blue: 0 },
  { id: 'purple', label: 'Фиолетовый фон', swatch: '#D48AFF', red: 255, green: 0, blue: 255 },
] as const;

interface TargetLightsProps {
  readonly node: TargetNode;
  readonly isLive: boolean;
  /**
   * Receives the work instead of a finished promise, so the caller decides whether and when the
   * command is started.
   */
  readonly run: (work: (commands: TargetCommands) => Promise<void>) => void;
}

/** A light whose state was never read counts as dark, so that switching one on leaves the others dark. */
export function TargetLights({ node, isLive, run }: TargetLightsProps) {
  const { lighting, identity } = node;
  const testId = `target-${identity.address}`;
  // Stands in for a missing reading, so that toggles have values to start from. That the reading
  // is missing is kept separately below, since this object alone looks like lights that are off.
  const shown = lighting ?? new TargetLighting({ front: 0, red: 0, green: 0, blue: 0 });
  const isKnown = lighting !== undefined;
  // The command carries all four channels, so the ones that are not being changed are filled in
  // from the shown state. With front 120 and a white background, switching the background off
  // sends front 120 and three zeros.
  const light = (changes: Partial<Pick<TargetLighting, 'front' | 'red' | 'green' | 'blue'>>) => {
    const { front, red, green, blue } = shown;
    const wanted = new TargetLighting({ front, red, green, blue, ...changes });
    run((commands) => commands.setLighting(identity.address, wanted));
  };
  return (
    <>
      <Lights title="Подсветка мишени">
        <ColourToggle
          testId={`${testId}-front-light`}
          label="Подсветка мишени"
          swatch="#FFFFFF"
          isSelected={shown.front !== 0}
          isKnown={isKnown}
          isEnabled={isLive}
          onToggle={() => light({ front: shown.front === 0 ? 255 : 0 })}
        />
      </Lights>
      <Lights title="Подсветка фона">
        {presets.map(({ id, label, swatch, red, green, blue }) => {
          // All three channels have to match exactly. A mixed colour such as 255, 128, 0 leaves
          // every preset unselected, and a tap on one then sets it instead of switching the
          // background off.
          const isSelected = shown.red === red && shown.green === green && shown.blue === blue;
          return (
            <ColourToggle
              key={id}
              testId={`${testId}-backlight-${id}`}
              label={label}
              swatch={swatch}
              isSelected={isSelected}
              isKnown={isKnown}
              isEnabled={isLive}
              onToggle={() => light(isSelected ? { red: 0, green: 0, blue: 0 } : { red, green, blue })}
            />
          );
        })}
      </Lights>
      <Indicators node={node} isLive={isLive} run={run} />
    </>
  );
}

function Lights({ title, testId, children }: { title: string; testId?: string; children: ReactNode }) {
  return (
    <Box data-testid={testId} sx={{ pt: 1, borderTop: 1, borderColor: 'divider' }}>
      <Typography variant="body2" color="textSecondary" component="h3">
        {title}
      </Typography>
      <Stack direction="row" useFlexGap spacing={0.5} sx={{ flexWrap: 'wrap', alignItems: 'center', mt: 0.5 }}>
        {children}
      </Stack>
    </Box>
  );
}

/**
 * The indicators follow the target's status, not its lighting, so they can be unknown while the
 * lights above are known, and the other way round.
 */
function Indicators({ node: { identity, status }, isLive, run }: TargetLightsProps) {
  const { address, statusIndicationEnabled } = identity;
  const testId = `target-${address}`;
  const hasSwitch = offersStatusIndication(identity);
  // Switching an indicator needs a live target and a status that was read, because the command
  // carries both indicators. Where the firmware has a switch for status indication, that must be
  // on too; older firmware has none, so its flag is ignored here.
  const isEnabled = isLive && status !== undefined && (!hasSwitch || statusIndicationEnabled);
  const isKnown = status !== undefined;
  // The defaults only keep the values defined while no status is there. The buttons are disabled
  // then, so these false values are not sent.
  const { greenLed: green = false, redLed: red = false, ledOverride = false } = status ?? {};
  // Takes both indicators and the override at once. Tapping green while red is lit sends the
  // override with both on, so red stays as it was. The automatic button sends only when an
  // override is active and passes the current values along.
  const set = (leds: TestLeds) => run((commands) => commands.setTestLeds(address, leds));
  return (
    <>
      <Lights title="Индикаторы" testId={`${testId}-indicators`}>
        <Tooltip title={hint('Автоматические индикаторы', isKnown)}>
          <span>
            <Button
              data-testid={`${testId}-led-auto`}
              aria-label="Автоматические индикаторы"
              aria-pressed={isKnown && !ledOverride}
              variant="outlined"
              color={isKnown && !ledOverride ? 'primary' : 'inherit'}
              disabled={!isEnabled}
              onClick={() => ledOverride && set({ override: false, green, red })}
              sx={{ minWidth: 68, px: 1, ...(isKnown && !ledOverride && { bgcolor: surfaces.chosen }) }}
            >
              Авто
            </Button>
          </span>
        </Tooltip>
        <ColourToggle
          testId={`${testId}-led-green`}
          label="Зелёный индикатор"
          swatch={colours.lime}
          isSelected={green}
          isKnown={isKnown}
          isEnabled={isEnabled}
          onToggle={() => set({ override: true, green: !green, red })}
        />
        <ColourToggle
          testId={`${testId}-led-red`}
          label="Красный индикатор"
          swatch={colours.error}
          isSelected={red}
          isKnown={isKnown}
          isEnabled={isEnabled}
          onToggle={() => set({ override: true, green, red: !red })}
        />
      </Lights>
      {hasSwitch && (
        <FormControlLabel
          labelPlacement="start"
          control={
            <Switch
              data-testid={`${testId}-status-indication`}
              checked={statusIndicationEnabled}
              disabled={!isLive || !isKnown}
              onChange={(_, isOn) => run((commands) => commands.setStatusIndicationEnabled(address, isOn))}
            />
          }
          label={
            <>
              Световая индикация платы
              <Typography variant="caption" component="div" color="textSecondary">
                Зелёный и красный индикаторы
              </Typography>
            </>
          }
          sx={{ mx: 0, minHeight: 48, justifyContent: 'space-between' }}
        />
      )}
      {!isKnown && (
        <Typography variant="body2" color="textSecondary">
          Состояние индикаторов неизвестно
        </Typography>
      )}
    </>
  );
}

/** From 1.16.15 on; older firmware says nothing meaningful about it. */
function offersStatusIndication({ firmwareMajor, firmwareMinor, firmwarePatch }: TargetIdentity): boolean {
  // The major version decides alone unless it is 1: 2.0.0 has the switch although its minor
  // version is below 16, and 0.20.0 has none.
  if (firmwareMajor !== 1) return firmwareMajor > 1;
  // The patch counts only within minor version 16, so 1.16.14 is too old, while 1.16.15 and 1.17.0
  // are not.
  return firmwareMinor > 16 || (firmwareMinor === 16 && firmwarePatch >= 15);
}

/**
 * Serves as tooltip and as accessible name, so an unknown state is also told to those who cannot
 * see the button.
 */
function hint(label: string, isKnown: boolean): string {
  return isKnown ? label : `${label} · состояние неизвестно`;
}

interface ColourToggleProps {
  readonly testId: string;
  readonly label: string;
  readonly swatch: string;
  readonly isSelected: boolean;
  /**
   * Whether the state was read at all. It changes how the button looks and is announced, but does
   * not disable it; that is left to isEnabled.
   */
  readonly isKnown: boolean;
  readonly isEnabled: boolean;
  readonly onToggle: () => void;
}

function ColourToggle({ testId, label, swatch, isKnown, isEnabled, onToggle, ...props }: ColourToggleProps) {
  const isSelected = isKnown && props.isSelected;
  // A disabled button fires no pointer events, so the tooltip is attached to the span around it
  // and still explains the button.
  return (
    <Tooltip title={hint(label, isKnown)}>
      <span>
        <ButtonBase
          data-testid={testId}
          aria-label={hint(label, isKnown)}
          aria-pressed={isKnown ? isSelected : undefined}
          disabled={!isEnabled}
          onClick={onToggle}
          sx={{ width: 48, height: 48, borderRadius: '50%', opacity: isEnabled ? 1 : 0.4 }}
        >
          <Box
            sx={{
              width: 36,
              height: 36,
              display: 'grid',
              placeItems: 'center',
              borderRadius: '50%',
              color: '#000',
              bgcolor: swatch,
              outline: isSelected ? `2px solid ${colours.accent}` : `1px solid ${colours.line}`,
              outlineOffset: 3,
            }}
          >
            {isSelected && <CheckIcon fontSize="small" />}
          </Box>
        </ButtonBase>
      </span>
    </Tooltip>
  );
}
