/*
 * Puts together the games page from the controllers in duels. Its one state is the set of game ids
 * whose scores have to be read again: an id joins while hits of that game are being counted and
 * leaves after a refresh that follows the counting, and the set goes to the history together with
 * the hits. The launch card takes its text from the role, the loaded profiles and their prices,
 * and offers its button only when all of them allow a launch.
 */
import PlayArrowIcon from '@mui/icons-material/PlayArrow';
import StarIcon from '@mui/icons-material/Star';
import SwapHorizIcon from '@mui/icons-material/SwapHoriz';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Typography from '@mui/material/Typography';
import { useEffect, useState } from 'react';
import { unawaited } from '@/core/log';
import { useNotifier } from '@/core/state';
import { surfaces } from '@/core/theme/app-theme';
import { PullToRefresh, useAlive } from '@/core/ui';
import type { GameProfile } from '@/features/games/domain';
import type { DuelControllers } from '../duel-controllers';
import { chooseGame } from '../duel-setup/choose-game';
import { GameTrouble, StoppedGuns, WinnerLater } from './game-alerts';
import { GameHistory } from './game-history';
import { GameResult, resultOf, type ShownResult } from './game-result';
import { duelOutcome } from './game-texts';

/**
 * Without launchEnabled the page has other titles and no launch card, though a finished game still
 * shows its result.
 */
interface GamesOverviewProps {
  readonly duels: DuelControllers;
  readonly launchEnabled: boolean;
}

/** No game over several lanes is running: the last result, the way to the next duel, and the history. */
export function GamesOverview({ duels, launchEnabled }: GamesOverviewProps) {
  const { operations, orchestrator } = duels;
  const hits = useNotifier(duels.hits);
  const unread = useUnreadScores(duels);
  const { activeGame, phase } = orchestrator;
  return (
    <PullToRefresh testId="games-overview" onRefresh={() => operations.refresh()}>
      <Box sx={{ maxWidth: 1200, mx: 'auto', p: 2, display: 'flex', flexDirection: 'column', gap: 1.5 }}>
        <Box>
          <Typography variant="h2">{launchEnabled ? 'ИГРЫ' : 'ИСТОРИЯ ИГР'}</Typography>
          <Typography variant="body2" color="textSecondary">
            {launchEnabled
              ? 'Запускайте игры и просматривайте результаты текущей точки.'
              : 'Все запуски рубежей выбранной точки.'}
          </Typography>
        </Box>
        {phase === 'finished' && activeGame && (
          <LastResult duels={duels} shown={resultOf(activeGame, hits, orchestrator.isScoreOld)} />
        )}
        {launchEnabled && <LaunchCard duels={duels} />}
        <GameHistory
          title={launchEnabled ? 'ИСТОРИЯ ИГР' : 'ИГРЫ ТОЧКИ'}
          operations={operations}
          hits={hits}
          unread={unread}
        />
      </Box>
    </PullToRefresh>
  );
}

/** Of the duel that has just ended. Whoever is here has read it. */
function LastResult({ duels, shown }: { duels: DuelControllers; shown: ShownResult }) {
  const { orchestrator, operations } = duels;
  const words = duelOutcome(shown.detail.lanes, shown.result);
  // The words are undefined while hits are being counted, so readResult waits until the outcome
  // has a sentence. Strings compare by value: a rerender with the same sentence does not report it
  // again, a changed sentence does.
  useEffect(() => {
    if (words !== undefined) orchestrator.readResult(words);
  }, [orchestrator, words]);
  return (
    <>
      <StoppedGuns orchestrator={orchestrator} />
      <GameTrouble orchestrator={orchestrator} />
      <GameResult {...shown} />
      {shown.isCounting && <WinnerLater detail={shown.detail} isServerAway={!operations.mayBeOnline} />}
    </>
  );
}

/**
 * Has the games read again when all hits of one are known. Gives those whose score was last read before that, or is still
 * being counted: it lacks hits.
 */
function useUnreadScores({ operations, orchestrator, hits }: DuelControllers): ReadonlySet<string> {
  // The active game may be in the list as well; the Set built in the effect drops the duplicate.
  const shown = [orchestrator.activeGame?.game, ...operations.games].flatMap((game) => game?.id ?? []);
  // Joined into a string because effect dependencies are compared by identity: a new array on each
  // render would run the effect every time.
  const counting = shown.filter((id) => hits.isCounting(id)).join(' ');
  const [unread, setUnread] = useState<ReadonlySet<string>>(new Set());
  useEffect(() => {
    // Splitting an empty string gives one empty item, which would otherwise pass for a game id.
    const present = new Set(counting.split(' ').filter((id) => id !== ''));
    // Those that were being counted at an earlier run and no longer are. While g1 is counted,
    // unread becomes {g1}; once counting is empty, g1 lands here, is read and leaves the set.
    const counted = [...unread].filter((id) => !present.has(id));
    // Set only when an id is new: unread is a dependency, and a fresh Set on each run would start
    // the effect again without end.
    if ([...present].some((id) => !unread.has(id))) setUnread(new Set([...unread, ...present]));
    if (counted.length === 0) return;
    const read = async () => {
      // One that runs already may have asked for the games before.
      if (operations.state !== 'ready') await operations.refresh();
      await operations.refresh();
      // Works on the latest set, as other ids may have joined during the refresh. It comes after
      // the await, so a refresh that rejects leaves the ids in unread.
      setUnread((before) => new Set([...before].filter((id) => !counted.includes(id))));
    };
    unawaited(read(), 'show the hits of a game');
  }, [counting, unread, operations]);
  return unread;
}

/**
 * A missing mayLaunch means no button; only the last case of launchState sets it.
 */
interface LaunchState {
  readonly headline: string;
  readonly text: string;
  readonly mayLaunch?: boolean;
}

/**
 * The first obstacle wins, so the order matters. Loading is checked before the empty list, or
 * profiles that have not arrived would look like none created. Nothing for sale points to missing
 * prices only once there are profiles.
 */
function launchState({ operations, gameProfiles }: DuelControllers): LaunchState {
  if (!operations.canOperateGames) {
    return {
      headline: 'Режим просмотра',
      text: 'Ваша роль позволяет просматривать историю без запуска игр.',
    };
  }
  if (!gameProfiles.isInitialized) {
    return { headline: 'Игры ещё загружаются', text: 'Подождите несколько секунд и повторите.' };
  }
  if (gameProfiles.profiles.length === 0) {
    return {
      headline: 'Добавьте игру в настройках',
      text: 'Создайте игру один раз в «Настройках», затем запускайте её отсюда.',
    };
  }
  if (gameProfiles.forSale.length === 0) {
    return { headline: 'Цены игр ещё не получены с сервера', text: 'Проверьте интернет.' };
  }
  return {
    headline: 'Выберите и запустите игру',
    text: 'Лимиты создаются один раз в «Настройках». Здесь останется выбрать сценарий, два привода и их мишени.',
    mayLaunch: true,
  };
}

/**
 * Headline and text show in every state, the rest only when a launch is possible. A default game
 * without a price is left out, yet the button stays, since launchState has found at least one game
 * for sale.
 */
function LaunchCard({ duels }: { duels: DuelControllers }) {
  const alive = useAlive();
  const { headline, text, mayLaunch } = launchState(duels);
  const { gameProfiles } = duels;
  const { defaultProfile } = gameProfiles;
  return (
    <Box
      data-testid="game-launch-card"
      sx={{
        p: 2,
        display: 'flex',
        flexDirection: 'column',
        gap: 1.5,
        borderRadius: 1,
        border: 1,
        borderColor: 'divider',
        bgcolor: 'background.paper',
      }}
    >
      <Box>
        <Typography variant="h3">{headline}</Typography>
        <Typography variant="body2" color="textSecondary">
          {text}
        </Typography>
      </Box>
      {mayLaunch && defaultProfile && gameProfiles.hasPrice(defaultProfile) && (
        <SelectedGameProfile profile={defaultProfile} />
      )}
      {mayLaunch && (
        <Button
          data-testid="choose-duel-button"
          variant="contained"
          startIcon={<PlayArrowIcon />}
          disabled={duels.orchestrator.isBusy || duels.operations.isMutating}
          onClick={() => unawaited(chooseGame(duels, alive), 'choose a duel')}
          sx={{ minHeight: 56 }}
        >
          Выбрать и запустить
        </Button>
      )}
    </Box>
  );
}

/**
 * Only shows the default game and does not react to taps; the choice is made with the button below
 * it. The middle column has minWidth 0 so that long names end in an ellipsis instead of pushing
 * the last icon out.
 */
function SelectedGameProfile({ profile }: { profile: GameProfile }) {
  return (
    <Box
      data-testid="default-game-for-launch"
      sx={{
        display: 'flex',
        alignItems: 'center',
        gap: 1.5,
        p: 1.5,
        borderRadius: 1,
        bgcolor: surfaces.faint,
      }}
    >
      <StarIcon color="primary" />
      <Box sx={{ flex: 1, minWidth: 0 }}>
        <Typography variant="caption" color="textSecondary" sx={{ fontWeight: 700 }}>
          ПО УМОЛЧАНИЮ
        </Typography>
        <Typography noWrap sx={{ fontWeight: 700 }}>
          {profile.name}
        </Typography>
        <Typography variant="body2" color="textSecondary" noWrap>
          {profile.summary}
        </Typography>
        <Typography variant="body2" color="primary" sx={{ fontWeight: 700 }}>
          {profile.priceLabel}
        </Typography>
      </Box>
      <SwapHorizIcon sx={{ color: 'text.secondary' }} />
    </Box>
  );
}
