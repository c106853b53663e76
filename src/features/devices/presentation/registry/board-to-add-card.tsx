/*
 * Draws the registry card of a board that can be added to the location, with a button that hands
 * the board's resolution back to the caller. It keeps no state: the caller says when it is busy
 * and does the adding.
 */
import AddLinkIcon from '@mui/icons-material/AddLink';
import Box from '@mui/material/Box';
import { ProgressButton } from '@/core/ui';
import type { RangeDeviceResolution } from '@/features/range/domain';
import { Reach, RegistryCard } from './server-device-card';

interface BoardToAddCardProps {
  readonly model: string;
  readonly resolution: RangeDeviceResolution;
  readonly isBusy: boolean;
  /**
   * Gets the resolution as an argument, so one unchanging function can serve many cards.
   */
  readonly onAdd: (resolution: RangeDeviceResolution) => void;
}

/** A board in reach that belongs to no location. */
export function BoardToAddCard({ model, resolution, isBusy, onAdd }: BoardToAddCardProps) {
  // Without a suggested name the serial number becomes the title and still stands in the line
  // below it.
  const { serialNumber, suggestedDisplayName } = resolution;
  return (
    <RegistryCard
      testId={`board-to-add-${serialNumber}`}
      name={suggestedDisplayName ?? serialNumber}
      kind={`${model} • ${serialNumber}`}
      standing={{ word: 'Не на точке', tone: 'warning' }}
    >
      <Box sx={{ mt: 0.75 }}>
        <Reach isConnected />
      </Box>
      <ProgressButton
        testId={`add-board-${serialNumber}`}
        label="Добавить на точку"
        icon={<AddLinkIcon />}
        busy={isBusy}
        onClick={() => onAdd(resolution)}
        sx={{ mt: 1 }}
      />
    </RegistryCard>
  );
}
