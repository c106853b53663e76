/*
 * Draws a list of roles as a radio group, one row per role it is given. The choice lives with the
 * caller: `chosen` comes in, a click goes out through `onChoose`, and the marks move only when a
 * new `chosen` is passed. Colour, icon and short text come from `roleWords`, the title from
 * `roleLabels`.
 */
import RadioOnIcon from '@mui/icons-material/RadioButtonChecked';
import RadioOffIcon from '@mui/icons-material/RadioButtonUnchecked';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import { alpha } from '@mui/material/styles';
import Typography from '@mui/material/Typography';
import { surfaces } from '@/core/theme/app-theme';
import type { RangeRole } from '@/features/auth/domain';
import { roleLabels } from '@/features/auth/presentation/roles';
import { roleWords } from './staff-words';

interface RoleChoiceProps {
  readonly roles: readonly RangeRole[];
  /**
   * Undefined equals no role, so every row is then drawn unchosen.
   */
  readonly chosen: RangeRole | undefined;
  readonly disabled: boolean;
  readonly onChoose: (role: RangeRole) => void;
}

export function RoleChoice({ roles, chosen, disabled, onChoose }: RoleChoiceProps) {
  return (
    <Box role="radiogroup" aria-label="Роль" sx={{ display: 'grid', gap: 1 }}>
      {roles.map((role) => (
        <RoleOption
          key={role}
          role={role}
          isChosen={role === chosen}
          disabled={disabled}
          onChoose={() => onChoose(role)}
        />
      ))}
    </Box>
  );
}

interface RoleOptionProps {
  readonly role: RangeRole;
  readonly isChosen: boolean;
  readonly disabled: boolean;
  readonly onChoose: () => void;
}

/**
 * Knows nothing of the other rows: `isChosen` alone decides the mark, the border, the tint and
 * `aria-checked`. The aria-label joins title and short text because it replaces the button's inner
 * text for screen readers.
 */
function RoleOption({ role, isChosen, disabled, onChoose }: RoleOptionProps) {
  const { colour, Icon, short } = roleWords[role];
  // Capitalised so that JSX treats it as a component and not as an HTML tag.
  const Mark = isChosen ? RadioOnIcon : RadioOffIcon;
  return (
    <ButtonBase
      data-testid={`member-invite-role-${role}`}
      role="radio"
      aria-checked={isChosen}
      aria-label={`${roleLabels[role]}. ${short}`}
      disabled={disabled}
      onClick={onChoose}
      sx={{
        width: '100%',
        minHeight: 64,
        px: 1.5,
        py: 1,
        gap: 1.5,
        textAlign: 'left',
        borderRadius: 1,
        border: 1,
        borderColor: isChosen ? colour : 'divider',
        bgcolor: isChosen ? alpha(colour, 0.12) : surfaces.faint,
        opacity: disabled ? 0.6 : 1,
      }}
    >
      <Icon sx={{ color: colour }} />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography sx={{ fontWeight: 700 }}>{roleLabels[role]}</Typography>
        <Typography variant="body2" color="textSecondary">
          {short}
        </Typography>
      </Box>
      <Mark sx={{ color: isChosen ? colour : 'rgba(255, 255, 255, 0.3)' }} />
    </ButtonBase>
  );
}
