/*
 * Draws a target layout as two columns of cabinet cards, with shelves as rows and target numbers
 * as columns. One index, built from the hub's serial and nodes, gives each cabinet the bindings of
 * its targets; from these come the link dot, the spoken summary and the look of each position.
 * Positions are memoised, so an update from the hub redraws just those whose target, place, board
 * or binding state differs. A tap passes the target and its binding to the caller, who decides
 * what opens.
 */
import LinkOffIcon from '@mui/icons-material/LinkOff';
import Box from '@mui/material/Box';
import ButtonBase from '@mui/material/ButtonBase';
import Tooltip from '@mui/material/Tooltip';
import Typography from '@mui/material/Typography';
import { memo, useMemo } from 'react';
import { colours } from '@/core/theme/app-theme';
import type { RangeTarget, TargetCabinet, TargetLayout, TargetShelf } from '@/features/range/domain';
import type { TargetLighting } from '@/platform/hub-wire';
import { StructureIndex, type TargetStructureBinding } from '../../domain/structure-binding';
import type { TargetNode } from '../../hardware/domain';
import { positionLabel, positionState, positionTooltip } from './structure-position';

/**
 * The two limits bound the drawing, because Shelves makes a cell for each row and column up to the
 * highest number in use. At most 32 × 64 = 2048 cells arise per cabinet, however large a number
 * the layout contains.
 */
const mostShelves = 32;
const mostPositions = 64;
/**
 * These cabinets get a card even when the layout lacks them.
 */
const usualCabinets = [1, 2, 3, 4];

type OnTarget = (target: RangeTarget, binding: TargetStructureBinding) => void;

interface TargetStructureGridProps {
  readonly layout: TargetLayout;
  readonly hubSerial: string | undefined;
  readonly nodes: readonly TargetNode[];
  readonly onTarget: OnTarget;
}

/** The location's cabinets as they stand: shelf 1 at the bottom, and what the hub knows of each target. */
export function TargetStructureGrid({ layout, hubSerial, nodes, onTarget }: TargetStructureGridProps) {
  // Rebuilt only when the serial or the identity of the nodes array changes. A caller that passes
  // a fresh array on each render gets a fresh index each time.
  const index = useMemo(() => new StructureIndex(hubSerial, nodes), [hubSerial, nodes]);
  const cabinets = new Map(layout.cabinets.map((cabinet) => [cabinet.cabinetNumber, cabinet]));
  // A layout with cabinets 2 and 7 gives 1, 2, 3, 4, 7: the set removes the repeated 2. The
  // comparator is needed because the default sort compares as text and would put 10 before 2.
  const numbers = [...new Set([...usualCabinets, ...cabinets.keys()])].sort((a, b) => a - b);
  return (
    <Box
      data-testid="target-structure-cabinet-grid"
      sx={{ display: 'grid', gridTemplateColumns: 'repeat(2, minmax(0, 1fr))', gap: 1 }}
    >
      {numbers.map((number) => {
        const cabinet = cabinets.get(number);
        return cabinet ? (
          <Cabinet key={number} cabinet={cabinet} index={index} onTarget={onTarget} />
        ) : (
          <EmptyCabinet key={number} number={number} />
        );
      })}
    </Box>
  );
}

const card = { p: 1, borderRadius: 1, border: 1, borderColor: 'divider', bgcolor: 'background.paper' } as const;

function EmptyCabinet({ number }: { number: number }) {
  const name = `Шкаф ${number}`;
  return (
    <Box role="group" aria-label={`${name}, 0 мишеней, нет данных о связи`} sx={card}>
      <CabinetName name={name} link={dim} />
      <NoShelves />
    </Box>
  );
}

function NoShelves() {
  return (
    <Typography variant="caption" component="p" color="textSecondary" sx={{ textAlign: 'center', lineHeight: '40px' }}>
      Нет полок
    </Typography>
  );
}

const dim = 'rgba(255, 255, 255, 0.24)';

function CabinetName({ name, link }: { name: string; link: string }) {
  return (
    <Box sx={{ display: 'flex', alignItems: 'center', gap: 0.75, mb: 0.75 }}>
      <Box sx={{ width: 7, height: 7, flex: 'none', borderRadius: '50%', bgcolor: link }} />
      <Typography component="h3" variant="body2" noWrap sx={{ fontWeight: 700 }}>
        {name}
      </Typography>
    </Box>
  );
}

interface CabinetProps {
  readonly cabinet: TargetCabinet;
  readonly index: StructureIndex;
  readonly onTarget: OnTarget;
}

function Cabinet({ cabinet, index, onTarget }: CabinetProps) {
  const { id, displayName, targetCount } = cabinet;
  // Filled from all shelves and targets, including those outside the drawn grid, so that the
  // online and conflict counts cover the whole cabinet.
  const bindings = new Map<string, TargetStructureBinding>();
  for (const shelf of cabinet.shelves) {
    for (const target of shelf.targets) bindings.set(target.id, index.resolve({ cabinet, shelf, target }));
  }
  const known = [...bindings.values()];
  // A target without a board gives undefined here and so counts as not online.
  const online = known.filter(({ localControlTarget }) => localControlTarget?.online).length;
  // In a cabinet without targets this is true as well, 0 being equal to 0. The dot's colour
  // therefore tests for zero online first and stays dim there instead of turning lime.
  const isAll = online === targetCount;
  const shelves = cabinet.shelves.filter(({ shelfNumber }) => shelfNumber <= mostShelves);
  // Taken from the shelves already filtered, so a target is left out if either its shelf or its
  // own number exceeds the limit.
  const shown = shelves.flatMap(({ targets }) => targets).filter(({ targetNumber }) => targetNumber <= mostPositions);
  // With 70 targets numbered 1 to 70 on shelf 1, 64 are shown and 6 are reported below the grid as
  // lying outside it.
  const beyond = targetCount - shown.length;
  return (
    <Box
      data-testid={`structure-cabinet-${id}`}
      role="group"
      aria-label={`${displayName}, ${targetCount} мишеней, ${linkWords(known, online, targetCount)}`}
      sx={card}
    >
      <CabinetName name={displayName} link={online === 0 ? dim : isAll ? colours.lime : colours.amber} />
      {shelves.length === 0 ? (
        <NoShelves />
      ) : (
        <Shelves cabinet={cabinet} shelves={shelves} shown={shown} bindings={bindings} onTarget={onTarget} />
      )}
      {beyond > 0 && (
        <Typography data-testid={`structure-cabinet-${id}-overflow`} variant="caption" color="textSecondary">
          {`Вне сетки ${mostShelves}×${mostPositions}: ${beyond}`}
        </Typography>
      )}
    </Box>
  );
}

/**
 * Conflicts take precedence and are added to the ratio, such as 3/5. Without any board known to
 * the hub the words say that there is no data, which differs from 0/5, where boards are known but
 * silent.
 */
function linkWords(bindings: readonly TargetStructureBinding[], online: number, all: number): string {
  const conflicts = bindings.filter(({ state }) => state === 'conflict').length;
  if (conflicts > 0) return `${online}/${all} на связи · конфликтов: ${conflicts}`;
  return bindings.some(({ localControlTarget }) => localControlTarget)
    ? `${online}/${all} на связи`
    : 'нет данных о связи';
}

/**
 * The index is dropped because Cabinet has already resolved the bindings, which arrive here keyed
 * by target id.
 */
interface ShelvesProps extends Omit<CabinetProps, 'index'> {
  readonly shelves: readonly TargetShelf[];
  readonly shown: readonly RangeTarget[];
  readonly bindings: ReadonlyMap<string, TargetStructureBinding>;
}

function Shelves({ cabinet, shelves, shown, bindings, onTarget }: ShelvesProps) {
  // The highest number counts, not the number of targets: targets 1 and 4 alone give four columns,
  // two of them blank. The leading 1 matters when nothing is shown, as Math.max of no values is
  // -Infinity and the grid could not be built.
  const columns = Math.max(1, ...shown.map(({ targetNumber }) => targetNumber));
  // Shelves without targets count too, so they keep their row.
  const rows = Math.max(1, ...shelves.map(({ shelfNumber }) => shelfNumber));
  // Keyed by shelf and number, such as "2:3", for one lookup per cell. Should two targets share a
  // place, the later one in the layout is drawn.
  const places = new Map(
    shelves.flatMap((shelf) => shelf.targets.map((target) => [`${shelf.shelfNumber}:${target.targetNumber}`, target])),
  );
  return (
    <Box data-testid={`structure-cabinet-${cabinet.id}-scroll`} sx={moreAside}>
      <Box
        sx={{
          display: 'grid',
          // Up to five fit into the card; more are scrolled.
          gridTemplateColumns: columns <= 5 ? `repeat(${columns}, minmax(27px, 34px))` : `repeat(${columns}, 29px)`,
        }}
      >
        {Array.from({ length: rows * columns }, (_, at) => {
          // Cells are filled from the top left, while shelf 1 belongs at the bottom, hence the
          // subtraction. With 3 rows and 5 columns, cell 0 is shelf 3, position 1; cell 7 is shelf
          // 2, position 3; cell 14 is shelf 1, position 5.
          const shelf = rows - Math.floor(at / columns);
          const position = (at % columns) + 1;
          const target = places.get(`${shelf}:${position}`);
          // The blank box holds the place open. The grid places its children in sequence, so
          // leaving it out would shift the targets that follow.
          if (!target) return <Box key={`${shelf}:${position}`} sx={{ aspectRatio: '1' }} />;
          return (
            <Position
              key={`${shelf}:${position}`}
              place={{ cabinet: cabinet.cabinetNumber, shelf }}
              target={target}
              binding={bindings.get(target.id) ?? { state: 'unbound' }}
              onTarget={onTarget}
            />
          );
        })}
      </Box>
    </Box>
  );
}

/** The glow at the right edge tells of places beyond it; the last of them brings a cover along. */
const moreAside = {
  overflowX: 'auto',
  pt: 0.25,
  background: [
    `linear-gradient(${colours.card}, ${colours.card}) right / 16px 100% no-repeat local`,
    `linear-gradient(to left, ${colours.accent}99, transparent) right / 16px 100% no-repeat scroll`,
  ].join(),
} as const;

interface PositionProps {
  readonly place: { readonly cabinet: number; readonly shelf: number };
  readonly target: RangeTarget;
  readonly binding: TargetStructureBinding;
  readonly onTarget: OnTarget;
}

/** While many targets move only those are drawn that look different. */
const Position = memo(DrawnPosition, (before, now) => {
  // onTarget is not compared: a new handler alone causes no redraw, and the cell keeps the one
  // from its last drawing.
  const { binding, target, place } = now;
  // Shelves creates the place object anew on each render, so its fields are compared instead of
  // its identity.
  const isSamePlace = before.place.cabinet === place.cabinet && before.place.shelf === place.shelf;
  // Boards are compared by identity, so a change shows only when the hub's node arrives as a new
  // object; one altered in place would go unnoticed.
  const isSameBoard = before.binding.localControlTarget === binding.localControlTarget;
  return before.target === target && isSamePlace && isSameBoard && before.binding.state === binding.state;
});

function DrawnPosition({ place, target, binding, onTarget }: PositionProps) {
  // The shape, ring, badges and border below all derive from this one state, which positionLabel
  // also uses, so drawing and spoken text agree.
  const state = positionState(binding);
  const { node, isOnline, isMoving, hasFault, lighting } = state;
  const quiet = lighting ? 'rgba(255, 255, 255, 0.12)' : 'rgba(255, 255, 255, 0.24)';
  return (
    <Tooltip title={positionTooltip(target, binding)}>
      <ButtonBase
        data-testid={`structure-target-cell-${target.id}`}
        aria-label={positionLabel(target, place, binding)}
        onClick={() => onTarget(target, binding)}
        sx={{
          position: 'relative',
          aspectRatio: '1',
          m: '1px',
          borderRadius: '7px',
          bgcolor: backgroundColour(lighting) ?? 'rgba(255, 255, 255, 0.035)',
          border: isMoving ? `2px solid ${colours.accent}` : `1px solid ${quiet}`,
        }}
      >
        <Box
          data-testid={`structure-target-dot-${target.id}`}
          sx={{
            width: '72%',
            maxWidth: 23,
            aspectRatio: '1',
            borderRadius: '50%',
            // It lies flat: red and green alone would tell nothing to one man in twelve.
            ...(state.isRaised === false && { aspectRatio: '5 / 2', alignSelf: 'flex-end', mb: '16%' }),
            bgcolor: lighting && lighting.front > 0 ? '#FFFFFF' : '#24233B',
            border: `2px solid ${ringColour(state.isRaised)}`,
            // Only the ring fades: the last position of a target that no longer answers.
            ...(node &&
              !isOnline && { borderColor: `color-mix(in srgb, ${ringColour(state.isRaised)} 45%, transparent)` }),
          }}
        />
        {hasFault && (
          <Box
            data-testid={`structure-target-fault-${target.id}`}
            sx={{
              position: 'absolute',
              top: -2,
              right: -2,
              width: 6,
              height: 6,
              borderRadius: '50%',
              bgcolor: colours.amber,
            }}
          />
        )}
        {node && !isOnline && (
          <Box data-testid={`structure-target-offline-${target.id}`} sx={offlineBadge}>
            <LinkOffIcon sx={{ fontSize: 7 }} />
          </Box>
        )}
      </ButtonBase>
    </Tooltip>
  );
}

/**
 * The negative offsets let the badge overhang the corner of the cell. It never appears beside the
 * fault dot, because a fault is reported only for a board that is online.
 */
const offlineBadge = {
  position: 'absolute',
  right: -3,
  bottom: -3,
  width: 11,
  height: 11,
  display: 'grid',
  placeItems: 'center',
  borderRadius: '50%',
  border: 1,
  color: colours.red,
  borderColor: colours.red,
  bgcolor: 'background.default',
} as const;

function ringColour(isRaised: boolean | undefined): string {
  // The unknown case has to come first: undefined is falsy and would otherwise get the red ring of
  // a lowered target.
  if (isRaised === undefined) return '#77758F';
  return isRaised ? colours.lime : colours.red;
}

/** Nothing when the light is not known; transparent when it is off. */
function backgroundColour(lighting: TargetLighting | undefined): string | undefined {
  if (!lighting) return undefined;
  const { red, green, blue } = lighting;
  // Only the background channels count here; the front light shows in the fill of the dot.
  // Channels 0, 128, 0 give rgb(0, 128, 0), while three zeros give 'transparent', which keeps the
  // caller's fallback for unknown light from applying.
  return red + green + blue === 0 ? 'transparent' : `rgb(${red}, ${green}, ${blue})`;
}
