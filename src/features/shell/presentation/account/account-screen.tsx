/*
 * Draws the account page: who is signed in, the organization, and the locations to work at, all
 * inside a pull-down refresh. The workspace holds the locations, while the operations controller
 * belongs to a single location and comes from the parent as a prop. Selecting a location and
 * opening its boards both go through the same location change, so they share one pending state.
 * Editing opens a sheet, and its form reads the location from the workspace again.
 */
import Box from '@mui/material/Box';
import { type ReactNode, useEffect } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { openSheet, operatorText, PullToRefresh, useAlive } from '@/core/ui';
import type { RangeUser } from '@/features/auth/domain';
import type { RangeOperationsController } from '@/features/range/application/operations-controller';
import type { RangeWorkspaceController } from '@/features/workspace/application/workspace-controller';
import type { RangeLocation } from '@/features/workspace/domain';
import { OrganizationField } from '@/features/workspace/presentation/organization-field';
import { AccountInfoCard } from './account-info-card';
import { useFreshLocation } from './fresh-location';
import { LocationEditDialog } from './location-edit-dialog';
import { LocationList } from './location-list';
import { useLocationDevices, useLocationSwitch } from './location-switch';

export interface RangeAccountScreenProps {
  readonly user: RangeUser;
  /** Of the current location; another one after each change of it. */
  readonly operations: RangeOperationsController;
  readonly workspace: RangeWorkspaceController;
  /** Stops the games and the boards first. It may refuse. */
  readonly onLogout: () => Promise<void>;
  readonly logoutInProgress: boolean;
  readonly logoutAllowed: boolean;
  /** What the person should know before signing out. */
  readonly logoutNote?: ReactNode;
  readonly notices?: ReactNode;
  /** Shows the boards that the server knows at the location. */
  readonly openDevices?: (operations: RangeOperationsController) => void;
}

/** Who works here, and where. */
export function RangeAccountScreen(props: RangeAccountScreenProps) {
  // What is not named here ends up in `logout` and goes to the info card, so a prop added to the
  // interface reaches that card unless it is taken out on this line.
  const { user, operations, workspace, openDevices, notices, ...logout } = props;
  useNotifier(workspace);
  const alive = useAlive();
  const { pendingId, changeLocation } = useLocationSwitch(workspace);
  const showDevices = useLocationDevices({ workspace, operations, changeLocation, openDevices });
  // Keyed by the controller: a new location's controller is refreshed when it arrives, and a
  // redraw with the same one asks for nothing.
  useEffect(() => unawaited(operations.refresh(), 'refresh the location'), [operations]);

  const refresh = async () => {
    await workspace.retry();
    // The retry takes time, and the screen may be gone or the workspace may have settled on
    // another location by then. If the pull began with the controller of loc_arena and the
    // workspace is now at loc_north, the old controller is left alone.
    if (alive() && workspace.location?.id === operations.scope.locationId) await operations.refresh();
  };
  return (
    <PullToRefresh testId="range-account-screen" onRefresh={refresh}>
      <Box sx={{ maxWidth: 1080, mx: 'auto', p: 2, display: 'flex', flexDirection: 'column', gap: 3 }}>
        <AccountInfoCard user={user} workspace={workspace} operations={operations} {...logout} />
        {notices}
        <OrganizationField workspace={workspace} />
        <LocationList
          user={user}
          workspace={workspace}
          pendingId={pendingId}
          onSelect={(location) => unawaited(changeLocation(location), 'change the location')}
          onEdit={(location) => editLocation(workspace, location)}
          onOpenDevices={openDevices && ((location) => unawaited(showDevices(location), 'show the boards'))}
        />
      </Box>
    </PullToRefresh>
  );
}

function editLocation(workspace: RangeWorkspaceController, location: RangeLocation): void {
  // The sheet gets the location as it was at the tap. It serves as the starting value until the
  // workspace has a newer one.
  void openSheet(() => <EditLocation workspace={workspace} opened={location} />);
}

/**
 * A component of its own, because the hook for the fresh location needs one to run in. The save
 * takes the id from `opened`, so it goes to the location that was tapped whatever the reload
 * brings.
 */
function EditLocation({ workspace, opened }: { workspace: RangeWorkspaceController; opened: RangeLocation }) {
  return (
    <LocationEditDialog
      location={useFreshLocation(workspace, opened)}
      onSave={(edit) => workspace.updateLocation({ locationId: opened.id, ...edit })}
      errorText={(error) => operatorText(error, 'Не удалось сохранить изменения точки.')}
    />
  );
}
