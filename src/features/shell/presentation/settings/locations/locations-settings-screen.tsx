/*
 * Draws the page where a person chooses the working location, adds locations and edits their
 * details. The workspace controller holds the list and the marks of running changes; the page adds
 * its own mark for creating. Two flags derived from these lock the controls: one says that nothing
 * is being changed, the other that the workspace is ready as well. Creating and editing both go
 * through LocationDialog in a sheet, whose save calls back into the functions here, and results
 * are told in a snack.
 */
import AddLocationIcon from '@mui/icons-material/AddLocationAlt';
import CheckCircleIcon from '@mui/icons-material/CheckCircle';
import CloudOffIcon from '@mui/icons-material/CloudOff';
import LocationOffIcon from '@mui/icons-material/LocationOff';
import LocationOnIcon from '@mui/icons-material/LocationOn';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Chip from '@mui/material/Chip';
import CircularProgress from '@mui/material/CircularProgress';
import IconButton from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { useState } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { count, locationsWord } from '@/core/text';
import { EmptyCard, ErrorCard, openSheet, operatorText, Page, PullToRefresh, showSnack, useAlive } from '@/core/ui';
import type { RangeWorkspaceController } from '@/features/workspace/application/workspace-controller';
import type { RangeLocation } from '@/features/workspace/domain';
import { useFreshLocation } from '../../account/fresh-location';
import { useLocationSwitch } from '../../account/location-switch';
import { type LocationDetails, LocationDialog } from './location-dialog';
import { Equipment, SettingsLocationCard } from './settings-location-card';

/** The locations of the organisation: which one the console works for, their details, and new ones. */
export function RangeLocationsSettingsScreen({ workspace }: { workspace: RangeWorkspaceController }) {
  // `current` may be missing; then no card is marked and the summary leaves out its "Сейчас" line.
  const { locations, location: current, state, canManageLocations } = useNotifier(workspace);
  const alive = useAlive();
  const { pendingId, changeLocation } = useLocationSwitch(workspace);
  // Stays true through both steps, creating and selecting, so the controls do not unlock between
  // them.
  const [isCreating, setCreating] = useState(false);
  // Covers the three changes that can run: a creation started here, a switch of the working
  // location, and an update of some location's details.
  const isIdle = !isCreating && !workspace.isChangingLocation && workspace.updatingLocationId === undefined;
  // Changes need a ready workspace, while a reload needs only an idle one. Offline with nothing
  // running, `isIdle` is true and `isFree` false: the retry button works and the cards are locked.
  const isFree = isIdle && state === 'ready';

  // Shared by the pull gesture and the retry button. The gesture is not disabled during a change,
  // so the test has to stand here; such a pull ends without loading anything.
  const refresh = async () => {
    if (isIdle) await workspace.retry();
  };
  // The snack appears only if the switch reports success.
  const select = async (location: RangeLocation) => {
    if (await changeLocation(location)) showSnack(`Теперь работаем с точкой «${location.name}».`);
  };
  // Passed to the dialog as its `onSave`. A failed creation rejects this promise, and the dialog's
  // `errorText` words it; a failed selection does not, as it comes back as an ordinary message.
  const create = async (details: LocationDetails) => {
    setCreating(true);
    try {
      showSnack(await createAndSelect(workspace, details));
    } finally {
      // The page may have been closed while the request ran, so the mark is cleared only if it is
      // still there.
      if (alive()) setCreating(false);
    }
  };
  // If the organisation or its zone is missing, undefined reaches the dialog and its default, the
  // tablet's zone, applies.
  const add = () =>
    void openSheet(() => (
      <LocationDialog
        usualTimezone={workspace.organization?.timezone}
        onSave={create}
        errorText={(error) => operatorText(error, 'Не удалось создать точку. Попробуйте ещё раз.')}
      />
    ));
  // A person without the right to manage locations gets no add button at all; one with it sees the
  // button disabled while the page is not free. Trouble is given `!isIdle` and not `!isFree`,
  // because retrying must be possible exactly when the workspace is not ready.
  return (
    <Page title="Точки" actions={canManageLocations && <AddButton isBusy={isCreating} isFree={isFree} onAdd={add} />}>
      <PullToRefresh testId="settings-locations-list" onRefresh={refresh}>
        <Box sx={{ maxWidth: 640, mx: 'auto', p: 2, display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 1.5 }}>
          <Trouble workspace={workspace} isBusy={!isIdle} onRetry={() => unawaited(refresh(), 'load the locations')} />
          <Overview locations={locations} current={current} />
          <Box sx={{ display: 'flex', justifyContent: 'space-between' }}>
            <Typography component="h2" sx={{ fontWeight: 700 }}>
              ДОСТУПНЫЕ ТОЧКИ
            </Typography>
            <Typography data-testid="settings-location-count">{locations.length}</Typography>
          </Box>
          <Typography variant="body2" color="textSecondary">
            {locations.length > 1
              ? 'Выберите точку, с которой сейчас работает приложение.'
              : 'Здесь хранятся адрес и состав оборудования точки.'}
          </Typography>
          {locations.length === 0 && <NoLocations onAdd={canManageLocations ? add : undefined} isFree={isFree} />}
          {locations.map((location, index) => (
            <SettingsLocationCard
              key={location.id}
              location={location}
              place={`точка ${index + 1} из ${locations.length}`}
              isCurrent={location.id === current?.id}
              isSelecting={location.id === pendingId}
              isSaving={workspace.isUpdatingLocation(location.id)}
              canEdit={workspace.canEditLocation(location.id)}
              isFree={isFree}
              onSelect={() => unawaited(select(location), 'change the location')}
              onEdit={() => editLocation(workspace, location)}
            />
          ))}
        </Box>
      </PullToRefresh>
    </Page>
  );
}

/** A location that cannot be entered now is there all the same. */
async function createAndSelect(workspace: RangeWorkspaceController, details: LocationDetails): Promise<string> {
  // Outside the try on purpose of the result: a failure here means there is no location to report,
  // so it goes on to the caller. The id and name are taken from the reply, not from the typed
  // details.
  const { id, name } = await workspace.createLocationWithoutSelecting(details);
  try {
    // From here on the location exists. Letting this failure through would show the creation as
    // failed and invite a second attempt, which could make a duplicate.
    await workspace.selectLocation(id);
    return `Точка «${name}» создана и выбрана.`;
  } catch (error) {
    // The empty fallback tells whether the error has words for the person. With a reason the
    // message ends in it; without one the person is sent to the list to choose the location there.
    const reason = operatorText(error, '');
    return reason
      ? `Точка «${name}» создана, но не выбрана: ${reason}`
      : `Точка «${name}» создана. Выберите её в списке, чтобы начать работу.`;
  }
}

/**
 * Opens a component of its own and not the dialog directly, so that the hook reading the location
 * runs inside the sheet.
 */
function editLocation(workspace: RangeWorkspaceController, location: RangeLocation): void {
  void openSheet(() => <EditLocation workspace={workspace} opened={location} />);
}

/**
 * `opened` is the location as it was at the click. The dialog is given the hook's result instead,
 * and its untouched fields follow that.
 */
function EditLocation({ workspace, opened }: { workspace: RangeWorkspaceController; opened: RangeLocation }) {
  const location = useFreshLocation(workspace, opened);
  // Only the changed details are sent, so an edit of the address does not write back an old name
  // over somebody else's new one. A rejection is left to the dialog, and the snack is then
  // skipped.
  const save = async (_: LocationDetails, changed: Partial<LocationDetails>) => {
    const { name } = await workspace.updateLocation({ locationId: location.id, ...changed });
    showSnack(`Точка «${name}» сохранена.`);
  };
  return (
    <LocationDialog
      location={location}
      onSave={save}
      errorText={(error) => operatorText(error, 'Не удалось сохранить точку. Попробуйте ещё раз.')}
    />
  );
}

/**
 * The span is there for the tooltip: a disabled button fires no pointer events, so the tooltip
 * needs another element to listen on. The ring stands for a creation only; during other changes
 * the icon stays and is merely disabled.
 */
function AddButton({ isBusy, isFree, onAdd }: { isBusy: boolean; isFree: boolean; onAdd: () => void }) {
  return (
    <Tooltip title="Добавить точку">
      <span>
        <IconButton data-testid="settings-locations-add" aria-label="Добавить точку" disabled={!isFree} onClick={onAdd}>
          {isBusy ? (
            <CircularProgress data-testid="settings-location-create-progress" size={22} color="inherit" />
          ) : (
            <AddLocationIcon />
          )}
        </IconButton>
      </span>
    </Tooltip>
  );
}

interface TroubleProps {
  readonly workspace: RangeWorkspaceController;
  readonly isBusy: boolean;
  readonly onRetry: () => void;
}

/**
 * Has no subscription of its own; it reads the workspace whenever the screen above is drawn again.
 */
function Trouble({ workspace, isBusy, onRetry }: TroubleProps) {
  const { state, errorMessage } = workspace;
  // Any other state draws no card here. The two that pass also end up in the test id, as in
  // settings-locations-offline.
  if (state !== 'offline' && state !== 'error') return null;
  // Offline has a fixed text and ignores `errorMessage`, since the saved locations are still
  // shown; an error prefers the controller's own message.
  const isOffline = state === 'offline';
  return (
    <ErrorCard
      testId={`settings-locations-${state}`}
      severity={isOffline ? 'warning' : 'error'}
      icon={isOffline ? <CloudOffIcon /> : undefined}
      title={isOffline ? 'Нет связи' : 'Не удалось загрузить точки'}
      text={
        isOffline
          ? 'Показаны сохранённые точки. Выбор и изменения станут доступны после подключения.'
          : (errorMessage ?? 'Проверьте подключение и попробуйте ещё раз.')
      }
      retry={onRetry}
      isRetryDisabled={isBusy}
    />
  );
}

function Overview({ locations, current }: { locations: readonly RangeLocation[]; current?: RangeLocation }) {
  // Adds up one number over all locations: 2, 0 and 5 boards give 7. The starting 0 is also the
  // answer for an empty list, where reduce without it would throw.
  const sum = (countOf: (location: RangeLocation) => number) => locations.reduce((all, one) => all + countOf(one), 0);
  return (
    <Box
      data-testid="settings-locations-overview"
      sx={{ p: 2, border: 1, borderColor: 'divider', borderRadius: 1, bgcolor: 'background.paper' }}
    >
      <Typography variant="caption" color="textSecondary">
        РАБОЧЕЕ ПРОСТРАНСТВО
      </Typography>
      <Typography variant="h3" component="h2">
        Точки тира
      </Typography>
      <Typography variant="body2" color="textSecondary" sx={{ my: 1 }}>
        Рабочая точка определяет, какие привода, мишени и игры сейчас доступны в приложении.
      </Typography>
      {current && (
        <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, mb: 1, color: 'success.main' }}>
          <CheckCircleIcon fontSize="small" />
          <Typography sx={{ minWidth: 0, overflowWrap: 'anywhere' }}>Сейчас: {current.name}</Typography>
        </Box>
      )}
      <Equipment boards={sum(({ deviceCount }) => deviceCount)} targets={sum(({ targetCount }) => targetCount)}>
        <Chip size="small" icon={<LocationOnIcon />} label={count(locations.length, ...locationsWord)} />
      </Equipment>
    </Box>
  );
}

/**
 * A missing `onAdd` means that the person may not add locations, and title, text and button all
 * follow from it. `isFree` only disables the button for a while.
 */
function NoLocations({ onAdd, isFree }: { onAdd?: () => void; isFree: boolean }) {
  return (
    <EmptyCard
      testId="settings-locations-empty"
      icon={<LocationOffIcon />}
      title={onAdd ? 'Точек пока нет' : 'Нет доступных точек'}
      text={
        onAdd
          ? 'Добавьте первую точку, чтобы привязать к ней привода и мишени.'
          : 'Попросите владельца или администратора выдать вам доступ.'
      }
      action={
        onAdd && (
          <Button data-testid="settings-locations-empty-add" variant="contained" disabled={!isFree} onClick={onAdd}>
            Добавить точку
          </Button>
        )
      }
    />
  );
}
