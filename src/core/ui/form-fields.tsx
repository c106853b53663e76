import Box from '@mui/material/Box';
import type { ComponentProps } from 'react';

/** The fields of a form that saves by itself: nothing can be changed in them while it does. */
export function FormFields({ busy, ...rest }: Omit<ComponentProps<'fieldset'>, 'color'> & { readonly busy: boolean }) {
  return (
    <Box
      component="fieldset"
      disabled={busy}
      sx={{
        display: 'flex',
        flexDirection: 'column',
        gap: 2,
        m: 0,
        p: 0,
        border: 0,
        minWidth: 0,
        '&:disabled': { opacity: 0.6 },
        // Whoever scrolls to a field sees its label, and its end above the shadow at the sheet's lower edge.
        '& input, & textarea': { scrollMarginBlock: '28px 76px' },
      }}
      {...rest}
    />
  );
}
