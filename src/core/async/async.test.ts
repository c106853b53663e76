/*
 * Pins down the order, sharing and failure rules of the async helpers. Timers are faked, so time
 * moves only when a test advances it, while promises settle by themselves. Work that must stay
 * unfinished for a while hangs on a promise from `held`, which the test settles at the chosen
 * moment.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import {
  BoundedMap,
  delayAt,
  Epoch,
  ExclusiveGuard,
  Limiter,
  pollUntil,
  Rerun,
  SerialQueue,
  SingleFlight,
  sleep,
  tryAll,
  withTimeout,
} from '.';

/** Work that ends when the test says so. */
function held<T = void>() {
  // The promise executor runs at once, so these placeholders are replaced before `held` returns.
  let resolve: (value: T) => void = () => {};
  let reject: (error: Error) => void = () => {};
  const promise = new Promise<T>((done, failed) => {
    resolve = done;
    reject = failed;
  });
  return { promise, resolve, reject };
}

beforeEach(() => {
  // Microtasks are not in this list, so awaiting a settled promise works without moving the clock.
  vi.useFakeTimers({ toFake: ['setTimeout', 'clearTimeout', 'setInterval', 'clearInterval', 'Date', 'performance'] });
});
afterEach(() => {
  vi.useRealTimers();
});

describe('SerialQueue', () => {
  it('runs in order and goes on after a failure, which only its caller sees', async () => {
    const queue = new SerialQueue();
    const seen: string[] = [];
    const first = queue.run(async () => {
      await sleep(100);
      seen.push('first');
      throw new Error('lost');
    });
    const second = queue.run(async () => seen.push('second'));
    // The count includes the running task as well as the waiting one.
    expect(queue.pending).toBe(2);
    const idle = queue.idle().then(() => seen.push('idle'));
    // Not awaited on purpose: the rejection handler on the next line must be attached before
    // `first` fails, or the failure would count as unhandled.
    void vi.advanceTimersByTimeAsync(100);
    await expect(first).rejects.toThrow('lost');
    await Promise.all([second, idle]);
    expect(seen).toEqual(['first', 'second', 'idle']);
    expect(queue.pending).toBe(0);
  });
});

describe('SingleFlight', () => {
  it('shares the running work, also with a caller that the work itself wakes', async () => {
    const flight = new SingleFlight<number>();
    const gate = held<number>();
    const callers: Promise<number>[] = [];
    const work = vi.fn(() => {
      // The work asks for itself while it is being started. A flight that noted its run only after
      // calling the work would start it again here; the bound of five keeps such a mistake from
      // recursing without end.
      if (work.mock.calls.length < 5) callers.push(flight.run(work));
      return gate.promise;
    });
    callers.push(flight.run(work), flight.run(work));
    gate.resolve(7);
    expect(await Promise.all(callers)).toEqual([7, 7, 7]);
    expect(work).toHaveBeenCalledTimes(1);
    expect(flight.busy).toBe(false);
  });

  it('forgets a failure', async () => {
    const flight = new SingleFlight<number>();
    // If the failed promise were kept, the second run would get "offline" again instead of 1.
    await expect(flight.run(() => Promise.reject(new Error('offline')))).rejects.toThrow('offline');
    expect(await flight.run(async () => 1)).toBe(1);
  });
});

describe('Rerun', () => {
  it('makes one more pass for all requests during a pass, and never two at once', async () => {
    let running = 0;
    let most = 0;
    let passes = 0;
    const rerun = new Rerun(async () => {
      running += 1;
      most = Math.max(most, running);
      passes += 1;
      await sleep(10);
      running -= 1;
      if (passes === 1) throw new Error('offline');
    });
    const first = rerun.request();
    const later = [rerun.request(), rerun.request()];
    // This request comes just as the first pass has failed. It must join the second pass together
    // with the two in `later`; a third pass would mean that it was counted separately.
    const atTheEnd = first.catch(() => rerun.request());
    await Promise.all([vi.advanceTimersByTimeAsync(100), expect(first).rejects.toThrow('offline')]);
    await Promise.all([...later, atTheEnd]);
    expect({ passes, most }).toEqual({ passes: 2, most: 1 });
  });
});

describe('ExclusiveGuard', () => {
  it('refuses a second operation at once and is free after a failure', async () => {
    const guard = new ExclusiveGuard('Дождитесь завершения текущей операции.', 409);
    const notices: boolean[] = [];
    const gate = held();
    const first = guard.run(
      () => gate.promise,
      () => notices.push(guard.busy),
    );
    // The refusal arrives while the gate is still closed, so the second caller does not wait for
    // the first.
    await expect(guard.run(async () => 1)).rejects.toMatchObject({ code: 'operation_in_progress', statusCode: 409 });
    gate.reject(new Error('refused'));
    await expect(first).rejects.toThrow('refused');
    // The callback reads `busy` at the moment it is called, so the guard must change its state
    // before it gives notice.
    expect(notices).toEqual([true, false]);
    expect(await guard.run(async () => 1)).toBe(1);
  });
});

describe('Limiter', () => {
  it('admits so many, in order, and refuses the waiting when it closes', async () => {
    const limiter = new Limiter(2);
    // With a limit of two, 0 and 1 start and 2 and 3 wait. When 1 ends, 2 takes its place; closing
    // then answers 3 with undefined without starting it, while 0 may still finish.
    const gates = [held<number>(), held<number>(), held<number>(), held<number>()];
    const started: number[] = [];
    const results = gates.map((gate, index) =>
      limiter.run(() => {
        started.push(index);
        return gate.promise;
      }),
    );
    gates[1]?.resolve(1);
    expect(await results[1]).toBe(1);
    // Moves no time, but lets the promise callbacks run that start the next task.
    await vi.advanceTimersByTimeAsync(0);
    expect(started).toEqual([0, 1, 2]);
    limiter.close();
    expect(await results[3]).toBeUndefined();
    gates[0]?.resolve(0);
    expect(await results[0]).toBe(0);
    expect(await limiter.run(async () => 5)).toBeUndefined();
  });
});

it('BoundedMap drops what was set longest ago', () => {
  const map = new BoundedMap<string, number>(2);
  // Setting "a" again makes it the newest entry, so "c" pushes out "b", although "a" was there
  // first.
  map.set('a', 1).set('b', 2).set('a', 3).set('c', 4);
  expect([...map]).toEqual([
    ['a', 3],
    ['c', 4],
  ]);
});

it('Epoch ends the marks of an earlier life', () => {
  const epoch = new Epoch();
  const mark = epoch.next();
  expect(mark.live).toBe(true);
  // mark() joins the current life, whereas next() begins a new one and ends the marks handed out
  // before.
  expect(epoch.mark().live).toBe(true);
  epoch.next();
  expect(mark.live).toBe(false);
  expect(() => mark.check()).toThrow('The scope was replaced.');
});

it('delayAt repeats its last step', () => {
  expect([0, 1, 2, 9].map((failures) => delayAt([1, 2, 5], failures))).toEqual([1, 2, 5, 5]);
});

it('withTimeout gives up in time and leaves no timer behind', async () => {
  const late = withTimeout(held().promise, 50);
  await Promise.all([vi.advanceTimersByTimeAsync(50), expect(late).rejects.toThrow('No result within 50 ms.')]);
  // The quick result must also clear its 50 ms timer, which the count at the end proves.
  expect(await withTimeout(Promise.resolve(3), 50)).toBe(3);
  await vi.advanceTimersByTimeAsync(0);
  expect(vi.getTimerCount()).toBe(0);
});

it('pollUntil asks until there is an answer', async () => {
  let asked = 0;
  const ask = () => {
    asked += 1;
    return asked === 3 ? 'ready' : undefined;
  };
  const answer = pollUntil(ask, { everyMs: 100, withinMs: 1000 });
  // 200 ms are enough for three questions because the first is asked at once: at 0, 100 and 200.
  await vi.advanceTimersByTimeAsync(200);
  expect(await answer).toBe('ready');
  const never = pollUntil(() => undefined, { everyMs: 100, withinMs: 300 });
  await Promise.all([vi.advanceTimersByTimeAsync(300), expect(never).rejects.toThrow('No result within 300 ms.')]);
});

it.each(['series', 'parallel'] as const)('tryAll runs everything in %s and gives the failures', async (order) => {
  const done = vi.fn(async () => undefined);
  const fail = (after: number) => async () => {
    await sleep(after);
    // Throws its own delay, so the list of failures shows which task each one came from.
    throw after;
  };
  const failures = tryAll([fail(20), done, fail(10), done], order);
  await vi.advanceTimersByTimeAsync(30);
  // In series the failures follow the order of the tasks, in parallel the order in which they
  // happen. The 30 ms above cover the slower case, 20 + 10.
  expect(await failures).toEqual(order === 'series' ? [20, 10] : [10, 20]);
  expect(done).toHaveBeenCalledTimes(2);
});
