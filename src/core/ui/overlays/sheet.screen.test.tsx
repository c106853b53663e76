/*
 * Exercises sheets, dialogs and pages in a real browser through the shared `overlays` stack:
 * drawing a sheet down, double taps, going back, and the return of focus. Fingers are imitated by
 * dispatched pointer and click events, and the outcome is read from the stack, from spies or from
 * the focused element. The stack outlives a single test, so an overlay left open would still be
 * there in the next one.
 */
import { expect, it, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { Page } from '../page';
import { DialogFrame } from './dialogs';
import { OverlayHost } from './overlay-host';
import { openPage, openSheet, overlays } from './overlays';
import { Sheet } from './sheet';

// The columns are the name, the way down in pixels, whether the sheet is locked, and whether it
// must close.
it.each([
  ['far down goes', 300, false, true],
  ['down a little stays', 20, false, false],
  ['down while its work runs stays', 300, true, false],
])('a sheet drawn %s', async (_, way, locked, goes) => {
  const screen = await render(<OverlayHost />);
  void openSheet(() => (
    <Sheet title="Версии" locked={locked}>
      1.0.0
    </Sheet>
  ));
  const head = await screen.getByRole('heading', { name: 'Версии' }).findElement();
  // A finger that the browser did not see cannot be captured.
  HTMLElement.prototype.setPointerCapture = () => {};
  const finger = (type: string, clientY: number) =>
    head.dispatchEvent(new PointerEvent(type, { isPrimary: true, bubbles: true, clientY }));
  finger('pointerdown', 400);
  finger('pointermove', 400 + way);
  await new Promise((resolve) => setTimeout(resolve, 100));
  finger('pointerup', 400 + way);
  // A closed sheet stays in the list for `leavingMs` with `closing` set, so this can be read right
  // after the release.
  expect(overlays.list.at(-1)?.closing).toBe(goes);
  // Clears up the sheets that stayed. The entry's own `close` does not ask for the lock, and on a
  // sheet already closing it does nothing.
  overlays.list.at(-1)?.close();
});

it('the second tap of a double one presses neither what has opened under the finger nor what lies under it', async () => {
  const [ask, answer] = [vi.fn(), vi.fn()];
  const screen = await render(
    <>
      <button type="button" onClick={ask}>
        Остановить все
      </button>
      <OverlayHost />
    </>,
  );
  ask.mockImplementation(() =>
    openSheet((close) => (
      <Sheet title="?" footer={<Answer onClick={() => close(answer())} />}>
        ?
      </Sheet>
    )),
  );
  // Both events are needed: the press decides whether the tap is ignored, the click is what gets
  // stopped. A `detail` of 0 would pass as a key press, and the fixed point makes all taps fall on
  // the same place.
  const tap = async (text: string) => {
    const button = await screen.getByText(text).findElement();
    button.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, clientX: 50, clientY: 50 }));
    button.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }));
  };
  const pressed = () => [ask.mock.calls.length, answer.mock.calls.length];

  // A machine that does something else beside draws the sheet too late for a double tap.
  let now = performance.now();
  // Each reading moves on by 0.01 ms: the sheet opens measurably later than the first tap, yet the
  // second tap stays well within the time limits. A standing clock would make tap and opening
  // simultaneous, and the second tap would count.
  const clock = vi.spyOn(performance, 'now').mockImplementation(() => {
    now += 0.01;
    return now;
  });
  await tap('Остановить все');
  await tap('Да');
  expect(pressed()).toEqual([1, 0]);
  clock.mockRestore();
  // Longer than the 400 ms for which a change counts as unseen, so the next tap is meant.
  await new Promise((resolve) => setTimeout(resolve, 450));
  await tap('Да');
  // The answer has just closed the sheet, so this tap on the uncovered button must not count:
  // `ask` stays at 1.
  await tap('Остановить все');
  expect(pressed()).toEqual([1, 1]);
});

it('two quick taps on the way back lead two pages back, and press nothing there', async () => {
  const sell = vi.fn();
  const screen = await render(
    <>
      <button type="button" onClick={sell} style={{ position: 'fixed', inset: 0 }}>
        Play
      </button>
      <OverlayHost />
    </>,
  );
  for (const title of ['Сотрудники', 'Анна']) void openPage(() => <Page title={title}>.</Page>);
  await expect.element(screen.getByRole('heading', { name: 'Анна' })).toBeVisible();
  const tap = () => {
    // Looked up anew for every tap, so it presses whatever lies on top at that moment.
    const under = document.elementFromPoint(28, 28);
    under?.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true, clientX: 28, clientY: 28 }));
    under?.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }));
  };
  // Open pages left after each tap: two become one, then none. The third tap finds no page to
  // close and must not reach the button behind.
  for (const left of [1, 0, 0]) {
    tap();
    expect(overlays.list.filter(({ closing }) => !closing)).toHaveLength(left);
    await new Promise((resolve) => setTimeout(resolve, 100));
  }
  expect(sell).not.toHaveBeenCalled();
});

function Answer({ onClick }: { onClick: () => void }) {
  return (
    <button type="button" onClick={onClick}>
      Да
    </button>
  );
}

it.each([
  ['sheet', () => <Sheet title="?">?</Sheet>],
  [
    'dialog',
    () => (
      <DialogFrame title="?" actions={null}>
        ?
      </DialogFrame>
    ),
  ],
])('after a %s the keyboard is back where it was, and no list has moved for it', async (_, content) => {
  const screen = await render(
    <>
      <div data-testid="list" style={{ height: 200, overflow: 'auto' }}>
        <button type="button" style={{ marginTop: 900 }}>
          Остановить все
        </button>
      </div>
      <OverlayHost />
    </>,
  );
  const button = screen.getByText('Остановить все');
  // Without `preventScroll` the list would already scroll here, as the button lies 900 px down in
  // a box of 200 px.
  (button.element() as HTMLElement).focus({ preventScroll: true });
  void openSheet(content);
  // Waits until the overlay has taken the focus; otherwise the later check could pass without any
  // return.
  await expect.element(button).not.toHaveFocus();
  overlays.list.at(-1)?.close();
  await expect.element(button).toHaveFocus();
  expect(screen.getByTestId('list').element().scrollTop).toBe(0);
});
