import CloseIcon from '@mui/icons-material/Close';
import KeyboardArrowDownIcon from '@mui/icons-material/KeyboardArrowDown';
import Box from '@mui/material/Box';
import Drawer from '@mui/material/Drawer';
import IconButton from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { type ReactElement, type ReactNode, useEffect, useId, useRef, useState } from 'react';
import { colours, smallPrint } from '@/core/theme/app-theme';
import { nextFrame, useAlive, useKeyboardInset, useKeyboardShown } from '../hooks';
import { useDragDown } from './drag-down';
import { useLayer, useOverlay, useOverlayLock } from './overlay-host';
import { leavingMs } from './overlays';

export interface SheetProps {
  readonly testId?: string;
  readonly title: ReactNode;
  /** What a screen reader calls the sheet, where the title does not say enough. */
  readonly name?: string;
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
  /** What waits below the lower edge, where that must not be missed. */
  readonly below?: string;
  readonly onClose?: () => void;
  /** Stays at the upper edge while the content scrolls. */
  readonly top?: ReactNode;
  /** Stays at the lower edge while the content scrolls. */
  readonly footer?: ReactNode;
  readonly children: ReactNode;
}

/** The frame of every bottom sheet. It closes the overlay it stands in unless `onClose` says otherwise. */
export function Sheet({ barrier = 0.68, dismissible = true, locked = false, maxHeight = 0.94, ...props }: SheetProps) {
  const overlay = useOverlay();
  const layer = useLayer();
  const titleId = useId();
  const keyboard = useKeyboardInset();
  const isTyping = useKeyboardShown();
  useOverlayLock(locked);
  const close = () => {
    if (!locked) (props.onClose ?? overlay?.close)?.();
  };
  const drag = useDragDown(close);
  return (
    <Drawer
      anchor="bottom"
      open={!overlay?.closing}
      onClose={() => {
        if (dismissible) close();
      }}
      transitionDuration={leavingMs}
      disableRestoreFocus
      sx={{ zIndex: layer }}
      slotProps={{
        backdrop: { sx: { bgcolor: `rgba(0, 0, 0, ${barrier})` } },
        paper: {
          'data-testid': props.testId,
          role: 'dialog',
          'aria-modal': true,
          'aria-label': props.name,
          'aria-labelledby': props.name === undefined ? titleId : undefined,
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
      <Box {...(dismissible && !locked && drag)} sx={{ flex: 'none', touchAction: 'none' }}>
        <Box sx={{ width: 40, height: 4, borderRadius: 2, bgcolor: 'rgba(255,255,255,0.24)', mx: 'auto', mt: 1.25 }} />
        <SheetHeader {...props} titleId={titleId} locked={locked} close={close} />
      </Box>
      {props.top}
      <SheetContent testId={props.scrollTestId} below={props.below}>
        {props.children}
      </SheetContent>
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

interface SheetContentProps extends Pick<SheetProps, 'below' | 'children'> {
  readonly testId: string | undefined;
}

/** Fields that end exactly at the lower edge would look like all there are. */
function SheetContent({ testId, below, children }: SheetContentProps) {
  const end = useRef<HTMLDivElement>(null);
  const [hasMore, setHasMore] = useState(false);
  useEffect(() => {
    const observer = new IntersectionObserver(([entry]) => setHasMore(entry?.isIntersecting === false));
    if (end.current) observer.observe(end.current);
    return () => observer.disconnect();
  }, []);
  return (
    <Box sx={{ position: 'relative', flex: '1 1 auto', minHeight: 0, display: 'flex', flexDirection: 'column' }}>
      <Box data-testid={testId} sx={{ flex: '1 1 auto', minHeight: 0, overflowY: 'auto', px: 2, py: 2 }}>
        <AfterFrame>{children}</AfterFrame>
        <div ref={end} />
      </Box>
      <Box aria-hidden data-testid={hasMore ? 'more-below' : undefined} sx={{ ...moreBelow, opacity: hasMore ? 1 : 0 }}>
        {below && (
          <Typography sx={{ fontSize: smallPrint(13), lineHeight: '32px', fontWeight: 700 }}>{below}</Typography>
        )}
        <KeyboardArrowDownIcon sx={{ fontSize: 32 }} />
      </Box>
    </Box>
  );
}

const moreBelow = {
  position: 'absolute',
  // Above the labels of the fields.
  zIndex: 2,
  inset: 'auto 0 0',
  height: 64,
  display: 'flex',
  alignItems: 'flex-end',
  justifyContent: 'center',
  color: 'primary.main',
  pointerEvents: 'none',
  background: `linear-gradient(transparent, ${colours.card} 85%)`,
  transition: 'opacity 150ms',
} as const;

/**
 * A tap is answered by the sheet itself; what it holds may take a slow tablet longer. It comes with the next picture, not
 * when there is time: while boards report, that may be seconds away.
 */
function AfterFrame({ children }: { children: ReactNode }) {
  const alive = useAlive();
  const [isAnswered, setAnswered] = useState(false);
  useEffect(() => void nextFrame().then(() => alive() && setAnswered(true)), [alive]);
  return isAnswered ? children : null;
}

interface SheetHeaderProps extends SheetProps {
  readonly titleId: string;
  readonly close: () => void;
}

function SheetHeader({ closeTitle = 'Закрыть', locked, close, titleId, ...props }: SheetHeaderProps) {
  const { title, subtitle, subtitleTestId, icon, closeTestId } = props;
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
      }}
    >
      {icon && <Box sx={{ color: 'primary.main', display: 'flex' }}>{icon}</Box>}
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography id={titleId} variant="h3" component="h2">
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
