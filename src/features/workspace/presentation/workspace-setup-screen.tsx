/*
 * Draws what a person sees before there is a place to work in: a spinner while the workspace
 * loads, a way to retry after a failure, otherwise the choice of an organisation and then of a
 * location. WorkspaceSetupScreen alone listens to the workspace; the parts below are handed the
 * same controller and read it while they are drawn. Choosing, creating, retrying and signing out
 * are passed to the controllers, and it is the changed workspace that brings up the next view.
 */
import AddIcon from '@mui/icons-material/Add';
import BusinessIcon from '@mui/icons-material/Business';
import CloudOffIcon from '@mui/icons-material/CloudOff';
import LocationOffIcon from '@mui/icons-material/LocationOff';
import LocationOnIcon from '@mui/icons-material/LocationOn';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import CircularProgress from '@mui/material/CircularProgress';
import Typography from '@mui/material/Typography';
import type { ReactNode } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { EmptyCard, openSheet, Page, SelectionCard } from '@/core/ui';
import type { RangeSessionController } from '@/features/auth/application/session-controller';
import { roleLabels } from '@/features/auth/presentation/roles';
import type { RangeWorkspaceController } from '../application/workspace-controller';
import type { RangeLocation, RangeOrganization } from '../domain';
import { chooseOrganization, OrganizationField } from './organization-field';
import { LocationEditor, OrganizationEditor } from './workspace-editors';

interface WorkspaceSetupProps {
  readonly workspace: RangeWorkspaceController;
  readonly session: RangeSessionController;
  /** What the person should know before going. */
  readonly notice?: ReactNode;
}

/** Where the person chooses or creates the place to work in. Once there is one, the root goes on by itself. */
export function WorkspaceSetupScreen({ workspace, session, notice }: WorkspaceSetupProps) {
  // Listening through useNotifier is what redraws the screen, and the views below with it; reading
  // workspace.state directly would leave it standing still.
  const { state } = useNotifier(workspace);
  // Picks a component, not an element: going from 'idle' to 'loading' keeps the same view mounted,
  // while a move to another branch mounts a new one. A state that is none of the three named here,
  // such as 'ready', leads to the selection.
  const Content =
    state === 'idle' || state === 'loading'
      ? LoadingWorkspace
      : state === 'error'
        ? WorkspaceError
        : WorkspaceSelection;
  return (
    <Page testId="workspace-screen" title="Kelo Range">
      <Content workspace={workspace} session={session} notice={notice} />
    </Page>
  );
}

/**
 * Ignores the props that the screen gives to whichever view it picked.
 */
function LoadingWorkspace() {
  return (
    <Centred>
      <CircularProgress />
      <Typography color="textSecondary">Загружаем доступные точки…</Typography>
    </Centred>
  );
}

/**
 * The controller's own message comes first and the general text only stands in for it. Signing out
 * is offered here as well, so that a person whose locations will not load is not left with
 * retrying alone.
 */
function WorkspaceError({ workspace, session }: WorkspaceSetupProps) {
  return (
    <Centred>
      <CloudOffIcon sx={{ fontSize: 48, color: 'text.secondary' }} />
      <Typography>{workspace.errorMessage ?? 'Не удалось загрузить точки.'}</Typography>
      <Button variant="contained" onClick={() => unawaited(workspace.retry(), 'load the workspace')}>
        Повторить
      </Button>
      <LogoutButton session={session} label="Выйти" />
    </Centred>
  );
}

/**
 * Puts its children in the middle of the page. The height is a minimum, so a long message makes
 * the box grow instead of running out of it.
 */
function Centred({ children }: { children: ReactNode }) {
  return (
    <Box
      sx={{
        minHeight: '100%',
        p: 3,
        display: 'flex',
        flexDirection: 'column',
        alignItems: 'center',
        justifyContent: 'center',
        gap: 2,
        textAlign: 'center',
      }}
    >
      {children}
    </Box>
  );
}

/**
 * A click handler cannot wait for the promise, so unawaited takes it over together with a name for
 * the action. The label differs between the views, the action does not.
 */
function LogoutButton({ session, label }: { session: RangeSessionController; label: string }) {
  return (
    <Button color="inherit" onClick={() => unawaited(session.logout(), 'sign out')}>
      {label}
    </Button>
  );
}

/**
 * The organisation has to come first, because locations are listed and created within one. Once it
 * is set, the same view turns to the locations without any step of its own. The notice is drawn
 * here and not while loading or after a failure.
 */
function WorkspaceSelection({ workspace, session, notice }: WorkspaceSetupProps) {
  return (
    <Box sx={{ maxWidth: 560, mx: 'auto', p: 2, pt: 3, display: 'flex', flexDirection: 'column', gap: 1.5 }}>
      {notice}
      {workspace.organization ? <LocationChoice workspace={workspace} /> : <OrganizationChoice workspace={workspace} />}
      <LogoutButton session={session} label="Выйти из аккаунта" />
    </Box>
  );
}

function Heading({ title, text }: { title: string; text: string }) {
  return (
    <Box sx={{ mb: 1 }}>
      <Typography variant="h2">{title}</Typography>
      <Typography variant="body2" color="textSecondary" sx={{ mt: 0.5 }}>
        {text}
      </Typography>
    </Box>
  );
}

/**
 * The button stands below the cards however many there are, so somebody who already belongs to an
 * organisation can still create another. The empty card only adds an explanation when there is
 * none to choose.
 */
function OrganizationChoice({ workspace }: { workspace: RangeWorkspaceController }) {
  const { organizations } = workspace;
  return (
    <>
      <Heading title="Выберите организацию" text="Доступ и роль определяются сервером." />
      {organizations.length === 0 && (
        <EmptyCard
          icon={<BusinessIcon />}
          title="Организаций пока нет"
          text="Создайте организацию владельца, затем добавьте физическую точку."
        />
      )}
      {organizations.map((organization) => (
        <OrganizationCard key={organization.id} workspace={workspace} organization={organization} />
      ))}
      <Button
        data-testid="create-organization-button"
        variant="contained"
        startIcon={<AddIcon />}
        onClick={() => void openSheet(() => <OrganizationEditor workspace={workspace} />)}
      >
        Создать организацию
      </Button>
    </>
  );
}

interface OrganizationCardProps {
  readonly workspace: RangeWorkspaceController;
  readonly organization: RangeOrganization;
}

/**
 * The role shown is the user's own; when it is absent or unknown, the card says 'Участник'. While
 * a change of location is under way the card is disabled, so a second tap cannot start another one
 * from here.
 */
function OrganizationCard({ workspace, organization: { id, name, role, locationCount } }: OrganizationCardProps) {
  return (
    <SelectionCard
      icon={<BusinessIcon />}
      title={name}
      subtitle={`${role ? roleLabels[role] : 'Участник'} • ${locationCount} точек`}
      disabled={workspace.isChangingLocation}
      onClick={() => void chooseOrganization(workspace, id)}
    />
  );
}

/**
 * canManageLocations decides both the advice in the empty card and whether the button is drawn, so
 * the two must go together: otherwise a person could be told to create a location without having
 * the button. OrganizationField is the way to another organisation from here, since the
 * organisation cards are gone once one is set.
 */
function LocationChoice({ workspace }: { workspace: RangeWorkspaceController }) {
  const { locations, canManageLocations } = workspace;
  return (
    <>
      <Heading title="Выберите точку" text="Оборудование будет привязано к выбранной физической точке." />
      <OrganizationField workspace={workspace} />
      {locations.length === 0 && (
        <EmptyCard
          icon={<LocationOffIcon />}
          title="Нет доступных точек"
          text={
            canManageLocations
              ? 'Создайте первую точку и укажите её часовой пояс.'
              : 'Владелец или администратор должен выдать вам доступ к точке.'
          }
        />
      )}
      {locations.map((location) => (
        <LocationCard key={location.id} workspace={workspace} location={location} />
      ))}
      {canManageLocations && (
        <Button
          data-testid="create-location-button"
          variant="contained"
          startIcon={<AddIcon />}
          onClick={() => void openSheet(() => <LocationEditor workspace={workspace} />)}
        >
          Создать точку
        </Button>
      )}
    </>
  );
}

/**
 * The line break depends on the address: without one, addressLine is an empty text, which draws
 * nothing, and the counts move up to the first line. Like the organisation cards, this one cannot
 * be tapped during a change. The card only passes on the id; the new location shows once the
 * workspace has taken it over.
 */
function LocationCard({ workspace, location }: { workspace: RangeWorkspaceController; location: RangeLocation }) {
  const { id, name, addressLine, deviceCount, targetCount } = location;
  return (
    <SelectionCard
      icon={<LocationOnIcon />}
      title={name}
      subtitle={
        <>
          {addressLine}
          {addressLine && <br />}
          {`${deviceCount} приводов • ${targetCount} мишеней`}
        </>
      }
      disabled={workspace.isChangingLocation}
      onClick={() => unawaited(workspace.selectLocation(id), 'choose the location')}
    />
  );
}
