/*
 * Draws one member or invitation as a row with an avatar, badges for role, location and status,
 * and an optional button to manage it. Labels, colours and icons come from the staff word tables
 * and helpers, and the row holds no state. One colour per badge serves text, icon and a faint
 * background, for which `toOpaque` supplies the base.
 */
import LocationOnIcon from '@mui/icons-material/LocationOn';
import MoreIcon from '@mui/icons-material/MoreHoriz';
import Avatar from '@mui/material/Avatar';
import Box from '@mui/material/Box';
import IconButton from '@mui/material/IconButton';
import Stack from '@mui/material/Stack';
import type { SvgIconProps } from '@mui/material/SvgIcon';
import { alpha } from '@mui/material/styles';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import type { ComponentType } from 'react';
import { initial } from '@/core/text';
import { roleLabels } from '@/features/auth/presentation/roles';
import type { RangeMember } from '@/features/workspace/domain';
import { memberStatus, memberTiming, roleWords } from './staff-words';

/** Without `onManage` the row can only be read. */
export function MemberCard({ member, onManage }: { member: RangeMember; onManage: (() => void) | undefined }) {
  const { id, displayName, email, role, locationSummary } = member;
  const { colour, Icon } = roleWords[role];
  const status = memberStatus(member);
  // May be empty, in which case the line under the badges is left out.
  const timing = memberTiming(member);
  // Serves as both tooltip and accessible name, because the button itself shows just an icon.
  const manage = member.kind === 'invitation' ? 'Управление приглашением' : 'Управление доступом';
  return (
    <Stack
      data-testid={`member-card-${id}`}
      role="group"
      aria-label={[displayName, roleLabels[role], locationSummary, status.label].join('. ')}
      direction="row"
      spacing={1.5}
      sx={{ p: 1.5, borderRadius: 1, border: 1, borderColor: 'divider', bgcolor: 'background.paper' }}
    >
      <Avatar sx={{ bgcolor: alpha(toOpaque(colour), 0.18), color: colour, fontWeight: 700 }}>
        {initial(displayName) || '?'}
      </Avatar>
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography sx={{ fontWeight: 700, overflowWrap: 'anywhere' }}>{displayName}</Typography>
        {displayName.trim().toLowerCase() !== email.toLowerCase() && (
          <Typography variant="body2" color="textSecondary" sx={{ overflowWrap: 'anywhere' }}>
            {email}
          </Typography>
        )}
        <Stack direction="row" useFlexGap spacing={0.75} sx={{ mt: 1, flexWrap: 'wrap' }}>
          <Badge testId={`member-role-${id}`} Icon={Icon} text={roleLabels[role]} colour={colour} />
          <Badge testId={`member-location-${id}`} Icon={LocationOnIcon} text={locationSummary} colour={quiet} />
          <Badge testId={`member-status-${id}`} Icon={status.Icon} text={status.label} colour={status.colour} />
        </Stack>
        {timing && (
          <Typography data-testid={`member-timing-${id}`} variant="caption" color="textSecondary">
            {timing}
          </Typography>
        )}
      </Box>
      {onManage && (
        <Tooltip title={manage}>
          <IconButton
            data-testid={`member-manage-${id}`}
            aria-label={manage}
            onClick={onManage}
            sx={{ alignSelf: 'flex-start', m: -0.5 }}
          >
            <MoreIcon />
          </IconButton>
        </Tooltip>
      )}
    </Stack>
  );
}

/**
 * Already partly transparent and not in hex form, so a badge in this colour gets its background
 * from the white that `toOpaque` returns.
 */
const quiet = 'rgba(255, 255, 255, 0.60)';

/**
 * Passes hex colours through and replaces any other notation with white. Only backgrounds use the
 * result: "#00FF00" gives a green tint, an `rgba(…)` value a white one, while text and icon keep
 * the colour they were given.
 */
const toOpaque = (colour: string) => (colour.startsWith('#') ? colour : '#FFFFFF');

interface BadgeProps {
  readonly testId: string;
  readonly Icon: ComponentType<SvgIconProps>;
  readonly text: string;
  readonly colour: string;
}

/**
 * The icon has no colour of its own and takes that of the surrounding stack, so text and icon
 * match; the background is the same hue at a tenth of its strength.
 */
function Badge({ testId, Icon, text, colour }: BadgeProps) {
  return (
    <Stack
      data-testid={testId}
      direction="row"
      spacing={0.5}
      sx={{
        alignItems: 'center',
        px: 0.75,
        py: 0.25,
        borderRadius: 5,
        color: colour,
        bgcolor: alpha(toOpaque(colour), 0.1),
      }}
    >
      <Icon sx={{ fontSize: 14 }} />
      <Typography variant="caption">{text}</Typography>
    </Stack>
  );
}
