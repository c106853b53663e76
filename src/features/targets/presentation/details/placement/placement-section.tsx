/*
 * Shows the address and the placement of a target and starts the change of either. A new address
 * is first asked for in a dialog, whereas a placement is saved as soon as the editor reports a
 * complete one. Both go through a relocation object, which does the writing and leaves failures to
 * the target to show.
 */
import EditIcon from '@mui/icons-material/Edit';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import { useState } from 'react';
import { DialogFrame, FormField, InfoCard, InfoRow, openSheet, SectionTitle, useOverlay } from '@/core/ui';
import type { TargetNode } from '../../../hardware/domain';
import { DialogTitleWithSubtitle } from '../settings/field-help';
import type { TargetDetails } from '../target-details';
import { TargetPlacementEditor } from './placement-editor';
import { type PlaceReports, TargetRelocation } from './target-relocation';

interface PlacementSectionProps {
  readonly node: TargetNode;
  readonly details: TargetDetails;
  readonly places: PlaceReports;
}

/** The target's address on the line, and its place in the cabinets. */
export function PlacementSection({ node, details, places }: PlacementSectionProps) {
  const { target } = details;
  // Built anew at each render, which loses nothing: it holds only the two references passed to it.
  const relocation = new TargetRelocation(details, places);
  const changeAddress = async () => {
    const free = target.hub.places.addresses.suggestFreeTargetAddress({ excludingAddress: target.address });
    // The sheet's close function serves as the choice callback, so the chosen number becomes the
    // awaited result. Cancelling closes it without a number.
    const address = await openSheet<number>((close) => (
      <AddressDialog present={target.address} free={free} onChoose={close} />
    ));
    // The details may have been closed while the dialog was waiting, and then no address change is
    // started. The present address is passed on too: it is not written again, but the place is
    // noted for the server.
    if (address !== undefined && target.isOpen) await relocation.saveAddress(address);
  };
  // The editor is keyed by the board's placement, so a new placement mounts it afresh with the new
  // numbers. After a failed save the key is the same, and the operator's choice stays in the
  // lists.
  return (
    <Stack spacing={1.5}>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1 }}>
        <Box sx={{ flex: 1, minWidth: 0 }}>
          <Typography sx={{ fontWeight: 700 }}>{`RS-485 №${target.address}`}</Typography>
          <Typography variant="body2" color="textSecondary">
            Уникальный адрес мишени на линии
          </Typography>
        </Box>
        <Button
          data-testid="target-address-change"
          variant="outlined"
          startIcon={<EditIcon />}
          disabled={!target.canConfigure}
          onClick={() => void changeAddress()}
        >
          Изменить
        </Button>
      </Box>
      <SectionTitle text="Размещение в структуре" />
      <TargetPlacementEditor
        key={node.placement?.key}
        placement={node.placement}
        isEnabled={target.canConfigure}
        onChange={(placement) => void relocation.savePlacement(placement)}
      />
    </Stack>
  );
}

interface AddressDialogProps {
  readonly present: number;
  /**
   * When undefined, only the suggestion is left out of the text; the dialog works as before.
   */
  readonly free: number | undefined;
  /**
   * Called only with a number from 1 to 254.
   */
  readonly onChoose: (address: number) => void;
}

function AddressDialog({ present, free, onChoose }: AddressDialogProps) {
  const overlay = useOverlay();
  // Kept as text so that the field can be empty while a new number is being typed.
  const [text, setText] = useState(String(present));
  const [hasError, setError] = useState(false);
  const submit = () => {
    // An empty field becomes 0 here and is refused by the lower bound, just as a typed 0 is.
    const address = Number(text);
    // 1 and 254 pass, 0 and 255 do not. Only the range is tested; the suggested free address is
    // not compared.
    if (address >= 1 && address <= 254) onChoose(address);
    else setError(true);
  };
  const reserved = 'Адрес 0 зарезервирован для новых плат.';
  return (
    <DialogFrame
      testId="target-address-dialog"
      title={<DialogTitleWithSubtitle title="Изменить адрес RS-485" subtitle="Адрес мишени на общей линии" />}
      onSubmit={submit}
      actions={
        <>
          <Button color="inherit" onClick={() => overlay?.close()}>
            Отмена
          </Button>
          <Button data-testid="target-address-save" variant="contained" type="submit">
            Изменить
          </Button>
        </>
      }
    >
      <Stack spacing={2}>
        <Typography variant="body2" color="textSecondary">
          {free === undefined ? reserved : `Ближайший свободный адрес: ${free}. ${reserved}`}
        </Typography>
        <InfoCard>
          <InfoRow caption="Текущий адрес" value={`№${present}`} />
        </InfoCard>
        <FormField
          testId="target-address-field"
          autoFocus
          label="Новый адрес"
          value={text}
          fault={hasError && 'Введите адрес от 1 до 254'}
          hint="Допустимый диапазон: 1…254"
          onFocus={({ target }) => target.select()}
          onEdit={(digits) => {
            setText(digits);
            // The message goes away with the first edit and can return only at the next submit.
            setError(false);
          }}
          digitsOnly
          before="№"
        />
      </Stack>
    </DialogFrame>
  );
}
