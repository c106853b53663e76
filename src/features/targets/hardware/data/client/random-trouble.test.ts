/*
 * Plays random evenings: a console keeps asking a simulated hub for lights while troubles strike
 * at random moments. `useHub` runs beside the loop that makes the trouble, and both share the fake
 * clock, which only the test moves. Afterwards the troubles end, and the client must have
 * collected enough right answers, be able to connect again and let go of the link. A seed fixes
 * the draws, so an evening can be played again.
 */
import { SeedRandom } from '@sim/server/seed/random';
import { expect, it, vi } from 'vitest';
import { sleep } from '@/core/async';
import { BlePairingReconnectRequiredException, BlePairingRecoveryRequiredException } from '@/core/bluetooth/pairing';
import { FormatError, StateError, TimeoutError } from '@/core/errors';
import { withFakeTime } from '@/features/devices/testing/fake-time';
import { oneOf, seedsToPlay } from '@/features/range/testing/random-play';
import { weathers } from '@/platform/sim/weather';
import type { TargetHubSession } from '../../data/client/hub-session';
import { TargetCommandException, TargetHubException, TargetLighting } from '../../domain';
import { outcome } from '../../testing/connected-hub';
import { endTroubles, hubTroubles } from '../../testing/hub-troubles';
import { SimulatedHub } from '../../testing/simulated-hub';

withFakeTime();

const troubles: typeof hubTroubles = {
  ...hubTroubles,
  'the phone forgets its pairing': ({ hub }) => Object.assign(hub.radio.bonds, { phone: false, device: false }),
  'the console hangs up': ({ client }) => void client.disconnect(),
  'the console connects anew': ({ client }) => void client.connectAndHandshake().catch(() => undefined),
};

/**
 * Failures that a console has to live with. Anything else, a wrong light included, ends the
 * evening as an error.
 */
const knownFailures = [
  TargetHubException,
  TimeoutError,
  StateError,
  BlePairingReconnectRequiredException,
  BlePairingRecoveryRequiredException,
];

/** What a console does over and over: it keeps a session and asks. */
async function useHub(range: SimulatedHub, random: SeedRandom, until: () => boolean): Promise<number> {
  let answers = 0;
  while (!until()) {
    try {
      const session = range.client.session ?? (await range.client.connectAndHandshake());
      range.client.acceptCurrentCandidate();
      await Promise.all([0, 1, 2].map(() => askForLight(session, random)));
      // Counted only when all three answers were right.
      answers += 3;
      await sleep(100);
    } catch (error) {
      if (!knownFailures.some((known) => error instanceof known)) throw error;
      // A failed command speaks against the target, so the session is kept. After other failures
      // the console hangs up, and the next round begins with a handshake.
      if (!(error instanceof TargetCommandException)) await range.client.disconnect();
      await sleep(500);
    }
  }
  return answers;
}

/** The light comes back in the answer, so an answer to another question shows. */
async function askForLight(session: TargetHubSession, random: SeedRandom): Promise<void> {
  const part = () => random.between(0, 255);
  const light = new TargetLighting({ front: part(), red: part(), green: part(), blue: part() });
  expect(await session.targets.setLighting(random.between(1, 5), light)).toEqual(light);
}

it.each(seedsToPlay({ usual: 6 }))(
  'evening %i: whatever happens, answers are right and the hub is reached again',
  async (seed) => {
    const random = new SeedRandom(seed);
    const range = new SimulatedHub(undefined, weathers.ordinary);
    const errors: unknown[] = [];
    range.client.errors.listen((error) => errors.push(error));
    let over = false;
    // Has its own random source, because the number of its draws depends on how the requests fare,
    // and the choice of troubles must not shift with that. An error becomes the result, which then
    // fails the comparison below.
    const evening = useHub(range, new SeedRandom(seed), () => over).catch((error: unknown) => error);
    const log: string[] = [];
    for (let event = 0; event < 60; event += 1) {
      await vi.advanceTimersByTimeAsync(random.between(0, 6000));
      const name = oneOf(random, Object.keys(troubles));
      log.push(name);
      troubles[name]?.(range, random);
    }
    endTroubles(range);
    over = true;
    // Answers count in threes, so more than 20 means at least seven full rounds.
    expect(await outcome(evening, 120_000), log.join(', ')).toBeGreaterThan(20);

    expect(await outcome(range.client.disconnect())).toBeUndefined();
    await vi.advanceTimersByTimeAsync(20_000);
    const session = await outcome(range.client.connectAndHandshake());
    // Also fails if the handshake ended in an error, since that is not the client's session.
    expect(session, log.join(', ')).toBe(range.client.session);
    // Unreadable values are to be expected in such an evening; other reported errors are not.
    expect(errors.filter((error) => !(error instanceof FormatError))).toEqual([]);
    await outcome(range.end());
    expect(range.hub.radio.connected).toBe(false);
  },
);
