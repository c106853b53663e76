/*
 * Drives the statistics screen in a real browser, with a test tablet whose play calls decide which
 * requests fail. The first two tests build a controller on that tablet, break and restore its
 * requests, watch what the screen keeps or hides, and dispose of the controller at the end. The
 * last one needs no tablet and measures how much of a long list reaches the page.
 */
import { afterEach, expect, it } from 'vitest';
import { page } from 'vitest/browser';
import { render } from 'vitest-browser-react';
import { overlays } from '@/core/ui';
import { RangeOperationsRepository } from '@/features/range/data/operations-repository';
import { ScreenTablet } from '@/features/workspace/testing/screen-tablet';
import { RangeStatisticsController } from '../application/statistics-controller';
import { LazyList } from './lazy-list';
import { StatisticsScreen } from './statistics-screen';

// The overlays are shared by all tests here, so anything left open by one would still be there for
// the next.
afterEach(() => overlays.clear());

async function openStatistics() {
  const tablet = await ScreenTablet.signedIn('owner');
  const { session, workspace } = tablet;
  const games = new RangeOperationsRepository(session);
  return { tablet, statistics: new RangeStatisticsController({ session, workspace, games }) };
}

it('a failed refresh keeps the figures and says what went wrong; so does a day that cannot be opened', async () => {
  const { tablet, statistics } = await openStatistics();
  // times: 1 spends the failure on the first summary request, so the retry below gets through
  // without another play call.
  await tablet.play({
    fail: { 'stats.summary': { status: 403, code: 'forbidden', message: 'Нет доступа.', times: 1 } },
  });
  tablet.show(<StatisticsScreen statistics={statistics} />);
  await expect.element(page.getByText('Нет доступа.')).toBeVisible();
  await page.getByText('Повторить').click();
  const money = page.getByTestId('statistics-finance-summary');
  await expect.element(money).toBeVisible();

  // '*' matches every request, and with no times the failure lasts until fail is set to null.
  await tablet.play({ fail: { '*': { status: 503, code: 'maintenance', message: 'Идут работы.' } } });
  await page.getByText('Неделя').click();
  await expect.element(page.getByTestId('statistics-inline-error')).toHaveTextContent('Идут работы.');
  await expect.element(money).toBeVisible();
  // Going back while everything fails leaves a date chosen whose figures never came. The old
  // figures must then disappear, as they belong to another date, and the error stands in place of
  // the loading card.
  for (let days = 0; days < 4; days += 1) await statistics.showPreviousInterval();
  await expect.element(page.getByTestId('statistics-inline-error')).toBeVisible();
  await expect.element(page.getByTestId('statistics-calendar-data-loading')).not.toBeInTheDocument();
  await expect.element(money).not.toBeInTheDocument();

  await tablet.play({ fail: null });
  await page.getByText('Повторить').click();
  await expect.element(money).toBeVisible();
  statistics.dispose();
});

it('a lost connection tells nothing of a game: the next refresh asks again how long it was shot', async () => {
  const { tablet, statistics } = await openStatistics();
  await statistics.activate();
  await statistics.showPreviousInterval();
  // Only the shots fail, so the games are still listed and just their durations are missing, shown
  // as a dash.
  await tablet.play({ fail: { 'stats.shots': { status: 503, code: 'maintenance', message: 'Идут работы.' } } });
  tablet.show(<StatisticsScreen statistics={statistics} />);
  const duration = page.getByTestId(/^statistics-game-duration-/).first();
  await expect.element(duration).toHaveTextContent('—');
  await tablet.play({ fail: null });
  // The second activate must ask for the shots again. Had the failed answer been kept as final,
  // the dash would stay.
  await statistics.activate();
  await expect.element(duration).toHaveTextContent(/ мин /);
  statistics.dispose();
});

it('of a long list only what is near the screen is drawn', async () => {
  // Each row is 60 px tall while lineHeight says 50, so the list is also tried with a height that
  // is not exact.
  const items = Array.from({ length: 6000 }, (_, index) => index);
  await render(
    <div data-testid="scroller" style={{ height: 600, overflowY: 'auto' }}>
      <LazyList
        items={items}
        lineHeight={50}
        keyOf={(item) => item}
        draw={(item) => <p data-row style={{ height: 60, margin: 0 }}>{`Игра ${item}`}</p>}
      />
    </div>,
  );
  await expect.element(page.getByText('Игра 0', { exact: true })).toBeVisible();
  const scroller = page.getByTestId('scroller').element();
  // The browser limits this to the largest possible offset, which is the very end of the list.
  scroller.scrollTop = scroller.scrollHeight;
  await expect.element(page.getByText('Игра 5999', { exact: true })).toBeInTheDocument();
  // Ten rows of 60 px fill the 600 px window; the limit of 100 leaves room for rows kept ready
  // beyond its edges.
  expect(scroller.querySelectorAll('[data-row]').length).toBeLessThan(100);
});
