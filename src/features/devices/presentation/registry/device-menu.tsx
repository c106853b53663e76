/*
 * Opens a menu at the pressed button and resolves to the chosen action, or to undefined when the
 * menu is closed without one. The close function from openSheet serves as onChoose, so one pick
 * both ends the menu and settles the promise.
 */
import HistoryIcon from '@mui/icons-material/History';
import LinkOffIcon from '@mui/icons-material/LinkOff';
import ListItemIcon from '@mui/material/ListItemIcon';
import Menu from '@mui/material/Menu';
import MenuItem from '@mui/material/MenuItem';
import { colours } from '@/core/theme/app-theme';
import { openSheet, useLayer, useOverlay } from '@/core/ui';
import type { RangeDeviceRecord } from '@/features/range/domain';

type DeviceMenuAction = 'history' | 'detach';

/** Asks what to do with a board, beside the button that was pressed. */
export function chooseDeviceAction(
  button: HTMLElement,
  { bindingState }: RangeDeviceRecord,
): Promise<DeviceMenuAction | undefined> {
  // Detaching is offered only for a bound record; in other binding states the history is the sole
  // entry.
  return openSheet<DeviceMenuAction>((close) => (
    <DeviceMenu button={button} mayDetach={bindingState === 'bound'} onChoose={close} />
  ));
}

interface DeviceMenuProps {
  readonly button: HTMLElement;
  readonly mayDetach: boolean;
  readonly onChoose: (action: DeviceMenuAction) => void;
}

function DeviceMenu({ button, mayDetach, onChoose }: DeviceMenuProps) {
  // The overlay owns the open state: once it is closing, the menu gets open as false and can play
  // its way out.
  const overlay = useOverlay();
  // Puts the menu at the height of its overlay instead of MUI's default z-index.
  const layer = useLayer();
  return (
    <Menu
      anchorEl={button}
      open={!overlay?.closing}
      onClose={() => overlay?.close()}
      sx={{ zIndex: layer }}
      slotProps={{ paper: { sx: { border: 1, borderColor: 'divider', bgcolor: colours.raised } } }}
    >
      <MenuItem onClick={() => onChoose('history')} sx={{ minHeight: 48 }}>
        <ListItemIcon>
          <HistoryIcon />
        </ListItemIcon>
        История владения
      </MenuItem>
      {mayDetach && (
        <MenuItem onClick={() => onChoose('detach')} sx={{ minHeight: 48 }}>
          <ListItemIcon>
            <LinkOffIcon />
          </ListItemIcon>
          Отвязать от этой точки
        </MenuItem>
      )}
    </Menu>
  );
}
