import { createTheme } from '@mui/material/styles';

/** Colours that several screens share. Everything else comes from the theme. */
export const colours = {
  accent: '#F29D4B',
  error: '#FF6B6B',
  page: '#060520',
  /** Cards and sheets, one and two steps above the page. */
  card: '#100F30',
  raised: '#1A1940',
  line: 'rgba(255, 255, 255, 0.10)',
  muted: 'rgba(255, 255, 255, 0.62)',
  lime: '#B0F83A',
  red: '#DF7A70',
  failure: '#FF7878',
  amber: '#FFB300',
  blue: '#73B9FF',
} as const;

/** What lies on a card or a page a little lighter than it; `chosen` marks a selection. */
export const surfaces = {
  faint: 'rgba(255, 255, 255, 0.04)',
  soft: 'rgba(255, 255, 255, 0.08)',
  chosen: 'rgba(242, 157, 75, 0.14)',
} as const;

export type NoticeTone = 'info' | 'success' | 'warning' | 'error';
export type StatusTone = NoticeTone | 'neutral' | 'plain';

/** Colours of a status by its tone, for `sx`. */
export const toneColour: Readonly<Record<StatusTone, string>> = {
  plain: 'text.primary',
  neutral: 'text.secondary',
  info: 'primary.main',
  success: 'success.main',
  warning: 'warning.main',
  error: 'error.main',
};

export const fonts = {
  text: '"PT Mono", ui-monospace, monospace',
  title: '"Martian Mono", "PT Mono", monospace',
} as const;

/** For `sx`: a text that ends with an ellipsis where a third line would begin. */
export const twoLines = {
  display: '-webkit-box',
  WebkitBoxOrient: 'vertical',
  WebkitLineClamp: 2,
  overflow: 'hidden',
} as const;

/** For `sx`: a text that a screen reader finds and nobody sees. */
export const onlyHeard = {
  position: 'absolute',
  width: '1px',
  height: '1px',
  overflow: 'hidden',
  clipPath: 'inset(50%)',
  whiteSpace: 'nowrap',
} as const;

const ordinaryPx = 15;

/** For `sx`: small print, larger on a tablet: that stands on the counter, while a phone is held. */
export function smallPrint(px: number): string {
  return `min(${px}px + var(--stands-away, 0px), ${ordinaryPx}px)`;
}

/** For `sx`: a text size that grows with the operator's own, but at most so many times. */
export function textUpTo(px: number, most: number): string {
  return `calc(${smallPrint(px)} * min(var(--text-scale, 1), ${most}) / var(--text-scale, 1))`;
}

const titleFont = { fontFamily: fonts.title, fontWeight: 700, lineHeight: 1.25 } as const;

export const AppTheme = {
  dark: createTheme({
    palette: {
      mode: 'dark',
      primary: { main: colours.accent, contrastText: '#000000' },
      secondary: { main: '#03DAC6', contrastText: '#000000' },
      error: { main: colours.error, contrastText: '#000000' },
      warning: { main: colours.amber, contrastText: '#000000' },
      success: { main: colours.lime, contrastText: '#000000' },
      background: { default: colours.page, paper: colours.card },
      text: { primary: '#FFFFFF', secondary: colours.muted },
      divider: colours.line,
    },
    shape: { borderRadius: 14 },
    typography: {
      fontFamily: fonts.text,
      fontSize: 14,
      h1: { ...titleFont, fontSize: 32, lineHeight: 1.15 },
      h2: { ...titleFont, fontSize: 22 },
      h3: { ...titleFont, fontSize: 17 },
      body1: { fontSize: ordinaryPx },
      body2: { fontSize: smallPrint(14) },
      caption: { fontSize: smallPrint(12) },
      button: { textTransform: 'none', fontWeight: 700, fontSize: ordinaryPx },
    },
    components: {
      MuiCssBaseline: {
        styleOverrides: {
          html: { WebkitTapHighlightColor: 'transparent' },
          body: { overscrollBehavior: 'none', WebkitFontSmoothing: 'antialiased' },
        },
      },
      MuiButtonBase: {
        defaultProps: { disableRipple: true },
        styleOverrides: { root: { '&.Mui-focusVisible': { outline: '3px solid #FFFFFF', outlineOffset: -1 } } },
      },
      MuiButton: {
        defaultProps: { disableElevation: true },
        styleOverrides: {
          root: { minHeight: 48, paddingInline: 18, textWrap: 'balance', '&:active': { filter: 'brightness(0.85)' } },
        },
      },
      MuiIconButton: { styleOverrides: { root: { minWidth: 48, minHeight: 48 } } },
      MuiToggleButton: {
        styleOverrides: {
          root: {
            fontWeight: 700,
            textTransform: 'none',
            color: 'rgba(255, 255, 255, 0.7)',
            backgroundColor: surfaces.faint,
            '&.Mui-disabled': { color: 'rgba(255, 255, 255, 0.3)' },
            '&.Mui-selected, &.Mui-selected:hover': { color: colours.page, backgroundColor: colours.accent },
          },
        },
      },
      MuiChip: { styleOverrides: { root: { fontSize: smallPrint(13) } } },
      MuiPaper: { styleOverrides: { root: { backgroundImage: 'none' } } },
      MuiOutlinedInput: { styleOverrides: { root: { backgroundColor: surfaces.faint } } },
      // A long press has a meaning of its own on several buttons.
      MuiTooltip: { defaultProps: { enterDelay: 600, disableTouchListener: true, disableInteractive: true } },
    },
  }),
} as const;
