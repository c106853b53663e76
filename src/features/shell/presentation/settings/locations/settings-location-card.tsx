/*
 * Draws one location as a card: its details above, and below them either a mark that it is the
 * current one or a button that makes it so. The card keeps no state; the flags and callbacks come
 * from the list and are spread on to the small action components. Rights decide whether the edit
 * button is there, while the shared `isFree` flag decides whether the buttons can be pressed. The
 * row of equipment chips is also used for the totals above the list.
 */
import ArrowForwardIcon from '@mui/icons-material/ArrowForward';
import CheckCircleIcon from '@mui/icons-material/CheckCircle';
import EditIcon from '@mui/icons-material/Edit';
import LocationOnIcon from '@mui/icons-material/LocationOn';
import LocationOnOutlinedIcon from '@mui/icons-material/LocationOnOutlined';
import LockIcon from '@mui/icons-material/Lock';
import MemoryIcon from '@mui/icons-material/Memory';
import PlaceIcon from '@mui/icons-material/Place';
import ScheduleIcon from '@mui/icons-material/Schedule';
import SwapHorizIcon from '@mui/icons-material/SwapHoriz';
import TrackChangesIcon from '@mui/icons-material/TrackChanges';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Chip from '@mui/material/Chip';
import CircularProgress from '@mui/material/CircularProgress';
import IconButton from '@mui/material/IconButton';
import Stack from '@mui/material/Stack';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import type { ReactElement, ReactNode } from 'react';
import { boardsWord, count, targetsWord } from '@/core/text';
import type { RangeLocation } from '@/features/workspace/domain';

interface SettingsLocationCardProps {
  /**
   * `isSelecting` and `isSaving` speak of this location, but `isFree` is the same for the whole
   * list, so a change to one card locks the others as well.
   */
  readonly location: RangeLocation;
  readonly place: string;
  readonly isCurrent: boolean;
  readonly isSelecting: boolean;
  readonly isSaving: boolean;
  readonly canEdit: boolean;
  /** Nothing else is being changed, and the server is there. */
  readonly isFree: boolean;
  /**
   * Called without arguments: the list has already bound the location to both callbacks.
   */
  readonly onSelect: () => void;
  readonly onEdit: () => void;
}

/**
 * What is left in `props` is what the action components need, plus `canEdit`, which is read here.
 */
export function SettingsLocationCard({ location, place, isCurrent, ...props }: SettingsLocationCardProps) {
  const { id, name, addressLine, timezone, deviceCount, targetCount } = location;
  // Has to begin with a capital letter, as JSX takes a lower-case name for an HTML tag.
  const Pin = isCurrent ? LocationOnIcon : LocationOnOutlinedIcon;
  // The label joins name and place, such as "Зал, точка 2 из 3", which tells apart two locations
  // of the same name. The address falls back with `||`, so an empty line counts as missing, too.
  return (
    <Box
      component="article"
      data-testid={`settings-location-card-${id}`}
      aria-label={`${name}, ${place}`}
      aria-current={isCurrent}
      aria-description={isCurrent ? 'Текущая рабочая точка' : 'Можно сделать текущей'}
      sx={{
        border: 1,
        borderColor: isCurrent ? 'primary.main' : 'divider',
        borderRadius: 1,
        bgcolor: 'background.paper',
      }}
    >
      <Box sx={{ display: 'flex', gap: 1.5, p: 2, pr: 1 }}>
        <Pin color="primary" />
        <Box sx={{ flex: 1, minWidth: 0, overflowWrap: 'anywhere' }}>
          <Typography data-testid={`settings-location-name-${id}`} sx={{ fontWeight: 700 }}>
            {name}
          </Typography>
          {isCurrent && (
            <Typography variant="caption" color="success" data-testid={`settings-location-badge-${id}`}>
              ТЕКУЩАЯ
            </Typography>
          )}
          <Line icon={<PlaceIcon />}>
            <span data-testid={`settings-location-address-${id}`}>{addressLine || 'Адрес не указан'}</span>
          </Line>
          <Equipment boards={deviceCount} targets={targetCount} />
          <Line icon={<ScheduleIcon />}>Часовой пояс: {timezone}</Line>
        </Box>
        {props.canEdit && <EditButton id={id} {...props} />}
      </Box>
      <Box sx={{ borderTop: 1, borderColor: 'divider' }}>
        {isCurrent ? <CurrentStrip id={id} /> : <SelectButton id={id} {...props} />}
      </Box>
    </Box>
  );
}

/**
 * Sizes the icon from outside through the svg selector, so callers pass a plain icon and all lines
 * look alike.
 */
function Line({ icon, children }: { icon: ReactElement; children: ReactNode }) {
  return (
    <Box sx={{ display: 'flex', gap: 0.75, color: 'text.secondary', '& svg': { fontSize: 16, mt: 0.25 } }}>
      {icon}
      <Typography variant="body2">{children}</Typography>
    </Box>
  );
}

interface EquipmentProps {
  readonly boards: number;
  readonly targets: number;
  /** Stands before them. */
  readonly children?: ReactNode;
}

/**
 * Takes ready numbers, so a card can pass those of one location and the summary its sums. The
 * summary also passes its chip with the number of locations as a child.
 */
export function Equipment({ boards, targets, children }: EquipmentProps) {
  // With `useFlexGap` the spacing is a real CSS gap and also holds between wrapped rows; Stack's
  // default margins do not handle wrapping well.
  return (
    <Stack direction="row" useFlexGap spacing={1} sx={{ flexWrap: 'wrap', my: 1 }}>
      {children}
      <Chip size="small" icon={<MemoryIcon />} label={count(boards, ...boardsWord)} />
      <Chip size="small" icon={<TrackChangesIcon />} label={count(targets, ...targetsWord)} />
    </Stack>
  );
}

/**
 * Picked from the card's props, so the types cannot drift apart. The spread also hands over
 * `canEdit`, which TypeScript accepts, as it does not check a spread for extra props.
 */
type ActionProps = Pick<SettingsLocationCardProps, 'isSelecting' | 'isSaving' | 'isFree' | 'onSelect' | 'onEdit'> & {
  readonly id: string;
};

/**
 * `isSaving` only swaps the pencil for a ring. The lock comes from `isFree`, which the list turns
 * off while any location is being updated.
 */
function EditButton({ id, isSaving, isFree, onEdit }: ActionProps) {
  return (
    <Tooltip title="Изменить точку">
      <span>
        <IconButton
          data-testid={`settings-location-edit-${id}`}
          aria-label="Изменить точку"
          disabled={!isFree}
          onClick={onEdit}
        >
          {isSaving ? <CircularProgress size={20} color="inherit" /> : <EditIcon fontSize="small" />}
        </IconButton>
      </span>
    </Tooltip>
  );
}

/**
 * Has the same least height as the button it replaces, so cards keep their height when another
 * location becomes current.
 */
function CurrentStrip({ id }: { id: string }) {
  return (
    <Box
      data-testid={`settings-location-current-${id}`}
      sx={{ display: 'flex', alignItems: 'center', gap: 1, minHeight: 48, px: 2, py: 1, color: 'success.main' }}
    >
      <CheckCircleIcon fontSize="small" />
      <Typography variant="body2">Приложение работает с этой точкой</Typography>
    </Box>
  );
}

function SelectButton({ id, isSelecting, isFree, onSelect }: ActionProps) {
  // Its test id carries no location id: the list has a single pending id, so one ring at most is
  // shown.
  const ring = <CircularProgress data-testid="settings-location-selection-progress" size={18} color="inherit" />;
  // The order of the icon cases matters. During a switch `isFree` is false for every card, so the
  // ring has to be tested first or the chosen card would show a lock like the others. The
  // automatic margin pushes the arrow to the far edge.
  return (
    <Button
      data-testid={`settings-location-select-${id}`}
      fullWidth
      disabled={!isFree}
      onClick={onSelect}
      startIcon={isSelecting ? ring : isFree ? <SwapHorizIcon /> : <LockIcon />}
      endIcon={<ArrowForwardIcon />}
      sx={{ minHeight: 48, px: 2, justifyContent: 'flex-start', '& .MuiButton-endIcon': { ml: 'auto' } }}
    >
      {isSelecting ? 'Выбираем…' : 'Сделать текущей'}
    </Button>
  );
}
