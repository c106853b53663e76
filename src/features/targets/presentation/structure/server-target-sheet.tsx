/*
 * Draws the sheet through which an operator commands one target, handing each choice to a
 * callback. The sheet looks the target up again and asks anew for a reason to refuse on each
 * render, and the watched source triggers those renders, so it follows changes while it is open. A
 * refusal disables the menu button and shows as a notice below the tile. Picking a command closes
 * the menu and calls back at once, except for the background colour: that opens a second sheet of
 * swatches first and calls back only if one is picked.
 */
import SyncIcon from '@mui/icons-material/Autorenew';
import ErrorIcon from '@mui/icons-material/ErrorOutlined';
import HelpIcon from '@mui/icons-material/HelpOutlined';
import LoweredIcon from '@mui/icons-material/KeyboardDoubleArrowDown';
import RaisedIcon from '@mui/icons-material/KeyboardDoubleArrowUp';
import MoreIcon from '@mui/icons-material/MoreVert';
import Alert from '@mui/material/Alert';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import IconButton from '@mui/material/IconButton';
import Menu from '@mui/material/Menu';
import MenuItem from '@mui/material/MenuItem';
import Stack from '@mui/material/Stack';
import type { SvgIconProps } from '@mui/material/SvgIcon';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { type ComponentType, useState } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier, type Watchable } from '@/core/state';
import { colours } from '@/core/theme/app-theme';
import { DialogFrame, openSheet, Sheet, useLayer } from '@/core/ui';
import type { RangeTarget, TargetCommandType, TargetMechanicalState } from '@/features/range/domain';
import type { StructurePlace } from '../../domain/structure-binding';

/** In the order of the menu. */
export const targetCommandLabels: Readonly<Record<TargetCommandType, string>> = {
  raise: 'Поднять',
  lower: 'Опустить',
  targetLightOn: 'Включить свет мишени',
  targetLightOff: 'Выключить свет мишени',
  backgroundRgb: 'Цвет RGB-фона',
  sensorEnable: 'Включить датчик',
  sensorDisable: 'Выключить датчик',
  resetHitSensor: 'Сбросить датчик попадания',
};

/**
 * Each tuple holds the icon, its colour and the word for the status line, in the order in which
 * TargetTile takes it apart. The Record type demands an entry for each mechanical state, so the
 * lookup there needs no fallback.
 */
const states: Readonly<Record<TargetMechanicalState, readonly [ComponentType<SvgIconProps>, string, string]>> = {
  raised: [RaisedIcon, colours.lime, 'поднята'],
  lowered: [LoweredIcon, 'rgba(255, 255, 255, 0.54)', 'опущена'],
  moving: [SyncIcon, colours.accent, 'движется'],
  unknown: [HelpIcon, 'rgba(255, 255, 255, 0.38)', 'состояние неизвестно'],
  error: [ErrorIcon, colours.red, 'ошибка механики'],
};

/**
 * The colour accompanies backgroundRgb only; TargetTile sends the other commands without it.
 */
type SendTargetCommand = (type: TargetCommandType, colour?: string) => void;

interface ServerTargetSheetProps {
  /** As the server has it now. */
  readonly findPlace: () => StructurePlace | undefined;
  /** The target, rights and the state of the queue may change while the sheet is open. */
  readonly source: Watchable;
  /** Why the target takes no commands, for the operator; nothing when it does. */
  readonly refusal: () => string | undefined;
  readonly onCommand: SendTargetCommand;
}

/** A target that the hub does not reach from here: the server passes its commands on. */
export function ServerTargetSheet({ findPlace, source, refusal, onCommand }: ServerTargetSheetProps) {
  // findPlace and refusal are plain functions that read state React does not track. This
  // subscription is what runs them again; without it the sheet would go on showing the target and
  // the refusal of its first render.
  useNotifier(source);
  const place = findPlace();
  // Only undefined enables the commands. An empty string would disable the button and yet show no
  // notice, so a refusal has to carry words.
  const reason = refusal();
  // The target can disappear from the structure while the sheet is open, so this is checked on
  // each render and not only on opening.
  if (!place) {
    return (
      <Sheet testId="server-target-sheet" title="Мишень">
        <Typography>Этой мишени больше нет в структуре.</Typography>
      </Sheet>
    );
  }
  const { cabinet, shelf, target } = place;
  return (
    <Sheet
      testId="server-target-sheet"
      title={target.displayName}
      subtitle={`Шкаф ${cabinet.cabinetNumber}, полка ${shelf.shelfNumber}`}
    >
      <Stack spacing={1.5}>
        <TargetTile target={target} isEnabled={reason === undefined} onCommand={onCommand} />
        {reason && <Alert severity="info">{reason}</Alert>}
      </Stack>
    </Sheet>
  );
}

interface TargetTileProps {
  readonly target: RangeTarget;
  readonly isEnabled: boolean;
  readonly onCommand: SendTargetCommand;
}

function TargetTile({ target, isEnabled, onCommand }: TargetTileProps) {
  // The menu is placed one step above the layer of the sheet it belongs to, so that it does not
  // open behind it.
  const layer = useLayer();
  // Serves both as the element the menu hangs from and as its open flag: null means closed.
  const [anchor, setAnchor] = useState<HTMLElement | null>(null);
  const [Icon, colour, state] = states[target.mechanicalState];
  const onOff = (flag: boolean) => (flag ? 'вкл.' : 'выкл.');
  const hint = isEnabled ? 'Команды мишени' : 'Мишень недоступна для команд';
  // The menu is closed before anything is awaited; otherwise it would stay open while the colour
  // is being chosen.
  const choose = async (type: TargetCommandType) => {
    setAnchor(null);
    if (type !== 'backgroundRgb') return onCommand(type);
    const chosen = await chooseColour(target.backgroundRgb);
    // Leaving the swatches without a choice gives undefined, and then no command goes out. Black
    // passes this check, since '#000000' is a non-empty string.
    if (chosen) onCommand(type, chosen);
  };
  return (
    <Stack data-testid={`target-${target.id}`} direction="row" spacing={1.5} sx={{ alignItems: 'center' }}>
      <Icon sx={{ fontSize: 18, color: colour }} />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography sx={{ fontWeight: 700 }}>{target.displayName}</Typography>
        <Typography variant="body2" color="textSecondary" noWrap>
          {`${state} • свет ${onOff(target.targetLightOn)} • датчик ${onOff(target.sensorEnabled)}`}
        </Typography>
      </Box>
      <Tooltip title={hint}>
        <span>
          <IconButton aria-label={hint} disabled={!isEnabled} onClick={({ currentTarget }) => setAnchor(currentTarget)}>
            <MoreIcon />
          </IconButton>
        </span>
      </Tooltip>
      <Menu open={anchor !== null} anchorEl={anchor} onClose={() => setAnchor(null)} sx={{ zIndex: layer + 1 }}>
        {(Object.keys(targetCommandLabels) as TargetCommandType[]).map((type) => (
          <MenuItem key={type} sx={{ minHeight: 48 }} onClick={() => unawaited(choose(type), 'send a target command')}>
            {targetCommandLabels[type]}
          </MenuItem>
        ))}
      </Menu>
    </Stack>
  );
}

/**
 * The hex string is at once the React key, the value sent and what is compared with the present
 * colour. Entries must therefore differ, and the comparison is exact: a present colour of
 * '#ff0000' would not mark the red swatch.
 */
const swatches: readonly (readonly [colour: string, name: string])[] = [
  ['#FF0000', 'Красный'],
  ['#00FF00', 'Зелёный'],
  ['#0000FF', 'Синий'],
  ['#FFFFFF', 'Белый'],
  ['#FF9D00', 'Оранжевый'],
  ['#000000', 'Чёрный'],
];

/**
 * Resolves with the colour given to close when a swatch is tapped, which also ends the sheet;
 * there is no separate button to confirm. The swatch equal to the present colour gets the thick
 * border, and tapping it sends that colour again.
 */
function chooseColour(present: string): Promise<string | undefined> {
  return openSheet<string>((close) => (
    <DialogFrame title="RGB-фон" actions={null}>
      <Stack direction="row" useFlexGap spacing={1.25} sx={{ flexWrap: 'wrap', justifyContent: 'center', py: 1 }}>
        {swatches.map(([colour, name]) => (
          <ButtonBase
            key={colour}
            aria-label={name}
            aria-pressed={colour === present}
            onClick={() => close(colour)}
            sx={{
              width: 48,
              height: 48,
              borderRadius: '50%',
              bgcolor: colour,
              border: colour === present ? `3px solid ${colours.accent}` : '1px solid rgba(255, 255, 255, 0.38)',
            }}
          />
        ))}
      </Stack>
    </DialogFrame>
  ));
}
