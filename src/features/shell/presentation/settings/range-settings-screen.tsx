/*
 * Draws the settings tab as a column of sections whose tiles lead to other pages, sheets and
 * steps. The screen is given the controllers from outside and passes each on to the tile or page
 * that works with it. Rights are read from the controllers: the operations controller decides on
 * games, maintenance and the audit log, the members controller on the staff tile. Tiles with
 * changing texts read their own controller, and the pages they open receive that same controller,
 * so both show one shared state.
 */
import BuildIcon from '@mui/icons-material/Build';
import GroupAddIcon from '@mui/icons-material/GroupAdd';
import HistoryIcon from '@mui/icons-material/History';
import LocationOnIcon from '@mui/icons-material/LocationOn';
import PeopleIcon from '@mui/icons-material/People';
import PrivacyTipIcon from '@mui/icons-material/PrivacyTip';
import SportsEsportsIcon from '@mui/icons-material/SportsEsports';
import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import type { ReactNode } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { count, locationsWord } from '@/core/text';
import { openPage, Page, SelectionCard, useAlive } from '@/core/ui';
import type { RangeAppUpdateController } from '@/core/update/app-update-controller';
import type { RangeSessionController } from '@/features/auth/application/session-controller';
import type { GameProfilesController } from '@/features/games/application/game-profiles-controller';
import { GameSettingsScreen } from '@/features/games/presentation/game-settings-screen';
import type { RangeOperationsController } from '@/features/range/application/operations-controller';
import type { RangeMembersController } from '@/features/workspace/application/members-controller';
import type { RangeWorkspaceController } from '@/features/workspace/application/workspace-controller';
import { type DeleteAccount, RangeAccountPrivacyScreen } from '../account/account-privacy-screen';
import { RangeAuditLogScreen } from '../administration/operations/audit-log-screen';
import { RangeMaintenanceScreen } from '../administration/operations/maintenance-screen';
import { RangeMembersSettingsScreen } from '../administration/staff/staff-screen';
import { acceptExistingInvitation } from './accept-invitation';
import { AppVersionSettingsTile } from './app-version-tile';
import { RangeLocationsSettingsScreen } from './locations/locations-settings-screen';
import { SettingsAccountCard } from './settings-account-card';

/**
 * The controllers are not created or disposed of here, and pages opened from the tab go on using
 * them.
 */
interface RangeSettingsScreenProps {
  readonly session: RangeSessionController;
  readonly workspace: RangeWorkspaceController;
  readonly games: GameProfilesController;
  readonly operations: RangeOperationsController;
  readonly members: RangeMembersController;
  readonly updates: RangeAppUpdateController;
  /**
   * Not used by the tab itself, only passed on to the account privacy page.
   */
  readonly onDeleteAccount: DeleteAccount;
  /**
   * A ready element put between the version and the privacy tile; when missing, nothing is drawn
   * there.
   */
  readonly shotSound?: ReactNode;
}

/** The tab "Настройки": what a person may not change is not shown to them. */
export function RangeSettingsScreen({ session, workspace, games, operations, ...account }: RangeSettingsScreenProps) {
  // Handed to the invitation step, which runs asynchronously and can ask whether this tab is still
  // there.
  const alive = useAlive();
  // Each right hides its own tile. The section "ОПЕРАЦИИ" needs one of two: with the audit right
  // alone it holds just the log, and with neither its heading goes, too.
  const { canEditGameModes, canManageMaintenance, canViewAudit } = useNotifier(operations);
  // Scrolls within its own full height. The column is `minmax(0, 1fr)` because a plain `1fr` does
  // not shrink below its content, and a long text could then push the tiles wider than the screen.
  // StaffTile is placed without a condition, as it tests its right itself; the locations tile has
  // none, since its page hides adding and editing on its own.
  return (
    <Box sx={{ height: '100%', overflowY: 'auto', p: 2 }}>
      <Box sx={{ maxWidth: 640, mx: 'auto', display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 1.25 }}>
        <Typography variant="h2" component="h1">
          НАСТРОЙКИ
        </Typography>
        <SettingsAccountCard session={session} />
        <Section label="ПРИЛОЖЕНИЕ">
          <AppVersionSettingsTile updates={account.updates} />
          {account.shotSound}
          <SelectionCard
            testId="account-privacy-settings"
            icon={<PrivacyTipIcon />}
            title="Данные аккаунта"
            subtitle="Политика обработки данных и удаление аккаунта"
            onClick={() => void openPage(() => <RangeAccountPrivacyScreen onDelete={account.onDeleteAccount} />)}
          />
        </Section>
        <Section label="УПРАВЛЕНИЕ ТИРОМ">
          <StaffTile members={account.members} />
          <LocationsTile workspace={workspace} />
          {canEditGameModes && <GamesTile games={games} />}
        </Section>
        {(canManageMaintenance || canViewAudit) && (
          <Section label="ОПЕРАЦИИ">
            {canManageMaintenance && (
              <SelectionCard
                testId="maintenance-settings"
                icon={<BuildIcon />}
                title="Обслуживание"
                subtitle="Неисправности, сроки и возврат приводов в строй"
                onClick={() => void openPage(() => <RangeMaintenanceScreen operations={operations} />)}
              />
            )}
            {canViewAudit && (
              <SelectionCard
                testId="audit-log-settings"
                icon={<HistoryIcon />}
                title="Журнал действий"
                subtitle="Кто менял игры, стоимость, оборудование и доступ"
                onClick={() => void openPage(() => <RangeAuditLogScreen operations={operations} />)}
              />
            )}
          </Section>
        )}
        <Section label="ДОСТУП">
          <SelectionCard
            testId="accept-invitation-settings"
            icon={<GroupAddIcon />}
            title="Принять приглашение"
            subtitle="Добавить выданный вам доступ по токену"
            onClick={() => unawaited(acceptExistingInvitation(session, workspace, alive), 'accept an invitation')}
          />
        </Section>
      </Box>
    </Box>
  );
}

/**
 * The hook's result is used for the rights, and the controller itself goes on to the staff page.
 */
function StaffTile({ members: controller }: { members: RangeMembersController }) {
  // Has to stay above the early return: React needs the same hooks in the same order at every
  // render, even when the right is given or taken away meanwhile.
  const { canManage, isOwner } = useNotifier(controller);
  if (!canManage) return null;
  // Being the owner changes only the subtitle here; the same page is opened either way.
  return (
    <SelectionCard
      testId="members-access-settings"
      icon={<PeopleIcon />}
      title="Сотрудники и доступ"
      subtitle={isOwner ? 'Приглашения, роли и доступ к точкам' : 'Операторы и доступ к текущей точке'}
      onClick={() => void openPage(() => <RangeMembersSettingsScreen members={controller} />)}
    />
  );
}

/**
 * Shown even with no locations, because the page behind it is where the first one can be added.
 */
function LocationsTile({ workspace }: { workspace: RangeWorkspaceController }) {
  const { locations } = useNotifier(workspace);
  // The one page opened from this tab with a `lastsWith` option. It is also the page on which the
  // working location is switched while it stays open.
  return (
    <SelectionCard
      testId="locations-settings"
      icon={<LocationOnIcon />}
      title="Точки"
      subtitle={`${count(locations.length, ...locationsWord)} · адреса и оборудование`}
      onClick={() =>
        void openPage(() => <RangeLocationsSettingsScreen workspace={workspace} />, { lastsWith: 'person' })
      }
    />
  );
}

/**
 * Reads the games controller for one thing, whether changes still wait to be sent, so the person
 * learns of it without opening the page.
 */
function GamesTile({ games }: { games: GameProfilesController }) {
  const { hasPendingChanges } = useNotifier(games);
  // The game settings are wrapped in a Page here to get their title, whereas the locations screen
  // brings its own Page. The click drops the returned value with `void`.
  const openGames = () =>
    openPage(() => (
      <Page title="Игры">
        <GameSettingsScreen games={games} />
      </Page>
    ));
  return (
    <SelectionCard
      testId="local-games-settings"
      icon={<SportsEsportsIcon />}
      title="Игры"
      subtitle={
        hasPendingChanges ? 'Изменения сохранены и ждут отправки на сервер' : 'Серверные сценарии и основная игра'
      }
      onClick={() => void openGames()}
    />
  );
}

/**
 * The label is used twice: as the visible heading and as the name of the region for screen
 * readers. A child that is false draws nothing, but the heading stays, so a section that may end
 * up empty has to be left out by the caller.
 */
function Section({ label, children }: { label: string; children: ReactNode }) {
  return (
    <Box
      component="section"
      aria-label={label}
      sx={{ display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 1, mt: 1 }}
    >
      <Typography variant="caption" color="textSecondary" component="h2">
        {label}
      </Typography>
      {children}
    </Box>
  );
}
