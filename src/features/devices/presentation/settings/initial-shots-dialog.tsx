/*
 * Asks how many shots a board allows after power-on and sends the answer to the fleet. The stored
 * number is split into a mode and a count for editing, and put together again at each render;
 * undefined stands for a count that cannot be saved. The check blocks saving in that case and
 * marks the field.
 */
import RestartIcon from '@mui/icons-material/RestartAlt';
import FormControlLabel from '@mui/material/FormControlLabel';
import Radio from '@mui/material/Radio';
import RadioGroup from '@mui/material/RadioGroup';
import Typography from '@mui/material/Typography';
import { useState } from 'react';
import { FormField, openSheet, SavingDialog } from '@/core/ui';
import type { MultiKeloFleetController } from '@/features/devices/application/fleet-controller';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import { choiceOf, type InitialShotsMode, initialShotsOf } from './initial-shots';
import { savingSetting } from './saving-setting';
import { SettingNote } from './setting-note';

/** How many shots a board allows once it is switched on. Gives what to tell the operator, if anything. */
export async function editInitialShots(
  fleet: MultiKeloFleetController,
  { id, initialShots: { value } }: KeloDeviceSnapshot,
): Promise<string | undefined> {
  // Without a known value there is nothing to start the choice from, so no dialog opens and
  // nothing is told. A value of 0 is known and must pass, hence the comparison with undefined.
  if (value === undefined) return undefined;
  const isSaved = await openSheet<boolean>(() => (
    <InitialShotsDialog value={value} save={(shots) => fleet.setInitialShots(id, shots)} />
  ));
  return isSaved ? 'Сохранено. Настройка применится после следующего включения.' : undefined;
}

interface InitialShotsDialogProps {
  readonly value: number;
  readonly save: (value: number) => Promise<unknown>;
}

function InitialShotsDialog({ value, save }: InitialShotsDialogProps) {
  // The function form splits the value on the first render only; later changes of `value` do not
  // overwrite what the operator has chosen.
  const [choice, setChoice] = useState(() => choiceOf(value));
  const [hasFault, setFault] = useState(false);
  // Derived and not kept in state, so it cannot lag behind the choice. In limited mode "20" gives
  // 20, while an empty field counts as 0 and gives undefined.
  const chosen = initialShotsOf(choice);
  // Merges over the present choice, so a count of "30" is still there after a look at another mode
  // and back. Any change also takes the fault away.
  const choose = (change: Partial<typeof choice>) => {
    setChoice({ ...choice, ...change });
    setFault(false);
  };
  // The comparison is with undefined because 0, the blocked mode, is a lawful answer. Only the
  // limited mode can fail, which is why the fault has its place on the count field alone.
  const check = () => {
    setFault(chosen === undefined);
    return chosen !== undefined;
  };
  return (
    <SavingDialog
      title="Стрельба после включения"
      save="Сохранить"
      saveTestId="save-initial-shots"
      errorTestId="initial-shots-error"
      barrier={0.72}
      check={check}
      {...savingSetting(async () => chosen !== undefined && save(chosen))}
    >
      <Typography>Выберите, сколько выстрелов будет доступно сразу после запуска платы.</Typography>
      <RadioGroup
        aria-label="Стрельба после включения"
        value={choice.mode}
        onChange={(_, mode) => choose({ mode: mode as InitialShotsMode })}
        sx={{ gap: 1 }}
      >
        {modes.map((mode) => (
          <ModeOption key={mode.value} {...mode} />
        ))}
      </RadioGroup>
      {choice.mode === 'limited' && (
        <FormField
          testId="initial-shots-custom-input"
          fullWidth
          label="Количество выстрелов"
          placeholder="1–254"
          value={choice.count}
          onEdit={(count) => choose({ count })}
          digitsOnly
          fault={hasFault && 'Введите число от 1 до 254'}
          input={{ maxLength: 3, enterKeyHint: 'done', autoComplete: 'off' }}
        />
      )}
      <SettingNote
        icon={<RestartIcon />}
        text="Текущая игра не изменится. Настройка применится после следующего включения платы."
      />
    </SavingDialog>
  );
}

interface ModeOptionProps {
  readonly value: InitialShotsMode;
  readonly title: string;
  readonly text: string;
}

/**
 * Shown in this order. The `value` is the key, part of the test id and what the radio group
 * reports, so it must be one of the modes that `initialShotsOf` can tell apart.
 */
const modes: readonly ModeOptionProps[] = [
  {
    value: 'blocked',
    title: 'Заблокировано до запуска игры',
    text: 'После включения привод не сможет стрелять.',
  },
  { value: 'unlimited', title: 'Без ограничений', text: 'После включения стрельба доступна сразу.' },
  { value: 'limited', title: 'Ограничить количество', text: 'Разрешить от 1 до 254 выстрелов.' },
];

/**
 * The label wraps title and text, so a press anywhere on the bordered row chooses the mode. The
 * highlight follows the checked input through `:has(:checked)`, which is why the option needs no
 * prop that says whether it is chosen.
 */
function ModeOption({ value, title, text }: ModeOptionProps) {
  return (
    <FormControlLabel
      data-testid={`initial-shots-mode-${value}`}
      value={value}
      control={<Radio color="warning" />}
      disableTypography
      label={
        <div>
          <Typography sx={{ fontWeight: 700 }}>{title}</Typography>
          <Typography variant="body2" color="textSecondary">
            {text}
          </Typography>
        </div>
      }
      sx={{
        m: 0,
        py: 1,
        pr: 1.5,
        borderRadius: 1,
        border: 1,
        borderColor: 'divider',
        '&:has(:checked)': { borderColor: 'warning.main' },
        '&:active': { filter: 'brightness(1.3)' },
      }}
    />
  );
}
