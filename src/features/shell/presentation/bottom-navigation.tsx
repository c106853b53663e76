/*
 * Draws the bar at the bottom of the main screen as a list of tabs. It keeps no state: the caller
 * passes the selected index and gets the tapped index back through `onSelect`, also when that tab
 * is already selected. The order of `destinations` therefore gives both the places on screen and
 * the meaning of the index.
 */
import type { SvgIconComponent } from '@mui/icons-material';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import { alpha } from '@mui/material/styles';
import Typography from '@mui/material/Typography';
import { colours, textUpTo } from '@/core/theme/app-theme';

export interface RangeNavigationDestination {
  /**
   * Also serves as the React key, so labels must differ within one bar.
   */
  readonly label: string;
  readonly icon: SvgIconComponent;
  readonly selectedIcon: SvgIconComponent;
}

interface RangeBottomNavigationProps {
  readonly destinations: readonly RangeNavigationDestination[];
  /**
   * Position in `destinations`, counted from 0. An index outside the list leaves every item
   * unselected.
   */
  readonly selected: number;
  readonly onSelect: (index: number) => void;
}

export function RangeBottomNavigation({ destinations, selected, onSelect }: RangeBottomNavigationProps) {
  return (
    <Box
      role="tablist"
      aria-label="Основная навигация"
      sx={{
        flex: 'none',
        display: 'flex',
        borderTop: 1,
        borderColor: 'divider',
        pb: 'env(safe-area-inset-bottom)',
      }}
    >
      {destinations.map((destination, index) => (
        <NavigationItem
          key={destination.label}
          {...destination}
          spokenLabel={`${destination.label}, ${index + 1} из ${destinations.length}`}
          isSelected={index === selected}
          onSelect={() => onSelect(index)}
        />
      ))}
    </Box>
  );
}

interface NavigationItemProps extends RangeNavigationDestination {
  /**
   * Adds the position to the label, counted from 1: index 2 of four gives 'Статистика, 3 из 4'.
   */
  readonly spokenLabel: string;
  readonly isSelected: boolean;
  readonly onSelect: () => void;
}

/**
 * The rest object collects the two icons and whatever else a destination carries, such as the
 * shell's `tab`, so none of it ends up as an attribute on the button.
 */
function NavigationItem({ label, spokenLabel, isSelected, onSelect, ...icons }: NavigationItemProps) {
  const Icon = isSelected ? icons.selectedIcon : icons.icon;
  return (
    <ButtonBase
      role="tab"
      aria-selected={isSelected}
      aria-label={spokenLabel}
      onClick={onSelect}
      sx={{
        flex: 1,
        minWidth: 0,
        minHeight: 68,
        flexDirection: 'column',
        gap: 0.25,
        px: 0.5,
        color: isSelected ? 'primary.main' : 'text.secondary',
        '&:active': { filter: 'brightness(1.4)' },
      }}
    >
      <Box
        sx={{
          display: 'flex',
          px: 2.25,
          py: 0.5,
          borderRadius: 4,
          bgcolor: isSelected ? alpha(colours.accent, 0.16) : 'transparent',
          transition: 'background-color 180ms',
        }}
      >
        <Icon />
      </Box>
      <Typography
        variant="caption"
        sx={{ fontSize: textUpTo(12, 1.1), lineHeight: 1.2, fontWeight: isSelected ? 700 : 400 }}
      >
        {label}
      </Typography>
    </ButtonBase>
  );
}
