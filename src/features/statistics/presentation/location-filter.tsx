/*
 * Shows which location the statistics cover and lets the user pick another from a sheet. The
 * choices are built from the controller on each render, and the same list serves the tile and the
 * sheet. A pick goes back to the controller through selectLocation; nothing is remembered here.
 * The tile cannot be pressed while statistics load or when there is nothing to choose between.
 */
import ApartmentIcon from '@mui/icons-material/Apartment';
import CheckCircleIcon from '@mui/icons-material/CheckCircle';
import ExpandMoreIcon from '@mui/icons-material/ExpandMore';
import LockIcon from '@mui/icons-material/LockOutlined';
import PlaceIcon from '@mui/icons-material/PlaceOutlined';
import RadioButtonUncheckedIcon from '@mui/icons-material/RadioButtonUnchecked';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import CircularProgress from '@mui/material/CircularProgress';
import Typography from '@mui/material/Typography';
import type { ReactElement } from 'react';
import { unawaited } from '@/core/log';
import { count, locationsWord } from '@/core/text';
import { colours, surfaces } from '@/core/theme/app-theme';
import { openSheet, Sheet } from '@/core/ui';
import type { RangeStatisticsController } from '../application/statistics-controller';
import { Caption, IconTile } from './pieces';

interface Choice {
  readonly testId: string;
  /**
   * Undefined stands for all locations together, which is also how the controller's
   * selectedLocationId is matched.
   */
  readonly id: string | undefined;
  readonly icon: ReactElement;
  readonly title: string;
  readonly subtitle: string;
}

function choicesOf({ availableLocations, canSelectAllLocations }: RangeStatisticsController): readonly Choice[] {
  const all: Choice = {
    testId: 'all',
    id: undefined,
    icon: <ApartmentIcon />,
    title: 'Все точки',
    subtitle: count(availableLocations.length, ...locationsWord),
  };
  // A blank address becomes an empty string after trimming, and both the tile and the option then
  // leave the second line out.
  const each = availableLocations.map(({ id, name, addressLine }) => ({
    ...{ testId: id, id, title: name, subtitle: addressLine.trim() },
    icon: <PlaceIcon />,
  }));
  return canSelectAllLocations ? [all, ...each] : each;
}

/** Names the location that is shown, and opens the choice of another one. */
export function LocationFilter({ statistics }: { readonly statistics: RangeStatisticsController }) {
  const choices = choicesOf(statistics);
  // With nothing selected this finds the entry for all locations, but only if that entry is
  // offered. Otherwise, or when the selected location is no longer in the list, nothing is found
  // and the title says that no location is chosen.
  const chosen = choices.find(({ id }) => id === statistics.selectedLocationId);
  const title = chosen?.title ?? 'Точка не выбрана';
  // The entry for all locations counts as a choice: one location alone locks the tile, but one
  // location plus that entry makes two and leaves it open.
  const isLocked = choices.length < 2;
  const isLoading = statistics.state === 'loading';
  return (
    <ButtonBase
      data-testid="statistics-location-filter"
      aria-label={`Фильтр статистики по точкам: ${title}`}
      disabled={isLocked || isLoading}
      onClick={() => unawaited(chooseLocation(statistics, choices), 'choose the location of the statistics')}
      sx={{ ...tile, minHeight: 64, '&:active': { filter: 'brightness(1.3)' } }}
    >
      <IconTile>
        <PlaceIcon />
      </IconTile>
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Caption>ТОЧКИ</Caption>
        <Typography data-testid="statistics-location-filter-value" noWrap sx={{ fontWeight: 700, lineHeight: 1.3 }}>
          {title}
        </Typography>
        {chosen?.subtitle && (
          <Typography variant="caption" component="div" color="textSecondary" noWrap>
            {chosen.subtitle}
          </Typography>
        )}
      </Box>
      <TileMark isLoading={isLoading} isLocked={isLocked} />
    </ButtonBase>
  );
}

function TileMark({ isLoading, isLocked }: { readonly isLoading: boolean; readonly isLocked: boolean }) {
  // Loading comes before the lock, so a tile that is both shows the spinner.
  if (isLoading) return <CircularProgress size={20} />;
  const Mark = isLocked ? LockIcon : ExpandMoreIcon;
  return <Mark sx={{ color: 'text.secondary' }} />;
}

/**
 * Shared by the tile and the options of the sheet. It is spread first in both, so what follows it,
 * such as the border colour of the present option, wins.
 */
const tile = {
  width: '100%',
  px: 1.5,
  py: 1,
  gap: 1.5,
  justifyContent: 'flex-start',
  textAlign: 'left',
  borderRadius: '16px',
  border: 1,
  borderColor: 'divider',
  bgcolor: 'background.paper',
} as const;

async function chooseLocation(statistics: RangeStatisticsController, choices: readonly Choice[]): Promise<void> {
  // Taken before the sheet opens, so the mark in the sheet and the comparison after it refer to
  // the same location.
  const present = statistics.selectedLocationId;
  const chosen = await openSheet<Choice>((close) => (
    <Sheet
      testId="statistics-location-sheet"
      title="Показать статистику"
      subtitle="Выбор здесь не меняет рабочую точку."
      maxHeight={0.76}
    >
      <Box sx={{ display: 'grid', gap: 1 }}>
        {choices.map((choice) => (
          <Option key={choice.testId} {...choice} isPresent={choice.id === present} choose={() => close(choice)} />
        ))}
      </Box>
    </Sheet>
  ));
  // The sheet hands back the whole choice and not just its id, because the id of all locations is
  // undefined and would look the same as no answer. Picking the location that is already shown
  // does not call the controller.
  if (chosen && chosen.id !== present) await statistics.selectLocation(chosen.id);
}

interface OptionProps extends Choice {
  readonly isPresent: boolean;
  readonly choose: () => void;
}

function Option({ testId, icon, title, subtitle, isPresent, choose }: OptionProps) {
  // The present option is marked by icon, colour and aria-current alike, so it can be told apart
  // without seeing the colour.
  const Mark = isPresent ? CheckCircleIcon : RadioButtonUncheckedIcon;
  const colour = isPresent ? 'primary.main' : 'text.secondary';
  return (
    <ButtonBase
      data-testid={`statistics-location-option-${testId}`}
      aria-current={isPresent}
      onClick={choose}
      sx={{
        ...tile,
        minHeight: 60,
        borderColor: isPresent ? colours.accent : 'divider',
        bgcolor: isPresent ? surfaces.chosen : surfaces.faint,
      }}
    >
      <Box sx={{ display: 'flex', color: colour }}>{icon}</Box>
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography noWrap sx={{ fontWeight: 700, color: isPresent ? 'primary.main' : 'text.primary' }}>
          {title}
        </Typography>
        {subtitle && (
          <Typography variant="caption" component="div" color="textSecondary" noWrap>
            {subtitle}
          </Typography>
        )}
      </Box>
      <Mark sx={{ color: colour }} />
    </ButtonBase>
  );
}
