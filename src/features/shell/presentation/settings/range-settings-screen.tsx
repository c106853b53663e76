import GroupAddIcon from '@mui/icons-material/GroupAdd';
import LocationOnIcon from '@mui/icons-material/LocationOn';
import PrivacyTipIcon from '@mui/icons-material/PrivacyTip';
import SportsEsportsIcon from '@mui/icons-material/SportsEsports';
import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import type { ReactNode } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { count, locationsWord } from '@/core/text';
import { openPage, Page, SelectionCard, useAlive } from '@/core/ui';
import type { RangeSessionController } from '@/features/auth/application/session-controller';
import type { GameProfilesController } from '@/features/games/application/game-profiles-controller';
import { GameSettingsScreen } from '@/features/games/presentation/game-settings-screen';
import type { RangeOperationsController } from '@/features/range/application/operations-controller';
import type { RangeWorkspaceController } from '@/features/workspace/application/workspace-controller';
import { type DeleteAccount, RangeAccountPrivacyScreen } from '../account/account-privacy-screen';
import { acceptExistingInvitation } from './accept-invitation';
import { RangeLocationsSettingsScreen } from './locations/locations-settings-screen';
import { SettingsAccountCard } from './settings-account-card';

export interface RangeSettingsScreenProps {
  readonly session: RangeSessionController;
  readonly workspace: RangeWorkspaceController;
  readonly games: GameProfilesController;
  readonly operations: RangeOperationsController;
  readonly onDeleteAccount: DeleteAccount;
  readonly shotSound?: ReactNode;
}

/** The tab "Настройки": what a person may not change is not shown to them. */
export function RangeSettingsScreen({ session, workspace, games, operations, ...account }: RangeSettingsScreenProps) {
  const alive = useAlive();
  const { canEditGameModes } = useNotifier(operations);
  return (
    <Box sx={{ height: '100%', overflowY: 'auto', p: 2 }}>
      <Box sx={{ maxWidth: 640, mx: 'auto', display: 'grid', gridTemplateColumns: 'minmax(0, 1fr)', gap: 1.25 }}>
        <Typography variant="h2" component="h1">
          НАСТРОЙКИ
        </Typography>
        <SettingsAccountCard session={session} />
        <Section label="ПРИЛОЖЕНИЕ">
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
          <LocationsTile workspace={workspace} />
          {canEditGameModes && <GamesTile games={games} />}
        </Section>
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

function LocationsTile({ workspace }: { workspace: RangeWorkspaceController }) {
  const { locations } = useNotifier(workspace);
  return (
    <SelectionCard
      testId="locations-settings"
      icon={<LocationOnIcon />}
      title="Точки"
      subtitle={`${count(locations.length, ...locationsWord)} · адреса и оборудование`}
      onClick={() => void openPage(() => <RangeLocationsSettingsScreen workspace={workspace} />)}
    />
  );
}

function GamesTile({ games }: { games: GameProfilesController }) {
  const { hasPendingChanges } = useNotifier(games);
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
