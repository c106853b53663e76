/*
 * Runs the BLE hub client against a hub scripted in memory, under fake time, from the handshake to
 * the disposal of the client. Each test bends one part of the script (`info`, `helloOk`, `hello`,
 * `target`, `say`), moves the clock, and then compares what the caller received with what reached
 * the hub. Envelopes that arrive at the hub are read from `hub.asked`, where the greeting comes
 * first, and target frames from `hub.frames`. Failures that belong to no caller gather in
 * `errors`. Hub, client and list are built anew before each test, so epochs, transaction ids and
 * frame numbers start over.
 */
import { afterEach, beforeEach, describe, expect, it, vi } from 'vitest';
import { TimeoutError } from '@/core/errors';
import { TargetRawResult } from '@/platform/hub-wire';
import { TargetHubSessionEndedException } from '../../domain';
import { answerOf, eventValues, ScriptedHub } from '../../testing/scripted-hub';
import { BleTargetHubClient } from './ble-target-hub-client';

let hub: ScriptedHub;
let client: BleTargetHubClient;
let errors: unknown[];

beforeEach(() => {
  vi.useFakeTimers();
  hub = new ScriptedHub();
  client = new BleTargetHubClient(hub);
  errors = [];
  client.errors.listen((error) => errors.push(error));
});
afterEach(() => vi.useRealTimers());

/**
 * Turns both outcomes into text. The result does not reject, so a request can be left open while
 * the clock moves, without an unhandled rejection.
 */
const status = (answer: Promise<unknown>) =>
  answer.then(
    () => 'done',
    (error: Error) => error.message,
  );

describe('the handshake with a hub', () => {
  it('gives a session that says what the hub offers', async () => {
    const session = await client.connectAndHandshake();
    expect(session).toMatchObject({ epoch: 1, peripheral: { remoteId: 'hub' }, firmwareRevision: '1.2.0', open: true });
    expect([session.offers(0x40), session.offers(0x100000)]).toEqual([true, false]);
    expect(client.session).toBe(session);
  });

  // The changes are functions because the table is built before `beforeEach` has made a hub; each
  // one looks up `hub` only when its test runs.
  it.each([
    ['Unsupported Target Hub INFO version', () => Object.assign(hub.info, { protocolRevision: 9 })],
    [
      'Target Hub does not provide mandatory BLE v1 capabilities',
      () => Object.assign(hub.info, { capabilities: 0x17 }),
    ],
    ['Invalid HELLO_OK length', () => Object.assign(hub, { hello: () => new Uint8Array(15) })],
    ['HELLO_OK does not match INFO', () => Object.assign(hub, { helloOk: { ...hub.helloOk, bootId: 8 } })],
    ['HELLO_OK does not match INFO', () => Object.assign(hub, { helloOk: { ...hub.helloOk, sessionWord: 0 } })],
    ['HELLO_OK does not match INFO', () => Object.assign(hub, { helloOk: { ...hub.helloOk, buildNumber: 13 } })],
    ['HELLO_OK does not match INFO', () => Object.assign(hub, { helloOk: { ...hub.helloOk, limit: 19 } })],
    ['HELLO_OK does not match INFO', () => Object.assign(hub, { helloOk: { ...hub.helloOk, sessionFlags: 0x0f } })],
    ['HELLO timed out', () => Object.assign(hub, { hello: () => undefined })],
  ])('is refused with "%s"', async (message, spoil) => {
    spoil();
    const refusal = status(client.connectAndHandshake());
    // The row with a silent hub fails only by the passing of time, so the clock moves for all
    // rows.
    await vi.advanceTimersByTimeAsync(4000);
    expect(await refusal).toBe(message);
    expect(client.session).toBeUndefined();
  });

  it('ends when the link is lost, or the next one begins', async () => {
    // With no answer to the greeting, the handshake hangs until something else ends it.
    hub.hello = () => undefined;
    const lost = status(client.connectAndHandshake());
    await vi.advanceTimersByTimeAsync(100);
    hub.disconnections.emit();
    expect(await lost).toBe('Target Hub disconnected');

    const replaced = status(client.connectAndHandshake());
    await vi.advanceTimersByTimeAsync(100);
    // The usual answer was overwritten above, so a new scripted hub lends its own. The handshake
    // that still hangs must fail by being replaced, and its end must not close the session that
    // follows it.
    hub.hello = new ScriptedHub().hello;
    const session = await client.connectAndHandshake();
    expect(await replaced).toBe('Starting a new session');
    expect([session.open, client.session === session]).toEqual([true, true]);
  });
});

describe('the events of a hub', () => {
  const heardCodes = () => {
    const codes: number[] = [];
    // Puts epoch and code into one number: 116 is code 16 heard in epoch 1.
    client.events.listen(({ code, sessionEpoch }) => codes.push(sessionEpoch * 100 + code));
    return codes;
  };

  it('come after the session stands, the last one of before first', async () => {
    const codes = heardCodes();
    // What the hub shows as its last event is read in the handshake and delivered first, as 116.
    // Code 99, told before the client connects, must not turn up at all.
    hub.lastEvent = eventValues(1, 16)[0] ?? hub.lastEvent;
    hub.tell(2, 99);
    const answer = hub.hello;
    hub.hello = () => {
      hub.tell(3, 17);
      hub.tell(4, 18);
      // Events that arrive during the greeting are held back: a listener must not hear of an epoch
      // whose session does not stand yet.
      expect(codes).toEqual([]);
      return answer();
    };
    await client.connectAndHandshake();
    hub.tell(5, 20);
    expect(codes).toEqual([116, 117, 118, 120]);
  });

  it('are not torn apart by what the hub showed before', async () => {
    const codes = heardCodes();
    // The event is too long for one value. Its first piece arrives during the greeting and the
    // others after it, so the client has to carry the half-read event across the handshake.
    const [first, ...rest] = eventValues(9, 21, new Uint8Array(44), 20);
    const answer = hub.hello;
    // The hub shows only the end piece of another event. Alone it gives no event, and it must not
    // disturb the pieces of the one under way: a single 121 is heard and no error reported.
    hub.lastEvent = eventValues(1, 21, new Uint8Array(44), 20).at(-1) ?? hub.lastEvent;
    hub.hello = () => {
      if (first) hub.eventNotifications.emit(first);
      return answer();
    };
    await client.connectAndHandshake();
    for (const value of rest) hub.eventNotifications.emit(value);
    expect([codes, errors]).toEqual([[121], []]);
  });

  it('of an earlier session are not heard', async () => {
    const codes = heardCodes();
    await client.connectAndHandshake();
    await client.disconnect();
    hub.tell(1, 16);
    await client.connectAndHandshake();
    hub.tell(2, 17);
    // 317 is code 17 in epoch 3: a disconnect and a new handshake together move the epoch on by
    // two, from 1. Code 16, told between the sessions, is missing.
    expect(codes).toEqual([317]);
  });

  it('are not kept without end while the hub does not answer the greeting', async () => {
    const codes = heardCodes();
    const answer = hub.hello;
    hub.hello = () => {
      // One event more than the 8192 that are kept. The overflow is reported once through
      // `errors`, and the handshake still succeeds.
      for (let id = 1; id <= 8193; id += 1) hub.tell(id, 16);
      return answer();
    };
    await client.connectAndHandshake();
    expect(codes).toHaveLength(8192);
    expect(errors.map(String)).toEqual(['TargetHubException: Too many Target Hub events arrived during HELLO']);
  });
});

describe('a request', () => {
  it('waits for its turn, and a failed one holds nobody up', async () => {
    const session = await client.connectAndHandshake();
    // The first byte of a reply is the target's status: command 3 gets no reply, 16 is refused
    // with status 5, and the others are accepted with 0.
    hub.target = ({ command }) => (command === 3 ? undefined : Uint8Array.of(command === 16 ? 5 : 0));
    const first = status(session.command(7, 3, { ttlMs: 500 }));
    const second = status(session.command(7, 16));
    const third = status(session.command(7, 17));
    // A ttl of 500 ms and the 1500 ms allowed for the hub's word make 2000 ms for each attempt. At
    // 1999 ms only the first frame is out; at 4000 ms the second attempt has failed too and the
    // queue moves on.
    await vi.advanceTimersByTimeAsync(1999);
    expect(hub.frames.map(({ command }) => command)).toEqual([3]);
    await vi.advanceTimersByTimeAsync(2001);
    expect(await Promise.all([first, second, third])).toEqual([
      'Target Hub не ответил вовремя',
      'Target 7 rejected command 0x10 with status 5',
      'done',
    ]);
    // The number is taken when `command` is called, not when the frame leaves, and a repetition
    // carries the same frame. So command 3 shows number 1 twice, and 16 and 17 follow with 2 and
    // 3.
    expect(hub.frames.map(({ command, sequence }) => [command, sequence])).toEqual([
      [3, 1],
      [3, 1],
      [16, 2],
      [17, 3],
    ]);
  });

  it('is repeated word for word, and a late answer to either serves', async () => {
    const session = await client.connectAndHandshake();
    hub.target = () => undefined;
    const answer = session.command(7, 3);
    // Without a ttl an attempt lasts 3500 ms, so the repetition has just left.
    await vi.advanceTimersByTimeAsync(3600);
    // The skipped entry is the greeting. Both requests share one transaction id, which is why an
    // answer to the first still fits.
    const [, first, second] = hub.asked;
    expect(second).toEqual(first);
    const [frame] = hub.frames;
    if (first && frame) hub.say('rawResult', first.transactionId, answerOf(frame, Uint8Array.of(0, 42)));
    expect((await answer).payload).toEqual(Uint8Array.of(0, 42));
  });

  it('to a target is numbered on from session to session, so that no late answer fits another question', async () => {
    for (let asked = 0; asked < 257; asked += 1) {
      if (asked % 100 === 0) await client.connectAndHandshake();
      await client.session?.command(7, 3);
    }
    const sequences = hub.frames.map(({ sequence }) => sequence);
    // The numbers run through the handshakes before requests 0, 100 and 200. After 255 comes 0, as
    // the number is one byte, and the 257th request has 1 again.
    expect(sequences).toEqual([...Array.from({ length: 255 }, (_, index) => index + 1), 0, 1]);
  });

  it('is not repeated where the first one may have restarted the target', async () => {
    const session = await client.connectAndHandshake();
    hub.target = () => undefined;
    // The expectation is attached before the clock moves, so the rejection finds a handler.
    const answer = expect(session.command(7, 48, { resend: false })).rejects.toBeInstanceOf(TimeoutError);
    await vi.advanceTimersByTimeAsync(3500);
    await answer;
    expect(hub.frames).toHaveLength(1);
  });

  it('fails at once when the link is lost, and so does all that waits behind it', async () => {
    const session = await client.connectAndHandshake();
    hub.target = () => undefined;
    const ended = vi.fn();
    session.onEnded(ended);
    // One request is under way, two wait in the queue, and the last is a wait that would not end
    // by itself. Only the first has sent a frame when the link goes.
    const waiting = [
      session.command(7, 3),
      session.command(8, 3),
      session.fleet.rescan(),
      session.run(() => new Promise(() => {})),
    ].map((request) => expect(request).rejects.toBeInstanceOf(TargetHubSessionEndedException));
    await vi.advanceTimersByTimeAsync(10);
    hub.disconnections.emit();
    await Promise.all(waiting);
    expect([hub.frames.length, session.open, ended.mock.calls.length]).toEqual([1, false, 1]);

    await client.connectAndHandshake();
    // A session that has ended stays ended: its requests must not slip onto the link of the next
    // one.
    await expect(session.command(7, 3)).rejects.toBeInstanceOf(TargetHubSessionEndedException);
    expect(hub.frames).toHaveLength(1);
  });

  it('tells a target that is not there from one that refuses', async () => {
    const session = await client.connectAndHandshake();
    hub.target = ({ command }) => (command === 3 ? undefined : Uint8Array.of(9));
    const answer = status(session.command(7, 3));
    // Entry 0 is the greeting, so entry 1 is this request. The rejected promise makes `waitFor`
    // look again until it is there.
    const { transactionId } = await vi.waitFor(() => hub.asked[1] ?? Promise.reject());
    hub.say('rawResult', transactionId, TargetRawResult.encode({ gatewayStatus: 'timeout' }));
    expect(await answer).toBe('Target 7 command 0x3 failed: timeout');
    await expect(session.command(7, 28)).rejects.toMatchObject({ gatewayStatus: 'response', targetStatus: 9 });
    // `tryCommand` turns the same refusal, status 9, into nothing.
    expect(await session.tryCommand(7, 28, 500)).toBeUndefined();
  });

  it('does not take the answer of another target', async () => {
    const session = await client.connectAndHandshake();
    hub.target = () => undefined;
    const answer = status(session.command(7, 3));
    const { transactionId } = await vi.waitFor(() => hub.asked[1] ?? Promise.reject());
    const [frame] = hub.frames;
    // The reply has status 0 but comes from 8 instead of 7. Without the comparison with the
    // request it would pass as success.
    const response = frame?.reply(Uint8Array.of(0), 8);
    if (response) hub.say('rawResult', transactionId, TargetRawResult.encode({ gatewayStatus: 'response', response }));
    expect(await answer).toBe('Mismatched target response');
  });

  it('whose answer is damaged on the bus has failed at its target, not at the hub', async () => {
    const session = await client.connectAndHandshake();
    const say = hub.say.bind(hub);
    // Flips all bits of the last byte, from here on, so the greeting was still readable. Each
    // damaged answer waits 100 ms for a better one; after the repetition the request fails as
    // `ioError`, with nothing in `errors`.
    hub.say = (kind, id, body) => say(kind, id, body.with(-1, ~(body.at(-1) ?? 0)));
    const answer = expect(session.command(7, 3)).rejects.toMatchObject({ gatewayStatus: 'ioError' });
    await vi.advanceTimersByTimeAsync(1000);
    await answer;
    expect([hub.frames.length, errors]).toEqual([2, []]);
  });

  it('of a kind that the hub does not offer is not sent', async () => {
    hub.helloOk = { ...hub.helloOk, sessionFlags: 0x1f };
    const session = await client.connectAndHandshake();
    expect(await status(session.fleet.getHubFleetInfo())).toBe('Target Hub Fleet v2 is unsupported');
    // The length is checked before the offer, so this fails on its argument although the hub has
    // no fleet requests.
    await expect(session.fleetRequest(new Uint8Array(129))).rejects.toMatchObject({ argument: 'body.length' });
    await expect(session.command(7, 3, { ttlMs: 30_001 })).rejects.toMatchObject({ argument: 'ttlMs' });
    // Only the greeting has reached the hub.
    expect(hub.asked).toHaveLength(1);
  });
});

it('a client that was given up refuses and is silent', async () => {
  const session = await client.connectAndHandshake();
  hub.target = () => undefined;
  const waiting = status(session.command(7, 3));
  await vi.advanceTimersByTimeAsync(10);
  await client.dispose();
  // Disposing twice must do no harm.
  await client.dispose();
  expect(await waiting).toBe('Target Hub client disposed');
  expect(await status(client.connectAndHandshake())).toBe('Client is disposed');
});
