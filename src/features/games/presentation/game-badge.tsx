/*
 * Draws a short text as a small filled label in the theme's primary colours; `flex: 'none'` keeps
 * it from shrinking in a row.
 */
import Box from '@mui/material/Box';

export function GameBadge({ k, text }: { k?: string; text: string }) {
  return (
    <Box
      component="span"
      data-testid={k}
      sx={{
        flex: 'none',
        px: 0.75,
        py: 0.25,
        borderRadius: 0.5,
        fontSize: 11,
        fontWeight: 700,
        color: 'primary.contrastText',
        bgcolor: 'primary.main',
      }}
    >
      {text}
    </Box>
  );
}
