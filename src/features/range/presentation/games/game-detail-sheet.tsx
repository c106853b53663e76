/*
 * Shows one game in a sheet and replaces its detail once the counting of its hits has ended. The
 * sheet starts from the detail it was opened with and watches `hits`. While hits are counted, or
 * until a fresh read has arrived, `resultOf` is told that the score is not final. The summary and
 * the lane rows are given the same shown result, so they cannot disagree.
 */
import Box from '@mui/material/Box';
import Typography from '@mui/material/Typography';
import { useEffect, useState } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { Sheet } from '@/core/ui';
import type { RangeGameDetail, RangeServerGame } from '@/features/range/domain';
import type { HitCounting } from '../../application/hit-counting';
import type { RangeOperationsController } from '../../application/operations-controller';
import { GameResult, resultOf } from './game-result';
import { launchTexts, statusWords } from './game-texts';
import { LaneRows } from './lane-row';

interface GameDetailSheetProps {
  /** As it was when the sheet was opened. */
  readonly detail: RangeGameDetail;
  /** Its hits were still being counted when it was read. */
  readonly wasCounting: boolean;
  readonly operations: Pick<RangeOperationsController, 'loadGameDetailInBackground'>;
  readonly hits: HitCounting;
}

/** A game of the history with the results of its lanes. */
export function GameDetailSheet({ detail: opened, wasCounting, operations, hits }: GameDetailSheetProps) {
  // The prop is just the starting value; later details come from the effect below.
  const [detail, setDetail] = useState(opened);
  const [isUnread, setUnread] = useState(wasCounting);
  const { game } = detail;
  const isCounting = useNotifier(hits).isCounting(game.id);
  // Counting sets the mark, and the end of counting with the mark set starts a read. A sheet
  // opened with `wasCounting` true after counting has ended reads at once; one that never saw
  // counting reads nothing.
  useEffect(() => {
    if (isCounting) setUnread(true);
    if (isCounting || !isUnread) return;
    const read = async () => {
      // The mark is cleared only after the new detail is set, or the old score would pass for
      // final. If the read fails, the mark stays and the result is still shown as being counted.
      setDetail(await operations.loadGameDetailInBackground(game.id));
      setUnread(false);
    };
    unawaited(read(), 'show the hits of a game');
  }, [isCounting, isUnread, game.id, operations]);
  const shown = resultOf(detail, hits, isUnread);
  return (
    <Sheet
      testId="game-detail-sheet"
      height={0.84}
      title={game.title || 'Результат игры'}
      subtitle={`${statusWords[game.status]} • ${game.id}`}
    >
      <Box sx={{ display: 'flex', flexDirection: 'column', gap: 1.5 }}>
        <GameLaunchMetadata game={game} />
        <GameResult {...shown} />
        <Typography variant="h3" component="h3">
          ДОРОЖКИ
        </Typography>
        <LaneRows {...shown} />
      </Box>
    </Sheet>
  );
}

function GameLaunchMetadata({ game }: { game: RangeServerGame }) {
  const launch = launchTexts(game);
  // Without launch texts the whole block is left out; without an actor just its second line is.
  if (!launch) return null;
  return (
    <Box data-testid="game-detail-launch-metadata">
      <Typography variant="body2" color="textSecondary">
        {launch.when}
      </Typography>
      {launch.actor && (
        <Typography data-testid="game-detail-launch-actor" variant="body2" color="textSecondary">
          {launch.actor.join(': ')}
        </Typography>
      )}
    </Box>
  );
}
