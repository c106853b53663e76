/*
 * Shows full-page notices in place of the console or of a location that is not ready for work
 * without the server. Both gates share one centred page layout. The configuration gate only
 * informs, whereas the readiness gate offers a retry, a way back to another location and a logout.
 * It keeps no state of its own: the caller says whether work is under way and when a retry is
 * possible, and the waiting time is worked out anew from the clock at each render.
 */
import CloudDownloadIcon from '@mui/icons-material/CloudDownloadOutlined';
import SecurityIcon from '@mui/icons-material/Security';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Typography from '@mui/material/Typography';
import type { ReactElement, ReactNode } from 'react';
import { minSec } from '@/core/text';
import { type Instant, instantFromUs, toMs } from '@/core/time/instant';
import { operatorText, ProgressButton, showSnack, useTick } from '@/core/ui';
import type { Clock } from '@/platform/ports';

/** Stands in place of the whole console when the build trusts no keys. */
export function RangeOfflineConfigurationGate({ message }: { message: string }) {
  return (
    <GatePage icon={<SecurityIcon />} title="Автономный режим не настроен" message={message}>
      <Typography variant="caption" color="textSecondary">
        Код: offline_trust_not_configured
      </Typography>
    </GatePage>
  );
}

interface RangeOfflineReadinessGateProps {
  readonly message: string;
  readonly retry: () => void;
  readonly logout: () => Promise<void>;
  /**
   * Locks the way back and the logout as well, so that neither starts during a check.
   */
  readonly busy: boolean;
  /** The name of the location that can be opened instead. */
  readonly wayBack?: string;
  /**
   * Belongs together with `wayBack`, which alone decides whether the button shows. Without this
   * function a press does nothing, as the optional call skips the `catch` too.
   */
  readonly goBack?: () => Promise<void>;
  /** By the tablet's own clock. */
  readonly retryAvailableAt?: Instant;
  readonly clock: Pick<Clock, 'wallUs'>;
}

/** Stands in place of a location that could not go on if the server were lost. */
export function RangeOfflineReadinessGate(props: RangeOfflineReadinessGateProps) {
  const { message, retry, logout, busy, wayBack, goBack, retryAvailableAt, clock } = props;
  // Redraws once a second so that the countdown moves and the button is released, but only when
  // there is an instant to wait for.
  useTick(1000, retryAvailableAt !== undefined);
  const waitSeconds = secondsUntil(retryAvailableAt, clock);
  // Takes the fallback text first and returns the handler for `catch`, so a failed logout or
  // change of location ends in a message and not in an unhandled rejection.
  const tell = (fallback: string) => (error: unknown) =>
    void showSnack(operatorText(error, fallback), { tone: 'error' });
  return (
    <GatePage icon={<CloudDownloadIcon />} title="Подготовьте автономную работу" message={message}>
      <Typography variant="body2" color="textSecondary">
        После успешной подготовки интернет для Play, Stop и статистики не понадобится.
      </Typography>
      <ProgressButton
        testId="offline-readiness-retry"
        label={waitSeconds > 0 ? `Повторить через ${minSec(waitSeconds)}` : 'Повторить'}
        busyLabel="Проверяем…"
        busy={busy}
        disabled={waitSeconds > 0}
        onClick={retry}
        fullWidth
      />
      {wayBack !== undefined && (
        <Button
          data-testid="offline-readiness-way-back"
          variant="outlined"
          disabled={busy}
          onClick={() => goBack?.().catch(tell('Не удалось сменить точку. Попробуйте ещё раз.'))}
          fullWidth
        >
          Вернуться на точку «{wayBack}»
        </Button>
      )}
      <Button
        data-testid="offline-readiness-logout"
        disabled={busy}
        onClick={() => logout().catch(tell('Не удалось выйти из аккаунта.'))}
        fullWidth
      >
        Выйти из аккаунта
      </Button>
    </GatePage>
  );
}

function secondsUntil(instant: Instant | undefined, clock: Pick<Clock, 'wallUs'>): number {
  if (instant === undefined) return 0;
  // Rounds up so that the button is not released early: with 0.2 seconds left it still shows one
  // second. An instant in the past gives 0 and no negative wait.
  return Math.max(0, Math.ceil((toMs(instant) - toMs(instantFromUs(clock.wallUs()))) / 1000));
}

interface GatePageProps {
  readonly icon: ReactElement;
  readonly title: string;
  readonly message: string;
  readonly children: ReactNode;
}

function GatePage({ icon, title, message, children }: GatePageProps) {
  // The outer box scrolls and the inner one is at least as high as it. Short content is thus
  // centred, and on a low screen long content grows downwards and stays within reach.
  return (
    <Box component="main" sx={{ height: '100dvh', overflowY: 'auto', px: 3 }}>
      <Box
        sx={{
          minHeight: '100%',
          maxWidth: 420,
          mx: 'auto',
          py: 3,
          display: 'flex',
          flexDirection: 'column',
          alignItems: 'center',
          justifyContent: 'center',
          gap: 2,
          textAlign: 'center',
        }}
      >
        <Box sx={{ display: 'flex', color: 'primary.main', '& svg': { fontSize: 56 } }}>{icon}</Box>
        <Typography variant="h2" component="h1">
          {title}
        </Typography>
        <Typography>{message}</Typography>
        {children}
      </Box>
    </Box>
  );
}
