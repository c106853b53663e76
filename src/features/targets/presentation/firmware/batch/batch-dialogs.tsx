/*
 * Draws a firmware batch from the offer to its result: the question before it, the dialog while it
 * runs and the card that stands for it when put aside. The dialog and the card subscribe to the
 * same progress object, and the smaller parts read it when these are drawn again. Nothing is
 * installed from here; the answers go to callbacks, and the one command given to a running batch
 * is to stop after the current device. The share done is a number from 0 to 1 and is multiplied by
 * 100 for bars and labels.
 */
import CheckIcon from '@mui/icons-material/CheckCircle';
import CloseIcon from '@mui/icons-material/Close';
import UpdateIcon from '@mui/icons-material/SystemUpdateAlt';
import WarningIcon from '@mui/icons-material/WarningAmber';
import Alert from '@mui/material/Alert';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Divider from '@mui/material/Divider';
import IconButton from '@mui/material/IconButton';
import LinearProgress from '@mui/material/LinearProgress';
import Stack from '@mui/material/Stack';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import type { ReactElement, ReactNode } from 'react';
import { useNotifier, usePacedNotifier } from '@/core/state';
import { elapsed, remaining } from '@/core/text';
import { DialogFrame, SelectionCard, useTick } from '@/core/ui';
import type { TargetHub } from '../../../hardware/application/target-hub';
import { type BatchProgress, stageNames, stageOf } from './batch-progress';
import { type FirmwareBatch, isStillAvailable } from './firmware-batch';

interface UpdatesDialogProps {
  readonly hub: TargetHub;
  readonly batch: FirmwareBatch;
  /**
   * A function, asked again at each render, so that the button follows the right to start as it is
   * then.
   */
  readonly mayStart: () => boolean;
  readonly onAnswer: (isWanted: boolean) => void;
}

/** Offers all new firmware at once. */
export function FirmwareUpdatesDialog({ hub, batch, mayStart, onAnswer }: UpdatesDialogProps) {
  // The offer was made for the devices of an earlier moment. Each paced change of the hub checks
  // it again; if it no longer holds, the button is disabled and a warning explains why, while the
  // dialog itself stays open.
  const canStart = isStillAvailable(usePacedNotifier(hub), batch) && mayStart();
  return (
    <DialogFrame
      testId="firmware-updates"
      title={
        <Titled icon={<UpdateIcon color="primary" />} text="Доступны обновления">
          <Tooltip title="Позже">
            <IconButton sx={{ ml: 'auto' }} onClick={() => onAnswer(false)}>
              <CloseIcon />
            </IconButton>
          </Tooltip>
        </Titled>
      }
      actions={
        <>
          <Button color="inherit" onClick={() => onAnswer(false)}>
            Позже
          </Button>
          <Button variant="contained" disabled={!canStart} onClick={() => onAnswer(true)}>
            Обновить все
          </Button>
        </>
      }
    >
      <Stack spacing={1} divider={<Divider />}>
        {batch.offers.map(({ address, title, currentVersion, release }) => (
          <Box key={address ?? 'hub'}>
            <Typography sx={{ fontWeight: 700 }}>{title}</Typography>
            <Typography variant="body2" color="textSecondary" sx={{ whiteSpace: 'pre-wrap' }}>
              {`Текущая ${currentVersion}  →  доступна ${release.version}`}
            </Typography>
          </Box>
        ))}
      </Stack>
      {!canStart && (
        <Alert severity="warning" sx={{ mt: 2 }}>
          Состав устройств изменился. Закройте окно — после проверки появится актуальное предложение.
        </Alert>
      )}
    </DialogFrame>
  );
}

interface ProgressDialogProps {
  readonly hub: TargetHub;
  readonly progress: BatchProgress;
  readonly onClose: () => void;
}

/** The console can be used meanwhile: whoever puts it aside finds it again on the hub's screen. */
export function BatchProgressDialog({ hub, progress, onClose }: ProgressDialogProps) {
  // This subscription also serves `Counters`, `Outcome` and `CurrentDevice`, which get the same
  // object and do not subscribe themselves.
  const { finished, failures, overall } = useNotifier(progress);
  // Draws the dialog once a second while the batch runs. The remaining time and the hub's status
  // are read during drawing, and the hub is not subscribed to here, so without the tick they could
  // stand still between two notifications. It ends with the batch.
  useTick(1000, !finished);
  const hasFailed = failures.length > 0;
  return (
    <DialogFrame
      testId="firmware-batch"
      title={<Titled icon={<StateIcon isFinished={finished} hasFailed={hasFailed} />} text="Обновление оборудования" />}
      dismissible={false}
      actions={
        finished ? (
          <Button fullWidth variant="contained" onClick={onClose}>
            {hasFailed ? 'Закрыть' : 'Готово'}
          </Button>
        ) : (
          <>
            <Typography variant="caption" color="textSecondary" sx={{ width: '100%', textAlign: 'center' }}>
              Не выключайте питание и держите телефон рядом с оборудованием.
            </Typography>
            <Button color="inherit" onClick={onClose}>
              Свернуть
            </Button>
            <StopAfterCurrent progress={progress} />
          </>
        )
      }
    >
      <Stack spacing={1.5}>
        <Box>
          <Line left="Общий прогресс обновления" right={percent(overall)} />
          <LinearProgress variant="determinate" value={overall * 100} aria-label="Общий прогресс обновления" />
        </Box>
        <Counters progress={progress} />
        {finished ? <Outcome progress={progress} /> : <CurrentDevice hub={hub} progress={progress} />}
        {hasFailed && (
          <Alert data-testid="firmware-batch-failures" severity="error" sx={{ whiteSpace: 'pre-line' }}>
            {failures.join('\n\n')}
          </Alert>
        )}
      </Stack>
    </DialogFrame>
  );
}

function StopAfterCurrent({ progress }: { progress: BatchProgress }) {
  // With a single device there is none after the current one, so stopping after it would change
  // nothing.
  if (progress.items.length < 2) return null;
  return (
    <Button
      data-testid="firmware-batch-stop"
      color="error"
      disabled={progress.isStopRequested}
      onClick={() => progress.stopAfterCurrent()}
    >
      {progress.isStopRequested ? 'Остановится после этого' : 'Остановить после этого'}
    </Button>
  );
}

/** A batch whose window was put aside. */
export function BatchCard({ progress, onOpen }: { progress: BatchProgress; onOpen: () => void }) {
  const { finished, failures, overall, items, currentIndex } = useNotifier(progress);
  // No item stands at the index while the list is still being prepared, hence the fallback title.
  const current = items[currentIndex]?.offer.title ?? 'Подготовка';
  return (
    <SelectionCard
      testId="firmware-batch-card"
      icon={<StateIcon isFinished={finished} hasFailed={failures.length > 0} />}
      title="Обновление оборудования"
      subtitle={finished ? outcomeText(progress) : `${current} · ${percent(overall)}`}
      onClick={onOpen}
    />
  );
}

function Counters({ progress: { items } }: { progress: BatchProgress }) {
  // An offer without an address is the hub's own. With offers for the hub and for addresses 4 and
  // 5, of which 4 is completed, the targets give 1 of 2 and the hub 0 of 1.
  const count = (isHub: boolean) => {
    const kind = items.filter(({ offer }) => (offer.address === undefined) === isHub);
    return { all: kind.length, done: kind.filter(({ outcome }) => outcome === 'completed').length };
  };
  const [targets, hubs] = [count(false), count(true)];
  return (
    <Box>
      <Line left="Мишени" right={`${targets.done} из ${targets.all}`} />
      {hubs.all > 0 && <Line left="Target Hub" right={`${hubs.done} из ${hubs.all}`} />}
    </Box>
  );
}

/**
 * Failures are looked at first, so a batch that was stopped and also had a failure is reported as
 * one with errors. Without failures, a batch that did not succeed must have been stopped.
 */
function outcomeText({ succeeded, failures }: BatchProgress): string {
  if (failures.length > 0) return 'Завершено с ошибками';
  return succeeded ? 'Обновление завершено' : 'Обновление остановлено';
}

function Outcome({ progress }: { progress: BatchProgress }) {
  const { items, succeeded, elapsedSeconds } = progress;
  // Counts every device that is neither waiting nor being worked on, whatever its outcome. This
  // can therefore be more than the completed ones in `Counters`: a failed device is processed but
  // not done.
  const processed = items.filter(({ outcome }) => outcome !== 'pending' && outcome !== 'active').length;
  return (
    <Box role="status">
      <Typography sx={{ fontWeight: 700 }}>{outcomeText(progress)}</Typography>
      <Line left={`${processed} из ${items.length} устройств обработано`} right={elapsed(elapsedSeconds)} />
      <Typography variant="body2">
        {succeeded ? 'Все версии установлены и подтверждены' : 'Некоторые устройства требуют повторного обновления'}
      </Typography>
      {items.map(
        ({ offer, note }) =>
          note && <Typography key={offer.address ?? 'hub'} variant="body2">{`${offer.title}: ${note}`}</Typography>,
      )}
    </Box>
  );
}

const linkIsLost = 'Связь с Target Hub прервалась. Обновление продолжится, когда она вернётся.';

function CurrentDevice({ hub, progress }: { hub: TargetHub; progress: BatchProgress }) {
  const { items, currentIndex, remainingSeconds } = progress;
  // Undefined before the list is prepared. The title, the position and the stages all depend on
  // it, and the stages are left out until there is a device.
  const current = items[currentIndex];
  // A link that is not ready counts as lost only while the hub's firmware work is at rest; during
  // that work the status of the work is shown instead.
  const isWaiting = hub.link.phase !== 'ready' && !hub.firmware.isAtWork;
  const preparing = isWaiting ? linkIsLost : current ? 'Подготавливаю обновление…' : 'Подготавливаю список устройств…';
  // The text of the release comes first, then the stage of the transfer, then the general
  // sentence. The operator is `||` because a text that is blank after trimming must fall through
  // as well; `??` would show an empty line. The result also goes to `stageOf`, which finds the
  // active stage with it.
  const status = hub.firmware.release?.text?.trim() || hub.firmware.transfer?.stage.trim() || preparing;
  return (
    <Box>
      <Typography sx={{ fontWeight: 700 }}>{current?.offer.title ?? 'Подготовка'}</Typography>
      <Line
        left={current ? `Устройство ${currentIndex + 1} из ${items.length}` : 'Подготовка списка устройств'}
        right={`Осталось ${remaining(remainingSeconds)}`}
      />
      <Typography variant="body2">{status}</Typography>
      {current && <Stages {...stageOf(hub, status)} />}
    </Box>
  );
}

/**
 * Draws one bar for each stage name; the index in `stageNames` is compared with the active stage,
 * so the order of the names is the order of the work.
 */
function Stages({ stage: active, part }: ReturnType<typeof stageOf>) {
  return (
    <Stack spacing={1} sx={{ mt: 1.5 }}>
      {stageNames.map((name, stage) => {
        // With stage 1 active and a part of 0.4, stage 0 gets 1, stage 1 gets 0.4 and later ones
        // 0, which makes bars of 100, 40 and 0. If the part is undefined, the active bar runs
        // without a measure and shows no percentage.
        const done = stage < active ? 1 : stage === active ? part : 0;
        return (
          <Box
            key={name}
            aria-current={stage === active ? 'step' : undefined}
            sx={{ opacity: stage > active ? 0.5 : 1 }}
          >
            <Line
              left={name}
              right={stage < active ? '✓' : stage === active && part !== undefined ? percent(part) : ''}
            />
            <LinearProgress
              aria-label={name}
              variant={done === undefined ? 'indeterminate' : 'determinate'}
              value={(done ?? 0) * 100}
            />
          </Box>
        );
      })}
    </Stack>
  );
}

function StateIcon({ isFinished, hasFailed }: { isFinished: boolean; hasFailed: boolean }) {
  // Failures do not change the icon while the batch still runs; the warning sign waits for the
  // end.
  if (!isFinished) return <UpdateIcon color="primary" />;
  return hasFailed ? <WarningIcon color="warning" /> : <CheckIcon color="primary" />;
}

function Titled({ icon, text, children }: { icon: ReactElement; text: string; children?: ReactNode }) {
  return (
    <Box component="span" sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
      {icon}
      {text}
      {children}
    </Box>
  );
}

function Line({ left, right }: { left: string; right: string }) {
  return (
    <Box sx={{ display: 'flex', flexWrap: 'wrap', justifyContent: 'space-between', columnGap: 1 }}>
      <Typography variant="body2">{left}</Typography>
      <Typography variant="body2" sx={{ whiteSpace: 'nowrap' }}>
        {right}
      </Typography>
    </Box>
  );
}

/**
 * Rounds to whole percents: 0.426 becomes 43%. From 0.995 on it reads 100%, so that label alone
 * does not mean that the work is finished.
 */
const percent = (part: number) => `${Math.round(part * 100)}%`;
