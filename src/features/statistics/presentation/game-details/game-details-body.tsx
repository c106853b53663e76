/*
 * Draws the details of one game from top to bottom: totals, manual limit changes, times, price,
 * lanes and finally shots. GameDetailsBody takes the given details apart and hands each piece to a
 * component that only formats it; nothing here loads or stores data. While isCounting is set, the
 * figures that rest on hits are held back in the summary and in the lane cards, but shot counts
 * stay visible. One map from lane id to lane serves both the adjustments and the shot cards.
 */
import PaymentsIcon from '@mui/icons-material/Payments';
import Box from '@mui/material/Box';
import { useMemo } from 'react';
import { exactTimeText, oneDecimal } from '@/core/text';
import { smallPrint, surfaces } from '@/core/theme/app-theme';
import type { Zone } from '@/core/time/zones';
import { EmptyCard, InfoCard, InfoRow } from '@/core/ui';
import { isPaid, type RangeServerGame, type RangeServerGameLane } from '@/features/range/domain';
import { accuracyOf, isAdjusted, type RangeStatisticsGameDetails } from '../../domain';
import { LazyList } from '../lazy-list';
import { Caption, Card, Figure, IconTile, SectionHeader } from '../pieces';
import { allowanceAmount, moneyText } from '../texts';
import { LimitAllowanceAdjustments } from './limit-adjustments';
import { ShotCard } from './shot-card';

interface BodyProps {
  readonly details: RangeStatisticsGameDetails;
  /** Not all hits are known yet. */
  readonly isCounting: boolean;
  readonly zone: Zone;
}

export function GameDetailsBody({ details: { detail, shots }, isCounting, zone }: BodyProps) {
  const { game, lanes, limitAllowanceAdjustments } = detail;
  // Shots and adjustments carry only a lane id, so the map spares a search through the lanes for
  // each of them. It is rebuilt only when the lanes array itself is replaced. An id that is not in
  // the map yields undefined, and both users of the map show a dash for the lane number then.
  const laneOf = useMemo(() => new Map(lanes.map((lane) => [lane.id, lane])), [lanes]);
  // Lanes are all drawn at once, while shots go through LazyList because there can be far more of
  // them. The 150 pixels are an estimate that counts only until a line has been drawn and
  // measured. The price is shown whether or not the game is paid: isPaid only picks the words
  // beneath it.
  return (
    <Box sx={{ display: 'grid', gap: 1.25 }}>
      <GameSummary
        game={game}
        linkedShots={shots.filter(({ targetId }) => targetId !== undefined).length}
        isCounting={isCounting}
      />
      {isAdjusted(game) && (
        <LimitAllowanceAdjustments game={game} adjustments={limitAllowanceAdjustments} laneOf={laneOf} zone={zone} />
      )}
      <GameTiming game={game} zone={zone} />
      {game.finance && (
        <Card data-testid="statistics-game-revenue" style={{ display: 'flex', alignItems: 'center', gap: 12 }}>
          <IconTile>
            <PaymentsIcon />
          </IconTile>
          <div>
            <Figure data-testid="statistics-game-revenue-value" sx={{ fontSize: 20, color: 'primary.main' }}>
              {moneyText(game.finance.priceAmountMinor, game.finance.currency)}
            </Figure>
            <Caption sx={{ fontWeight: 400 }}>
              {`Стоимость игры · ${isPaid(game) ? 'учтена в выручке' : 'без выстрелов не оплачивается'}`}
            </Caption>
          </div>
        </Card>
      )}
      <SectionHeader text="РУБЕЖИ И УСТРОЙСТВА" count={lanes.length} />
      {lanes.length === 0 && <EmptyCard title="В этой игре нет данных о рубежах." />}
      {lanes.map((lane) => (
        <LaneCard key={lane.id} lane={lane} isCounting={isCounting} />
      ))}
      <SectionHeader text="ВЫСТРЕЛЫ В ИГРЕ" count={shots.length} />
      <Caption sx={{ fontWeight: 400 }}>
        Для каждого выстрела показаны точное время и связь с попаданием по мишени.
      </Caption>
      {shots.length === 0 && <EmptyCard title="В этой игре нет детальных событий выстрелов." />}
      <LazyList
        items={shots}
        lineHeight={150}
        keyOf={({ id }) => id}
        draw={(shot) => <ShotCard shot={shot} lane={laneOf.get(shot.gameLaneId)} zone={zone} />}
      />
    </Box>
  );
}

interface GameSummaryProps extends Pick<BodyProps, 'isCounting'> {
  readonly game: RangeServerGame;
  /**
   * Shots that carry a targetId, which is not the same figure as the hits: a hit may be registered
   * without a link to a target.
   */
  readonly linkedShots: number;
}

function GameSummary({ game, linkedShots, isCounting }: GameSummaryProps) {
  const { shotsCount: shots, hitsCount: hits } = game;
  // Hides a figure that could still change. The shot count does not go through it, so with 20
  // shots and hits still being counted the cells read 20, …, … and ….
  const counted = (figure: number | string) => (isCounting ? '…' : figure);
  // Captions serve as React keys below, so they have to differ from one another. The caption of
  // the hits changes with isCounting, which makes React replace that cell when counting ends.
  const cells = [
    [shots, 'выстрелов'],
    [counted(hits), isCounting ? 'попадания ещё считаются' : 'попаданий'],
    [counted(`${oneDecimal(accuracyOf({ shots, hits }))}%`), 'точность'],
    [counted(linkedShots), 'связано с мишенью'],
  ] as const;
  return (
    <Card
      data-testid="statistics-game-detail-summary"
      style={{ display: 'grid', gridTemplateColumns: '1fr 1fr', gap: 12, background: surfaces.chosen }}
    >
      {cells.map(([value, caption]) => (
        <div key={caption}>
          <Figure sx={{ fontSize: 24 }}>{value}</Figure>
          <Caption sx={{ fontWeight: 400 }}>{caption}</Caption>
        </div>
      ))}
    </Card>
  );
}

function GameTiming({ game, zone }: { readonly game: RangeServerGame; readonly zone: Zone }) {
  const { startedAt, endedAt, operatorName } = game;
  // Without this an empty card would be drawn, since each row is left out on its own when its
  // value is undefined.
  if (startedAt === undefined && endedAt === undefined && operatorName === undefined) return null;
  return (
    <InfoCard>
      {startedAt !== undefined && <InfoRow caption="Начало" value={exactTimeText(startedAt, zone)} />}
      {endedAt !== undefined && <InfoRow caption="Завершение" value={exactTimeText(endedAt, zone)} />}
      {operatorName !== undefined && <InfoRow caption="Запустил" value={operatorName} />}
    </InfoCard>
  );
}

function LaneCard({ lane, isCounting }: Pick<BodyProps, 'isCounting'> & { readonly lane: RangeServerGameLane }) {
  const { extraShotsGranted, extraTimeGrantedMs } = lane;
  // The label steps in only when the name is null or undefined; an empty name would be kept and
  // shown as it is.
  const player = lane.playerName ?? lane.playerLabel;
  // Either kind of extension is enough: 0 extra shots with 30000 extra milliseconds still brings
  // up the line about manual additions.
  const isExtended = extraShotsGranted > 0 || extraTimeGrantedMs > 0;
  return (
    <Card data-testid={`statistics-game-detail-lane-${lane.id}`} style={{ display: 'flex', gap: 12 }}>
      <IconTile style={{ borderRadius: '50%', fontWeight: 700 }}>{lane.laneNumber}</IconTile>
      <Box sx={{ minWidth: 0, overflowWrap: 'anywhere', fontSize: smallPrint(14) }}>
        <b>{`Рубеж ${lane.laneNumber}`}</b>
        <div>{lane.deviceDisplayName}</div>
        <Caption sx={{ fontWeight: 400 }}>{`Серийный номер: ${lane.serialNumber}`}</Caption>
        {player !== undefined && <div>{`Игрок: ${player}`}</div>}
        <Box sx={{ color: 'primary.main', whiteSpace: 'pre-wrap' }}>
          {`${lane.shotsCount} выстр.`}
          {!isCounting && `  ·  ${lane.hitsCount} попад.  ·  ${oneDecimal(lane.scoreTotal)} очк.`}
        </Box>
        {isExtended && (
          <div data-testid={`statistics-game-detail-lane-adjustment-${lane.id}`}>
            {`Добавлено вручную: ${allowanceAmount(extraShotsGranted, extraTimeGrantedMs)}`}
          </div>
        )}
      </Box>
    </Card>
  );
}
