/*
 * Lays out two ready-made panes according to the width of the window. From 1200 px both stand side
 * by side; below that a pair of buttons chooses one, and the other stays mounted but hidden. The
 * hidden pane learns through `ShownContext` that nobody sees it.
 */
import CrosshairIcon from '@mui/icons-material/GpsFixed';
import MachineIcon from '@mui/icons-material/PrecisionManufacturing';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import useMediaQuery from '@mui/material/useMediaQuery';
import { type ReactNode, useState } from 'react';
import { fonts, surfaces } from '@/core/theme/app-theme';
import { ShownContext, useShown } from '@/core/ui';

/**
 * The first entry of a row serves as key, test id and chosen value; the order is that of the
 * buttons.
 */
const sections = [
  ['drives', 'Привода', MachineIcon],
  ['targets', 'Мишени', CrosshairIcon],
] as const;

/**
 * Comes out as `'drives' | 'targets'`, which also names the two props, so a new row here asks for
 * a new pane.
 */
type Section = (typeof sections)[number][0];

/** Boards and targets: side by side on a large tablet, one at a time on everything smaller. */
export function EquipmentSections({ drives, targets }: Readonly<Record<Section, ReactNode>>) {
  const isWide = useMediaQuery('(min-width: 1200px)');
  // Held above the branch on the width, so the choice survives turning the tablet. The panes
  // themselves mount anew when the layout changes.
  const [chosen, setChosen] = useState<Section>('drives');
  // A pane counts as shown when the whole tab is shown and its section is chosen; the wide layout
  // passes the surrounding value on untouched.
  const isShown = useShown();
  if (isWide) {
    return (
      <Box sx={{ height: '100%', display: 'flex' }}>
        <Box sx={{ ...column, flex: 1 }}>{drives}</Box>
        <Box sx={{ ...column, width: 400, flex: 'none', borderLeft: 1, borderColor: 'divider' }}>{targets}</Box>
      </Box>
    );
  }
  return (
    <Box sx={{ height: '100%', display: 'flex', flexDirection: 'column' }}>
      <Box role="group" aria-label="Раздел управления оборудованием" sx={selector}>
        {sections.map(([section, label, Icon]) => (
          <ButtonBase
            key={section}
            data-testid={`equipment-${section}`}
            aria-pressed={section === chosen}
            onClick={() => setChosen(section)}
            sx={{ ...option, ...(section === chosen && { bgcolor: 'primary.main', color: 'primary.contrastText' }) }}
          >
            <Icon fontSize="small" />
            {label}
          </ButtonBase>
        ))}
      </Box>
      {/* Both stay: whoever looks at the targets comes back to the same place in the list of boards. */}
      {sections.map(([section]) => (
        <Box key={section} hidden={section !== chosen} sx={{ ...column, flex: 1, '&[hidden]': { display: 'none' } }}>
          <ShownContext value={isShown && section === chosen}>{section === 'drives' ? drives : targets}</ShownContext>
        </Box>
      ))}
    </Box>
  );
}

/**
 * Flex children do not shrink below their content by default; the zero minimums allow it, so long
 * lists can scroll inside. As an inline-size container, a pane can be styled by its own width
 * instead of the window's.
 */
const column = { minWidth: 0, minHeight: 0, containerType: 'inline-size' } as const;

const selector = {
  display: 'flex',
  gap: 0.5,
  flex: 'none',
  mx: 1,
  mt: 0.75,
  p: 0.5,
  borderRadius: 1,
  border: 1,
  borderColor: 'divider',
  bgcolor: surfaces.faint,
} as const;

/**
 * The radius is a string because a bare number would be multiplied by the theme's radius.
 */
const option = {
  flex: 1,
  minHeight: 40,
  gap: 1,
  borderRadius: '10px',
  fontFamily: fonts.text,
  fontWeight: 700,
  whiteSpace: 'nowrap',
  transition: 'background-color 180ms cubic-bezier(0.215, 0.61, 0.355, 1)',
  '@media (prefers-reduced-motion: reduce)': { transition: 'none' },
} as const;
