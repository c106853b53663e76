/*
 * Holds a set of named mishaps that a random test can pick from and inflict on a simulated hub,
 * its radio or one of its targets. The seeded random decides sizes and lengths. Some mishaps set a
 * fault and leave it to be used up or reset; others undo themselves by a timer. `endTroubles` puts
 * the hub's faults and its reach back to normal.
 */
import type { SeedRandom } from '@sim/server/seed/random';
import { oneOf } from '@/features/range/testing/random-play';
import type { SimulatedHub } from './simulated-hub';

/** Wherever it answers by now. */
const anyTarget = ({ hub }: SimulatedHub, random: SeedRandom) => oneOf(random, hub.bus.targets);

type Trouble = (range: SimulatedHub, random: SeedRandom) => unknown;

/** What happens between a console and its hub, in words for the log of a random test. */
export const hubTroubles: Readonly<Record<string, Trouble>> = {
  'an answer is lost': ({ hub }, random) => Object.assign(hub.channel, { loseResults: random.between(1, 3) }),
  'an answer is spoilt': ({ hub }, random) => Object.assign(hub.channel, { spoilResults: random.between(1, 3) }),
  'a write is lost': ({ hub }) => Object.assign(hub.radio.faults, { loseWrites: 1 }),
  'a write is not confirmed': ({ hub }) => Object.assign(hub.radio.faults, { loseAnswers: 1 }),
  'the radio is slow': ({ hub }, random) => {
    hub.radio.faults.answerDelayMs = random.between(0, 2000);
    // The delay of up to 2 s per answer is lifted within 10 s. Timers are not told apart, so an
    // earlier one also ends a delay set later.
    setTimeout(() => Object.assign(hub.radio.faults, { answerDelayMs: 0 }), random.between(0, 10_000));
  },
  'the link breaks': ({ hub }) => hub.radio.dropLink(),
  'the hub restarts': ({ hub }) => hub.restart(),
  'the hub goes out of reach': ({ hub }, random) => {
    hub.radio.moveInRange(false);
    setTimeout(() => hub.radio.moveInRange(true), random.between(0, 20_000));
  },
  'a target is switched off and on': (range, random) => {
    const target = anyTarget(range, random);
    target.switchPower(false);
    // The upper bound is drawn first, then the time: with 5000 the target is back within 5 s, with
    // 40,000 it may be gone for up to 40 s.
    setTimeout(() => target.switchPower(true), random.between(0, oneOf(random, [5000, 40_000])));
  },
  'a target is hit': (range, random) => anyTarget(range, random).drive.hit(),
};

/**
 * Clears faults at once but cancels no timer. A target that is switched off comes back by its own
 * timer, so a test has to let that time pass.
 */
export function endTroubles({ hub }: SimulatedHub): void {
  Object.assign(hub.radio.faults, { answerDelayMs: 0, loseWrites: 0, loseAnswers: 0 });
  Object.assign(hub.channel, { loseResults: 0, spoilResults: 0 });
  hub.radio.moveInRange(true);
}
