/*
 * Draws the boxed messages and choices of the console's screens: a banner for results, a card to
 * tap, a card for an empty list or state, and an error with an optional retry. The components hold
 * no state; what they show and what a tap does come from the caller. Optional parts are left out
 * of the markup when they are not given, so no gaps remain.
 */
import ChevronRightIcon from '@mui/icons-material/ChevronRight';
import Alert from '@mui/material/Alert';
import AlertTitle from '@mui/material/AlertTitle';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import ButtonBase from '@mui/material/ButtonBase';
import Typography from '@mui/material/Typography';
import type { ReactElement, ReactNode } from 'react';
import { twoLines } from '@/core/theme/app-theme';

/** Tells of an error or a success where the operator looks; read aloud when it changes. */
export function StatusBanner({ testId, text, error }: { testId?: string; text?: string; error: boolean }) {
  // The outer box stays even without text: screen readers announce changes inside a live region
  // that is already on the page, and may miss one that appears together with its text.
  return (
    <Box aria-live="polite">
      {text && (
        <Alert data-testid={testId} severity={error ? 'error' : 'success'} variant="outlined">
          {text}
        </Alert>
      )}
    </Box>
  );
}

interface SelectionCardProps {
  readonly testId?: string;
  readonly icon: ReactElement;
  readonly title: string;
  readonly subtitle?: ReactNode;
  /**
   * Changes only the colour of the border, not its width, so nothing shifts when the choice moves
   * to another card.
   */
  readonly selected?: boolean;
  readonly disabled?: boolean;
  readonly onClick: () => void;
}

/**
 * The middle column needs `minWidth: 0`: a flex item otherwise refuses to become narrower than its
 * content, and a long title on one line would push the arrow out instead of ending in an ellipsis.
 * The dimming is done here because ButtonBase blocks clicks when disabled but has no faded look of
 * its own.
 */
export function SelectionCard({ testId, icon, title, subtitle, selected, disabled, onClick }: SelectionCardProps) {
  return (
    <ButtonBase
      data-testid={testId}
      disabled={disabled}
      onClick={onClick}
      sx={{
        width: '100%',
        minHeight: 68,
        px: 2,
        py: 1.25,
        gap: 1.75,
        justifyContent: 'flex-start',
        textAlign: 'left',
        borderRadius: 1,
        border: 1,
        borderColor: selected ? 'primary.main' : 'divider',
        bgcolor: 'background.paper',
        opacity: disabled ? 0.5 : 1,
        '&:active': { filter: 'brightness(1.3)' },
      }}
    >
      <Box sx={{ color: 'primary.main', display: 'flex' }}>{icon}</Box>
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography sx={{ fontWeight: 700 }} noWrap>
          {title}
        </Typography>
        {subtitle && (
          <Typography variant="body2" color="textSecondary" sx={twoLines}>
            {subtitle}
          </Typography>
        )}
      </Box>
      <ChevronRightIcon sx={{ color: 'text.secondary' }} />
    </ButtonBase>
  );
}

interface EmptyCardProps {
  readonly testId?: string;
  readonly icon?: ReactElement;
  readonly title: string;
  readonly text?: ReactNode;
  /**
   * Placed below the text as it is; the caller brings the whole button with its handler, unlike
   * the retry of `ErrorCard`.
   */
  readonly action?: ReactNode;
}

/**
 * The size of the icon is set on the svg inside, so callers can pass a plain icon without styling
 * it.
 */
export function EmptyCard({ testId, icon, title, text, action }: EmptyCardProps) {
  return (
    <Box
      data-testid={testId}
      sx={{
        display: 'flex',
        flexDirection: 'column',
        alignItems: 'center',
        gap: 1,
        p: 3,
        textAlign: 'center',
        borderRadius: 1,
        border: 1,
        borderColor: 'divider',
        bgcolor: 'background.paper',
      }}
    >
      {icon && <Box sx={{ color: 'text.secondary', display: 'flex', '& svg': { fontSize: 36 } }}>{icon}</Box>}
      <Typography sx={{ fontWeight: 700 }}>{title}</Typography>
      {text && (
        <Typography variant="body2" color="textSecondary">
          {text}
        </Typography>
      )}
      {action}
    </Box>
  );
}

interface ErrorCardProps {
  readonly testId?: string;
  readonly retryTestId?: string;
  readonly icon?: ReactElement;
  readonly title?: string;
  readonly text: string;
  /** A warning: the console goes on with what it has. */
  readonly severity?: 'error' | 'warning';
  /**
   * Without it there is no button, and `isRetryDisabled` has no effect.
   */
  readonly retry?: () => void;
  readonly isRetryDisabled?: boolean;
}

/**
 * The message starts from width 0 and grows, so a long text alone does not push the button down;
 * the minimum width does, once icon, message and button no longer fit in one row. At a font size
 * of 14px that minimum is 224px. In a row of 240px the other bound is smaller, 240 - 42 = 198px,
 * which leaves room for the icon beside the text.
 */
const buttonBelowWhereNarrow = {
  flexWrap: 'wrap',
  '& .MuiAlert-message': { flex: '1 1 0', minWidth: 'min(16em, 100% - 3em)' },
} as const;

/**
 * If `icon` is undefined, Alert picks the one that belongs to the severity. The retry props stay
 * in `props` and are not passed on to Alert.
 */
export function ErrorCard({ testId, retryTestId, icon, title, text, severity = 'error', ...props }: ErrorCardProps) {
  return (
    <Alert
      data-testid={testId}
      severity={severity}
      icon={icon}
      variant="outlined"
      sx={buttonBelowWhereNarrow}
      action={
        props.retry && (
          <Button
            data-testid={retryTestId}
            color="inherit"
            size="small"
            disabled={props.isRetryDisabled}
            onClick={props.retry}
          >
            Повторить
          </Button>
        )
      }
    >
      {title && <AlertTitle>{title}</AlertTitle>}
      {text}
    </Alert>
  );
}
