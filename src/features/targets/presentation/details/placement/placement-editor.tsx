/*
 * Lets the operator pick a cabinet, shelf and position from three lists and reports the place once
 * all three are known. The choice lives in local state, so a partly filled place stays here and
 * the caller hears nothing of it.
 */
import Box from '@mui/material/Box';
import TextField from '@mui/material/TextField';
import { useState } from 'react';
import { structureLimits } from '../../../domain/hardware-binding';
import { TargetPlacement } from '../../../hardware/domain';

/**
 * Its keys follow the structure limits; a missing key is a part not chosen yet.
 */
type Place = Partial<Record<keyof typeof structureLimits, number>>;

const fields = [
  ['cabinet', 'Шкаф'],
  ['shelf', 'Полка'],
  ['position', 'Место'],
] as const;

interface TargetPlacementEditorProps {
  readonly placement: TargetPlacement | undefined;
  readonly isEnabled: boolean;
  /** Called with each new complete place. */
  readonly onChange: (placement: TargetPlacement) => void;
}

/** Offers the places that the server's structure can have. Keeps an unfinished choice. */
export function TargetPlacementEditor({ placement, isEnabled, onChange }: TargetPlacementEditorProps) {
  // The placement is read only when the editor mounts. A later one does not replace the choice
  // unless the parent also changes the key.
  const [place, setPlace] = useState<Place>(placement ?? {});
  const choose = (name: keyof Place, value: number) => {
    const next: Place = { ...place, [name]: value };
    const { cabinet, shelf, position } = next;
    setPlace(next);
    // Cabinet 2 and shelf 3 without a position stop here, after the state is set, so both remain
    // visible.
    if (!cabinet || !shelf || !position) return;
    const chosen = new TargetPlacement({ cabinet, shelf, position });
    // Going back to the place that the board already holds reports nothing.
    if (chosen.key !== placement?.key) onChange(chosen);
  };
  return (
    <Box sx={{ display: 'grid', gap: 1.5, gridTemplateColumns: 'repeat(auto-fit, minmax(6.5rem, 1fr))' }}>
      {fields.map(([name, label]) => (
        <TextField
          key={name}
          select
          label={label}
          value={place[name] ?? ''}
          disabled={!isEnabled}
          onChange={({ target }) => choose(name, Number(target.value))}
          slotProps={{
            select: { native: true },
            inputLabel: { shrink: true },
            htmlInput: { 'data-testid': `target-place-${name}` },
          }}
        >
          <option value="" disabled>
            —
          </option>
          {offered(structureLimits[name], placement?.[name]).map((number) => (
            <option key={number} value={number}>
              {number}
            </option>
          ))}
        </TextField>
      ))}
    </Box>
  );
}

/** A board may hold a number that the structure does not have; it is shown as it is. */
function offered(most: number, present: number | undefined): readonly number[] {
  const numbers = Array.from({ length: most }, (_, index) => index + 1);
  // With a limit of 3, a present 5 gives 1, 2, 3, 5. Without the extra entry the select would have
  // no option for its value. It depends on the board's placement and not on the choice, so 5 can
  // be picked again after another number.
  return present !== undefined && present > most ? [...numbers, present] : numbers;
}
