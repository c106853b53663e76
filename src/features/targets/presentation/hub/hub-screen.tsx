/*
 * Lays out the operator's page for one hub: header actions, the hub's card, notices, the grid of
 * targets and the diagnostics. The page follows the hub through a paced subscription and derives
 * from it which actions are open. Provisioning, numbering, polling and stopping a demo go through
 * one runner that turns a failure into a snack. Provisioning and numbering first make sure that a
 * structure exists, then work on the hub, and only then report to the server. The notices are
 * small components that draw nothing when they have nothing to say.
 */
import AddIcon from '@mui/icons-material/AddCircle';
import NumbersIcon from '@mui/icons-material/FormatListNumbered';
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
import { type ReactElement, useEffect } from 'react';
import { unawaited } from '@/core/log';
import { usePacedNotifier } from '@/core/state';
import { confirmDialog, EmptyCard, PullToRefresh, showSnack, useAlive } from '@/core/ui';
import type { FilePicker } from '@/platform/ports';
import type { UntoldPlaces } from '../../application/untold-places';
import type { TargetHub } from '../../hardware/application/target-hub';
import {
  hubOccupations,
  type PlacedBoard,
  TargetCommandException,
  type TargetNode,
  type TargetPlacement,
} from '../../hardware/domain';
import type { TargetAccess } from '../details/opened-target';
import type { PlaceReports } from '../details/placement/target-relocation';
import { showTargetDetailsSheet } from '../details/target-details-sheet';
import { BatchCard } from '../firmware/batch/batch-dialogs';
import { HubUpdates } from '../firmware/batch/hub-updates';
import { useFirmwareBatch } from '../firmware/batch/use-firmware-batch';
import { showTargetFirmwareSheet } from '../firmware/install-firmware';
import { showTargetAutoNumberingSheet } from '../numbering/numbering-sheet';
import { isHubAway, linkErrorText, targetErrorText } from '../target-error-text';
import { HubDiagnosticsSection } from './diagnostics';
import { HubCard, HubTargetCard } from './hub-cards';
import { firmwareProgress, isHubIdle, trialSettingsText } from './hub-state';
import { provisionNewTarget } from './provision-dialog';

interface TargetHubHardwareScreenProps {
  readonly controller: TargetHub;
  readonly access: TargetAccess;
  readonly files: FilePicker;
  /** Somebody plays at the location: new firmware is not offered meanwhile. */
  readonly hasGamesNow: () => boolean;
  /**
   * Narrowed to what is used: the details sheet needs the reports, numbering needs `tell`, and the
   * cards need `hitsRefusal`.
   */
  readonly places: PlaceReports & Pick<UntoldPlaces, 'tell' | 'hitsRefusal'>;
  /** Where the next new board can hang. */
  readonly freePlace: () => TargetPlacement | undefined;
  /** Nobody has said yet how many places there are: no target can be hung up before. */
  readonly needsStructure: () => boolean;
  readonly onOpenStructure: () => void;
}

/** The location's hub and everything that hangs on its line. */
export function TargetHubHardwareScreen({ controller, access, files, ...props }: TargetHubHardwareScreenProps) {
  const { places } = props;
  const hub = usePacedNotifier(controller);
  // The flows below can outlast the screen; this tells whether it is still there to show a result.
  const alive = useAlive();
  // Asks once for each controller, not at every render. Nobody waits for the answer: it reaches
  // the cards through `firmware.offers`.
  useEffect(() => unawaited(controller.firmware.offers.checkFirmwareUpdates(), 'look for new firmware'), [controller]);
  const onUpdateTarget = useFirmwareBatch(hub, access, props.hasGamesNow);
  // Looked up by controller rather than created as state here; its `batch` is what the card below
  // shows, and `open` brings the dialog back.
  const updates = HubUpdates.of(controller);
  const boardFirmwareBusy = access.boardFirmwareBusyNow();
  // Needs a ready link, no busy target, no occupant of the hub and no drive being updated. It
  // gates whatever starts new work on the line.
  const mayBegin = isHubIdle(hub) && !boardFirmwareBusy;
  // Looser than `mayBegin`: a busy target or a link that is not ready leaves the update button
  // open, while an occupant of the hub or a missing right closes it.
  const mayUpdate = hub.traffic.occupant === undefined && access.canConfigureNow();

  // Never rejects because of `work`, which is why the buttons can drop its promise with `void`. A
  // `done` text is shown only after the work has succeeded.
  const run = async (work: () => Promise<unknown>, done?: string) => {
    try {
      await work();
      if (done && alive()) showSnack(done, { tone: 'success' });
    } catch (error) {
      // Once the screen is gone, the error is swallowed without a snack.
      if (alive()) showSnack(targetErrorText(error), { tone: 'error' });
    }
  };
  const pull = async () => {
    // Pulling down means two things: without a session it tries the link again, with one it polls
    // the targets. While other work is going on it does nothing and ends at once.
    if (!hub.link.session) await run(() => hub.link.retryNow());
    else if (mayBegin) await run(() => hub.targets.refreshInventory());
  };
  /** What keeps the server from it stands above the screen. */
  const isTold = (uid: string) =>
    places.told(uid).then(
      () => true,
      () => false,
    );
  // Answers whether the caller may go on. Even a yes to the question gives `false`: it leads away
  // to the structure, and the action has to be started anew afterwards.
  const hasStructure = async () => {
    if (!props.needsStructure()) return true;
    if (await confirmDialog(structureQuestion)) props.onOpenStructure();
    return false;
  };
  const provision = async () => {
    if (!(await hasStructure())) return;
    // The free place is computed at this moment, after the structure check, and can be
    // `undefined`.
    const uid = await provisionNewTarget(hub, props.freePlace());
    // Success is claimed only when both the board and the server have the place. A server that
    // failed is not reported here, since `isTold` turns its rejection into `false`.
    if (uid && (await isTold(uid))) showSnack('Мишень назначена и проверена', { tone: 'success' });
  };
  const number = async () => {
    if (!(await hasStructure())) return;
    const silent = await showTargetAutoNumberingSheet(hub);
    // No list means that nothing was numbered. An empty list is truthy and goes on: each board got
    // its place.
    if (!silent) return;
    // The result on the line is shown before the server is told, so a server that fails cannot
    // hide that the shelf was written.
    showNumbered(silent, 'Нумерация выбранной полки записана и проверена');
    // Awaited so that a rejection reaches `run` and is shown.
    await places.tell();
  };
  // Without an address the sheet is about the hub itself. The hub's update button passes
  // `undefined` and `true` to see only what is newer.
  const openFirmware = (address?: number, onlyUpdates = false) =>
    showTargetFirmwareSheet({ hub, access, files, address, onlyUpdates, onUpdateTarget });
  const manage = ({ identity }: TargetNode) => {
    // `access` is spread first, so the fields named after it win over any of the same name.
    const sheet = showTargetDetailsSheet({
      ...access,
      controller,
      address: identity.address,
      // Takes the address from the node the sheet hands over, not from the one it was opened with.
      onOpenFirmware: (shown) => openFirmware(shown.identity.address),
      places,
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
            title="Назначить новую плату"
            icon={<AddIcon />}
            isEnabled={mayBegin && access.canConfigureNow()}
            onClick={() => void run(provision)}
          />
          <HeaderAction
            title="Автоматическая нумерация мишеней"
            icon={<NumbersIcon />}
            isEnabled={mayBegin && access.canConfigureNow() && access.canControlNow()}
            onClick={() => void run(number)}
          />
          <HeaderAction
            title="Повторить опрос"
            icon={<RefreshIcon />}
            isEnabled={mayBegin}
            onClick={() => void run(() => hub.targets.refreshInventory(), 'Опрос мишеней запущен')}
          />
        </Box>
        <HubCard
          hub={hub}
          onOpenFirmware={() => void openFirmware()}
          onUpdate={() => void openFirmware(undefined, true)}
        />
        {updates.batch && <BatchCard progress={updates.batch} onOpen={() => updates.open()} />}
        <RunningDemo hub={hub} onStop={() => void run(() => hub.demonstration.stopSequentialTargetDemo())} />
        {boardFirmwareBusy && (
          <Alert severity="warning">Обновление привода выполняется. Команды Target Hub временно приостановлены.</Alert>
        )}
        <UnfinishedShelf
          hub={hub}
          isEnabled={mayBegin && access.canConfigureNow()}
          onFinish={() =>
            void run(async () => showNumbered(await hub.places.finishShelf(), 'Нумерация полки завершена'))
          }
        />
        {hub.targets.withTrialSettings.map(({ uid, place }) => (
          <Alert key={uid} severity="warning" variant="outlined">
            {`Мишень${place && ` №${place}`}. ${trialSettingsText}`}
          </Alert>
        ))}
        <LinkError hub={hub} onRetry={() => void run(() => hub.link.retryNow())} />
        <Typography variant="h3" component="h2">
          Мишени
        </Typography>
        {hub.targets.ordered.length === 0 ? (
          <EmptyCard
            icon={<RadarIcon />}
            title={
              hub.link.phase === 'ready' ? 'Подключённых мишеней пока нет' : 'Ищу Kelo Target и опрашиваю линию RS-485…'
            }
          />
        ) : (
          <Box sx={{ display: 'grid', gridTemplateColumns: 'repeat(auto-fill, minmax(168px, 1fr))', gap: 1 }}>
            {hub.targets.ordered.map((node) => (
              <HubTargetCard
                key={node.identity.address}
                hub={hub}
                node={node}
                hitsRefusal={node.online && node.identity.uidHex !== '' ? places.hitsRefusal(node) : undefined}
                onManage={() => manage(node)}
                onOpenFirmware={() => void openFirmware(node.identity.address)}
                onUpdate={mayUpdate ? () => onUpdateTarget(node.identity.address) : undefined}
              />
            ))}
          </Box>
        )}
        <HubDiagnosticsSection hub={hub} />
      </Stack>
    </PullToRefresh>
  );
}

/** `silent`: what is still without its place. */
function showNumbered(silent: readonly PlacedBoard[], done: string): void {
  // An empty list means that each board of the shelf confirmed its place. `void` drops whatever
  // `showSnack` returns.
  if (silent.length === 0) return void showSnack(done, { tone: 'success' });
  // Boards 3 and 7 become "№3, №7".
  const names = silent.map(({ address }) => `№${address}`).join(', ');
  // The button named in this text is the one in `UnfinishedShelf`; the two labels have to change
  // together.
  showSnack(`Полка записана, но не отвечает RS-485 ${names}. Когда ответит, нажмите «Завершить».`, { tone: 'error' });
}

const structureQuestion = {
  testId: 'targets-need-structure',
  title: 'Сначала создайте структуру',
  text: 'Каждая мишень получает место в структуре точки, а её ещё нет.',
  confirm: 'К структуре',
};

interface HeaderActionProps {
  readonly title: string;
  readonly icon: ReactElement;
  readonly isEnabled: boolean;
  readonly onClick: () => void;
}

/**
 * The `span` is there for the tooltip: a disabled button fires no pointer events, so the title
 * would not appear over it. The button carries its own `aria-label`, as the tooltip labels only
 * the span.
 */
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

/** Why nothing can be begun: it is stopped here, too. */
function RunningDemo({ hub: { demonstration }, onStop }: { hub: TargetHub; onStop: () => void }) {
  // Losing sight of the hub colours the alert as an error even while the demo is stopping. The
  // demo's own status text is used in these two cases, the general wording for an occupied hub
  // otherwise.
  const { isRunning, isOutOfSight, isStopping, statusText } = demonstration;
  if (!isRunning) return null;
  return (
    <Alert
      data-testid="target-hub-demo"
      severity={isOutOfSight ? 'error' : 'info'}
      variant="outlined"
      action={
        <Button color="inherit" size="small" onClick={onStop}>
          {isStopping ? 'Стоп…' : 'Остановить'}
        </Button>
      }
    >
      {isOutOfSight || isStopping ? statusText : hubOccupations.demo.meanwhile}
    </Alert>
  );
}

interface UnfinishedShelfProps {
  readonly hub: TargetHub;
  readonly isEnabled: boolean;
  readonly onFinish: () => void;
}

/** Its numbering broke off, or went past a target that did not answer then. */
function UnfinishedShelf({ hub, isEnabled, onFinish }: UnfinishedShelfProps) {
  // Finishing can again leave boards that do not answer; the notice stays for as long as the hub
  // reports a shelf here.
  const place = hub.places.unfinishedShelf;
  if (!place) return null;
  return (
    <Alert
      data-testid="target-numbering-unfinished"
      severity="warning"
      variant="outlined"
      action={
        <Button color="inherit" size="small" disabled={!isEnabled} onClick={onFinish}>
          Завершить
        </Button>
      }
    >
      {`Нумерация полки ${place.shelf}, шкафа ${place.cabinet} не завершена: не все мишени получили свои места.`}
    </Alert>
  );
}

/**
 * Takes the colour out of an alert about a hub that is merely away. The icon is named separately
 * because the alert gives it a colour of its own.
 */
const ordinary = { borderColor: 'divider', '&, & .MuiAlert-icon': { color: 'text.secondary' } };

/**
 * Chooses its wording by session: with one, the error is about the hub's work; without one, it is
 * about the link. The title and the retry button belong to the second case, the button only when
 * `isForOperator` holds, the title only when the hub is not simply away.
 */
function LinkError({ hub, onRetry }: { hub: TargetHub; onRetry: () => void }) {
  const { lastError } = hub;
  const { session, isForOperator } = hub.link;
  // A hub restarts into its new firmware: its card shows how far that is.
  const isExpected = !session && firmwareProgress(hub, undefined) !== undefined;
  // A failed command is no fault of the link, so it is left out here; when it was started through
  // `run`, its snack has already told of it.
  if (!lastError || lastError instanceof TargetCommandException || isExpected) return null;
  const isAway = isHubAway(hub);
  return (
    <Alert
      severity={isAway ? 'info' : 'error'}
      variant="outlined"
      sx={isAway ? ordinary : undefined}
      action={
        !session &&
        isForOperator && (
          <Button color="inherit" size="small" onClick={onRetry}>
            Повторить
          </Button>
        )
      }
    >
      {!session && !isAway && <AlertTitle>Ошибка связи</AlertTitle>}
      {session ? targetErrorText(lastError) : linkErrorText(hub)}
    </Alert>
  );
}
