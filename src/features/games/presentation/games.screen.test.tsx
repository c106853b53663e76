/*
 * Drives the game settings screen and its sheets in a browser page, with a controller whose server
 * calls all fail. Each test has its own in-memory platform and controller, while the overlays are
 * shared and have to be emptied after it. The first two tests edit games through the screen; the
 * last two open a sheet with openSheet and await the value that it closes with, for which the
 * screen and its OverlayHost are rendered first.
 */
import { ThemeProvider } from '@mui/material/styles';
import { afterEach, beforeEach, expect, it } from 'vitest';
import { page, userEvent } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { AppTheme } from '@/core/theme/app-theme';
import { OverlayHost, openSheet, overlays } from '@/core/ui';
import { createMemoryPlatform, type MemoryPlatform } from '@/platform/sim/memory';
import { GameProfilesController } from '../application/game-profiles-controller';
import { GameProfile, GameProfilesScope } from '../domain';
import { GamePickerSheet } from './game-picker-sheet';
import { GameSettingsScreen } from './game-settings-screen';
import { type ManualLimitAllowanceSelection, ManualLimitAllowanceSheet } from './manual-limit-allowance-sheet';

let platform: MemoryPlatform;
let games: GameProfilesController;

/** A console that has never met its server: it sells the first two games. */
beforeEach(() => {
  // A new platform for each test: stored games and the refuseWrites switch must not reach the next
  // one.
  platform = createMemoryPlatform();
  const unreachable = () => Promise.reject(new Error('No server.'));
  games = new GameProfilesController({
    ...platform,
    scope: new GameProfilesScope({ accountId: 'a', organizationId: 'o', locationId: 'l' }),
    session: { authorizedGet: unreachable, authorizedPost: unreachable, authorizedPatch: unreachable },
  });
});

// The overlays are not part of the rendered tree, so a sheet that a failed test leaves open would
// still be there in the next.
afterEach(() => overlays.clear());

const show = () =>
  render(
    <ThemeProvider theme={AppTheme.dark}>
      <GameSettingsScreen games={games} />
      <OverlayHost />
    </ThemeProvider>,
  );
const at = (testId: string) => page.getByTestId(testId);
/**
 * expect.element polls, so this also waits until a sheet has finished closing.
 */
const closed = (testId: string) => expect.element(at(testId)).not.toBeInTheDocument();

it('an administrator makes a game by keyboard, corrects it and starts it with Play from now on', async () => {
  // Shown before initialize, while there are no games yet: the screen must say that it is loading
  // and offer no way to add one.
  await show();
  await expect.element(at('game-profiles-loading')).toBeVisible();
  await expect.element(at('add-game-button')).not.toBeInTheDocument();
  await games.initialize();

  await at('add-game-button').click();
  await expect.element(at('game-name-field')).toHaveFocus();
  // The name differs from that of an existing game, 20 выстрелов, only in its capitals and must
  // still count as taken. No click comes between the typing and the message, so the Enters alone
  // take the form to its check.
  await userEvent.keyboard('20 ВЫСТРЕЛОВ{Enter}{Enter}{Enter}{Enter}{Enter}');
  await expect.element(page.getByText('Игра с таким названием уже есть')).toBeVisible();
  await userEvent.fill(at('game-name-field'), 'Вечерняя');
  await at('game-shots-unlimited-switch').click();
  // This turns the time limit off. With unlimited shots as well the game would have no limit at
  // all, so saving is refused until the next click turns it on again.
  await at('game-time-enabled-switch').click();
  await at('save-game-button').click();
  await expect.element(at('game-limits-combination-error')).toBeVisible();
  await at('game-time-enabled-switch').click();
  await expect.element(at('game-limits-combination-error')).not.toBeInTheDocument();
  await userEvent.fill(at('game-time-field'), '90');
  await at('save-game-button').click();
  await expect.element(page.getByText('Введите стоимость')).toBeVisible();
  await userEvent.fill(at('game-price-field'), '1500,5');
  await at('save-game-button').click();
  await closed('game-editor-sheet');

  // The new game comes third, after the two that the console starts with.
  const [, , { id } = { id: '' }] = games.profiles;
  // 90 seconds read as 1:30, and 1500,5 ends in 500,50; the pattern leaves open how the thousands
  // are set apart.
  await expect.element(at(`game-preset-card-${id}`)).toHaveTextContent(/Без лимита выстрелов1:30 мин\..*500,50 RUB/);
  await at(`set-default-game-${id}`).click();
  await expect.element(at(`default-game-indicator-${id}`)).toBeVisible();
  await expect.element(at(`set-default-game-${id}`)).toBeDisabled();
});

it('a game is deleted after a question, never the last one, and a full disk is told in the sheet', async () => {
  await games.initialize();
  await show();
  await at('edit-game-twenty-shots').click();
  platform.preferences.refuseWrites = true;
  await at('save-game-button').click();
  // Nobody has said yet what it costs here.
  await expect.element(page.getByText('Введите стоимость')).toBeVisible();
  await userEvent.fill(at('game-price-field'), '0');
  await at('save-game-button').click();
  await closed('game-editor-sheet');

  await at('edit-game-twenty-shots').click();
  await userEvent.fill(at('game-price-field'), '500');
  await at('game-duel-switch').click();
  await at('save-game-button').click();
  await expect.element(page.getByText('Память планшета заполнена. Освободите место.')).toBeVisible();
  platform.preferences.refuseWrites = false;

  await at('delete-game-twenty-shots').click();
  await page.getByRole('button', { name: 'Отмена' }).click();
  await expect.element(at('game-editor-sheet')).toBeVisible();
  await at('delete-game-twenty-shots').click();
  await at('confirm-delete-game-button').click();
  await closed('game-editor-sheet');
  await expect.element(at('game-profile-count')).toHaveTextContent('1');

  await at('edit-game-twenty-shots-30-seconds').click();
  await expect.element(at('delete-game-twenty-shots-30-seconds')).toBeDisabled();
});

it('the operator picks a game, the usual one on top', async () => {
  await games.initialize();
  // 50,000 minor units are the 500 RUB in the name of the button below.
  for (const game of games.profiles) await games.updateProfile(new GameProfile({ ...game, priceAmountMinor: 50_000 }));
  await games.setDefaultProfile('twenty-shots-30-seconds');
  await show();
  const pick = () =>
    openSheet<GameProfile>((close) => (
      <GamePickerSheet games={games} subtitle="Она запустится сразу после выбора" onPick={close} />
    ));
  // Not awaited yet: the promise settles only when the sheet closes, which overlays.back brings
  // about below.
  const dismissed = pick();
  await expect.element(at('game-picker-list').getByRole('button').first()).toHaveTextContent('ПО УМОЛЧАНИЮ');
  overlays.back();
  expect(await dismissed).toBeUndefined();
  await closed('game-picker-sheet');

  const picked = pick();
  await page
    .getByRole('button', { name: 'Запустить 20 выстрелов. 20 выстрелов • без лимита времени. 500 RUB' })
    .click();
  expect((await picked)?.id).toBe('twenty-shots');
});

it('a customer out of shots gets some, and seconds as well', async () => {
  await show();
  const selection = openSheet<ManualLimitAllowanceSelection>((close) => (
    <ManualLimitAllowanceSheet
      laneLabel="Рубеж 3"
      maxShots={99}
      maxTimeSeconds={64}
      shotsRequired
      timeRequired={false}
      onClose={close}
    />
  ));
  const confirm = at('confirm-manual-limit-allowance');
  await expect.element(confirm).toHaveTextContent('Добавить 1 выстрел');
  // The sheet begins with one shot, so this tap takes it back to 0. As shots are required, the
  // confirm button is then disabled although 60 seconds are chosen.
  await at('manual-limit-shots-quick-1').click();
  await at('manual-limit-time-quick-60').click();
  await expect.element(confirm).toBeDisabled();
  // 60 + 5 would be 65 and is held at the maximum of 64.
  await at('manual-limit-time-increase').click();
  await expect.element(at('manual-limit-time-increase')).toBeDisabled();
  await at('manual-limit-shots-quick-5').click();
  await expect.element(confirm).toHaveTextContent('Добавить 5 выстрелов и 1 мин 4 сек');
  await confirm.click();
  expect(await selection).toEqual({ shots: 5, timeSeconds: 64 });
});
