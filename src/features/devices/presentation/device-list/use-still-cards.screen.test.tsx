/*
 * Checks in a real browser, with real layout, which taps the hook lets through to a button inside
 * a card. The hook decides at the pointerdown and applies the decision to the click, so each tap
 * here sends both, in that order. The cards are moved in three ways: by a render, by a render
 * while hidden, and by a change of the page that React knows nothing of.
 */
import { expect, it, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { ShownContext } from '@/core/ui';
import { useStillCards } from './use-still-cards';

function Cards({ notice, onTap }: { notice: boolean; onTap: () => void }) {
  return (
    <div>
      {notice && <p>Привод найден в другой точке</p>}
      <div {...useStillCards()}>
        <article>
          <button type="button" onClick={onTap} />
        </article>
      </div>
    </div>
  );
}

it('a finger that comes down right after the cards moved hits no lane', async () => {
  const onTap = vi.fn();
  const { container, rerender } = await render(<Cards notice={false} onTap={onTap} />);
  const tap = (timeStamp: number) => {
    const button = container.querySelector('button') as HTMLElement;
    const down = new PointerEvent('pointerdown', { bubbles: true });
    // An event's timeStamp is read-only, so an own property covers it. That lets the test put the
    // finger down at a chosen moment.
    button.dispatchEvent(Object.defineProperty(down, 'timeStamp', { value: timeStamp }));
    // A detail of 1 marks a click of a pointer. With 0 the hook would take it for the keyboard and
    // let it through.
    button.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }));
  };
  tap(performance.now());
  expect(onTap).toHaveBeenCalledTimes(1);

  await rerender(<Cards notice onTap={onTap} />);
  const movedAt = performance.now();
  // The finger came down before the hook noticed the move or just after, well within the 500 ms of
  // rest. A second later the cards are found where they were, and the tap counts.
  tap(movedAt - 1);
  expect(onTap).toHaveBeenCalledTimes(1);
  tap(movedAt + 1000);
  expect(onTap).toHaveBeenCalledTimes(2);
});

it('what moved under another tab takes no tap', async () => {
  const onTap = vi.fn();
  const tabs = (isShown: boolean, notice: boolean) => (
    <div hidden={!isShown}>
      <ShownContext value={isShown}>
        <Cards notice={notice} onTap={onTap} />
      </ShownContext>
    </div>
  );
  const { container, rerender } = await render(tabs(true, false));
  const nextPicture = () => new Promise(requestAnimationFrame);
  // Lets the hook's own animation frame run first, so that it has stored the places before the tab
  // is hidden.
  await nextPicture();
  await rerender(tabs(false, true));
  await nextPicture();
  await rerender(tabs(true, true));
  const button = container.querySelector('button') as HTMLElement;
  // No frame is awaited after the return: this look is the one that would take the new places for
  // a fresh move if the old ones had been kept.
  button.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  button.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }));
  expect(onTap).toHaveBeenCalledTimes(1);
});

it('a tap long after something else than the list has pushed the cards counts', async () => {
  const onTap = vi.fn();
  const { container } = await render(<Cards notice={false} onTap={onTap} />);
  await new Promise(requestAnimationFrame);
  // No render follows this, so only the observer of sizes can notice the move.
  container.firstElementChild?.prepend(document.createElement('hr'));
  // Longer than the 500 ms of rest. Were the move first found at the pointerdown, it would count
  // as new and swallow the tap.
  await new Promise((resolve) => setTimeout(resolve, 600));
  const button = container.querySelector('button') as HTMLElement;
  button.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  button.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }));
  expect(onTap).toHaveBeenCalledTimes(1);
});
