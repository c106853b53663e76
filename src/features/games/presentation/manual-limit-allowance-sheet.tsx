/*
 * Lets the operator choose extra shots and seconds for a customer and hands the choice back
 * through onClose; cancelling hands back nothing. The sheet holds the one selection, and both
 * editors get their value from it and report a new one, already held between 0 and the maximum. A
 * limit whose maximum is 0 gets no editor. How the selection begins, whether it may be confirmed
 * and how the button words it is decided in allowance-choice.
 */
import AddIcon from '@mui/icons-material/Add';
import AdsClickIcon from '@mui/icons-material/AdsClick';
import RemoveIcon from '@mui/icons-material/Remove';
import TimerIcon from '@mui/icons-material/Timer';
import TuneIcon from '@mui/icons-material/Tune';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Typography from '@mui/material/Typography';
import { type ReactElement, useState } from 'react';
import { compact, minSec } from '@/core/text';
import { Sheet } from '@/core/ui';
import {
  type AllowanceBounds,
  canSubmit,
  confirmationLabel,
  firstSelection,
  type ManualLimitAllowanceSelection,
} from './allowance-choice';
import { GameBadge } from './game-labels';

/**
 * Passed on so that a caller of the sheet can take the type of its answer from the same module.
 */
export type { ManualLimitAllowanceSelection };

interface ManualLimitAllowanceSheetProps extends AllowanceBounds {
  readonly laneLabel: string;
  /** Nothing when the operator adds nothing. */
  readonly onClose: (selection?: ManualLimitAllowanceSelection) => void;
}

/** Asks how many shots and seconds a customer gets on top. It changes nothing itself. */
export function ManualLimitAllowanceSheet({ laneLabel, onClose, ...bounds }: ManualLimitAllowanceSheetProps) {
  // The function form computes the start only at the first render. Bounds that change later do not
  // reset the selection, but canSubmit judges it against the new ones at each render.
  const [selection, setSelection] = useState(() => firstSelection(bounds));
  const { shots, timeSeconds } = selection;
  return (
    <Sheet
      testId="manual-limit-allowance-sheet"
      icon={<TuneIcon />}
      title="Добавить к лимитам игры"
      subtitle={laneLabel}
      subtitleTestId="manual-limit-allowance-lane-label"
      onClose={onClose}
      footer={
        <Box sx={{ display: 'flex', gap: 1 }}>
          <Button color="inherit" onClick={() => onClose()} sx={{ flex: 1, minHeight: 56 }}>
            Отмена
          </Button>
          <Button
            data-testid="confirm-manual-limit-allowance"
            variant="contained"
            disabled={!canSubmit(selection, bounds)}
            onClick={() => onClose(selection)}
            sx={{ flex: 2, minHeight: 56, lineHeight: 1.2 }}
          >
            {confirmationLabel(selection)}
          </Button>
        </Box>
      }
    >
      <Box sx={{ display: 'flex', flexDirection: 'column', gap: 1.5 }}>
        {bounds.maxShots > 0 && (
          <AllowanceEditor
            testId="manual-limit-shots"
            icon={<AdsClickIcon />}
            title="Выстрелы"
            caption={`до +${bounds.maxShots}`}
            required={bounds.shotsRequired}
            value={shots}
            valueText={String(shots)}
            max={bounds.maxShots}
            step={1}
            quick={[1, 2, 5]}
            quickLabel={(amount) => `+${amount}`}
            onChange={(value) => setSelection({ ...selection, shots: value })}
          />
        )}
        {bounds.maxTimeSeconds > 0 && (
          <AllowanceEditor
            testId="manual-limit-time"
            icon={<TimerIcon />}
            title="Время"
            caption={`до +${compact(bounds.maxTimeSeconds)}`}
            required={bounds.timeRequired}
            value={timeSeconds}
            valueText={minSec(timeSeconds)}
            max={bounds.maxTimeSeconds}
            step={5}
            quick={[10, 30, 60]}
            quickLabel={(amount) => `+${compact(amount)}`}
            onChange={(value) => setSelection({ ...selection, timeSeconds: value })}
          />
        )}
        <Typography variant="caption" color="textSecondary">
          Увеличатся только выбранные лимиты. Плата должна подтвердить новые остатки, после чего поправка появится в
          статистике. Выстрелы не создаются искусственно.
        </Typography>
      </Box>
    </Sheet>
  );
}

/**
 * The editor has no state of its own: the number moves only when the sheet has taken the value
 * from onChange and renders again.
 */
interface AllowanceEditorProps {
  /**
   * Prefix for the ids of the parts, such as manual-limit-time-increase or
   * manual-limit-time-quick-60.
   */
  readonly testId: string;
  readonly icon: ReactElement;
  readonly title: string;
  readonly caption: string;
  /**
   * Only shows the badge; the editor still lets the value go down to 0.
   */
  readonly required: boolean;
  readonly value: number;
  readonly valueText: string;
  /**
   * Above 0, because the sheet leaves the editor out otherwise.
   */
  readonly max: number;
  readonly step: number;
  /**
   * Amounts to set, not to add: with 10 chosen, a tap on 30 gives 30, and a second tap on 30 gives
   * 0. Those above max are shown disabled. They serve as React keys too, so none may occur twice.
   */
  readonly quick: readonly number[];
  readonly quickLabel: (amount: number) => string;
  readonly onChange: (value: number) => void;
}

function AllowanceEditor({ testId, value, max, step, ...props }: AllowanceEditorProps) {
  // The step and quick buttons all go through here, so onChange gets nothing outside 0 to max.
  // With a max of 64 and a step of 5, 60 + 5 becomes 64; from there the steps down give 59, 54 and
  // so on to 4, and 4 - 5 becomes 0.
  const set = (wanted: number) => props.onChange(Math.min(Math.max(wanted, 0), max));
  return (
    <Box
      component="section"
      aria-label={props.title}
      sx={{ p: 1.5, borderRadius: 1, border: 1, borderColor: value > 0 ? 'primary.main' : 'divider' }}
    >
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
        <Box sx={{ display: 'flex', color: 'primary.main' }}>{props.icon}</Box>
        <Typography sx={{ fontWeight: 700 }}>{props.title}</Typography>
        {props.required && <GameBadge text="ОБЯЗАТЕЛЬНО" />}
        <Typography variant="body2" color="textSecondary" sx={{ ml: 'auto' }}>
          {props.caption}
        </Typography>
      </Box>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, my: 1.5 }}>
        <StepButton
          testId={`${testId}-decrease`}
          title="Уменьшить"
          disabled={value < 1}
          onClick={() => set(value - step)}
        >
          <RemoveIcon />
        </StepButton>
        <Typography
          variant="h1"
          component="output"
          data-testid={`${testId}-value`}
          aria-live="polite"
          sx={{ flex: 1, textAlign: 'center', opacity: value > 0 ? 1 : 0.4 }}
        >
          {props.valueText}
        </Typography>
        <StepButton
          testId={`${testId}-increase`}
          title="Увеличить"
          disabled={value >= max}
          onClick={() => set(value + step)}
        >
          <AddIcon />
        </StepButton>
      </Box>
      <Box sx={{ display: 'flex', gap: 1 }}>
        {props.quick.map((amount) => (
          <Button
            key={amount}
            data-testid={`${testId}-quick-${amount}`}
            variant={value === amount ? 'contained' : 'outlined'}
            aria-pressed={value === amount}
            disabled={amount > max}
            onClick={() => set(value === amount ? 0 : amount)}
            sx={{ flex: 1, px: 0.5 }}
          >
            {props.quickLabel(amount)}
          </Button>
        ))}
      </Box>
    </Box>
  );
}

interface StepButtonProps {
  readonly testId: string;
  /**
   * Both the tooltip and the accessible name, as the button holds nothing but an icon.
   */
  readonly title: string;
  readonly disabled: boolean;
  readonly onClick: () => void;
  readonly children: ReactElement;
}

/**
 * Both step buttons have the same fixed width, which keeps the value between them centred whatever
 * its length.
 */
function StepButton({ testId, title, children, ...props }: StepButtonProps) {
  return (
    <Button
      data-testid={testId}
      aria-label={title}
      title={title}
      variant="outlined"
      sx={{ width: 88, height: 56, '& svg': { fontSize: 32 } }}
      {...props}
    >
      {children}
    </Button>
  );
}
