/*
 * Lists the games with the default one marked, and lets the operator add, edit or choose one.
 * Until the controller is initialized a spinner stands in for the list. The list reads games and
 * prices from the controller on each render, while the only state kept here is which choice is
 * under way. Adding and editing happen in a sheet opened from here; choosing a default goes
 * straight to the controller and reports a failure as a snack.
 */
import AddIcon from '@mui/icons-material/Add';
import SportsEsportsIcon from '@mui/icons-material/SportsEsports';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import CircularProgress from '@mui/material/CircularProgress';
import Typography from '@mui/material/Typography';
import { useRef, useState } from 'react';
import { unawaited } from '@/core/log';
import { EmptyCard, openSheet, operatorText, showSnack, useAlive } from '@/core/ui';
import type { GameProfilesController } from '../application/game-profiles-controller';
import type { GameProfile } from '../domain';
import { GameEditorSheet } from './game-editor-sheet';
import { GameBadge } from './game-labels';
import { GameProfileCard } from './game-profile-card';
import { useGamesForSale } from './games-for-sale';

/** The games of the location, and which of them a short press of Play starts. */
export function GameSettingsScreen({ games }: { games: GameProfilesController }) {
  // `GamePresets` has no subscription of its own, so it shows the controller's changes when this
  // component is drawn again.
  const { isInitialized } = useGamesForSale(games);
  return (
    <Box data-testid="settings-screen" sx={{ height: '100%' }}>
      <Box data-testid="game-presets-screen" sx={{ height: '100%', display: 'flex', flexDirection: 'column' }}>
        {isInitialized ? (
          <GamePresets games={games} />
        ) : (
          <CircularProgress data-testid="game-profiles-loading" size={28} sx={{ m: 'auto' }} />
        )}
      </Box>
    </Box>
  );
}

function GamePresets({ games }: { games: GameProfilesController }) {
  const alive = useAlive();
  // Undefined when no choice is under way. While it holds an id, that card shows the spinner and
  // no card can be chosen, so two choices cannot overlap.
  const [choosingId, setChoosingId] = useState<string>();
  const { profiles, defaultProfile } = games;
  const list = useRef<HTMLDivElement>(null);
  // Returns what `openSheet` gives, so that `addGame` can wait for it. Without a profile the sheet
  // makes a new game.
  const openEditor = (profile?: GameProfile) => openSheet(() => <GameEditorSheet games={games} profile={profile} />);
  const addGame = async () => {
    // Counted before the sheet opens and read from the controller again afterwards, because
    // `profiles` above still belongs to the render in which the button was pressed. A count that
    // has not grown, as after a cancelled sheet, scrolls nowhere.
    const { length } = games.profiles;
    await openEditor();
    // It stands at the end, often out of sight.
    if (games.profiles.length > length) list.current?.lastElementChild?.scrollIntoView({ behavior: 'smooth' });
  };
  // Catches its own failures, which is why the caller can drop the promise.
  const setDefault = async (profile: GameProfile) => {
    setChoosingId(profile.id);
    try {
      await games.setDefaultProfile(profile.id);
    } catch (error) {
      const text = operatorText(error, 'Не удалось выбрать игру по умолчанию', { state: true });
      // The screen may have been left during the wait; the message is then dropped.
      if (alive()) showSnack(text, { tone: 'error' });
    } finally {
      // Runs after success and failure alike; otherwise one failed attempt would leave the cards
      // locked.
      if (alive()) setChoosingId(undefined);
    }
  };
  return (
    <>
      <Box sx={{ flex: 1, minHeight: 0, overflowY: 'auto', p: 2 }}>
        <GamesHeader count={profiles.length} hasDefault={defaultProfile !== undefined} />
        {profiles.length === 0 && <EmptyGames />}
        <Box
          ref={list}
          data-testid="game-preset-list"
          sx={{ display: 'grid', gap: 1, gridTemplateColumns: 'repeat(auto-fill, minmax(min(100%, 380px), 1fr))' }}
        >
          {profiles.map((profile) => (
            <GameProfileCard
              key={profile.id}
              profile={profile}
              hasPrice={games.hasPrice(profile)}
              isDefault={profile.id === defaultProfile?.id}
              isChoosing={profile.id === choosingId}
              canChoose={choosingId === undefined}
              onChoose={() => void setDefault(profile)}
              onEdit={() => unawaited(openEditor(profile), 'edit a game')}
            />
          ))}
        </Box>
      </Box>
      <Box sx={{ flex: 'none', px: 2, py: 1.5, borderTop: 1, borderColor: 'divider', textAlign: 'center' }}>
        <Button
          data-testid="add-game-button"
          variant="contained"
          startIcon={<AddIcon />}
          onClick={() => unawaited(addGame(), 'add a game')}
          sx={{ width: '100%', maxWidth: 480, minHeight: 56 }}
        >
          Добавить игру
        </Button>
      </Box>
    </>
  );
}

/**
 * The hint depends on the default game, not on the count: games may exist while none is chosen,
 * and then it asks for a choice.
 */
function GamesHeader({ count, hasDefault }: { count: number; hasDefault: boolean }) {
  return (
    <Box data-testid="games-settings-entry" sx={{ mb: 2 }}>
      <Box sx={{ display: 'flex', alignItems: 'center', gap: 1, mb: 0.5 }}>
        <Typography variant="h3" component="h2">
          СОХРАНЁННЫЕ ИГРЫ
        </Typography>
        <GameBadge testId="game-profile-count" text={String(count)} />
      </Box>
      <Typography variant="body2" color="textSecondary">
        {hasDefault
          ? 'Основная игра запускается коротким нажатием Play.'
          : 'Выберите основную игру для быстрого запуска.'}
      </Typography>
    </Box>
  );
}

/**
 * Stands above the list, which stays mounted even when empty, so `addGame` can scroll to the very
 * first game as well.
 */
function EmptyGames() {
  return (
    <EmptyCard
      icon={<SportsEsportsIcon />}
      title="Создайте первую игру"
      text="Задайте количество выстрелов и время. Выбранная игра будет запускаться быстрым нажатием Play."
    />
  );
}
