import Box from '@mui/material/Box';
import { memo } from 'react';
import { colours } from '@/core/theme/app-theme';
import { isConnected, knownLimits } from '@/features/devices/domain';
import { DeviceCardHeader } from './card-header';
import type { CompactDeviceCardProps } from './card-inputs';
import { cardConnectionStatus } from './connection-status';
import { artworkOf, DeviceIdentity } from './device-identity';
import { FirmwareRail, FirmwareUpdateButton } from './firmware-parts';
import { FinishButton, GameButton } from './game-button';
import { gameControl, spokenLane } from './game-control';
import { type InlineStatus, inlineStatus, isOutOfReach } from './inline-status';
import { InlineStatusSwitch } from './inline-status-switch';
import { LimitsPanel } from './limits-panel';
import { sameCard } from './same-card';
import { rowGap, StatusStrip } from './status-strip';

/**
 * A board of the list: its lane, what the customer has left, one button for the game, and what matters most now. It is
 * as low as its buttons allow and never changes its height: a game that starts or ends elsewhere must not move the
 * button under a finger.
 */
export const CompactDeviceCard = memo((card: CompactDeviceCardProps) => {
  const { device, onFirmwareUpdates } = card;
  const status = cardConnectionStatus(device);
  const control = gameControl(card);
  const lane = spokenLane(device);
  const hasLink = isConnected(device);
  const message = inlineStatus(card);
  const isFree = card.gamePaused || (control.testId === 'start-game-button' && !card.awaitingHardwareRecovery);
  return (
    <Box
      component="article"
      data-testid={`device-card-${device.id}`}
      aria-label={[...new Set([lane, device.name, status.label])].join(', ')}
      sx={{
        // What changes in one card is laid out and painted without the others.
        contain: 'content',
        container: 'card / inline-size',
        display: 'flex',
        flexDirection: 'column',
        gap: `${rowGap}px`,
        px: 1,
        py: 0.5,
        borderRadius: 1,
        border: 1,
        borderColor: 'divider',
        bgcolor: 'background.paper',
        ...(card.gamePaused && pausedFrame),
        ...(isOutOfReach(card) && outOfReachFrame),
      }}
    >
      <div style={row}>
        <DeviceIdentity
          name={device.name}
          artwork={artworkOf(device)}
          tone={status.tone}
          onOpenDetails={card.onOpenDetails}
        />
        <div style={column}>
          <DeviceCardHeader
            laneNumber={device.laneNumber}
            name={device.name}
            inDuel={card.inDuel}
            rssi={hasLink ? device.rssi : undefined}
            batteryPercent={hasLink ? device.batteryPercent : undefined}
          />
          <div style={controls}>
            <LimitsPanel
              isLarge={!message}
              isFree={isFree}
              limits={card.leftForLater ?? knownLimits(device)}
              maxShots={card.maxShots}
              maxSeconds={card.maxSeconds}
            />
            <GameButton control={control} />
          </div>
        </div>
      </div>
      <div style={row}>
        {device.firmwareUpdate.phase === 'available' && (
          <FirmwareUpdateButton lane={lane} onPress={onFirmwareUpdates} />
        )}
        <CardStatus card={card} status={message} />
        {control.finish && <FinishButton lane={lane} run={control.finish.run} />}
      </div>
    </Box>
  );
}, sameCard);

// Plain styles, as in the limits: the card is drawn with every shot.
const row = { position: 'relative', display: 'flex', gap: 8 } as const;
const column = { flex: 1, minWidth: 0, display: 'grid', gap: 2 } as const;
const controls = { display: 'flex', gap: 8, height: 48 } as const;

/** Play goes on with the game of the last customer here: the lane must not pass for a free one. */
const pausedFrame = {
  borderColor: colours.amber,
  boxShadow: `inset 0 0 0 2px ${colours.amber}`,
  bgcolor: `color-mix(in srgb, ${colours.amber} 8%, ${colours.card})`,
} as const;

/** A link that comes back at once is no alarm. */
const outOfReachFrame = {
  animation: 'out-of-reach 200ms 1.5s forwards',
  '@keyframes out-of-reach': {
    to: {
      borderColor: colours.error,
      boxShadow: `inset 0 0 0 2px ${colours.error}`,
      backgroundColor: `color-mix(in srgb, ${colours.error} 10%, ${colours.card})`,
    },
  },
} as const;

function CardStatus({ card, status }: { card: CompactDeviceCardProps; status: InlineStatus }) {
  if (!status) return <InlineStatusSwitch slot="empty" content={null} />;
  const lane = spokenLane(card.device);
  if (status !== 'firmware')
    return <InlineStatusSwitch slot={status.slot} content={<StatusStrip lane={lane} status={status} />} />;
  const rail = <FirmwareRail lane={lane} update={card.device.firmwareUpdate} onRetry={card.onFirmwareUpdates} />;
  return <InlineStatusSwitch slot="firmware" content={rail} />;
}
