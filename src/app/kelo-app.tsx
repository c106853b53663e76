import Button from '@mui/material/Button';
import Container from '@mui/material/Container';
import CssBaseline from '@mui/material/CssBaseline';
import { ThemeProvider } from '@mui/material/styles';
import Typography from '@mui/material/Typography';
import { useEffect, useState } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { AppTheme } from '@/core/theme/app-theme';
import { OverlayHost, PlatformContext, type ScreenPlatform } from '@/core/ui';
import { RangeSessionController } from '@/features/auth/application/session-controller';
import { AuthFlowScreen } from '@/features/auth/presentation/auth-flow-screen';
import { RangeSplash } from './range-splash';

const reconnectEveryMs = 5000;

export function KeloApp({ platform }: { platform: ScreenPlatform }) {
  const [session] = useState(() => new RangeSessionController(platform));
  useEffect(() => unawaited(session.initialize(), 'restore the session'), [session]);
  return (
    <ThemeProvider theme={AppTheme.dark}>
      <CssBaseline />
      <PlatformContext value={platform}>
        <PresentScreen session={session} />
        <OverlayHost />
      </PlatformContext>
    </ThemeProvider>
  );
}

function PresentScreen({ session }: { session: RangeSessionController }) {
  const { state } = useNotifier(session);
  if (state === 'restoring') return <RangeSplash status="Восстанавливаем сессию…" />;
  if (state === 'signedOut') return <AuthFlowScreen session={session} />;
  return <HomePage session={session} />;
}

function HomePage({ session }: { session: RangeSessionController }) {
  const { user, state, isBusy } = useNotifier(session);
  useEffect(() => {
    if (state !== 'signedInOffline') return;
    const timer = setInterval(() => unawaited(session.revalidate(), 'confirm the session'), reconnectEveryMs);
    return () => clearInterval(timer);
  }, [session, state]);
  return (
    <Container maxWidth="xs" sx={{ py: 6, textAlign: 'center' }}>
      <Typography variant="h2" component="h1" data-testid="home-user" gutterBottom>
        {user?.displayName}
      </Typography>
      <Typography color="textSecondary" gutterBottom>
        {state === 'signedIn' ? 'На связи' : 'Без связи'}
      </Typography>
      <Button
        data-testid="home-logout"
        variant="outlined"
        disabled={isBusy}
        onClick={() => unawaited(session.logout(), 'sign out')}
      >
        Выйти
      </Button>
    </Container>
  );
}
