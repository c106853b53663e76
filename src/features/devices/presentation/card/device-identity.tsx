/*
 * Draws a board's picture as a button with a dot in the colour of its link and an info sign on
 * top. The snapshot's version flags are first reduced to an artwork key, and that key picks either
 * an image file or a general chip icon. The button only reports the press through its callback;
 * what opens is up to the owner.
 */
import InfoIcon from '@mui/icons-material/Info';
import MemoryIcon from '@mui/icons-material/Memory';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import Tooltip from '@mui/material/Tooltip';
import { memo } from 'react';
import { type StatusTone, surfaces, toneColour } from '@/core/theme/app-theme';
import type { KeloDeviceSnapshot } from '@/features/devices/domain';

/** Somebody has enlarged the page: what the customer has left needs the room of the picture. */
export const narrowCard = '@container card (max-width: 270px)';

interface DeviceIdentityProps {
  readonly name: string;
  readonly artwork: Artwork;
  /** Of the link to the board. */
  readonly tone: StatusTone;
  /**
   * `memo` compares it by reference, so a function made anew on each render of the owner draws the
   * picture again.
   */
  readonly onOpenDetails: (() => void) | undefined;
}

/** The board's picture, which opens all that is known about it. */
export const DeviceIdentity = memo(({ name, artwork, tone, onOpenDetails }: DeviceIdentityProps) => {
  // In a narrow card the button leaves the flow and sits in the top right corner of its nearest
  // positioned ancestor, 28 by 20 instead of 64 wide.
  return (
    <Tooltip title="Информация об устройстве">
      <ButtonBase
        data-testid="device-photo-button"
        aria-label={`Открыть информацию об устройстве ${name}`}
        onClick={onOpenDetails}
        sx={{
          flex: 'none',
          width: 64,
          borderRadius: 1,
          border: 1,
          borderColor: 'divider',
          bgcolor: surfaces.faint,
          '&:active': { filter: 'brightness(1.4)' },
          [narrowCard]: {
            position: 'absolute',
            top: 0,
            right: 0,
            width: 28,
            height: 20,
            '& > :not(svg:last-child)': { display: 'none' },
          },
        }}
      >
        <DeviceArtwork artwork={artwork} />
        <Box
          sx={{
            position: 'absolute',
            top: 5,
            right: 5,
            width: 9,
            height: 9,
            borderRadius: '50%',
            bgcolor: toneColour[tone],
          }}
        />
        <InfoIcon sx={{ position: 'absolute', bottom: 3, right: 3, fontSize: 15, color: 'text.secondary' }} />
      </ButtonBase>
    </Tooltip>
  );
});

/** The boards that have a picture of their own. */
type Artwork = 'v2' | 'v3' | undefined;

export function artworkOf({ isV2, isV3 }: KeloDeviceSnapshot): Artwork {
  // V3 is asked first: a snapshot with both flags gets `v3`, one with neither gets no key.
  if (isV3) return 'v3';
  return isV2 ? 'v2' : undefined;
}

/** Fills its frame. */
export function DeviceArtwork({ artwork }: { artwork: Artwork }) {
  if (!artwork) return <MemoryIcon data-testid="device-photo" sx={{ fontSize: 36, color: 'text.secondary' }} />;
  // The key is part of the file name: `v3` loads `palvex_v3.svg`, so a new key needs a file to
  // match. The empty `alt` keeps the image silent, since the button around it already has a spoken
  // name.
  return (
    <Box
      component="img"
      data-testid="device-photo"
      src={`/assets/devices/palvex_${artwork}.svg`}
      alt=""
      draggable={false}
      sx={{ width: '88%', height: '88%', objectFit: 'contain' }}
    />
  );
}
