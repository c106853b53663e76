import Typography from '@mui/material/Typography';
import { smallPrint } from '@/core/theme/app-theme';

/** In the narrower of the two fonts: games often differ only at the end of their names. */
export function GameName({ name }: { name: string }) {
  return (
    <Typography component="span" noWrap sx={{ display: 'block', fontSize: 16, fontWeight: 700 }}>
      {name}
    </Typography>
  );
}

export function GameBadge({ testId, text }: { testId?: string; text: string }) {
  return (
    <Typography
      component="span"
      data-testid={testId}
      sx={{
        flex: 'none',
        px: 0.75,
        borderRadius: 0.5,
        fontSize: smallPrint(11),
        fontWeight: 700,
        color: 'primary.contrastText',
        bgcolor: 'primary.main',
      }}
    >
      {text}
    </Typography>
  );
}
