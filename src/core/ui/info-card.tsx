/*
 * Draws the parts of an information list: a small heading, a bordered card and two sorts of row to
 * put in it. InfoRow shows a value and may react to a double tap, while EditableInfoRow is a
 * button that leads to editing. Both build on the same row style, and nothing here keeps state:
 * values, busy marks and handlers come from the caller.
 */
import EditIcon from '@mui/icons-material/Edit';
import LockIcon from '@mui/icons-material/Lock';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import CircularProgress from '@mui/material/CircularProgress';
import Divider from '@mui/material/Divider';
import Stack from '@mui/material/Stack';
import Typography from '@mui/material/Typography';
import type { ReactElement, ReactNode } from 'react';
import { surfaces } from '@/core/theme/app-theme';

/**
 * An h3 for screen readers that looks like a caption. The string itself is upper-cased, so a
 * search for the rendered text must expect capitals.
 */
export function SectionTitle({ testId, text }: { testId?: string; text: string }) {
  return (
    <Typography
      data-testid={testId}
      variant="caption"
      component="h3"
      color="textSecondary"
      sx={{ mt: 1, fontWeight: 700 }}
    >
      {text.toUpperCase()}
    </Typography>
  );
}

/** Rows with thin lines between them. */
export function InfoCard({ children }: { children: ReactNode }) {
  // Stack puts the line between its direct children: three rows get two lines, but rows wrapped in
  // one fragment count as a single child and get none.
  return (
    <Stack divider={<Divider />} sx={{ borderRadius: 1, border: 1, borderColor: 'divider', bgcolor: surfaces.faint }}>
      {children}
    </Stack>
  );
}

const row = { display: 'flex', alignItems: 'center', gap: 1.5, minHeight: 48, px: 1.5, py: 1 } as const;

interface InfoRowProps {
  readonly testId?: string;
  readonly caption: string;
  readonly value: string;
  readonly icon?: ReactElement;
  /** Read aloud after the value. */
  readonly spokenHint?: string;
  readonly onDoubleClick?: () => void;
}

/**
 * Extra props, such as those a surrounding Tooltip adds to its child, are spread first, so that
 * the row's own test id, role and label win.
 */
export function InfoRow({ testId, caption, value, icon, spokenHint, onDoubleClick, ...tooltip }: InfoRowProps) {
  // Caption "A", value "5" and hint "B" are read as "A: 5. B.", so the hint comes without its own
  // full stop.
  const spoken = `${caption}: ${value}`;
  // With a double tap handler, text selection and the browser's double tap zoom are switched off,
  // as both would answer the same gesture.
  return (
    <Box
      {...tooltip}
      data-testid={testId}
      role="group"
      aria-label={spokenHint ? `${spoken}. ${spokenHint}.` : spoken}
      onDoubleClick={onDoubleClick}
      sx={{ ...row, ...(onDoubleClick && { userSelect: 'none', touchAction: 'manipulation' }) }}
    >
      <Box sx={{ flex: 1, minWidth: 0, display: 'flex', flexWrap: 'wrap', columnGap: 1.5 }}>
        <Typography variant="body2" color="textSecondary">
          {caption}
        </Typography>
        <Typography variant="body2" sx={{ flex: '1 1 auto', textAlign: 'right', overflowWrap: 'anywhere' }}>
          {value}
        </Typography>
      </Box>
      {icon}
    </Box>
  );
}

interface EditableInfoRowProps {
  readonly testId: string;
  readonly caption: string;
  readonly value: string;
  readonly note?: string;
  readonly isEnabled: boolean;
  /** Test id of the ring that stands in place of the mark while the value is read or saved. */
  readonly busyTestId?: string;
  /**
   * Only swaps the mark for the ring; presses are stopped by isEnabled, so a caller that wants
   * none while busy clears that too.
   */
  readonly isBusy?: boolean;
  readonly onEdit: () => void;
}

export function EditableInfoRow({
  testId,
  caption,
  value,
  note,
  isEnabled,
  isBusy,
  busyTestId,
  onEdit,
}: EditableInfoRowProps) {
  const Mark = isEnabled ? EditIcon : LockIcon;
  return (
    <ButtonBase
      data-testid={testId}
      aria-label={`${caption}: ${value}. ${note ?? 'Изменить'}`}
      disabled={!isEnabled}
      onClick={onEdit}
      sx={{ ...row, minHeight: 60, width: '100%', textAlign: 'left', '&:active': { filter: 'brightness(1.4)' } }}
    >
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography variant="caption" component="div" color="textSecondary">
          {caption}
        </Typography>
        <Typography sx={{ fontWeight: 700, overflowWrap: 'anywhere', opacity: isEnabled ? 1 : 0.55 }}>
          {value}
        </Typography>
        {note && (
          <Typography variant="caption" component="div" color="textSecondary">
            {note}
          </Typography>
        )}
      </Box>
      {isBusy ? (
        <CircularProgress size={20} data-testid={busyTestId} />
      ) : (
        <Mark fontSize="small" sx={{ color: isEnabled ? 'warning.main' : 'text.secondary' }} />
      )}
    </ButtonBase>
  );
}
