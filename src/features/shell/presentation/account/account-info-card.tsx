/*
 * Draws the account card with avatar, name and sign-out button, and below them the organisation
 * and role where there is something to show. The role comes from the user's grants for the current
 * organisation and location, with the organisation's own role as the fallback. Signing out first
 * opens a confirmation, which looks for the server while it is being read and warns if there is no
 * connection. Only after a yes does the handler from the props run, and its failure ends in a
 * snack.
 */
import LogoutIcon from '@mui/icons-material/Logout';
import Avatar from '@mui/material/Avatar';
import Box from '@mui/material/Box';
import CircularProgress from '@mui/material/CircularProgress';
import IconButton from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { useEffect } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { initial, personName } from '@/core/text';
import { type ConfirmQuestion, confirmDialog, operatorText, showSnack, useAlive } from '@/core/ui';
import { RangeAccessPolicy, type RangeRole, type RangeUser } from '@/features/auth/domain';
import { roleLabels } from '@/features/auth/presentation/roles';
import type { RangeOperationsController } from '@/features/range/application/operations-controller';
import type { RangeWorkspaceController } from '@/features/workspace/application/workspace-controller';
import type { RangeAccountScreenProps } from './account-screen';

/**
 * Picked from the screen's props, so a change of type there reaches the button without a second
 * declaration.
 */
type LogoutProps = Pick<
  RangeAccountScreenProps,
  'operations' | 'onLogout' | 'logoutInProgress' | 'logoutAllowed' | 'logoutNote'
>;

interface AccountInfoCardProps extends LogoutProps {
  readonly user: RangeUser;
  readonly workspace: RangeWorkspaceController;
}

export function AccountInfoCard({ user, workspace, ...logout }: AccountInfoCardProps) {
  // An empty name falls through to the general title, and the avatar then takes its initial from
  // that.
  const name = personName(user.firstName, user.lastName) || 'Аккаунт тира';
  const role = accountRole(user, workspace);
  // The field below the card names the organisation then.
  const hasChoice = workspace.organizations.length > 1;
  return (
    <Box
      data-testid="account-info-card"
      sx={{ border: 1, borderColor: 'divider', borderRadius: 1, bgcolor: 'background.paper' }}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5, p: 2, pr: 1 }}>
        <Avatar data-testid="account-avatar" sx={{ bgcolor: 'primary.main', color: '#000', fontWeight: 700 }}>
          {initial(name)}
        </Avatar>
        <Typography
          variant="h3"
          component="h2"
          data-testid="account-display-name"
          sx={{ flex: 1, minWidth: 0, overflowWrap: 'anywhere' }}
        >
          {name}
        </Typography>
        <LogoutButton {...logout} />
      </Box>
      <AccountPlace
        organization={hasChoice ? undefined : workspace.organization?.name}
        role={role && roleLabels[role]}
      />
    </Box>
  );
}

/** An administrator's role says more here than a technician's; elsewhere it is the other way round. */
const tellingFirst: readonly RangeRole[] = ['owner', 'administrator', 'technician', 'operator'];

/**
 * Without an organisation there is no role. Otherwise the order of `tellingFirst` decides, not
 * that of the grants: someone who is both operator and administrator is shown as administrator. If
 * no grant has a listed role, the organisation's role is used.
 */
function accountRole(user: RangeUser, { organization, location }: RangeWorkspaceController): RangeRole | undefined {
  if (!organization) return undefined;
  const grants = new RangeAccessPolicy(user).grantsFor(organization.id, location?.id);
  return tellingFirst.find((role) => grants.some((grant) => grant.role === role)) ?? organization.role;
}

function LogoutButton({ operations, onLogout, logoutInProgress, logoutAllowed, logoutNote }: LogoutProps) {
  const alive = useAlive();
  const title = logoutInProgress ? 'Завершаем сеанс…' : 'Выйти из аккаунта';
  const logout = async () => {
    const question = logoutQuestion(operations);
    const text = (
      <>
        {question.text}
        {logoutNote}
      </>
    );
    // `text` stands after the spread so that it replaces the question's own and brings the note
    // along. The dialog may be open for long, so `alive` is asked afterwards: a button that is
    // gone by then starts no sign-out.
    if (!(await confirmDialog({ ...question, text })) || !alive()) return;
    try {
      await onLogout();
    } catch (error) {
      showSnack(operatorText(error, 'Не удалось безопасно завершить сеанс.'), { tone: 'error' });
    }
  };
  // A disabled button fires no pointer events, so the span receives them for the tooltip; without
  // it the title would not show during a sign-out.
  return (
    <Tooltip title={title}>
      <span>
        <IconButton
          data-testid="account-logout-button"
          aria-label={title}
          disabled={!logoutAllowed || logoutInProgress}
          onClick={() => void logout()}
        >
          {logoutInProgress ? (
            <CircularProgress data-testid="account-logout-progress" size={22} color="inherit" />
          ) : (
            <LogoutIcon />
          )}
        </IconButton>
      </span>
    </Tooltip>
  );
}

const logoutQuestion = (operations: RangeOperationsController) =>
  ({
    testId: 'account-logout-confirmation',
    title: 'Выйти из аккаунта?',
    text: <WhatLogoutMeans operations={operations} />,
    cancelTestId: 'account-logout-cancel',
    confirm: 'Выйти',
    confirmTestId: 'account-logout-confirm',
    destructive: true,
  }) satisfies ConfirmQuestion;

/** Whether the server is away is found out while the person reads. */
function WhatLogoutMeans({ operations }: { operations: RangeOperationsController }) {
  // The subscription lets the warning below come or go in the open dialog when the refresh changes
  // `mayBeOnline`.
  const { mayBeOnline } = useNotifier(operations);
  // Runs after the text is drawn and is not waited for, so a slow server does not hold up the
  // dialog.
  useEffect(() => unawaited(operations.refresh(), 'look for the server before a sign-out'), [operations]);
  return (
    <>
      Активные игры будут остановлены, а подключённые платы получат нулевые лимиты. Для продолжения потребуется войти
      снова.
      {!mayBeOnline && (
        <Typography sx={{ mt: 2, fontWeight: 700, color: 'warning.main' }}>
          Сейчас нет интернета. Пока он не вернётся, войти снова и запускать игры будет нельзя.
        </Typography>
      )}
    </>
  );
}

/**
 * With neither value it draws nothing, so no empty strip with a border remains. The fields stand
 * side by side from 300 px of this box's own width, whatever the window's, and below each other
 * when it is narrower.
 */
function AccountPlace({ organization, role }: { organization?: string; role?: string }) {
  if (!organization && !role) return null;
  return (
    <Box sx={{ containerType: 'inline-size', borderTop: 1, borderColor: 'divider', p: 2 }}>
      <Box sx={{ display: 'grid', gap: 1.5, '@container (min-width: 300px)': { gridAutoFlow: 'column' } }}>
        {organization && <AccountField testId="account-organization" label="ОРГАНИЗАЦИЯ" text={organization} />}
        {role && <AccountField testId="account-role" label="РОЛЬ" text={role} />}
      </Box>
    </Box>
  );
}

/**
 * `& + &` matches a field that directly follows another, so the dividing line stands between two
 * fields and not beside a single one.
 */
function AccountField({ testId, label, text }: { testId: string; label: string; text: string }) {
  return (
    <Box
      data-testid={testId}
      sx={{
        minWidth: 0,
        '@container (min-width: 300px)': { '& + &': { borderLeft: 1, borderColor: 'divider', pl: 2 } },
      }}
    >
      <Typography variant="caption" color="textSecondary" component="div">
        {label}
      </Typography>
      <Typography sx={{ fontWeight: 700, overflowWrap: 'anywhere' }}>{text}</Typography>
    </Box>
  );
}
