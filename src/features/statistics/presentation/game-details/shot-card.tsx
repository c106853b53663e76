/*
 * Draws one shot as a card: when and where it was fired, on which device, and what became of it.
 * The outcome is settled first by relationOf, and its title and colour are then used for the icon,
 * the text and the spoken label, so these cannot disagree. Facts about the lane are preferred, and
 * the shot's own fields fill in when the lane is unknown.
 */
import CancelIcon from '@mui/icons-material/CancelOutlined';
import CheckCircleIcon from '@mui/icons-material/CheckCircleOutlined';
import GpsFixedIcon from '@mui/icons-material/GpsFixed';
import HelpIcon from '@mui/icons-material/HelpOutlineOutlined';
import { styled } from '@mui/material/styles';
import { exactTimeText, oneDecimal } from '@/core/text';
import { colours, smallPrint } from '@/core/theme/app-theme';
import type { Zone } from '@/core/time/zones';
import type { RangeServerGameLane } from '@/features/range/domain';
import type { RangeShotStatistic } from '../../domain';
import { Card } from '../pieces';

interface TargetRelation {
  readonly title: string;
  readonly detail: string;
  readonly Icon: typeof GpsFixedIcon;
  readonly colour: string;
}

/**
 * A known target decides the outcome before hit is looked at, so a linked shot is shown as linked
 * whatever hit says.
 */
function relationOf({ targetId, targetZone, hit }: RangeShotStatistic): TargetRelation {
  if (targetId !== undefined) {
    const zone = targetZone === undefined ? '' : ` · зона ${targetZone}`;
    const detail = `Мишень ${targetId}${zone}`;
    return { title: 'Связан с попаданием по мишени', detail, Icon: GpsFixedIcon, colour: colours.accent };
  }
  // Turning hit into text gives 'true', 'false' or 'undefined', which are exactly the keys of the
  // table. An unknown result thus has its own entry and is not mistaken for a miss.
  return withoutTarget[`${hit}`];
}

const withoutTarget: Readonly<Record<'true' | 'false' | 'undefined', TargetRelation>> = {
  true: {
    title: 'Попадание зарегистрировано',
    detail: 'Связи с конкретной мишенью нет',
    Icon: CheckCircleIcon,
    colour: colours.accent,
  },
  false: { title: 'Промах', detail: 'Связи с попаданием по мишени нет', Icon: CancelIcon, colour: colours.red },
  undefined: {
    title: 'Результат не определён',
    detail: 'Данные о связи с мишенью не получены',
    Icon: HelpIcon,
    colour: colours.muted,
  },
};

interface ShotCardProps {
  readonly shot: RangeShotStatistic;
  readonly lane: RangeServerGameLane | undefined;
  readonly zone: Zone;
}

export function ShotCard({ shot, lane, zone }: ShotCardProps) {
  const { title, detail, Icon, colour } = relationOf(shot);
  const place = `Рубеж ${lane?.laneNumber ?? '—'}`;
  // The serial number is the last resort, when neither the lane nor the shot has a display name.
  const device = lane?.deviceDisplayName ?? shot.deviceDisplayName ?? shot.serialNumber;
  const time = exactTimeText(shot.shotAt, zone);
  // The score is tested against undefined and not for truth, so a shot worth 0 points still shows
  // its score.
  return (
    <ShotFrame
      data-testid={`statistics-game-shot-${shot.id}`}
      role="group"
      aria-label={`Выстрел ${shot.shotIndex}, ${place}, ${title}, ${time}`}
    >
      <Icon style={{ color: colour }} />
      <div>
        <b>{`Выстрел #${shot.shotIndex}`}</b>
        <small data-testid={`statistics-game-shot-time-${shot.id}`}>{time}</small>
        <div>{`${place} · ${device}`}</div>
        <small>{`Серийный номер: ${lane?.serialNumber ?? shot.serialNumber}`}</small>
        <div data-testid={`statistics-game-shot-relation-${shot.id}`}>
          <span style={{ color: colour }}>{title}</span>
          <small>{detail}</small>
        </div>
      </div>
      {shot.score !== undefined && <b>{`+${oneDecimal(shot.score)}`}</b>}
    </ShotFrame>
  );
}

/**
 * Only the direct child div stretches, which pushes the score to the far edge; the minWidth of 0
 * lets long names wrap instead of widening the card.
 */
const ShotFrame = styled(Card)({
  display: 'flex',
  gap: 12,
  fontSize: smallPrint(14),
  overflowWrap: 'anywhere',
  '& > div': { flex: 1, minWidth: 0 },
  '& small': { display: 'block', fontSize: smallPrint(12), color: colours.muted },
});
