/*
 * Lays out what the sign-in pages have in common: the brand on top and below it a card with an
 * optional back arrow, a heading, the current message and the content of the page. It keeps no
 * state; the message and the back action come in as props. The card is the positioned ancestor of
 * the arrow, so the two have to stay nested.
 */
import ArrowBackIcon from '@mui/icons-material/ArrowBack';
import Box from '@mui/material/Box';
import IconButton from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import type { ReactElement, ReactNode } from 'react';
import { surfaces } from '@/core/theme/app-theme';
import { StatusBanner } from '@/core/ui';
import type { AuthMessage } from './auth-flow';

interface AuthFrameProps {
  /**
   * Marks the page inside the scroller, so that tests can tell which one is shown; the scroller
   * itself has the same id on every page.
   */
  readonly testId: string;
  readonly icon: ReactElement;
  readonly title: string;
  readonly subtitle: string;
  readonly message?: AuthMessage;
  /**
   * Left out on a page that has no way back; the arrow is then not rendered at all.
   */
  readonly back?: { readonly disabled: boolean; readonly go: () => void };
  readonly children: ReactNode;
}

/** A page of the sign-in flow: the brand and one card, centred, scrolling where the keyboard leaves too little. */
export function AuthFrame({ testId, back, children, ...header }: AuthFrameProps) {
  // The outer box scrolls and the inner one is at least as tall. A short card is therefore
  // centred, while a tall one stretches the inner box and can be scrolled from its very top
  // instead of being cut off there.
  return (
    <Box
      data-testid="auth-scroll-view"
      sx={{ height: '100dvh', overflowY: 'auto', px: 2, pb: 'max(20px, env(safe-area-inset-bottom))' }}
    >
      <Box
        data-testid={testId}
        sx={{
          minHeight: '100%',
          maxWidth: 470,
          mx: 'auto',
          py: 2,
          display: 'flex',
          flexDirection: 'column',
          justifyContent: 'center',
          gap: 2.5,
        }}
      >
        <BrandHeader />
        <Box
          component="main"
          sx={{
            position: 'relative',
            p: { xs: 2.5, sm: 3 },
            display: 'flex',
            flexDirection: 'column',
            gap: 2,
            borderRadius: 1.5,
            border: 1,
            borderColor: 'divider',
            bgcolor: 'background.paper',
          }}
        >
          {back && <BackArrow {...back} />}
          <CardHeader {...header} />
          {children}
        </Box>
      </Box>
    </Box>
  );
}

function BrandHeader() {
  // Announced as a single image with one name, which is why the picture has an empty alt text and
  // the caption is not read out separately.
  return (
    <Box
      component="header"
      role="img"
      aria-label="Kelo Range"
      sx={{ display: 'flex', flexDirection: 'column', alignItems: 'center', gap: 1 }}
    >
      <img src="/images/kelo_text_icon.svg" width={104} height={32} alt="" />
      <Typography variant="caption" color="textSecondary" sx={{ letterSpacing: 2 }}>
        RANGE · MOBILE CONTROL
      </Typography>
    </Box>
  );
}

function BackArrow({ disabled, go }: { disabled: boolean; go: () => void }) {
  // The span is needed twice: a disabled button fires no pointer events, so the tooltip listens on
  // the wrapper, and the wrapper carries the position in the corner of the card.
  return (
    <Tooltip title="Назад">
      <Box component="span" sx={{ position: 'absolute', top: 12, left: 12 }}>
        <IconButton data-testid="auth-back" aria-label="Назад" disabled={disabled} onClick={go}>
          <ArrowBackIcon />
        </IconButton>
      </Box>
    </Tooltip>
  );
}

function CardHeader({
  icon,
  title,
  subtitle,
  message,
}: Pick<AuthFrameProps, 'icon' | 'title' | 'subtitle' | 'message'>) {
  // The banner is rendered without a message as well, with no text, no margin above it and the id
  // "auth-notice"; "auth-error" appears for errors alone.
  return (
    <Box sx={{ display: 'flex', flexDirection: 'column', alignItems: 'center', gap: 1, textAlign: 'center' }}>
      <Box sx={{ display: 'flex', p: 1.25, borderRadius: 1, color: 'primary.main', bgcolor: surfaces.chosen }}>
        {icon}
      </Box>
      <Typography variant="h2" component="h1">
        {title}
      </Typography>
      <Typography variant="body2" color="textSecondary">
        {subtitle}
      </Typography>
      <Box sx={{ alignSelf: 'stretch', textAlign: 'left', mt: message ? 1 : 0 }}>
        <StatusBanner
          testId={message?.error ? 'auth-error' : 'auth-notice'}
          text={message?.text}
          error={!!message?.error}
        />
      </Box>
    </Box>
  );
}
