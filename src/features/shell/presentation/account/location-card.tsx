/*
 * Draws one location as a card: the upper part selects it, with an edit button beside it where
 * editing is allowed, and the lower part shows its boards, its targets and the selection mark. The
 * card holds no state and decides nothing about access. A missing callback is what turns an action
 * off, and the parent leaves callbacks out while something else is under way. Selecting and
 * editing then stay visible but disabled, whereas the way to the boards becomes plain text.
 */
import CheckIcon from '@mui/icons-material/Check';
import EditIcon from '@mui/icons-material/Edit';
import LocationOnIcon from '@mui/icons-material/LocationOn';
import MemoryIcon from '@mui/icons-material/Memory';
import PlaceIcon from '@mui/icons-material/PlaceOutlined';
import TrackChangesIcon from '@mui/icons-material/TrackChanges';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import CircularProgress from '@mui/material/CircularProgress';
import IconButton from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import type { ReactElement } from 'react';
import { boardsWord, count } from '@/core/text';
import type { RangeLocation } from '@/features/workspace/domain';

interface LocationCardProps {
  readonly location: RangeLocation;
  /**
   * Spoken together with the name and not drawn, so that a screen reader can tell apart two
   * locations with the same name.
   */
  readonly place: string;
  readonly isSelected: boolean;
  /**
   * Matters only on the selected card, since the mark that shows it is drawn only there.
   */
  readonly isSwitching: boolean;
  readonly isSaving: boolean;
  /**
   * Decides whether the edit button exists at all. Whether it can be pressed depends on `onEdit`,
   * so a person with the right to edit sees it greyed out during a change.
   */
  readonly mayEdit: boolean;
  /** An action that is missing cannot be taken now. */
  readonly onSelect?: () => void;
  readonly onEdit?: () => void;
  readonly onOpenDevices?: () => void;
}

/**
 * The four names taken out are used here directly; the rest travels on in `props` to the name
 * button and the edit button.
 */
export function LocationCard({ location, isSelected, isSwitching, onOpenDevices, ...props }: LocationCardProps) {
  return (
    <Box
      data-testid={`location-card-${location.id}`}
      sx={{
        display: 'flex',
        flexDirection: 'column',
        borderRadius: 1,
        border: 1,
        borderColor: isSelected ? 'primary.main' : 'divider',
        bgcolor: 'background.paper',
      }}
    >
      <Box sx={{ display: 'flex', flex: 1 }}>
        <LocationName location={location} isSelected={isSelected} {...props} />
        {props.mayEdit && <EditButton id={location.id} isSaving={props.isSaving} onEdit={props.onEdit} />}
      </Box>
      <Box
        sx={{
          display: 'flex',
          flexWrap: 'wrap',
          alignItems: 'center',
          gap: 1,
          minHeight: 48,
          px: 1,
          borderTop: 1,
          borderColor: 'divider',
        }}
      >
        <DeviceMetric location={location} onOpen={onOpenDevices} />
        <Metric icon={<TrackChangesIcon />} label={`${location.targetCount} мишеней`} />
        {isSelected && <SelectionBadge isSwitching={isSwitching} />}
      </Box>
    </Box>
  );
}

/**
 * Taken from the card's own props, so the two cannot drift apart. The card spreads a few more
 * values into the name button, and the button does not read them.
 */
type LocationNameProps = Pick<LocationCardProps, 'location' | 'place' | 'isSelected' | 'onSelect'>;

/**
 * The whole upper part is one button. The pressed state and the description follow `isSelected`,
 * so a card that the console is still on its way to already counts as the current one for a screen
 * reader.
 */
function LocationName({ location: { id, name, addressLine }, place, isSelected, onSelect }: LocationNameProps) {
  return (
    <ButtonBase
      data-testid={`location-card-action-${id}`}
      disabled={!onSelect}
      onClick={onSelect}
      aria-label={`${name}, ${place}`}
      aria-description={isSelected ? 'Текущая рабочая точка' : 'Нажмите, чтобы выбрать'}
      aria-pressed={isSelected}
      sx={{
        flex: 1,
        minWidth: 0,
        p: 2,
        gap: 1.5,
        alignItems: 'flex-start',
        justifyContent: 'flex-start',
        textAlign: 'left',
        borderRadius: 1,
        '&:active': { bgcolor: 'action.selected' },
      }}
    >
      <LocationOnIcon sx={{ color: isSelected ? 'primary.main' : 'text.secondary' }} />
      <Box sx={{ minWidth: 0 }}>
        <Typography data-testid={`location-name-${id}`} sx={{ fontWeight: 700, ...twoLines }}>
          {name}
        </Typography>
        <Box sx={{ display: 'flex', gap: 0.5, mt: 0.5, color: 'text.secondary' }}>
          <PlaceIcon sx={{ fontSize: 16, mt: 0.25 }} />
          <Typography variant="body2" data-testid={`location-address-${id}`} sx={twoLines}>
            {addressLine || 'Адрес не указан'}
          </Typography>
        </Box>
      </Box>
    </ButtonBase>
  );
}

/**
 * Cuts text after two lines. The clamp works only together with the box display, the vertical
 * orientation and the hidden overflow, so none of them can go alone. A long word without spaces is
 * broken rather than left to widen the card. The constant may stand below its use, because it is
 * read only when a card is drawn.
 */
const twoLines = {
  display: '-webkit-box',
  WebkitBoxOrient: 'vertical',
  WebkitLineClamp: 2,
  overflow: 'hidden',
  overflowWrap: 'anywhere',
} as const;

/**
 * A disabled button sends no pointer events, so the tooltip hangs on the span around it and can
 * still explain the icon. The spinner takes the icon's place while this location is being saved;
 * it does not disable the button by itself, the missing `onEdit` does.
 */
function EditButton({ id, isSaving, onEdit }: { id: string; isSaving: boolean; onEdit?: () => void }) {
  const title = 'Изменить название и адрес';
  return (
    <Tooltip title={title}>
      <Box component="span" sx={{ p: 1 }}>
        <IconButton data-testid={`location-edit-${id}`} aria-label={title} disabled={!onEdit} onClick={onEdit}>
          {isSaving ? (
            <CircularProgress data-testid="location-edit-progress" size={20} color="inherit" />
          ) : (
            <EditIcon fontSize="small" />
          )}
        </IconButton>
      </Box>
    </Tooltip>
  );
}

function DeviceMetric({ location: { id, deviceCount }, onOpen }: { location: RangeLocation; onOpen?: () => void }) {
  // The word after the number follows the rules of Russian: a location with three boards reads "3
  // привода".
  const label = count(deviceCount, ...boardsWord);
  const metric = <Metric icon={<MemoryIcon />} label={label} />;
  // Without a callback the number is shown as plain text, not as a disabled button, so a person
  // without access is not offered anything.
  if (!onOpen) return metric;
  return (
    <ButtonBase
      data-testid={`location-devices-${id}`}
      aria-label={`${label}. Открыть привязанные привода`}
      onClick={onOpen}
      sx={{
        minWidth: 48,
        minHeight: 48,
        borderRadius: 1,
        color: 'primary.main',
        '&:active': { bgcolor: 'action.selected' },
      }}
    >
      {metric}
    </ButtonBase>
  );
}

/**
 * Sets the size of the icon through the parent's selector, so callers pass a bare icon and the
 * metrics look alike.
 */
function Metric({ icon, label }: { icon: ReactElement; label: string }) {
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.75, px: 1, '& svg': { fontSize: 18, opacity: 0.7 } }}>
      {icon}
      <Typography variant="body2">{label}</Typography>
    </Box>
  );
}

/**
 * The automatic left margin pushes the mark to the far end of the row. The spinner and its word
 * change together, so the card says it is being selected until the change is over.
 */
function SelectionBadge({ isSwitching }: { isSwitching: boolean }) {
  return (
    <Box
      sx={{
        ml: 'auto',
        mr: 1,
        display: 'flex',
        alignItems: 'center',
        gap: 0.5,
        color: 'primary.main',
        '& svg': { fontSize: 16 },
      }}
    >
      {isSwitching ? (
        <CircularProgress data-testid="location-selection-loading" size={14} color="inherit" />
      ) : (
        <CheckIcon />
      )}
      <Typography variant="caption" sx={{ fontWeight: 700 }}>
        {isSwitching ? 'ВЫБИРАЕМ' : 'ВЫБРАНА'}
      </Typography>
    </Box>
  );
}
