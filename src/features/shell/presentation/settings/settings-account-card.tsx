/*
 * Draws the signed-in user as one large button: avatar, name, email, phone and, if there is one,
 * the address that still waits for confirmation. The card keeps no copy of these values; it reads
 * the user from the session controller through useNotifier, and a tap hands that same controller
 * to the editor. What the editor saves therefore comes back through the session and not as a
 * result of the click.
 */
import AlternateEmailIcon from '@mui/icons-material/AlternateEmail';
import EditIcon from '@mui/icons-material/Edit';
import MarkEmailUnreadIcon from '@mui/icons-material/MarkEmailUnread';
import PhoneIcon from '@mui/icons-material/Phone';
import Avatar from '@mui/material/Avatar';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import Typography from '@mui/material/Typography';
import type { ReactElement } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { initial } from '@/core/text';
import { twoLines } from '@/core/theme/app-theme';
import { useAlive } from '@/core/ui';
import type { RangeSessionController } from '@/features/auth/application/session-controller';
import { editAccount } from './account-editor-sheet';

/** Who is signed in, and how the range reaches them. */
export function SettingsAccountCard({ session }: { session: RangeSessionController }) {
  // Both hooks stand above the early return, because React needs the same hooks in the same order
  // on every render, also on one without a user.
  const alive = useAlive();
  const { user } = useNotifier(session);
  if (!user) return null;
  // An empty phone counts as missing, just as an absent one does: the line then shows the
  // placeholder text in the disabled colour. A pending address gets a row of its own below, while
  // the email line keeps showing user.email.
  return (
    <ButtonBase
      data-testid="settings-account-card"
      onClick={() => unawaited(editAccount(session, alive), 'edit the account')}
      sx={{
        display: 'block',
        width: '100%',
        p: 2,
        textAlign: 'left',
        border: 1,
        borderColor: 'divider',
        borderRadius: 1,
        bgcolor: 'background.paper',
      }}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 2 }}>
        <Avatar sx={{ bgcolor: 'primary.main', color: 'primary.contrastText' }}>{initial(user.displayName)}</Avatar>
        <Box sx={{ flex: 1, minWidth: 0 }}>
          <Typography sx={{ fontWeight: 700 }} noWrap>
            {user.displayName}
          </Typography>
          <ContactLine testId="settings-account-email" icon={<AlternateEmailIcon />} text={user.email} />
          <ContactLine
            testId="settings-account-phone"
            icon={<PhoneIcon />}
            text={user.phone || 'Телефон не указан'}
            isPlaceholder={!user.phone}
          />
        </Box>
        <EditIcon data-testid="settings-account-edit" color="primary" />
      </Box>
      {user.pendingEmail && (
        <Box
          data-testid="settings-account-pending-email"
          sx={{ display: 'flex', alignItems: 'center', gap: 1, mt: 1.5, color: 'primary.main' }}
        >
          <MarkEmailUnreadIcon fontSize="small" />
          <Typography variant="body2" sx={{ ...twoLines, overflowWrap: 'anywhere' }}>
            Ждёт подтверждения: {user.pendingEmail}
          </Typography>
        </Box>
      )}
    </ButtonBase>
  );
}

interface ContactLineProps {
  readonly testId: string;
  readonly icon: ReactElement;
  readonly text: string;
  readonly isPlaceholder?: boolean;
}

/**
 * The test id sits on the text alone, without the icon. To cut a long text with an ellipsis,
 * noWrap needs a parent that may shrink, hence minWidth 0 on the column in the card.
 */
function ContactLine({ testId, icon, text, isPlaceholder = false }: ContactLineProps) {
  return (
    <Box
      sx={{
        display: 'flex',
        alignItems: 'center',
        gap: 0.75,
        mt: 0.25,
        color: isPlaceholder ? 'text.disabled' : 'text.secondary',
        '& svg': { fontSize: 15 },
      }}
    >
      {icon}
      <Typography variant="body2" noWrap data-testid={testId}>
        {text}
      </Typography>
    </Box>
  );
}
