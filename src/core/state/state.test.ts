/*
 * Checks when listeners hear of something: at once, after the current turn or at a pace. It also
 * checks who still hears when a listener throws, leaves, joins or ends the stream. Waiting notices
 * are let through by awaiting a resolved promise, the pace by fake timers.
 */
import { describe, expect, it, vi } from 'vitest';
import { Broadcast, ChangeNotifier, Pace } from '.';

class Counter extends ChangeNotifier {
  readonly tell = () => this.notify();
  readonly tellSoon = () => this.notifySoon();
}

describe('a notifier', () => {
  it('tells at once, and several changes of one turn only once when they may wait', async () => {
    const counter = new Counter();
    const heard = vi.fn();
    counter.listen(heard);
    counter.tell();
    expect(heard).toHaveBeenCalledTimes(1);
    counter.tellSoon();
    counter.tellSoon();
    expect(heard).toHaveBeenCalledTimes(1);
    // The microtask of `tellSoon` was queued first, so it has run when this continues.
    await Promise.resolve();
    expect(heard).toHaveBeenCalledTimes(2);
    expect(counter.version).toBe(2);
  });

  it('is silent after its end, which may come twice and from a listener', async () => {
    const counter = new Counter();
    const heard = vi.fn(() => counter.dispose());
    const second = vi.fn();
    counter.listen(heard);
    counter.listen(second);
    counter.tellSoon();
    // Takes over the notice that `tellSoon` left due, and its first listener disposes before the
    // second has its turn.
    counter.tell();
    counter.dispose();
    counter.tell();
    await Promise.resolve();
    expect(heard).toHaveBeenCalledTimes(1);
    expect(second).not.toHaveBeenCalled();
  });
});

it('news that come thick and fast are passed on at a pace, the last of them too', () => {
  vi.useFakeTimers();
  const heard = vi.fn();
  const pace = new Pace(heard);
  for (let count = 0; count < 50; count += 1) {
    pace.tell();
    vi.advanceTimersByTime(10);
  }
  // Heard at 0, 100, 200, 300, 400 and 500 ms; the last comes from the timer, for the calls since
  // 400.
  expect(heard).toHaveBeenCalledTimes(6);
  vi.advanceTimersByTime(1000);
  expect(heard).toHaveBeenCalledTimes(6);
  pace.tell();
  expect(heard).toHaveBeenCalledTimes(7);
  pace.tell();
  // Drops the call that was still waiting for the timer.
  pace.end();
  vi.advanceTimersByTime(1000);
  expect(heard).toHaveBeenCalledTimes(7);
  vi.useRealTimers();
});

describe('a broadcast', () => {
  it('goes on after a listener that throws, leaves or joins', () => {
    const stream = new Broadcast<number>();
    const heard: string[] = [];
    stream.listen(() => {
      // `leave` is assigned by the time `emit` runs this.
      leave();
      stream.listen((value) => heard.push(`new ${value}`));
      throw new Error('broken');
    });
    const leave = stream.listen((value) => heard.push(`left ${value}`));
    stream.listen((value) => heard.push(`old ${value}`));
    stream.emit(1);
    // The round goes over a copy of the listeners: the new one is not in it, and the one that left
    // is skipped.
    expect(heard).toEqual(['old 1']);
  });

  it('ends once, though a listener answers the end by closing again', () => {
    const stream = new Broadcast<number>();
    const closed = vi.fn(() => stream.close());
    stream.listen(() => {}, undefined, closed);
    stream.close();
    expect(closed).toHaveBeenCalledTimes(1);
    const late = vi.fn();
    stream.listen(() => {}, undefined, late);
    // Who listens after the end is told so at once and is not kept.
    expect(late).toHaveBeenCalledTimes(1);
    expect(stream.hasListeners).toBe(false);
  });
});
