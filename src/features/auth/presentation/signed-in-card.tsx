/*
 * Shows who is signed in and offers to sign out. The user and the state are read from the session
 * during rendering, while signing out and its busy flag go through the flow. The card keeps no
 * state and subscribes to neither, so a change shows only when something above renders it again.
 */
import CheckCircleIcon from '@mui/icons-material/CheckCircle';
import LogoutIcon from '@mui/icons-material/Logout';
import PersonIcon from '@mui/icons-material/Person';
import Avatar from '@mui/material/Avatar';
import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { personName } from '@/core/text';
import { StatusBanner } from '@/core/ui';
import type { RangeSessionController } from '../application/session-controller';
import { SecondaryButton } from './auth-controls';
import type { AuthFlow } from './auth-flow';

export function SignedInCard({ flow, session }: { flow: AuthFlow; session: RangeSessionController }) {
  const { user, state } = session;
  // Both parts may be undefined, as the user itself may be. An empty result leaves out the bold
  // line, and the line below still shows the email or, without one, a general label.
  const name = personName(user?.firstName, user?.lastName);
  return (
    <>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5 }}>
        <Avatar>
          <PersonIcon />
        </Avatar>
        <Box sx={{ flex: 1, minWidth: 0, overflowWrap: 'anywhere' }}>
          {name && <Typography sx={{ fontWeight: 700 }}>{name}</Typography>}
          <Typography variant="body2" color="textSecondary">
            {user?.email ?? 'Пользователь Kelo'}
          </Typography>
        </Box>
        <CheckCircleIcon color="success" />
      </Box>
      {state === 'signedInOffline' && (
        <StatusBanner text="Сессия восстановлена офлайн. Данные синхронизируются позже." error={false} />
      )}
      <SecondaryButton
        testId="logout-submit"
        label="Выйти"
        icon={<LogoutIcon />}
        busy={flow.busy}
        onClick={() => void flow.logout()}
      />
    </>
  );
}
