/*
 * Lays out a page as high as the window: the header stays in place while the main part scrolls.
 * Inside an overlay it shows a back arrow that calls `overlays.back()`, which closes the newest
 * open overlay unless that is locked. The `wayBack` attribute marks the arrow for the guard
 * against second taps, so two quick taps on it both count.
 */
import ArrowBackIcon from '@mui/icons-material/ArrowBack';
import Box from '@mui/material/Box';
import IconButton from '@mui/material/IconButton';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import type { ReactNode } from 'react';
import { useOverlay } from './overlays/overlay-host';
import { overlays } from './overlays/overlays';
import { wayBack } from './overlays/second-taps';

export interface PageProps {
  readonly testId?: string;
  readonly title: string;
  readonly actions?: ReactNode;
  readonly children: ReactNode;
}

/** A page with a title bar over its scrolling content. Opened over another screen, it has a way back. */
export function Page({ testId, title, actions, children }: PageProps) {
  // Empty when the page is not inside an overlay; then there is no arrow, and the title gets the
  // wider left padding instead.
  const overlay = useOverlay();
  return (
    <Box data-testid={testId} sx={{ height: '100dvh', display: 'flex', flexDirection: 'column' }}>
      <Box
        component="header"
        sx={{
          flex: 'none',
          minHeight: 56,
          pt: 'env(safe-area-inset-top)',
          pl: overlay ? 0.5 : 2,
          pr: 0.5,
          display: 'flex',
          alignItems: 'center',
          gap: 0.5,
          borderBottom: 1,
          borderColor: 'divider',
        }}
      >
        {overlay && (
          <Tooltip title="Назад">
            <IconButton aria-label="Назад" {...wayBack} onClick={() => overlays.back()}>
              <ArrowBackIcon />
            </IconButton>
          </Tooltip>
        )}
        <Typography variant="h3" component="h1" noWrap sx={{ flex: 1, minWidth: 0 }}>
          {title}
        </Typography>
        {actions}
      </Box>
      <Box component="main" sx={{ flex: 1, minHeight: 0, overflowY: 'auto', pb: 'env(safe-area-inset-bottom)' }}>
        {children}
      </Box>
    </Box>
  );
}
