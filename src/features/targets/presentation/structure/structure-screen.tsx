/*
 * Shows the structure of a location's targets, loads it on first use and routes taps and
 * demonstrations. The controller holds the layout, the rights and the command queue, and its
 * notifications redraw the screen; hub nodes and the state of the demonstration come in as props.
 * Without targets the screen offers to create a structure, otherwise it shows the demonstration
 * card above the grid. A tapped target opens its board when the hub has one for it, and otherwise
 * a sheet whose commands go through the controller. That sheet outlives the render that opened it,
 * so it reads its data through functions.
 */
import AddIcon from '@mui/icons-material/Add';
import LocationOffIcon from '@mui/icons-material/LocationOff';
import SyncIcon from '@mui/icons-material/Sync';
import Alert from '@mui/material/Alert';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import CircularProgress from '@mui/material/CircularProgress';
import Stack from '@mui/material/Stack';
import { useEffect, useRef, useState } from 'react';
import { RangeApiException } from '@/core/api';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { EmptyCard, ErrorCard, openSheet, PullToRefresh, showSnack, useAlive } from '@/core/ui';
import { ClientIdGenerator, type RangeTarget, TargetCommand, type TargetCommandType } from '@/features/range/domain';
import type { TargetManagementController } from '../../application/target-management-controller';
import {
  placesOf,
  resolveTargetStructureBinding,
  type StructurePlace,
  type TargetStructureBinding,
} from '../../domain/structure-binding';
import { defaultTargetDemoSettings, type TargetDemoSettings, type TargetNode } from '../../hardware/domain';
import { showTargetDemoSettingsSheet } from '../demo/demo-settings-sheet';
import { targetErrorText } from '../target-error-text';
import { TargetDemoControl } from './demo-control';
import { ServerTargetSheet, targetCommandLabels } from './server-target-sheet';
import { TargetStructureGrid } from './structure-grid';
import { askTemplate } from './template-dialog';

/** What the connected hub can show by itself, and whether it does. */
export interface HubDemo {
  readonly isConnected: boolean;
  /** It knows its targets. */
  readonly isReady: boolean;
  readonly sequentialDemoSupported: boolean;
  readonly randomRangeSupported: boolean;
  readonly timingSupported: boolean;
  readonly exhibitionSupported: boolean;
  readonly demoRunning: boolean;
  readonly demoBusy: boolean;
  readonly demoStopping: boolean;
  /** It may go on, but the hub is not there to say so. */
  readonly demoOutOfSight: boolean;
  readonly demoStatusText: string | undefined;
  readonly demoError: unknown;
  readonly onStartDemo: (settings: TargetDemoSettings) => Promise<void>;
  readonly onStopDemo: () => Promise<void>;
}

export interface DemoSettingsStore {
  read(): Promise<TargetDemoSettings>;
  write(settings: TargetDemoSettings): Promise<void>;
}

interface TargetManagementScreenProps {
  readonly controller: TargetManagementController;
  readonly hubSerial: string | undefined;
  readonly hardwareTargets: readonly TargetNode[];
  readonly demo: HubDemo;
  readonly demoSettingsStore: DemoSettingsStore;
  readonly onOpenHardwareTarget: (node: TargetNode) => void;
  readonly onRefreshHardware: () => Promise<void>;
}

/** The location's targets as they hang on the wall. */
export function TargetManagementScreen({ controller, demo, ...props }: TargetManagementScreenProps) {
  const { hubSerial, hardwareTargets, onRefreshHardware } = props;
  const management = useNotifier(controller);
  const { layout, state, canConfigure, hasOutbox } = management;
  // Only an idle controller is loaded, so coming back to the screen with a loaded structure does
  // not fetch it again.
  useEffect(() => {
    if (controller.state === 'idle') unawaited(controller.load(), 'load the structure of the targets');
  }, [controller]);
  const openTarget = useTargetSheet({ ...props, controller, demo });
  const createStructure = useCreateStructure(controller);

  // The spinner and the error card replace the screen only while there is no layout. When a later
  // refresh is running or has failed, the layout already held stays visible.
  if (!layout && state === 'loading') {
    return (
      <Box sx={{ height: '100%', display: 'grid', placeItems: 'center' }}>
        <CircularProgress aria-label="Загружаем мишени" />
      </Box>
    );
  }
  if (!layout && state === 'error') {
    const text = management.errorMessage ?? 'Не удалось загрузить мишени.';
    const retry = () => unawaited(controller.load(), 'load the structure of the targets');
    return (
      <Box sx={{ p: 2 }}>
        <ErrorCard text={text} retry={retry} />
      </Box>
    );
  }
  // A layout without any targets is treated like none at all and leads to the invitation to create
  // one.
  const hasTargets = layout !== undefined && management.targetCount > 0;
  // Pulling down refreshes the server's structure and the hub's nodes side by side, and the
  // refresh lasts until both are done.
  return (
    <PullToRefresh
      testId="target-structure-list"
      onRefresh={() => Promise.all([controller.load(), onRefreshHardware()])}
    >
      <Stack spacing={1.25} sx={{ p: 1.5, maxWidth: 900, mx: 'auto' }}>
        {!hasOutbox && (
          <Alert icon={<SyncIcon fontSize="small" />} severity="warning">
            Запускаем защищённую локальную очередь команд…
          </Alert>
        )}
        {hasTargets ? (
          <>
            <DemoCard controller={controller} demo={demo} store={props.demoSettingsStore} />
            <TargetStructureGrid layout={layout} hubSerial={hubSerial} nodes={hardwareTargets} onTarget={openTarget} />
          </>
        ) : (
          <EmptyStructure canConfigure={canConfigure} isBusy={management.isBusy} onCreate={createStructure} />
        )}
      </Stack>
    </PullToRefresh>
  );
}

/** Asks for the size of the structure and creates it. Belongs to the screen: the invitation to do so goes with success. */
function useCreateStructure(controller: TargetManagementController) {
  const alive = useAlive();
  return async () => {
    const template = await askTemplate();
    // The dialog may be dismissed, or the screen may go while it is open; in both cases nothing is
    // created.
    if (!template || !alive()) return;
    try {
      await controller.createDefault(template);
      if (alive()) showSnack(`Структура создана: ${template.totalTargets} мишеней.`, { tone: 'success' });
    } catch (error) {
      // Only errors of the API have a message meant for the user. Anything else is thrown on and
      // reaches the unawaited call behind the button.
      if (!(error instanceof RangeApiException)) throw error;
      if (alive()) showSnack(error.message, { tone: 'error' });
    }
  };
}

interface EmptyStructureProps {
  readonly canConfigure: boolean;
  readonly isBusy: boolean;
  readonly onCreate: () => Promise<void>;
}

function EmptyStructure({ canConfigure, isBusy, onCreate }: EmptyStructureProps) {
  return (
    <EmptyCard
      icon={<LocationOffIcon />}
      title="Структура мишеней пуста"
      text={
        canConfigure
          ? 'Создайте стандартный шаблон 4×4×5 или задайте любые размеры.'
          : 'Владелец или техник ещё не настроил мишени этой точки.'
      }
      action={
        canConfigure && (
          <Button
            data-testid="create-target-layout"
            variant="contained"
            startIcon={<AddIcon />}
            disabled={isBusy}
            onClick={() => unawaited(onCreate(), 'create the structure of the targets')}
          >
            Создать структуру
          </Button>
        )
      }
    />
  );
}

/** A tap on a target opens its board where the hub reaches it, else its commands through the server. */
function useTargetSheet(props: TargetManagementScreenProps) {
  const alive = useAlive();
  // The initialiser runs once, so one generator serves all commands sent during the life of the
  // screen.
  const [ids] = useState(() => new ClientIdGenerator());
  // The sheet stays open while the hub and its demonstration go on.
  const present = useRef(props);
  // Written on each render, so that a refusal asked for later by the open sheet sees the present
  // nodes and demonstration, not those at the time of the tap.
  present.current = props;
  const { controller } = props;

  const send = async (targetId: string, type: TargetCommandType, colour?: string) => {
    // A command without a colour carries an empty payload; a red background carries { color:
    // '#FF0000' }.
    const payload = colour === undefined ? {} : { color: colour };
    const command = new TargetCommand({ clientRequestId: ids.nextRequestId(), targetId, type, payload });
    try {
      await controller.sendCommands([command]);
      // The notice claims only that the command was recorded. Whether the target obeyed shows
      // later in its reported state.
      if (!alive()) return;
      showSnack(`Команда «${targetCommandLabels[type]}» записана. Выполнение подтвердит фактическое состояние мишени.`);
    } catch (error) {
      if (!(error instanceof RangeApiException)) throw error;
      if (alive()) showSnack(error.message, { tone: 'error' });
    }
  };

  return ({ id }: RangeTarget, { localControlTarget: node }: TargetStructureBinding) => {
    // Only the id is kept from the tap. The place is searched in the controller's current layout
    // at each call, so the sheet gets fresh data, and undefined once the target is gone.
    const findPlace = () => placesOf(controller.layout).find(({ target }) => target.id === id);
    const place = findPlace();
    // A board alone is not enough: if the target has meanwhile left the layout, the sheet opens
    // instead and says so.
    if (place && node) return props.onOpenHardwareTarget(node);
    void openSheet(() => (
      <ServerTargetSheet
        findPlace={findPlace}
        source={controller}
        refusal={() => commandRefusal(present.current, findPlace())}
        onCommand={(type, colour) => unawaited(send(id, type, colour), 'send a target command')}
      />
    ));
  };
}

/** Why the server cannot be asked to move the target now. */
function commandRefusal(
  { controller, demo, hubSerial, hardwareTargets: nodes }: TargetManagementScreenProps,
  place: StructurePlace | undefined,
): string | undefined {
  // The first reason that applies wins: the target itself, then rights, demonstration, queue and
  // running work. A missing place is caught here too, which lets the next line spread it;
  // ServerTargetSheet shows its own text in that case and not this one.
  if (place?.target.status !== 'active') return 'Мишень выведена из работы.';
  // Resolved anew from the current nodes rather than taken from the tapped binding, so a conflict
  // that arises or ends while the sheet is open is noticed.
  if (resolveTargetStructureBinding({ ...place, hubSerial, nodes }).state === 'conflict') {
    return 'Конфликт UID, RS-485 или размещения: сервер и плата называют разные. Проверьте адрес и размещение мишени на вкладке «TARGET HUB».';
  }
  if (!controller.canSendCommands) return 'У вас нет доступа к управлению мишенями этой точки.';
  if (demo.demoRunning) return 'Мишенями управляет демо. Остановите его, чтобы отправлять команды.';
  if (!controller.hasOutbox) return 'Локальная очередь ещё запускается.';
  // The only way to undefined, and thus to an enabled menu, is to pass all the checks above.
  return controller.isBusy ? 'Дождитесь завершения текущей операции.' : undefined;
}

interface DemoCardProps {
  readonly controller: TargetManagementController;
  readonly demo: HubDemo;
  readonly store: DemoSettingsStore;
}

function DemoCard({ controller, demo, store }: DemoCardProps) {
  const alive = useAlive();
  const { canSendCommands, hasOutbox, isBusy } = useNotifier(controller);
  // The defaults apply until the stored settings have been read, and remain if that fails.
  const [settings, setSettings] = useState(defaultTargetDemoSettings);
  useEffect(() => unawaited(store.read().then(setSettings), 'read the settings of the demonstration'), [store]);

  // Takes a promise already under way and turns its failure into a notice, or drops it if the card
  // is gone. That is why the callers below can discard the result with void.
  const run = async (work: Promise<void>) => {
    try {
      await work;
    } catch (error) {
      if (alive()) showSnack(targetErrorText(error), { tone: 'error' });
    }
  };
  const change = async () => {
    const { demoRunning, exhibitionSupported, timingSupported } = demo;
    const chosen = await showTargetDemoSettingsSheet({
      initialSettings: settings,
      demoRunning,
      exhibitionSupported,
      timingSupported,
    });
    // Dismissing the sheet keeps the settings as they were.
    if (!chosen || !alive()) return;
    // Set before the write, so the choice applies to the next start even if saving it fails; only
    // the notice then tells of the failure.
    setSettings(chosen);
    await store.write(chosen).catch(() => {
      if (alive()) showSnack('Не удалось сохранить настройки демо', { tone: 'error' });
    });
  };
  // Starting needs the right to send commands, a running queue, no other work in progress and a
  // hub that knows its targets and supports the demonstration. The random range starts from the
  // defaults with only the mode replaced, so it neither uses nor changes the settings chosen here.
  return (
    <TargetDemoControl
      isRunning={demo.demoRunning}
      isBusy={demo.demoBusy}
      isStopping={demo.demoStopping}
      isOutOfSight={demo.demoOutOfSight}
      statusText={demoStatusOf(demo)}
      error={demo.demoError}
      mayStart={canSendCommands && hasOutbox && !isBusy && demo.isReady && demo.sequentialDemoSupported}
      hasRandomRange={demo.randomRangeSupported}
      onStart={() => void run(demo.onStartDemo(settings))}
      onStop={() => void run(demo.onStopDemo())}
      onSettings={() => unawaited(change(), 'change the settings of the demonstration')}
      onRandomRange={() => void run(demo.onStartDemo({ ...defaultTargetDemoSettings, mode: 'randomRange' }))}
    />
  );
}

/**
 * A running demonstration comes first, so its own text stays even when the link to the hub is
 * lost. Otherwise the first obstacle is named: link, firmware, then the polling of targets. A hub
 * that is connected and supported but not ready gives the text about polling.
 */
function demoStatusOf({ isConnected, isReady, ...demo }: HubDemo): string | undefined {
  if (demo.demoRunning) return demo.demoStatusText;
  if (!isConnected) return 'Нет связи с Target Hub';
  if (!demo.sequentialDemoSupported) return 'Обновите прошивку Target Hub для автономного демо';
  return isReady ? demo.demoStatusText : 'Target Hub опрашивает мишени…';
}
