import '@fontsource/martian-mono/700.css';
import { ThemeProvider } from '@mui/material/styles';
import type { ReactNode } from 'react';
import { afterEach, expect, it, vi } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { ChangeNotifier } from '@/core/state';
import { AppTheme } from '@/core/theme/app-theme';
import { OverlayHost, overlays } from '@/core/ui';
import {
  completeTally,
  RangeGameDetail,
  RangeGameFinance,
  RangeServerGame,
  RangeServerGameLane,
} from '@/features/range/domain';
import type { DuelControllers } from './duel-controllers';
import { DuelLaunchPanel } from './duel-entry/duel-launch-panel';
import { RangeGamesScreen } from './games-screen';

// The overlays live outside the rendered tree, so a dialog left open by one test would show up in
// the host of the next.
afterEach(() => overlays.clear());

/** What the screen reads of a duel. */
class PlayedDuel extends ChangeNotifier {
  /**
   * Starts without lanes. Tests that need scores, shot limits or lane numbers put a new detail in
   * its place.
   */
  activeGame = new RangeGameDetail({
    game: new RangeServerGame({ id: 'gam_1', title: 'Пари', status: 'running', finishRule: 'firstLimit' }),
    lanes: [],
  });
  /**
   * Assigning a field tells no listener. `enter` changes the phase and notifies.
   */
  phase = 'running';
  isLive = true;
  isBusy = false;
  isScoreOld = false;
  /**
   * Keeps the words of the result that was read, not a mere flag, so that a result that reads
   * differently later can be told from it.
   */
  resultReadAs: string | undefined;
  absentBoards = [];
  hasShots = false;
  unblockedBoards: readonly string[] = [];
  readonly leftForServerDevice = () => undefined;
  /**
   * 61 seconds, the `01:01` that `show` waits for.
   */
  elapsedMilliseconds = 61_000;
  readonly refreshActiveGameScoreboard = vi.fn(async () => undefined);
  readonly restoreActiveGame = vi.fn(async () => undefined);
  readonly finish = vi.fn(async () => undefined);
  readonly cancel = vi.fn(async () => undefined);

  /**
   * True in every phase but `finished`, so also in `error` and `paused`: the game keeps its place
   * on the screen in those.
   */
  get hasActiveGame(): boolean {
    return this.phase !== 'finished';
  }

  get action() {
    return this.phase === 'finishing' ? 'stopping' : undefined;
  }

  readResult(words: string): void {
    this.resultReadAs = words;
    this.notify();
  }

  /**
   * Both fields change before the notification, so a listener does not see a new phase with the
   * old `isLive`.
   */
  enter(phase: string): void {
    this.phase = phase;
    this.isLive = phase === 'running';
    this.notify();
  }
}

/**
 * Starts loaded and without games. With the list empty, setting `state` to `error` is enough to
 * bring up the error card once no duel is active.
 */
class Location extends ChangeNotifier {
  state = 'ready';
  mayBeOnline = true;
  games = [];
  errorMessage: string | undefined;
  readonly canOperateGames: boolean;
  readonly refresh = vi.fn(async () => undefined);

  constructor(canOperateGames: boolean) {
    super();
    this.canOperateGames = canOperateGames;
  }
}

/**
 * Counts for one game at a time: `isCounting` is false for any other id, and `count(undefined)`
 * ends the counting.
 */
class Hits extends ChangeNotifier {
  readonly tallyOf = () => completeTally;
  counting: string | undefined;

  isCounting(gameId: string): boolean {
    return gameId === this.counting;
  }

  count(gameId: string | undefined): void {
    this.counting = gameId;
    this.notify();
  }
}

/**
 * In minor units: 100,000 is the `1 000 RUB` that the panel and the result show.
 */
const price = { priceAmountMinor: 100_000, currency: 'RUB' };
/**
 * `lane(2, 6)` is the board `dev_2`, named «Привод 2», on lane 2 with 6 points.
 */
const lane = (laneNumber: number, scoreTotal: number) =>
  new RangeServerGameLane({
    ...{ id: `lan_${laneNumber}`, deviceId: `dev_${laneNumber}`, serialNumber: `PLX-000${laneNumber}` },
    ...{ deviceDisplayName: `Привод ${laneNumber}`, laneNumber, status: 'finished', scoreTotal },
  });

function controllers(mayOperate = true) {
  const orchestrator = new PlayedDuel();
  const operations = new Location(mayOperate);
  const gameProfiles = Object.assign(new ChangeNotifier(), { isInitialized: false });
  const hits = new Hits();
  const duels = { operations, orchestrator, gameProfiles, hits } as unknown as DuelControllers;
  return { duels, orchestrator, operations, hits };
}

/**
 * The host stands beside the screen because dialogs and opened pages are drawn in it and not in
 * the screen itself.
 */
function draw(screen: ReactNode) {
  return render(
    <ThemeProvider theme={AppTheme.dark}>
      {screen}
      <OverlayHost />
    </ThemeProvider>,
  );
}

async function show({ mayOperate = true, launchEnabled = true } = {}) {
  const { duels, orchestrator, operations } = controllers(mayOperate);
  await draw(<RangeGamesScreen {...duels} launchEnabled={launchEnabled} />);
  // `controls` reads the page once without waiting, so the game has to be drawn before a test
  // calls it.
  await expect.element(page.getByTestId('active-game-clock')).toHaveTextContent('01:01');
  return { orchestrator, operations };
}

/**
 * The texts come in document order, so the expectations check the order of the buttons as well as
 * their number.
 */
const controls = () =>
  page
    .getByRole('button')
    .elements()
    .map((button) => button.textContent);

it('a running duel is paused, finished or cancelled, but not while it counts down', async () => {
  const { orchestrator } = await show();
  expect(controls()).toEqual(['Пауза и блокировка плат', 'Завершить игру', 'Отменить игру']);

  await page.getByTestId('cancel-duel-button').click();
  await page.getByRole('button', { name: 'Назад' }).click();
  // Waits until the first dialog has gone, so that the next click reaches the button behind it.
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument();
  expect(orchestrator.cancel).not.toHaveBeenCalled();
  // Set without a notification, so the dialog opened by the next click has to read the current
  // value.
  orchestrator.hasShots = true;
  await page.getByTestId('cancel-duel-button').click();
  await expect.element(page.getByText(/стоимость игры останется в выручке/)).toBeVisible();
  await page.getByTestId('confirm-cancel-game').click();
  expect(orchestrator.cancel).toHaveBeenCalledTimes(1);

  // After an error the duel still counts as active: it can be finished, but there is nothing left
  // to pause.
  orchestrator.enter('error');
  await expect.element(page.getByTestId('pause-duel-button')).not.toBeInTheDocument();
  await expect.element(page.getByTestId('finish-duel-button')).toBeEnabled();
  orchestrator.enter('countdown');
  await expect.element(page.getByTestId('finish-duel-button')).not.toBeInTheDocument();
});

it('who may only look can stop the running duel, and nothing else', async () => {
  // Without the right to operate, `shownControls` gives `none` before it looks at `launchEnabled`.
  // One button to stop the game remains all the same.
  const { orchestrator } = await show({ mayOperate: false, launchEnabled: false });
  expect(controls()).toEqual(['Остановить игру']);
  await page.getByTestId('stop-duel-button').click();
  expect(orchestrator.finish).toHaveBeenCalledTimes(1);
  await expect.element(page.getByText('Эта игра была запущена старой общей кнопкой')).not.toBeInTheDocument();
});

it('where games are not started any more, an old one can only be ended', async () => {
  // The right to operate without new launches gives `endOnly`, and finishing then passes a reason
  // along.
  const { orchestrator } = await show({ launchEnabled: false });
  expect(controls()).toEqual(['Остановить старую игру']);
  await page.getByTestId('stop-old-game-button').click();
  expect(orchestrator.finish).toHaveBeenCalledWith('legacy_card_launch_migration');
});

it('a location whose games cannot be loaded says why and tries again, but a duel in play has its buttons', async () => {
  const { operations, orchestrator } = await show();
  operations.state = 'error';
  operations.errorMessage = 'Нет связи с сервером.';
  // The cast reaches `notify`, which the classes here otherwise call only from within.
  (operations as unknown as { notify(): void }).notify();
  // The screen looks for an active game before it looks at the state of the location, so the error
  // does not hide the buttons.
  await expect.element(page.getByTestId('finish-duel-button')).toBeVisible();
  orchestrator.enter('finished');
  await expect.element(page.getByText('Нет связи с сервером.')).toBeVisible();
  // The screen has refreshed when it was first drawn and again when the duel ended. Cleared, the
  // mock counts only the call made by the retry button.
  operations.refresh.mockClear();
  await page.getByRole('button', { name: 'Повторить' }).click();
  expect(operations.refresh).toHaveBeenCalledTimes(1);
});

it('the boards lead to the running duel, and to its result once it has ended', async () => {
  const { duels, orchestrator, hits } = controllers();
  await draw(<DuelLaunchPanel duels={duels} />);
  const panel = page.getByTestId('active-duel-panel');
  await expect.element(panel).toHaveTextContent('Активная общая игра');
  orchestrator.enter('paused');
  await expect.element(panel).toHaveTextContent('Пари · на паузе');
  await panel.click();
  await expect.element(page.getByTestId('active-game')).toBeVisible();
  await page.getByRole('button', { name: 'Назад' }).click();
  await expect.element(page.getByTestId('active-game')).not.toBeInTheDocument();

  const { game } = orchestrator.activeGame;
  const finance = new RangeGameFinance({ ...price, paidAmountMinor: 0, refundedAmountMinor: 0 });
  // The detail is replaced first and nobody is told. The notifications from `count` and `enter`
  // below then find the scores in place.
  orchestrator.activeGame = new RangeGameDetail({
    game: new RangeServerGame({ ...game, status: 'finished', finance, shotsCount: 10 }),
    lanes: [lane(1, 4), lane(2, 6)],
  });
  // Counting begins before the phase becomes `finished`, so there is no moment at which the panel
  // could name a winner too early.
  hits.count('gam_1');
  orchestrator.enter('finished');
  await expect.element(panel).toHaveTextContent('Попадания ещё считаются');
  hits.count(undefined);
  // The winner's score comes first, so lanes with 4 and 6 points read `6 : 4`. The name of the
  // game follows without a space because the text of two elements is joined.
  await expect.element(panel).toHaveTextContent('Привод 2 победил · 6 : 4Пари · 1 000 RUB');
  await panel.click();
  await expect.element(page.getByTestId('game-result')).toHaveTextContent('Стоимость игры · 1 000 RUB');
  await page.getByRole('button', { name: 'Назад' }).click();
  // Once the result has been opened and closed again, the panel has nothing more to tell.
  await expect.element(panel).not.toBeInTheDocument();
  // The hub has come back, and tells of more hits.
  hits.count('gam_1');
  // A result that has been read does not keep the panel away for good: new counting brings it
  // back.
  await expect.element(panel).toHaveTextContent('Попадания ещё считаются');
});

it('a duel without the internet says when its winner will be known', async () => {
  const { duels, orchestrator, operations, hits } = controllers();
  orchestrator.activeGame = new RangeGameDetail({ ...orchestrator.activeGame, lanes: [lane(1, 0), lane(2, 0)] });
  hits.count('gam_1');
  await draw(<RangeGamesScreen {...duels} launchEnabled />);
  await expect.element(page.getByTestId('winner-later')).not.toBeInTheDocument();
  // Set without a notification. Entering `running` again changes no phase, but it notifies, and
  // the screen then reads that the server is away.
  operations.mayBeOnline = false;
  for (const phase of ['running', 'finished']) {
    orchestrator.enter(phase);
    await expect.element(page.getByText('Победитель станет известен, когда связь вернётся.')).toBeVisible();
  }
});

// Two and three digits, so the wider number is tried in the same space.
it.each([10, 100])('the shots that each has left of %i fit beside each other', async (shotLimit) => {
  const { duels, orchestrator } = controllers();
  const lanes = [lane(1, 0), lane(2, 0)].map((each) => new RangeServerGameLane({ ...each, shotLimit }));
  orchestrator.activeGame = new RangeGameDetail({ ...orchestrator.activeGame, lanes });
  await draw(<RangeGamesScreen {...duels} launchEnabled />);
  // Widths measured before the font has loaded would be those of a fallback font.
  await document.fonts.ready;
  for (const left of page.getByTestId('shots-left').elements()) {
    expect(left.textContent).toBe(String(shotLimit));
    // `scrollWidth` grows beyond `clientWidth` when the content overflows, so equal values mean
    // that the number fits.
    expect(left.scrollWidth).toBe(left.clientWidth);
  }
});

it('whoever stands before a duel that rests reads whether its guns can still fire', async () => {
  const { duels, orchestrator } = controllers();
  const lanes = [lane(1, 0), lane(2, 0)];
  orchestrator.activeGame = new RangeGameDetail({ ...orchestrator.activeGame, lanes });
  // Leaves only `dev_2`, which the note has to name by its lane: «рубеж 2».
  orchestrator.unblockedBoards = lanes.slice(1).map(({ deviceId }) => deviceId);
  await draw(<RangeGamesScreen {...duels} launchEnabled />);
  const guns = page.getByTestId('stopped-guns');
  await expect.element(guns).not.toBeInTheDocument();
  // The warning must outlast the end of the duel, as long as a board is still not blocked.
  for (const phase of ['error', 'finishing', 'finished']) {
    orchestrator.enter(phase);
    await expect.element(guns).toHaveTextContent('рубеж 2. Оружие там может стрелять');
  }
  orchestrator.enter('finishing');
  orchestrator.unblockedBoards = [];
  // With no unblocked board left, the same note says that the guns are locked.
  await expect.element(guns).toHaveTextContent('Оружие заблокировано');
  orchestrator.enter('paused');
  await expect.element(guns).not.toBeInTheDocument();
});

it('nobody is named the winner of a duel while its hits are being counted', async () => {
  const { duels, orchestrator, operations, hits } = controllers();
  // The scores of 0 and 3 would already give a winner, so only the counting holds the name back.
  orchestrator.activeGame = new RangeGameDetail({ ...orchestrator.activeGame, lanes: [lane(1, 0), lane(2, 3)] });
  hits.count('gam_1');
  await draw(<RangeGamesScreen {...duels} launchEnabled />);
  orchestrator.enter('finished');
  await expect.element(page.getByTestId('game-result')).toHaveTextContent('попадания ещё считаются');
  await expect.element(page.getByTestId('duel-outcome')).not.toBeInTheDocument();
  // Drops the refreshes made while drawing and at the end of the duel, so that the single call
  // expected below belongs to the end of the counting.
  operations.refresh.mockClear();
  hits.count(undefined);
  await expect.element(page.getByTestId('duel-outcome')).toHaveTextContent('Привод 2 победил · 3 очков');
  expect(operations.refresh).toHaveBeenCalledTimes(1);
});
