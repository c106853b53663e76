/*
 * Draws the waiting screen: the console's name, a spinner and the given status, centred in the
 * window.
 */
import Box from '@mui/material/Box';
import CircularProgress from '@mui/material/CircularProgress';
import Typography from '@mui/material/Typography';
import { fonts, smallPrint } from '@/core/theme/app-theme';

/** What is seen while the console waits for its own start; `status` says for what. */
export function RangeSplash({ status }: { status: string }) {
  // The `status` role lets screen readers announce a changed text without moving the focus, and
  // `100dvh` follows the visible height as browser bars come and go.
  return (
    <Box
      role="status"
      sx={{
        height: '100dvh',
        display: 'flex',
        flexDirection: 'column',
        alignItems: 'center',
        justifyContent: 'center',
        gap: 2.5,
      }}
    >
      <Typography component="h1" sx={{ fontFamily: fonts.title, fontSize: 30, fontWeight: 800, letterSpacing: 2 }}>
        Kelo Range
      </Typography>
      <CircularProgress size={28} thickness={3.9} />
      <Typography sx={{ fontSize: smallPrint(11), color: 'rgba(255, 255, 255, 0.6)' }}>{status}</Typography>
    </Box>
  );
}
