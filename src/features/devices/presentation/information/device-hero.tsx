/*
 * Draws the head of the device sheet: the artwork beside the name and a coloured pill with the
 * connection status. It keeps no state, so the pill changes when the parent renders it with a
 * newer snapshot.
 */
import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { smallPrint, surfaces, toneColour, twoLines } from '@/core/theme/app-theme';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';
import { connectionStatus } from '../card/connection-status';
import { artworkOf, DeviceArtwork } from '../card/device-identity';

export function DeviceHero({ board }: { board: KeloDeviceSnapshot }) {
  // Label and tone come from one call, so the words and the colour of the pill describe the same
  // state.
  const { label, tone } = connectionStatus(board);
  // The name column needs minWidth 0, or a long name could not shrink beside the picture. The
  // pill's background mixes currentColor, so changing its tone recolours both.
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 2 }}>
      <Box
        data-testid="device-info-photo"
        sx={{
          flex: 'none',
          width: 96,
          height: 96,
          display: 'grid',
          placeItems: 'center',
          borderRadius: 1,
          border: 1,
          borderColor: 'divider',
          bgcolor: surfaces.faint,
        }}
      >
        <DeviceArtwork artwork={artworkOf(board)} />
      </Box>
      <Box sx={{ minWidth: 0 }}>
        <Typography variant="h2" component="h3" sx={{ ...twoLines, overflowWrap: 'anywhere' }}>
          {board.name}
        </Typography>
        <Typography
          data-testid="device-info-status"
          noWrap
          sx={{
            mt: 1,
            px: 1.25,
            py: 0.5,
            width: 'fit-content',
            maxWidth: 1,
            borderRadius: 5,
            fontSize: smallPrint(13),
            fontWeight: 700,
            color: toneColour[tone],
            bgcolor: 'color-mix(in srgb, currentColor 14%, transparent)',
          }}
        >
          {label}
        </Typography>
      </Box>
    </Box>
  );
}
