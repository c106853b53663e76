/*
 * Floods a client with spoiled values while it waits for answers, and checks that a command ends
 * with its own payload or an accepted error. Each round sends one command, emits 25 bad values on
 * both channels and then, in about three rounds of four, the true answer. Timers are faked and the
 * dice are seeded, so a failing run can be repeated exactly.
 */
import { afterEach, expect, it, vi } from 'vitest';
import { TimeoutError } from '@/core/errors';
import { TargetEnvelopeCodec } from '@/platform/hub-wire';
import { TargetCommandException } from '../../domain';
import { answerOf, ScriptedHub } from '../../testing/scripted-hub';
import { BleTargetHubClient } from './ble-target-hub-client';

afterEach(() => vi.useRealTimers());

/** Same numbers in every run. */
function dice(seed: number) {
  let state = seed;
  return (sides: number) => {
    // `Math.imul` keeps the product exact in 32 bits, and `>>> 0` makes the state unsigned. The
    // lowest eight bits are dropped below because they repeat soonest in such a generator.
    state = (Math.imul(state, 1_103_515_245) + 12_345) >>> 0;
    return (state >>> 8) % sides;
  };
}

it('ten thousand mutilated, repeated, reordered and foreign values answer no request wrongly and hold none up', async () => {
  vi.useFakeTimers();
  const roll = dice(13);
  const hub = new ScriptedHub();
  const client = new BleTargetHubClient(hub);
  const session = await client.connectAndHandshake();
  hub.target = () => undefined;

  const overheard: Uint8Array[] = [];
  const spoil = (value: Uint8Array): Uint8Array => {
    const changed = value.slice();
    for (let count = 1 + roll(3); count > 0; count -= 1) changed[roll(changed.length)] = roll(256);
    // One of five kinds: altered bytes, cut short, lengthened, pure noise, or a value of an
    // earlier round. In the first round nothing has been overheard, so the last kind falls back on
    // the altered bytes.
    return [
      () => changed,
      () => value.subarray(0, roll(value.length)),
      () => Uint8Array.of(...value, ...Array.from({ length: 1 + roll(600) }, () => roll(256))),
      () => Uint8Array.from({ length: roll(40) }, () => roll(256)),
      () => overheard[roll(overheard.length)] ?? changed,
    ][roll(5)]?.() as Uint8Array;
  };

  let hostile = 0;
  const outcomes = { answered: 0, silent: 0 };
  // At 25 values a round, 10,000 take 400 rounds.
  for (let round = 0; hostile < 10_000; round += 1) {
    hub.maximumWriteLength = 20 + roll(160);
    const answer = session.command(7, 3, { resultTimeoutMs: 100, resend: false }).then(
      ({ payload }) => payload,
      (error: unknown) => error,
    );
    await vi.advanceTimersByTimeAsync(1);
    const { transactionId } = hub.asked.at(-1) ?? { transactionId: 0 };
    // The round number is part of the payload, so an answer from another round shows up as
    // unequal: round 300 gives 44 and 1.
    const payload = Uint8Array.of(0, round % 256, round >> 8, 77);
    const frame = hub.frames.at(-1);
    if (!frame) throw new Error('Nothing was asked.');
    const body = answerOf(frame, payload);
    const values = TargetEnvelopeCodec.encode(body, 'rawResult', transactionId, hub.maximumWriteLength);
    for (let count = 0; count < 25; count += 1) {
      const value = spoil(values[roll(values.length)] ?? payload);
      hub.resultNotifications.emit(value);
      hub.eventNotifications.emit(value);
      hostile += 1;
    }
    const honest = roll(4) > 0;
    if (honest) for (const value of values) hub.resultNotifications.emit(value);
    overheard.push(...values);

    // Together with the 1 ms above, this passes the command's limit of 100 ms, so an unanswered
    // round ends too.
    await vi.advanceTimersByTimeAsync(100);
    const result = await answer;
    if (result instanceof TimeoutError || result instanceof TargetCommandException) outcomes.silent += 1;
    else {
      expect(result).toEqual(payload);
      outcomes.answered += 1;
    }
    // An error is accepted only when the true answer was withheld; after an honest one the command
    // must succeed in spite of the noise before it.
    if (honest) expect(result).toEqual(payload);
  }
  expect(outcomes.answered).toBeGreaterThan(200);
  expect(outcomes.silent).toBeGreaterThan(20);
  expect(session.open).toBe(true);
});
