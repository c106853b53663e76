/*
 * Lists the games held by the operations controller and opens one in a sheet when its row is
 * tapped. An empty list has two faces: nothing played yet, or nothing known for want of a server.
 * The hook at the end holds the loading mark of the tapped row and turns refusals of the API into
 * a snack. After waiting, it checks that the list is still mounted before it touches state or
 * opens anything.
 */
import CloudOffIcon from '@mui/icons-material/CloudOff';
import HistoryIcon from '@mui/icons-material/History';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Typography from '@mui/material/Typography';
import { useCallback, useState } from 'react';
import { RangeApiException } from '@/core/api';
import { unawaited } from '@/core/log';
import { EmptyCard, openSheet, showSnack, useAlive } from '@/core/ui';
import { GameStatus } from '@/features/range/domain';
import { awaitsHits, type HitCounting } from '../../application/hit-counting';
import type { RangeOperationsController } from '../../application/operations-controller';
import { GameDetailSheet } from './game-detail-sheet';
import { HistoryRow } from './history-row';

interface GameHistoryProps {
  readonly title: string;
  readonly operations: RangeOperationsController;
  readonly hits: HitCounting;
  /** Their scores still lack hits. */
  readonly unread: ReadonlySet<string>;
}

/** The location's games, the newest first; a tap opens one. */
export function GameHistory({ title, operations, hits, unread }: GameHistoryProps) {
  const { games, hasMoreGames, isMutating } = operations;
  const { openingId, openGame, loadMore } = useHistoryActions(operations, hits);
  // After a restart without the server nobody can say that there are none.
  const isUnknown = games.length === 0 && !operations.mayBeOnline;
  // Governs both the button and the plus sign: 20 games with more to come show '20+', and plain
  // '20' while the controller is mutating.
  const mayLoadMore = hasMoreGames && !isMutating;
  return (
    <>
      <Box sx={{ display: 'flex', alignItems: 'baseline', gap: 1, mt: 1 }}>
        <Typography variant="h3" component="h2">
          {title}
        </Typography>
        {!isUnknown && (
          <Typography data-testid="game-history-count" color="textSecondary">
            {`${games.length}${mayLoadMore ? '+' : ''}`}
          </Typography>
        )}
      </Box>
      {isUnknown && (
        <EmptyCard
          icon={<CloudOffIcon />}
          title="История игр появится, когда вернётся интернет."
          text="Игры, сыгранные на этом планшете, сохранены. Их видно в «Статистике»."
        />
      )}
      {games.length === 0 && !isUnknown && (
        <EmptyCard icon={<HistoryIcon />} title="После завершения игры её результат появится здесь." />
      )}
      <Box sx={{ display: 'grid', gap: 1, gridTemplateColumns: 'repeat(auto-fill, minmax(min(100%, 380px), 1fr))' }}>
        {games.map((game) => (
          <HistoryRow
            key={game.id}
            game={game}
            isCounting={awaitsHits(hits, game) || (GameStatus.isTerminal(game.status) && unread.has(game.id))}
            isOpening={game.id === openingId}
            onOpen={openGame}
          />
        ))}
      </Box>
      {mayLoadMore && (
        <Button data-testid="load-more-games" variant="outlined" onClick={loadMore}>
          Показать ещё
        </Button>
      )}
    </>
  );
}

function useHistoryActions(operations: RangeOperationsController, hits: HitCounting) {
  const alive = useAlive();
  const [openingId, setOpeningId] = useState<string>();

  const tellRefusal = useCallback(
    async (work: Promise<void>) => {
      try {
        await work;
      } catch (error) {
        // Just refusals of the API are told to the operator. Anything else is thrown on, to be
        // handled by `unawaited`.
        if (!(error instanceof RangeApiException)) throw error;
        if (alive()) showSnack(error.message, { tone: 'error' });
      }
    },
    [alive],
  );

  const openGame = useCallback(
    (gameId: string) => {
      const open = async () => {
        // Must be asked before loading starts. If counting ends while the detail is on its way,
        // that detail may lack hits; true here makes the sheet read it again.
        const wasCounting = hits.isCounting(gameId);
        const loading = operations.loadGameDetail(gameId);
        // The first game tapped keeps the mark. Tap A, then B while A loads: both load, but only A
        // is marked, and B finishing first leaves A's mark alone.
        setOpeningId((present) => present ?? gameId);
        // Runs on failure as well, so a refused game does not stay marked as opening; the error
        // then goes on to `tellRefusal`.
        const detail = await loading.finally(() => {
          if (alive()) setOpeningId((present) => (present === gameId ? undefined : present));
        });
        // The sheet is not awaited: opening counts as done once it is handed over, and a failure
        // of the sheet does not go through `tellRefusal`.
        if (alive())
          unawaited(
            openSheet(() => <GameDetailSheet {...{ detail, wasCounting, operations, hits }} />),
            'show a game',
          );
      };
      unawaited(tellRefusal(open()), 'open a game of the history');
    },
    [operations, hits, alive, tellRefusal],
  );

  const loadMore = () => unawaited(tellRefusal(operations.loadMoreGames()), 'load more games');
  return { openingId, openGame, loadMore };
}
