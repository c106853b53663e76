import CloseIcon from '@mui/icons-material/Close';
import Box from '@mui/material/Box';
import Drawer from '@mui/material/Drawer';
import IconButton from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { type ReactElement, type ReactNode, useDeferredValue } from 'react';
import { useKeyboardInset, useKeyboardShown } from './hooks';
import { useLayer, useOverlay, useOverlayLock } from './overlay-host';
import { leavingMs } from './overlays';

export interface SheetProps {
  readonly testId?: string;
  readonly title?: ReactNode;
  readonly subtitle?: ReactNode;
  readonly subtitleTestId?: string;
  readonly icon?: ReactElement;
  /** Part of the window's height; without it the sheet is as high as its content. */
  readonly height?: number;
  /** The greatest part of the window's height that the sheet may take. With the keyboard open it may take all. */
  readonly maxHeight?: number;
  /** How dark the screen behind becomes, 0 to 1. */
  readonly barrier?: number;
  /** False: only the sheet's own controls close it. */
  readonly dismissible?: boolean;
  /** A submit runs: nothing closes the sheet. */
  readonly locked?: boolean;
  readonly closeTestId?: string;
  /** What the cross does here. */
  readonly closeTitle?: string;
  readonly scrollTestId?: string;
  readonly footerTestId?: string;
  readonly onClose?: () => void;
  /** Stays at the lower edge while the content scrolls. */
  readonly footer?: ReactNode;
  readonly children: ReactNode;
}

/** The frame of every bottom sheet. It closes the overlay it stands in unless `onClose` says otherwise. */
export function Sheet({ barrier = 0.68, dismissible = true, locked = false, maxHeight = 0.94, ...props }: SheetProps) {
  const overlay = useOverlay();
  const layer = useLayer();
  const keyboard = useKeyboardInset();
  const isTyping = useKeyboardShown();
  useOverlayLock(locked);
  const close = () => {
    if (!locked) (props.onClose ?? overlay?.close)?.();
  };
  return (
    <Drawer
      anchor="bottom"
      open={!overlay?.closing}
      onClose={() => dismissible && close()}
      transitionDuration={leavingMs}
      sx={{ zIndex: layer }}
      slotProps={{
        backdrop: { sx: { bgcolor: `rgba(0, 0, 0, ${barrier})` } },
        paper: {
          'data-testid': props.testId,
          role: 'dialog',
          'aria-modal': true,
          sx: {
            height: props.height ? `${props.height * 100}dvh` : 'auto',
            maxHeight: isTyping ? 'calc(100dvh - env(safe-area-inset-top) - 8px)' : `${maxHeight * 100}dvh`,
            width: '100%',
            maxWidth: 640,
            mx: 'auto',
            borderRadius: '22px 22px 0 0',
            border: 1,
            borderBottom: 0,
            borderColor: 'divider',
            display: 'flex',
            flexDirection: 'column',
            overflow: 'hidden',
            pb: `calc(${keyboard}px + env(safe-area-inset-bottom))`,
            transition: 'padding-bottom 180ms cubic-bezier(0.215, 0.61, 0.355, 1)',
          },
        } as object,
      }}
    >
      <Box sx={{ width: 40, height: 4, borderRadius: 2, bgcolor: 'rgba(255,255,255,0.24)', mx: 'auto', mt: 1.25 }} />
      <SheetHeader {...props} locked={locked} close={close} />
      <Box data-testid={props.scrollTestId} sx={{ flex: '1 1 auto', minHeight: 0, overflowY: 'auto', px: 2, py: 2 }}>
        <AfterFrame>{props.children}</AfterFrame>
      </Box>
      {props.footer && (
        <Box
          data-testid={props.footerTestId}
          sx={{ px: 2, py: 1.5, borderTop: 1, borderColor: 'divider', flex: 'none' }}
        >
          {props.footer}
        </Box>
      )}
    </Drawer>
  );
}

/** A tap is answered by the sheet itself; what it holds may take a slow tablet longer. */
function AfterFrame({ children }: { children: ReactNode }) {
  return useDeferredValue(true, false) ? children : null;
}

function SheetHeader({ closeTitle = 'Закрыть', locked, close, ...props }: SheetProps & { close: () => void }) {
  const { title, subtitle, subtitleTestId, icon, closeTestId } = props;
  if (!title) return null;
  return (
    <Box
      sx={{
        display: 'flex',
        alignItems: 'center',
        gap: 1.5,
        pl: 2,
        pr: 1,
        py: 1,
        borderBottom: 1,
        borderColor: 'divider',
        flex: 'none',
      }}
    >
      {icon && <Box sx={{ color: 'primary.main', display: 'flex' }}>{icon}</Box>}
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography variant="h3" component="h2">
          {title}
        </Typography>
        {subtitle && (
          <Typography variant="caption" color="textSecondary" component="div" data-testid={subtitleTestId}>
            {subtitle}
          </Typography>
        )}
      </Box>
      <Tooltip title={closeTitle}>
        <span>
          <IconButton aria-label={closeTitle} data-testid={closeTestId} disabled={locked} onClick={close}>
            <CloseIcon />
          </IconButton>
        </span>
      </Tooltip>
    </Box>
  );
}
