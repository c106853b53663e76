import RadarIcon from '@mui/icons-material/Radar';
import RefreshIcon from '@mui/icons-material/Refresh';
import Alert from '@mui/material/Alert';
import AlertTitle from '@mui/material/AlertTitle';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import IconButton from '@mui/material/IconButton';
import Stack from '@mui/material/Stack';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import type { ReactElement } from 'react';
import { messageOf } from '@/core/errors';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { EmptyCard, PullToRefresh, showSnack, useAlive } from '@/core/ui';
import type { TargetHub } from '../../hardware/application/target-hub';
import { TargetCommandException, type TargetNode } from '../../hardware/domain';
import type { TargetAccess } from '../details/opened-target';
import type { BindHardware } from '../details/placement/target-relocation';
import { showTargetDetailsSheet } from '../details/target-details-sheet';
import { targetErrorText } from '../target-error-text';
import { HubCard, HubTargetCard } from './hub-cards';
import { isHubIdle } from './hub-state';

export interface TargetHubHardwareScreenProps {
  readonly controller: TargetHub;
  readonly access: TargetAccess;
  /** Tells the server where a board hangs now. */
  readonly onBindHardware: BindHardware;
}

/** The location's hub and everything that hangs on its line. */
export function TargetHubHardwareScreen({ controller, access, onBindHardware }: TargetHubHardwareScreenProps) {
  const hub = useNotifier(controller);
  const alive = useAlive();
  const boardFirmwareBusy = access.boardFirmwareBusyNow();
  const mayBegin = isHubIdle(hub) && !boardFirmwareBusy;

  const run = async (work: () => Promise<unknown>, done?: string) => {
    try {
      await work();
      if (done && alive()) showSnack(done, { tone: 'success' });
    } catch (error) {
      if (alive()) showSnack(targetErrorText(error), { tone: 'error' });
    }
  };
  const pull = async () => {
    if (!hub.session) await run(() => hub.retryNow());
    else if (mayBegin) await run(() => hub.refreshInventory());
  };
  const manage = ({ identity }: TargetNode) => {
    const sheet = showTargetDetailsSheet({
      ...access,
      controller,
      address: identity.address,
      onOpenFirmware: async () => undefined,
      onBindHardware,
    });
    unawaited(sheet, 'show a target');
  };

  return (
    <PullToRefresh testId="target-hub-screen" onRefresh={pull}>
      <Stack spacing={1.25} sx={{ p: 1.5, maxWidth: 900, mx: 'auto' }}>
        <Box sx={{ display: 'flex', alignItems: 'center' }}>
          <Typography variant="h3" component="h2" sx={{ flex: 1 }}>
            Блок управления
          </Typography>
          <HeaderAction
            title="Повторить опрос"
            icon={<RefreshIcon />}
            isEnabled={mayBegin}
            onClick={() => void run(() => hub.refreshInventory(), 'Опрос мишеней запущен')}
          />
        </Box>
        <HubCard hub={hub} />
        {boardFirmwareBusy && (
          <Alert severity="warning">Обновление привода выполняется. Команды Target Hub временно приостановлены.</Alert>
        )}
        <LinkError hub={hub} onRetry={() => void run(() => hub.retryNow())} />
        <Typography variant="h3" component="h2">
          Мишени
        </Typography>
        {hub.orderedTargets.length === 0 ? (
          <EmptyCard
            icon={<RadarIcon />}
            title={
              hub.phase === 'ready' ? 'Подключённых мишеней пока нет' : 'Ищу Kelo Target и опрашиваю линию RS-485…'
            }
          />
        ) : (
          <Box sx={{ display: 'grid', gridTemplateColumns: 'repeat(auto-fill, minmax(168px, 1fr))', gap: 1 }}>
            {hub.orderedTargets.map((node) => (
              <HubTargetCard key={node.identity.address} hub={hub} node={node} onManage={() => manage(node)} />
            ))}
          </Box>
        )}
      </Stack>
    </PullToRefresh>
  );
}

interface HeaderActionProps {
  readonly title: string;
  readonly icon: ReactElement;
  readonly isEnabled: boolean;
  readonly onClick: () => void;
}

function HeaderAction({ title, icon, isEnabled, onClick }: HeaderActionProps) {
  return (
    <Tooltip title={title}>
      <span>
        <IconButton aria-label={title} disabled={!isEnabled} onClick={onClick}>
          {icon}
        </IconButton>
      </span>
    </Tooltip>
  );
}

function LinkError({ hub, onRetry }: { hub: TargetHub; onRetry: () => void }) {
  const { lastError, session } = hub;
  if (!lastError || lastError instanceof TargetCommandException) return null;
  return (
    <Alert
      severity="error"
      variant="outlined"
      action={
        !session && (
          <Button color="inherit" size="small" onClick={onRetry}>
            Повторить
          </Button>
        )
      }
    >
      <AlertTitle>Ошибка связи</AlertTitle>
      {messageOf(lastError)}
    </Alert>
  );
}
