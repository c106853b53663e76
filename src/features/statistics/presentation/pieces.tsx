/*
 * Holds the small visual parts that the statistics views share, so that frames, captions and
 * figures look alike everywhere they are used. None of them keeps state. Most of the styling comes
 * from the theme, while a chip derives its background and border from the one colour its caller
 * passes, and the section heading reuses that chip for its number.
 */
import { styled } from '@mui/material/styles';
import type { ReactElement, ReactNode } from 'react';
import { colours, fonts, smallPrint, surfaces } from '@/core/theme/app-theme';

/** The frame of the figures. */
export const Card = styled('section')({
  padding: 14,
  borderRadius: 16,
  border: `1px solid ${colours.line}`,
  background: colours.card,
  minWidth: 0,
});

/**
 * flex 'none' keeps the tile a 36 px square when long text beside it presses on the row.
 */
export const IconTile = styled('span')({
  flex: 'none',
  width: 36,
  height: 36,
  display: 'grid',
  placeItems: 'center',
  borderRadius: 10,
  color: colours.accent,
  background: surfaces.chosen,
  '& svg': { fontSize: 21 },
});

export const Caption = styled('div')({
  fontFamily: fonts.text,
  fontSize: smallPrint(12),
  fontWeight: 700,
  color: colours.muted,
});
export const Figure = styled('div')({ fontFamily: fonts.title, fontWeight: 700, lineHeight: 1.2 });

const ChipFrame = styled('span')({
  flex: 'none',
  display: 'inline-flex',
  alignItems: 'center',
  gap: 4,
  padding: '3px 8px',
  borderRadius: 8,
  fontSize: smallPrint(12),
  fontWeight: 700,
  '& svg': { fontSize: 15 },
});

interface ChipProps {
  readonly testId?: string;
  readonly colour: string;
  readonly icon?: ReactElement;
  readonly hasBorder?: boolean;
  readonly children: ReactNode;
}

/** A word on a tint of its own colour. */
export function Chip({ testId, colour, icon, hasBorder, children }: ChipProps) {
  // Mixing with transparent gives the colour at that opacity, so the surface below shows through:
  // 10 for the background, 35 for the stronger border.
  const tint = (percent: number) => `color-mix(in srgb, ${colour} ${percent}%, transparent)`;
  const border = hasBorder ? `1px solid ${tint(35)}` : undefined;
  return (
    <ChipFrame data-testid={testId} style={{ color: colour, background: tint(10), border }}>
      {icon}
      {children}
    </ChipFrame>
  );
}

/** A heading with the number of what follows. */
export function SectionHeader({ testId, countTestId, text, count }: SectionHeaderProps) {
  // HeaderFrame is a constant declared further down. That works because it is read only when the
  // component renders, after the module has loaded.
  return (
    <HeaderFrame data-testid={testId}>
      <h2>{text}</h2>
      <Chip testId={countTestId} colour={colours.accent}>
        {count}
      </Chip>
    </HeaderFrame>
  );
}

interface SectionHeaderProps {
  readonly testId?: string;
  readonly countTestId?: string;
  readonly text: string;
  /**
   * Zero is shown too: React prints the number 0, unlike false or null.
   */
  readonly count: number;
}

const HeaderFrame = styled('div')({
  display: 'flex',
  alignItems: 'center',
  gap: 10,
  marginTop: 6,
  '& h2': { margin: 0, fontFamily: fonts.title, fontSize: 15, fontWeight: 700 },
});
