/*
 * Draws a quiet line of advice under a setting, an icon beside a small text, sizing the icon
 * itself.
 */
import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import type { ReactElement } from 'react';

export function SettingNote({ icon, text }: { icon: ReactElement; text: string }) {
  return (
    <Box sx={{ display: 'flex', gap: 1, color: 'text.secondary', '& svg': { fontSize: 20 } }}>
      {icon}
      <Typography variant="body2">{text}</Typography>
    </Box>
  );
}
