import { afterEach, beforeEach, expect, it, vi } from 'vitest';
import { BlePairingReconnectRequiredException, BlePairingRecoveryRequiredException } from '@/core/bluetooth/pairing';
import { FormatError, StateError, TimeoutError } from '@/core/errors';
import { TargetCommandException, TargetHubException, type TargetHubSession, TargetLighting } from '../../domain';
import { outcome } from '../../testing/connected-hub';
import { SimulatedHub } from '../../testing/simulated-hub';

beforeEach(() => {
  vi.useFakeTimers();
});
afterEach(() => {
  vi.useRealTimers();
});

/** Same numbers for the same seed. */
function dice(seed: number) {
  let state = seed;
  return (sides: number) => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return (state >>> 8) % sides;
  };
}

type Trouble = (range: SimulatedHub, roll: (sides: number) => number) => unknown;

const troubles: Readonly<Record<string, Trouble>> = {
  'an answer is lost': ({ hub }, roll) => Object.assign(hub.channel, { loseResults: 1 + roll(3) }),
  'an answer is spoilt': ({ hub }, roll) => Object.assign(hub.channel, { spoilResults: 1 + roll(3) }),
  'a write is lost': ({ hub }) => Object.assign(hub.radio.faults, { loseWrites: 1 }),
  'a write is not confirmed': ({ hub }) => Object.assign(hub.radio.faults, { loseAnswers: 1 }),
  'the radio is slow': ({ hub }, roll) => {
    hub.radio.faults.answerDelayMs = roll(2000);
    setTimeout(() => Object.assign(hub.radio.faults, { answerDelayMs: 0 }), roll(10_000));
  },
  'the link breaks': ({ hub }) => hub.radio.dropLink(),
  'the hub restarts': ({ hub }) => hub.restart(),
  'the hub goes out of reach': ({ hub }, roll) => {
    hub.radio.moveInRange(false);
    setTimeout(() => hub.radio.moveInRange(true), roll(20_000));
  },
  'a target is switched off and on': (range, roll) => {
    const target = range.target(1 + roll(5));
    target.switchPower(false);
    setTimeout(() => target.switchPower(true), roll(5000));
  },
  'the phone forgets its pairing': ({ hub }) => Object.assign(hub.radio.bonds, { phone: false, device: false }),
  'the console hangs up': ({ client }) => void client.disconnect(),
  'the console connects anew': ({ client }) => void client.connectAndHandshake().catch(() => undefined),
};

const knownFailures = [
  TargetHubException,
  TimeoutError,
  StateError,
  BlePairingReconnectRequiredException,
  BlePairingRecoveryRequiredException,
];

function isKnownFailure(error: unknown): boolean {
  return knownFailures.some((known) => error instanceof known);
}

/** What a console does over and over: it keeps a session and asks. */
async function useHub(range: SimulatedHub, roll: (sides: number) => number, until: () => boolean): Promise<number> {
  let answers = 0;
  while (!until()) {
    try {
      const session = range.client.session ?? (await range.client.connectAndHandshake());
      range.client.acceptCurrentCandidate();
      await Promise.all([0, 1, 2].map(() => askForLight(session, roll)));
      answers += 3;
    } catch (error) {
      if (!isKnownFailure(error)) throw error;
      if (!(error instanceof TargetCommandException)) await range.client.disconnect();
      await new Promise((resolve) => setTimeout(resolve, 500));
    }
  }
  return answers;
}

/** The light comes back in the answer, so an answer to another question shows. */
async function askForLight(session: TargetHubSession, roll: (sides: number) => number): Promise<void> {
  const light = new TargetLighting({ front: roll(256), red: roll(256), green: roll(256), blue: roll(256) });
  expect(await session.targets.setLighting(1 + roll(5), light)).toEqual(light);
}

it.each([1, 2, 3, 4, 5, 6])(
  'evening %i: whatever happens, answers are right and the hub is reached again',
  async (seed) => {
    const roll = dice(seed);
    const range = new SimulatedHub();
    const errors: unknown[] = [];
    range.client.errors.listen((error) => errors.push(error));
    let over = false;
    const evening = useHub(range, roll, () => over).catch((error: unknown) => error);
    const log: string[] = [];
    for (let event = 0; event < 60; event += 1) {
      await vi.advanceTimersByTimeAsync(roll(6000));
      const name = Object.keys(troubles)[roll(Object.keys(troubles).length)] ?? '';
      log.push(name);
      troubles[name]?.(range, roll);
    }
    Object.assign(range.hub.radio.faults, { answerDelayMs: 0, loseWrites: 0, loseAnswers: 0 });
    Object.assign(range.hub.channel, { loseResults: 0, spoilResults: 0 });
    over = true;
    expect(await outcome(evening, 120_000), log.join(', ')).toBeGreaterThan(50);

    expect(await outcome(range.client.disconnect())).toBeUndefined();
    await vi.advanceTimersByTimeAsync(20_000);
    const session = await outcome(range.client.connectAndHandshake(), 60_000);
    expect(session, log.join(', ')).toBe(range.client.session);
    expect(errors.filter((error) => !(error instanceof FormatError))).toEqual([]);
    await outcome(range.end());
    expect(range.hub.radio.connected).toBe(false);
  },
);
