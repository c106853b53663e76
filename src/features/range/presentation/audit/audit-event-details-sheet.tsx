/*
 * Draws the details sheet of one audit event, and the coloured icon that other views can use as
 * well. The event is first turned into words by rangeAuditEventPresentation; its tone then picks
 * one colour shared by the icon, the category badge and the description card. Below the
 * description come the actor and time, the place and subject, the list of changes and a folded
 * block of raw identifiers. Sections without content leave themselves out, and nothing here holds
 * state or alters the event.
 */
import BadgeIcon from '@mui/icons-material/BadgeOutlined';
import BuildIcon from '@mui/icons-material/BuildOutlined';
import CheckIcon from '@mui/icons-material/CheckCircleOutlined';
import CloudSyncIcon from '@mui/icons-material/CloudSyncOutlined';
import CodeIcon from '@mui/icons-material/Code';
import ErrorIcon from '@mui/icons-material/ErrorOutlined';
import ExpandIcon from '@mui/icons-material/ExpandMore';
import CrosshairIcon from '@mui/icons-material/GpsFixed';
import HistoryIcon from '@mui/icons-material/History';
import InfoIcon from '@mui/icons-material/InfoOutlined';
import PaymentIcon from '@mui/icons-material/PaymentsOutlined';
import PersonIcon from '@mui/icons-material/PersonOutlined';
import PlaceIcon from '@mui/icons-material/PlaceOutlined';
import MachineIcon from '@mui/icons-material/PrecisionManufacturingOutlined';
import ScheduleIcon from '@mui/icons-material/Schedule';
import SecurityIcon from '@mui/icons-material/SecurityOutlined';
import GameIcon from '@mui/icons-material/SportsEsportsOutlined';
import StorefrontIcon from '@mui/icons-material/StorefrontOutlined';
import SwapIcon from '@mui/icons-material/SwapHoriz';
import TuneIcon from '@mui/icons-material/Tune';
import Box from '@mui/material/Box';
import Divider from '@mui/material/Divider';
import Stack from '@mui/material/Stack';
import type { SvgIconProps } from '@mui/material/SvgIcon';
import { alpha } from '@mui/material/styles';
import Typography from '@mui/material/Typography';
import type { ComponentType } from 'react';
import { colours, smallPrint, surfaces } from '@/core/theme/app-theme';
import { openSheet, Sheet } from '@/core/ui';
import type { RangeAuditEvent } from '@/features/range/domain';
import { type RangeAuditIcon, type RangeAuditTone, rangeAuditActionIcon } from './actions';
import { type RangeAuditEventPresentation, rangeAuditEventPresentation } from './audit-event';
import type { RangeAuditDetailItem } from './change-list';
import { rangeAuditDateTime } from './values';

/**
 * The values also go through alpha() for tinted backgrounds and borders, so each must be a colour
 * that function can parse, such as a hex code; a CSS variable would make it throw.
 */
const auditToneColour: Readonly<Record<RangeAuditTone, string>> = {
  neutral: '#8EBBFF',
  positive: colours.lime,
  attention: colours.accent,
  danger: colours.error,
};

/**
 * The Record type demands an entry for each icon name, so the lookup in AuditEventIcon cannot come
 * back empty.
 */
const icons: Readonly<Record<RangeAuditIcon, ComponentType<SvgIconProps>>> = {
  payment: PaymentIcon,
  game: GameIcon,
  maintenance: BuildIcon,
  handover: SwapIcon,
  device: MachineIcon,
  target: CrosshairIcon,
  staff: BadgeIcon,
  offline: CloudSyncIcon,
  place: StorefrontIcon,
  security: SecurityIcon,
  system: HistoryIcon,
};

/** The kind of an event, on a square in the colour of its outcome. */
export function AuditEventIcon({ action, tone }: { action: string; tone: RangeAuditTone }) {
  // The capital letter is required: JSX takes a lower-case tag for an HTML element instead of a
  // component held in a variable.
  const Icon = icons[rangeAuditActionIcon(action)];
  const colour = auditToneColour[tone];
  return (
    <Box sx={{ ...square, color: colour, bgcolor: alpha(colour, 0.12), border: `1px solid ${alpha(colour, 0.34)}` }}>
      <Icon />
    </Box>
  );
}

/**
 * Stands below its user without harm, since it is read only when the icon renders, after the
 * module has loaded. The const assertion keeps values such as 'grid' as literal types, which sx
 * expects.
 */
const square = {
  width: 44,
  height: 44,
  flex: 'none',
  borderRadius: 1,
  display: 'grid',
  placeItems: 'center',
} as const;

/**
 * Hands openSheet a function that creates the element, not a finished element. The promise carries
 * no value, because the sheet only shows data and has no answer to give back.
 */
export function showRangeAuditEventDetails(event: RangeAuditEvent): Promise<void> {
  return openSheet<void>(() => <RangeAuditEventDetailsSheet event={event} />);
}

/**
 * The title is passed twice: as plain text in name, and as markup in title, where the category
 * badge stands above it.
 */
export function RangeAuditEventDetailsSheet({ event }: { event: RangeAuditEvent }) {
  // Derived anew on each render from the event alone, so there is no copy that could fall out of
  // step with the prop.
  const told = rangeAuditEventPresentation(event);
  const colour = auditToneColour[told.tone];
  return (
    <Sheet
      testId="audit-event-details-sheet"
      height={0.9}
      icon={<AuditEventIcon action={event.action} tone={told.tone} />}
      name={told.title}
      title={
        <>
          <CategoryBadge text={told.category} colour={colour} />
          {told.title}
        </>
      }
    >
      <Stack spacing={1.5}>
        <Typography sx={{ ...card, bgcolor: alpha(colour, 0.08), borderColor: alpha(colour, 0.24) }}>
          {told.description}
        </Typography>
        <Caption Icon={InfoIcon} text="О событии" />
        <Stack direction="row" spacing={1} sx={{ '& > *': { flex: 1, minWidth: 0 } }}>
          <Tile Icon={PersonIcon} caption="Кто выполнил" value={event.actorName} />
          <Tile Icon={ScheduleIcon} caption="Когда" value={rangeAuditDateTime(event.createdAt)} />
        </Stack>
        <Context location={event.locationName} subject={told.subject} />
        <Changes changes={told.changes} />
        <TechnicalDetails event={event} />
      </Stack>
    </Sheet>
  );
}

/**
 * Spread first wherever it is extended, so that later keys win: the description card keeps this
 * padding and border width but replaces the background and border colour with tints of the tone.
 */
const card = { p: 1.5, borderRadius: 1, border: 1, borderColor: 'divider', bgcolor: surfaces.faint } as const;

/**
 * display: table shrinks the badge to its text and still pushes the title onto the next line; an
 * inline span would share the line with it, and a block would stretch across the full width.
 */
function CategoryBadge({ text, colour }: { text: string; colour: string }) {
  return (
    <Box
      component="span"
      sx={{
        display: 'table',
        px: 1,
        mb: 0.5,
        borderRadius: 5,
        fontSize: smallPrint(11),
        fontWeight: 800,
        color: colour,
        bgcolor: alpha(colour, 0.1),
        border: `1px solid ${alpha(colour, 0.28)}`,
      }}
    >
      {text}
    </Box>
  );
}

/**
 * The value is required, so optional data must be checked before a Row or Tile is made from it, as
 * Context does.
 */
interface Fact {
  readonly Icon: ComponentType<SvgIconProps>;
  readonly caption: string;
  readonly value: string;
}

/**
 * Rendered as an h3 so that the sections appear in the document outline; m: 0 removes the margin
 * browsers give headings.
 */
function Caption({ Icon, text }: { Icon: ComponentType<SvgIconProps>; text: string }) {
  return (
    <Stack direction="row" spacing={1} component="h3" sx={{ alignItems: 'center', m: 0, pt: 0.5 }}>
      <Icon fontSize="small" color="primary" />
      <Typography variant="caption" color="textSecondary" sx={{ fontWeight: 700 }}>
        {text.toUpperCase()}
      </Typography>
    </Stack>
  );
}

/**
 * Sets no width of its own. The surrounding Stack gives its children flex: 1 and minWidth: 0,
 * which keeps the two tiles equally wide however long the actor's name is.
 */
function Tile({ Icon, caption, value }: Fact) {
  return (
    <Box sx={card}>
      <Stack direction="row" spacing={0.75} sx={{ alignItems: 'center', color: 'text.secondary' }}>
        <Icon sx={{ fontSize: 16 }} />
        <Typography variant="caption">{caption}</Typography>
      </Stack>
      <Typography variant="body2" sx={threeLines}>
        {value}
      </Typography>
    </Box>
  );
}

/**
 * The clamp works only as a set: the -webkit-box display, the vertical orientation, the line count
 * and the hidden overflow. Take one away and long text is no longer cut after three lines.
 * overflowWrap: anywhere breaks a long word without spaces that would otherwise stick out of the
 * tile.
 */
const threeLines = {
  mt: 0.5,
  display: '-webkit-box',
  WebkitBoxOrient: 'vertical',
  WebkitLineClamp: 3,
  overflow: 'hidden',
  overflowWrap: 'anywhere',
} as const;

/**
 * An empty string counts as missing, just like undefined. Stack puts the divider only between rows
 * that are present, so a single row gets none.
 */
function Context({ location, subject }: { location: string | undefined; subject: string | undefined }) {
  // Without this return an event with neither value would leave an empty bordered box.
  if (!location && !subject) return null;
  return (
    <Stack divider={<Divider />} spacing={1} sx={card}>
      {location && <Row Icon={PlaceIcon} caption="Точка" value={location} />}
      {subject && <Row Icon={CrosshairIcon} caption="Объект" value={subject} />}
    </Stack>
  );
}

/**
 * Heading and cards go together, so an event without readable changes shows no lone caption.
 */
function Changes({ changes }: Pick<RangeAuditEventPresentation, 'changes'>) {
  if (changes.length === 0) return null;
  return (
    <>
      <Caption Icon={TuneIcon} text="Что изменилось" />
      {changes.map(({ label, value, outcome }) => (
        <Box key={`${label} ${value}`} sx={card}>
          <Row Icon={iconOf(outcome)} caption={label} value={value} />
        </Box>
      ))}
    </>
  );
}

/**
 * Only items that report a result carry an outcome: 'failed' gives the error icon and 'done' the
 * check mark. Ordinary changes have none and get the neutral settings icon.
 */
function iconOf(outcome: RangeAuditDetailItem['outcome']): ComponentType<SvgIconProps> {
  if (!outcome) return TuneIcon;
  return outcome === 'failed' ? ErrorIcon : CheckIcon;
}

/**
 * minWidth: 0 on the text box matters, because a flex child otherwise refuses to become narrower
 * than its content, and a long value would widen the row instead of wrapping.
 */
function Row({ Icon, caption, value }: Fact) {
  return (
    <Stack direction="row" spacing={1.5} sx={{ alignItems: 'center' }}>
      <Icon color="primary" fontSize="small" />
      <Box sx={{ minWidth: 0 }}>
        <Typography variant="caption" color="textSecondary">
          {caption}
        </Typography>
        <Typography sx={{ fontWeight: 600, overflowWrap: 'anywhere' }}>{value}</Typography>
      </Box>
    </Stack>
  );
}

/**
 * Uses the native details and summary elements, so the browser handles opening, closing and the
 * keyboard without React state. The arrow turns through the [open] selector on the card.
 */
function TechnicalDetails({ event }: { event: RangeAuditEvent }) {
  // Values are shown exactly as they came, untranslated, so they can be matched with server
  // records. The filter drops missing or empty ones, so an event without a request ID simply has
  // one row less. Captions double as React keys and must stay unique.
  const rows = [
    ['Код события', event.action],
    ['ID записи', event.id],
    ['ID запроса', event.requestId],
    ['Тип объекта', event.entityType],
    ['ID объекта', event.entityId],
  ].filter(([, value]) => value);
  return (
    <Box
      component="details"
      data-testid="audit-technical-details"
      sx={{ ...card, '&[open] .mark': { rotate: '180deg' } }}
    >
      <Stack
        direction="row"
        component="summary"
        spacing={1.5}
        sx={{ alignItems: 'center', minHeight: 48, cursor: 'pointer' }}
      >
        <CodeIcon color="primary" fontSize="small" />
        <Box sx={{ flex: 1 }}>
          <Typography sx={{ fontWeight: 600 }}>Техническая информация</Typography>
          <Typography variant="caption" color="textSecondary">
            Может понадобиться службе поддержки
          </Typography>
        </Box>
        <ExpandIcon className="mark" />
      </Stack>
      {rows.map(([caption, value]) => (
        <Stack key={caption} direction="row" spacing={1.5} sx={{ py: 0.75 }}>
          <Typography variant="caption" color="textSecondary" sx={{ width: 96, flex: 'none' }}>
            {caption}
          </Typography>
          <Typography variant="caption" sx={{ userSelect: 'text', overflowWrap: 'anywhere' }}>
            {value}
          </Typography>
        </Stack>
      ))}
    </Box>
  );
}
