/*
 * Checks in a real browser how `GameButton` tells a tap, a hold and something in between apart,
 * for fingers and for keys, and when it must not listen because Stop and Play have just changed
 * places. Events are made by hand with their own time stamps, while fake timers move the clock.
 * Most of the tests render a control, press it, swap the control with `rerender` and count the
 * calls of the shared spies.
 */
import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { render } from 'vitest-browser-react';
import { SnackHost } from '@/core/ui';
import { GameButton } from './game-button';
import type { GameControl } from './game-control';

/**
 * Shared by all tests and emptied after each of them, so the counts start from zero.
 */
const onTap = vi.fn();
const onLongPress = vi.fn();
/**
 * The base that the tests vary by spreading it. It can be both tapped and held.
 */
const play: GameControl = {
  testId: 'start-game-button',
  look: 'start',
  isEnabled: true,
  label: 'Запустить игру',
  tooltip: 'Запустить игру',
  spokenDetail: undefined,
  busyAction: undefined,
  correction: undefined,
  onTap,
  onLongPress,
  finish: undefined,
};
/**
 * Keeps the handlers of `play`. The button knows a Stop by its `testId`, not by its look.
 */
const stop: GameControl = { ...play, testId: 'stop-game-button', look: 'stop' };

beforeEach(() => {
  vi.useFakeTimers();
});

afterEach(() => {
  vi.useRealTimers();
  vi.clearAllMocks();
});

/** A finger on the button for so long. */
function press(container: HTMLElement, ms: number, at = 1000): void {
  const button = container.querySelector('button') as HTMLElement;
  // `timeStamp` is read-only on an event, so an own property is laid over it. The stamp and the
  // fake clock are separate: `at` moves only the stamps, `ms` moves both.
  const send = (event: Event, timeStamp: number) =>
    button.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: timeStamp }));
  // The order of a browser: down, time passes, up, then the click. A `detail` of 1 marks the click
  // as one of a pointer; a click from the keyboard has 0.
  send(new PointerEvent('pointerdown', { bubbles: true }), at);
  vi.advanceTimersByTime(ms);
  send(new PointerEvent('pointerup', { bubbles: true }), at + ms);
  send(new MouseEvent('click', { bubbles: true, detail: 1 }), at + ms);
}

// Columns are the time held in ms, the expected taps and the expected holds. 420 ms is too long
// for a tap and too short for a hold, so neither handler may run.
it.each([
  ['a tap starts', 120, 1, 0],
  ['a hold that was let go too early sells nothing', 420, 0, 0],
  ['a hold shows what else there is', 800, 0, 1],
])('%s', async (_, ms, taps, holds) => {
  const { container } = await render(<GameButton control={play} />);
  press(container, ms);
  expect([onTap.mock.calls.length, onLongPress.mock.calls.length]).toEqual([taps, holds]);
});

it('a finger that was too slow to stop a game is told so', async () => {
  const { container } = await render(
    <>
      <GameButton control={stop} />
      <SnackHost />
    </>,
  );
  press(container, 420);
  // Moves the clock by nothing, but lets waiting promises and due timers run, so that the snack is
  // drawn before it is looked for.
  await vi.advanceTimersByTimeAsync(0);
  expect(container).toHaveTextContent('Игра идёт. Коснитесь коротко, чтобы остановить');
  expect(onTap).not.toHaveBeenCalled();
});

it('a finger that stays on Stop does not end a duel, and calls one off that counts down', async () => {
  // Without a long press, `isTapOnly` makes the button answer a hold with a hint. Once it is false
  // there is no hold at all, and the same 800 ms count as a tap.
  const duelStop = { ...stop, onLongPress: undefined, isTapOnly: true };
  const { container, rerender } = await render(<GameButton control={duelStop} />);
  press(container, 800);
  expect(onTap).not.toHaveBeenCalled();
  await rerender(<GameButton control={{ ...duelStop, isTapOnly: false }} />);
  press(container, 800);
  expect(onTap).toHaveBeenCalledTimes(1);
});

it.each([
  ['is pressed', 120, 1, 0],
  ['stays down', 2000, 0, 1],
])('a key that %s counts once', async (_, ms, taps, holds) => {
  const { container } = await render(<GameButton control={stop} />);
  const button = container.querySelector('button') as HTMLElement;
  const send = (type: string, at: number) => {
    // Every keydown after the first is a repeat, as from a key that stays down.
    const event = new KeyboardEvent(type, { key: 'Enter', repeat: at > 0, bubbles: true, cancelable: true });
    // What the browser does with Enter on a button.
    const isTaken = !button.dispatchEvent(Object.defineProperty(event, 'timeStamp', { value: at }));
    // `dispatchEvent` returns false when a handler has prevented the default. Only a keydown that
    // nobody took leads to a click.
    if (type === 'keydown' && !isTaken) button.click();
  };
  // 120 ms give keydowns at 0 and 100, 2000 ms give twenty of them; still one action is expected.
  for (let at = 0; at < ms; at += 100) {
    send('keydown', at);
    vi.advanceTimersByTime(100);
  }
  send('keyup', ms);
  expect([onTap.mock.calls.length, onLongPress.mock.calls.length]).toEqual([taps, holds]);
});

it('a key that has answered a question is not heard by the button that asked', async () => {
  // With no hold to wait for, down and up make a tap at once.
  const { container } = await render(<GameButton control={{ ...play, onLongPress: undefined }} />);
  const send = (type: string) =>
    container.querySelector('button')?.dispatchEvent(new KeyboardEvent(type, { key: 'Enter', bubbles: true }));
  send('keydown');
  send('keyup');
  expect(onTap).toHaveBeenCalledTimes(1);
  // It went down on the dialog, which has closed.
  send('keyup');
  expect(onTap).toHaveBeenCalledTimes(1);
});

it('a finger that leaves after a hold presses nothing of the sheet that opened under it', async () => {
  const onBackdrop = vi.fn();
  const { container } = await render(
    <>
      <GameButton control={play} />
      <button type="button" data-testid="backdrop" onClick={onBackdrop} />
    </>,
  );
  press(container, 800);
  const backdrop = container.querySelector<HTMLElement>('[data-testid=backdrop]');
  // This click belongs to the finger that held the button, so it has to be swallowed. The
  // pointerdown further on begins a new press, and its click must get through.
  backdrop?.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }));
  expect(onBackdrop).not.toHaveBeenCalled();
  backdrop?.dispatchEvent(new PointerEvent('pointerdown', { bubbles: true }));
  backdrop?.dispatchEvent(new MouseEvent('click', { bubbles: true, detail: 1 }));
  expect(onBackdrop).toHaveBeenCalledTimes(1);
});

it('Play that was Stop a moment ago ignores the finger that meant Stop', async () => {
  const { container, rerender } = await render(<GameButton control={stop} />);
  // Nobody has tapped Stop here: the game ended by itself, which is when Play has to stay deaf for
  // a moment.
  await rerender(<GameButton control={play} />);
  press(container, 100);
  expect(onTap).not.toHaveBeenCalled();
  // With the 100 ms of the ignored press, 800 ms have passed since the change.
  vi.advanceTimersByTime(700);
  await rerender(<GameButton control={play} />);
  press(container, 100);
  expect(onTap).toHaveBeenCalledTimes(1);
});

it.each([
  ['whoever has tapped Stop is heard at once', false, 1],
  ['a stop that was refused does not count for a game that ends by itself later', true, 0],
])('%s', async (_, isRefused, starts) => {
  // Stop gets a spy of its own, so that `onTap` counts only the starts.
  const stopping: GameControl = { ...stop, onTap: vi.fn(), busyAction: 'stopping' };
  const { container, rerender } = await render(<GameButton control={{ ...stopping, busyAction: undefined }} />);
  press(container, 60);
  await rerender(<GameButton control={stopping} />);
  await rerender(<GameButton control={{ ...stopping, busyAction: undefined }} />);
  // Longer than the second after which the button forgets a stop that was asked for. Play is then
  // deaf again, as after any game that ended by itself.
  if (isRefused) vi.advanceTimersByTime(5000);
  await rerender(<GameButton control={play} />);
  press(container, 60, 1500);
  expect(onTap).toHaveBeenCalledTimes(starts);
});

it('Play is awake at once where Stop could not be pressed for long', async () => {
  const stopping: GameControl = { ...stop, busyAction: 'stopping' };
  const { container, rerender } = await render(<GameButton control={stop} />);
  await rerender(<GameButton control={stopping} />);
  // The deaf time counts from when Stop became busy, not from when Play appeared, so it is over by
  // now.
  vi.advanceTimersByTime(700);
  await rerender(<GameButton control={play} />);
  expect(container.querySelector('button')).toHaveAttribute('aria-disabled', 'false');
});

it('the second tap of a double one on Play does not stop the game', async () => {
  const onStop = vi.fn();
  const { container, rerender } = await render(<GameButton control={play} />);
  press(container, 60);
  await rerender(<GameButton control={{ ...stop, onTap: onStop }} />);
  // The first press was stamped 1000. The one at 1300 still belongs to the double tap and is
  // dropped, the one at 1500 is meant for Stop. The fake clock moves only 60 ms per press, so the
  // stamps make the difference.
  press(container, 60, 1300);
  expect([onTap.mock.calls.length, onStop.mock.calls.length]).toEqual([1, 0]);
  press(container, 60, 1500);
  expect(onStop).toHaveBeenCalledTimes(1);
});

it('the key for the context menu does what a hold does', async () => {
  const { container } = await render(<GameButton control={play} />);
  press(container, 100);
  // Comes with no finger down, as from the keyboard. Preventing the default keeps the browser's
  // own menu shut.
  const menu = new MouseEvent('contextmenu', { bubbles: true, cancelable: true });
  container.querySelector('button')?.dispatchEvent(menu);
  expect(onLongPress).toHaveBeenCalledTimes(1);
  expect(menu.defaultPrevented).toBe(true);
});
