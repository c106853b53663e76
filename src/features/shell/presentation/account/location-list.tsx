/*
 * Lists the locations of the workspace as cards and decides what each card may do at the moment.
 * Access comes from the user's rights and from the workspace, and availability from whether a
 * change or a save is under way. A card gets a callback only when both allow it, so the cards need
 * no rules of their own. The list does not subscribe to the workspace; it relies on its parent to
 * draw it again.
 */
import LocationOffIcon from '@mui/icons-material/LocationOff';
import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { EmptyCard } from '@/core/ui';
import { RangeAccessPolicy, type RangeUser } from '@/features/auth/domain';
import type { RangeWorkspaceController } from '@/features/workspace/application/workspace-controller';
import type { RangeLocation } from '@/features/workspace/domain';
import { LocationCard } from './location-card';

type LocationAction = (location: RangeLocation) => void;

interface LocationListProps {
  readonly user: RangeUser;
  readonly workspace: RangeWorkspaceController;
  /** Shown as selected while the console is on its way there. */
  readonly pendingId?: string;
  readonly onSelect: LocationAction;
  readonly onEdit: LocationAction;
  readonly onOpenDevices?: LocationAction;
}

export function LocationList({ user, workspace, pendingId, onSelect, onEdit, onOpenDevices }: LocationListProps) {
  const { locations, location: current, organization } = workspace;
  // Covers both a change begun on this screen, which has a pending id, and one that the workspace
  // itself reports.
  const isSwitching = pendingId !== undefined || workspace.isChangingLocation;
  // A save of any one location holds back the actions on all cards, not only on its own.
  const isFree = !isSwitching && workspace.updatingLocationId === undefined;
  const access = new RangeAccessPolicy(user);
  return (
    <Box component="section" data-testid="location-list">
      <Box sx={{ display: 'flex', alignItems: 'baseline', justifyContent: 'space-between' }}>
        <Typography variant="h3" component="h2">
          ТОЧКИ
        </Typography>
        <Typography color="textSecondary" data-testid="location-count">
          {locations.length}
        </Typography>
      </Box>
      <Typography variant="body2" color="textSecondary" sx={{ mt: 0.5, mb: 2 }}>
        Нажмите на карточку, чтобы выбрать рабочую точку.
      </Typography>
      {locations.length === 0 && (
        <EmptyCard testId="locations-empty-state" icon={<LocationOffIcon />} title="Нет доступных точек." />
      )}
      <Box sx={{ display: 'grid', gap: 1.5, gridTemplateColumns: 'repeat(auto-fill, minmax(min(100%, 400px), 1fr))' }}>
        {locations.map((location, index) => {
          // The target of a change goes before the current location: on the way from loc_arena to
          // loc_north only loc_north is marked. When there is neither, no card is.
          const isSelected = location.id === (pendingId ?? current?.id);
          // The right is asked for each location, as somebody may look after the equipment at one
          // and not at another. Without an organization there is nothing to ask about, and the
          // boards stay closed.
          const seesDevices = organization && access.canConfigureEquipment(organization.id, location.id);
          return (
            <LocationCard
              key={location.id}
              location={location}
              place={`точка ${index + 1} из ${locations.length}`}
              isSelected={isSelected}
              isSwitching={isSelected && isSwitching}
              isSaving={workspace.isUpdatingLocation(location.id)}
              mayEdit={workspace.canEditLocation(location.id)}
              onSelect={isFree ? () => onSelect(location) : undefined}
              onEdit={isFree ? () => onEdit(location) : undefined}
              onOpenDevices={isFree && seesDevices && onOpenDevices ? () => onOpenDevices(location) : undefined}
            />
          );
        })}
      </Box>
    </Box>
  );
}
