/*
 * Leads the technician through numbering one shelf in a single sheet with two stages. Without a
 * plan it offers steppers for cabinet and shelf and a button that raises the targets; once the
 * numbering has a plan, it shows the running count and a button that writes the places. The state
 * of the work lives in ShelfNumbering, and the sheet redraws from its notifications. Closing with
 * a result happens through onDone, while giving up closes the overlay without one.
 */
import AddIcon from '@mui/icons-material/Add';
import CheckIcon from '@mui/icons-material/Check';
import NumbersIcon from '@mui/icons-material/FormatListNumbered';
import RemoveIcon from '@mui/icons-material/Remove';
import RaiseIcon from '@mui/icons-material/VerticalAlignTop';
import Alert from '@mui/material/Alert';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import IconButton from '@mui/material/IconButton';
import Stack from '@mui/material/Stack';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { type ReactElement, useState } from 'react';
import { useNotifier } from '@/core/state';
import { fonts, surfaces } from '@/core/theme/app-theme';
import { openSheet, ProgressButton, Sheet, useOverlay } from '@/core/ui';
import type { TargetHub } from '../../hardware/application/target-hub';
import type { PlacedBoard, TargetAutoNumberingPlan } from '../../hardware/domain';
import { DialogStop } from '../details/settings/dialog-stop';
import { ShelfNumbering } from './shelf-numbering';

/** Gives what `ShelfNumbering.finish` does, or nothing when somebody has given up. */
export async function showTargetAutoNumberingSheet(hub: TargetHub): Promise<readonly PlacedBoard[] | undefined> {
  // One numbering belongs to one opening of the sheet. Disposing of it in the finally block stops
  // the polling and gives the hub back whether the shelf was written, given up or ended by an
  // error.
  const numbering = new ShelfNumbering(hub);
  try {
    return await openSheet<readonly PlacedBoard[]>((close) => (
      <TargetAutoNumberingSheet numbering={numbering} onDone={close} />
    ));
  } finally {
    numbering.dispose();
  }
}

interface TargetAutoNumberingSheetProps {
  readonly numbering: ShelfNumbering;
  /**
   * The list may be empty, which means that no target is left to get its place later.
   */
  readonly onDone: (silent: readonly PlacedBoard[]) => void;
}

/** What the server can record. */
const most = 32;

const startLabel = 'Поднять все и начать полку';
const finishLabel = ({ shelf, cabinet }: TargetAutoNumberingPlan) =>
  `Завершить нумерацию полки ${shelf}, шкафа ${cabinet}`;

function TargetAutoNumberingSheet({ numbering, onDone }: TargetAutoNumberingSheetProps) {
  const overlay = useOverlay();
  // The plan decides the stage and work decides what is locked. While either kind of work runs,
  // the sheet is locked and the steppers are off; during preparing a stop control takes the place
  // of the cancel button.
  const { plan, captures, work, errorText } = useNotifier(numbering);
  // These two serve the choice before the start. Afterwards the sheet shows the plan's own
  // numbers, so the text names the shelf that is really being counted.
  const [cabinet, setCabinet] = useState(1);
  const [shelf, setShelf] = useState(1);
  const finish = async () => {
    const silent = await numbering.finish();
    // An empty array is truthy, so a shelf whose targets all answered closes the sheet too.
    // Undefined means that writing failed: the sheet stays open with the captures kept and the
    // error shown.
    if (silent) onDone(silent);
  };
  return (
    <Sheet
      testId="target-auto-numbering"
      closeTestId="target-auto-numbering-close"
      icon={<NumbersIcon />}
      title="Автоматическая нумерация"
      maxHeight={0.9}
      locked={work !== undefined}
      // A finger beside the sheet must not throw away what was counted.
      dismissible={!plan}
      footer={
        <Stack spacing={0.5}>
          {plan ? (
            <ProgressButton
              testId="target-auto-numbering-finish"
              label={finishLabel(plan)}
              busyLabel={finishLabel(plan)}
              icon={<CheckIcon />}
              busy={work === 'finishing'}
              disabled={captures.length === 0}
              onClick={() => void finish()}
            />
          ) : (
            <ProgressButton
              testId="target-auto-numbering-start"
              label={startLabel}
              busyLabel={startLabel}
              icon={<RaiseIcon />}
              busy={work === 'preparing'}
              onClick={() => void numbering.start({ cabinet, shelf })}
            />
          )}
          {work === 'preparing' ? (
            <Stack direction="row">
              <DialogStop onStop={() => numbering.stop()} />
            </Stack>
          ) : (
            <Button color="inherit" disabled={work !== undefined} onClick={() => overlay?.close()}>
              Отмена
            </Button>
          )}
        </Stack>
      }
    >
      <Stack spacing={2}>
        {plan ? (
          <Counting numbering={numbering} cabinet={plan.cabinet} shelf={plan.shelf} />
        ) : (
          <>
            <Typography variant="body2">
              Выберите шкаф и полку. Режим поднимет все мишени, а размер выбранной полки определится по числу опущенных
              мишеней.
            </Typography>
            <Box sx={{ display: 'flex', gap: 1 }}>
              <NumberStepper id="cabinet" label="Шкаф" value={cabinet} isEnabled={!work} onChange={setCabinet} />
              <NumberStepper id="shelf" label="Полка" value={shelf} isEnabled={!work} onChange={setShelf} />
            </Box>
          </>
        )}
        {errorText && (
          <Alert data-testid="target-auto-numbering-error" severity="error" variant="outlined">
            {errorText}
          </Alert>
        )}
      </Stack>
    </Sheet>
  );
}

/**
 * Cabinet and shelf are handed over from the plan, so this part never has to deal with a numbering
 * that has not started.
 */
interface CountingProps {
  readonly numbering: ShelfNumbering;
  readonly cabinet: number;
  readonly shelf: number;
}

/**
 * Holds no subscription of its own and is redrawn because the sheet above it listens to the
 * numbering.
 */
function Counting({ numbering: { captures }, cabinet, shelf }: CountingProps) {
  // Undefined while nothing has been counted, which selects the prompt for the first target. After
  // three captures the text promises position 4, the same length plus one that the numbering
  // checks against the structure.
  const last = captures.at(-1);
  return (
    <>
      <Typography variant="body2">
        {`Все мишени подняты. Опускайте строго по одной только мишени шкафа ${cabinet}, полки ${shelf} — приложение присвоит им позиции по порядку.`}
      </Typography>
      <Box sx={{ ...panel, p: 2 }} aria-live="polite">
        <Typography sx={{ fontFamily: fonts.title, fontWeight: 700 }}>{`Шкаф ${cabinet} · полка ${shelf}`}</Typography>
        <Typography
          data-testid="target-auto-numbering-captured"
          variant="h2"
          component="p"
          color="primary"
          sx={{ my: 1, textWrap: 'balance' }}
        >
          {`Зафиксировано мишеней: ${captures.length}`}
        </Typography>
        <Typography variant="body2">
          {last
            ? `Следующая опущенная мишень получит позицию ${captures.length + 1}. Когда полка закончилась, завершите её нумерацию.`
            : 'Опустите первую мишень этой полки.'}
        </Typography>
      </Box>
      {last && (
        <Typography data-testid="target-auto-numbering-last-capture" variant="body2" color="textSecondary">
          {`Последняя: RS-485 №${last.address}`}
        </Typography>
      )}
    </>
  );
}

interface NumberStepperProps {
  readonly id: 'cabinet' | 'shelf';
  readonly label: string;
  readonly value: number;
  readonly isEnabled: boolean;
  /**
   * Receives the new value itself, not a difference.
   */
  readonly onChange: (value: number) => void;
}

function NumberStepper({ id, label, value, isEnabled, onChange }: NumberStepperProps) {
  // Takes the value that a press would lead to, so one check covers both ends: at 1 the minus
  // button leads to 0 and is off, at 32 the plus button leads to 33 and is off. The span is there
  // because a disabled button fires no pointer events, and the tooltip needs an element that does.
  const step = (name: string, title: string, icon: ReactElement, next: number) => (
    <Tooltip title={`${title}: ${label}`}>
      <span>
        <IconButton
          data-testid={`target-auto-numbering-${id}-${name}`}
          aria-label={`${title}: ${label}`}
          disabled={!isEnabled || next < 1 || next > most}
          onClick={() => onChange(next)}
          sx={{ bgcolor: surfaces.soft }}
        >
          {icon}
        </IconButton>
      </span>
    </Tooltip>
  );
  return (
    <Box sx={{ ...panel, flex: 1, p: 1.5, textAlign: 'center' }}>
      <Typography variant="body2">{label}</Typography>
      <Typography
        data-testid={`target-auto-numbering-${id}-value`}
        sx={{ my: 1, fontFamily: fonts.title, fontSize: 32, fontWeight: 700 }}
      >
        {value}
      </Typography>
      <Box sx={{ display: 'flex', justifyContent: 'center', gap: 1 }}>
        {step('minus', 'Уменьшить', <RemoveIcon />, value - 1)}
        {step('plus', 'Увеличить', <AddIcon />, value + 1)}
      </Box>
    </Box>
  );
}

/**
 * Shared by the count and the steppers. It may stand below them because they read it when they
 * render, after the whole module has been evaluated.
 */
const panel = { borderRadius: 1, border: 1, borderColor: 'divider', bgcolor: surfaces.faint } as const;
