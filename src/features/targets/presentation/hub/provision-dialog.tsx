/*
 * Takes one new board into use: picks a free RS-485 address, asks for cabinet, shelf and position,
 * and has the hub write both to the board. The address is settled before the dialog opens, so the
 * number on the screen is the one that gets written. The entries stay strings while they are
 * edited and become a placement when they are saved. The UID comes back through a variable that
 * the write callback fills, not through the dialog's own result.
 */
import TagIcon from '@mui/icons-material/Tag';
import Box from '@mui/material/Box';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { useState } from 'react';
import { FormatError } from '@/core/errors';
import { FormField, openSheet, SavingDialog } from '@/core/ui';
import type { TargetHub } from '../../hardware/application/target-hub';
import { TargetHubException, TargetPlacement } from '../../hardware/domain';
import { targetErrorText } from '../target-error-text';

/** What the server can record. */
const fields = [
  ['cabinet', 'Шкаф', 32, 'Номер шкафа должен быть от 1 до 32'],
  ['shelf', 'Полка', 32, 'Номер полки должен быть от 1 до 32'],
  ['position', 'Позиция', 64, 'Позиция должна быть от 1 до 64'],
] as const;

/**
 * The keys come from the fields table, so a row added there also demands an initial entry in the
 * dialog.
 */
type Entries = Readonly<Record<(typeof fields)[number][0], string>>;

/** Takes a new board into use, at the free place unless the technician says another one. Gives its UID, or nothing when nothing was written. */
export async function provisionNewTarget(
  hub: TargetHub,
  free: TargetPlacement | undefined,
): Promise<string | undefined> {
  const address = hub.places.addresses.suggestFreeTargetAddress();
  if (address === undefined) throw new TargetHubException('Все RS-485 адреса 1…254 уже заняты');
  // Set after the hub has confirmed the write. A closed dialog or a rejected write leaves it
  // undefined, which is what tells the caller that nothing was written.
  let written: string | undefined;
  const write = async (placement: TargetPlacement) => {
    const { identity } = await hub.places.provisioning.provisionFactoryTarget(address, placement);
    written = identity.uidHex;
  };
  await openSheet(() => <ProvisionDialog address={address} free={free} onWrite={write} />);
  return written;
}

interface ProvisionDialogProps {
  readonly address: number;
  readonly free: TargetPlacement | undefined;
  readonly onWrite: (placement: TargetPlacement) => Promise<void>;
}

function ProvisionDialog({ address, free, onWrite }: ProvisionDialogProps) {
  // The free place is read for the first render alone; without one the form starts at 1, 1, 1.
  const [entries, setEntries] = useState<Entries>({
    cabinet: `${free?.cabinet ?? 1}`,
    shelf: `${free?.shelf ?? 1}`,
    position: `${free?.position ?? 1}`,
  });
  return (
    <SavingDialog
      testId="provision-target-dialog"
      title="Назначить новую мишень"
      save="Записать"
      saveTestId="provision-target-save"
      errorTestId="provision-target-error"
      busyLabel="Записываем…"
      closesOutside={false}
      errorText={targetErrorText}
      onSave={async () => onWrite(placementOf(entries))}
    >
      <Typography variant="body2" color="textSecondary">
        Подключите одну новую мишень с заводским адресом RS-485 №0. Приложение считает её UID автоматически и перенесёт
        на первый свободный адрес.
      </Typography>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1.5 }}>
        <TagIcon color="primary" />
        <Box>
          <Typography sx={{ fontWeight: 700 }}>{`RS-485 №${address}`}</Typography>
          <Typography variant="caption" color="textSecondary">
            Назначится автоматически · адрес 0 останется заводским
          </Typography>
        </Box>
      </Box>
      <Stack direction="row" spacing={1}>
        {fields.map(([name, label]) => (
          <FormField
            key={name}
            testId={`provision-target-${name}`}
            label={label}
            value={entries[name]}
            onFocus={({ target }) => target.select()}
            onEdit={(digits) => setEntries({ ...entries, [name]: digits })}
            digitsOnly
          />
        ))}
      </Stack>
    </SavingDialog>
  );
}

/**
 * Called inside the async onSave, so a refusal arrives there as a rejection, before onWrite has
 * been reached.
 */
function placementOf(entries: Entries): TargetPlacement {
  for (const [name, , most, refusal] of fields) {
    // An emptied field becomes 0 and is refused like any number below 1; position 65 is refused
    // because the row's limit is 64. NaN would pass both comparisons, so the entries must hold
    // digits, which digitsOnly on the form fields asks for.
    const value = Number(entries[name]);
    if (value < 1 || value > most) throw new FormatError(refusal);
  }
  const { cabinet, shelf, position } = entries;
  return new TargetPlacement({ cabinet: Number(cabinet), shelf: Number(shelf), position: Number(position) });
}
