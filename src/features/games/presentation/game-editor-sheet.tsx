/*
 * Shows one game as an editable form in a sheet and passes the result to the controller. The form
 * holds text and switches; its faults are worked out anew on each render, and only a form without
 * faults is turned into a game. Saving and deleting both go through `run`, which shares one busy
 * flag and one error text with the sheet. A success closes the sheet, while a failure leaves it
 * open with the input intact.
 */
import AddIcon from '@mui/icons-material/Add';
import DeleteIcon from '@mui/icons-material/Delete';
import EditIcon from '@mui/icons-material/Edit';
import Box from '@mui/material/Box';
import Button from '@mui/material/Button';
import Typography from '@mui/material/Typography';
import { useRef, useState } from 'react';
import { useNotifier } from '@/core/state';
import {
  confirmDialog,
  hideKeyboard,
  operatorText,
  ProgressButton,
  Sheet,
  StatusBanner,
  useAlive,
  useOverlay,
} from '@/core/ui';
import type { GameProfilesController } from '../application/game-profiles-controller';
import { GameProfile } from '../domain';
import { GameFields } from './game-fields';
import { faultsOf, formOf, type GameForm, gameOf } from './game-form';

interface GameEditorSheetProps {
  readonly games: GameProfilesController;
  /** Without it a new game is made. */
  readonly profile?: GameProfile;
}

/** Creates a game, or changes or deletes one. */
export function GameEditorSheet({ games, profile }: GameEditorSheetProps) {
  useNotifier(games);
  // Read once at opening: a later notice from the controller draws the sheet again but does not
  // overwrite what has been typed.
  const [form, setForm] = useState(() => openedForm(games, profile));
  const [isSubmitted, setSubmitted] = useState(false);
  const { isSaving, error, forgetError, run } = useSavingGame();
  const fields = useRef<HTMLDivElement>(null);
  // The profile's id goes along so that the check can tell this game from the others; a new game
  // has none.
  const faults = faultsOf(form, (name) => games.isNameAvailable(name, profile?.id));

  // Reached from the button and from the keyboard's action key, so it guards itself against a
  // second start.
  const save = () => {
    if (isSaving) return;
    hideKeyboard();
    setSubmitted(true);
    forgetError();
    if (Object.keys(faults).length > 0) {
      // On the first attempt the fault marks appear only with the render that `setSubmitted`
      // causes, so the search for them waits for the next frame.
      requestAnimationFrame(() => showFirstFault(fields.current));
      return;
    }
    const game = gameOf(form);
    // `gameOf` gives no id, so an update puts back that of the opened profile. The callback is
    // async: an exception from the constructor also ends as a failure in `run`.
    void run('Не удалось сохранить игру', async () =>
      profile ? games.updateProfile(new GameProfile({ ...game, id: profile.id })) : games.addProfile(game),
    );
  };

  const remove = async ({ id, name }: GameProfile) => {
    hideKeyboard();
    const isSure = await confirmDialog({
      title: 'Удалить игру?',
      text: `«${name}» исчезнет из списка доступных игр.`,
      confirm: 'Удалить',
      confirmTestId: 'confirm-delete-game-button',
      destructive: true,
    });
    if (isSure) await run('Не удалось удалить игру', () => games.deleteProfile(id));
  };

  // Without the first test a new game would count as the default one whenever there is no default:
  // both ids would be undefined.
  const isDefault = profile !== undefined && profile.id === games.defaultProfile?.id;
  // Follows the switch in the form, so the subtitle changes before anything is saved.
  const startedByPlay = form.isDuel ? 'При Play нужно выбрать второй привод' : 'Запускается быстрым нажатием Play';
  return (
    <Sheet
      testId="game-editor-sheet"
      maxHeight={0.92}
      icon={profile ? <EditIcon /> : <AddIcon />}
      title={profile ? 'Настройка игры' : 'Новая игра'}
      subtitle={isDefault && startedByPlay}
      below="Ниже цена и режим огня"
      footer={
        <Box sx={{ display: 'flex', flexDirection: 'column', gap: 1 }}>
          <StatusBanner text={error} error />
          <ProgressButton
            testId="save-game-button"
            ringTestId="game-editor-progress"
            label={profile ? 'Сохранить' : 'Добавить игру'}
            busy={isSaving}
            onClick={save}
            sx={{ minHeight: 56 }}
          />
        </Box>
      }
    >
      <Box ref={fields} onTouchMove={hideKeyboard}>
        <GameFields
          form={form}
          // Once stored, the new game's own name is taken.
          faults={isSubmitted && !isSaving ? faults : {}}
          disabled={isSaving}
          focusesName={!profile}
          onChange={setForm}
          onDone={save}
        />
        {profile && (
          <DeleteButton
            id={profile.id}
            isOnly={games.profiles.length === 1}
            disabled={isSaving}
            onClick={() => void remove(profile)}
          />
        )}
      </Box>
    </Sheet>
  );
}

/** Whoever saves a game sets its price: one that nobody has named must not become 0 for the whole location. */
function openedForm(games: GameProfilesController, profile: GameProfile | undefined): GameForm {
  const form = formOf(profile);
  // An empty price is a fault in `faultsOf`, so the operator has to type one; a deliberate 0 still
  // passes.
  return profile && games.hasPrice(profile) ? form : { ...form, price: '' };
}

/** Runs one change at a time; the sheet closes after success and shows a failure. */
function useSavingGame() {
  const overlay = useOverlay();
  const alive = useAlive();
  const [isSaving, setSaving] = useState(false);
  const [error, setError] = useState<string>();
  const run = async (fallback: string, change: () => Promise<unknown>) => {
    // The sheet may have gone while the delete question was open; then nothing is changed.
    if (!alive()) return;
    setSaving(true);
    setError(undefined);
    try {
      await change();
      // The busy flag stays set after success, so the closing sheet takes no second save and shows
      // no faults.
      if (alive()) overlay?.close();
    } catch (failure) {
      if (!alive()) return;
      setSaving(false);
      setError(operatorText(failure, fallback, { state: true }));
    }
  };
  return { isSaving, error, forgetError: () => setError(undefined), run };
}

function showFirstFault(fields: HTMLElement | null): void {
  // The first mark in document order is also the topmost one; without a mark nothing scrolls.
  fields?.querySelector('[data-fault]')?.scrollIntoView({ block: 'center', behavior: 'smooth' });
}

interface DeleteButtonProps {
  readonly id: string;
  readonly isOnly: boolean;
  readonly disabled: boolean;
  readonly onClick: () => void;
}

function DeleteButton({ id, isOnly, disabled, onClick }: DeleteButtonProps) {
  return (
    <Box sx={{ mt: 3, textAlign: 'center' }}>
      <Button
        data-testid={`delete-game-${id}`}
        color="error"
        fullWidth
        startIcon={<DeleteIcon />}
        disabled={disabled || isOnly}
        onClick={onClick}
      >
        Удалить игру
      </Button>
      {isOnly && (
        <Typography variant="caption" color="textSecondary">
          Единственную игру удалить нельзя
        </Typography>
      )}
    </Box>
  );
}
