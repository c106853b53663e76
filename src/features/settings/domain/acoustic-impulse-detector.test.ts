/*
 * Feeds synthetic sounds to the detector in chunks and compares the times at which it reports
 * shots with those at which they were mixed in. The clock follows from the bytes already fed, so
 * no test waits and the speed of the machine has no influence. One table holds what must be heard,
 * the other what must not.
 */
import { expect, it } from 'vitest';
import { clap, door, echoes, hum, mixed, music, pcm16, room, type Sound, shot, speech } from '../testing/range-sounds';
import { RangeAcousticImpulseDetector } from './acoustic-impulse-detector';

/** In a hall that is never quite silent. */
const hall = (ms: number, ...parts: readonly (readonly [number, Sound])[]) => mixed(ms, [0, room(ms, 0.01)], ...parts);

/** The milliseconds at which it heard a shot. The chunks are cut without regard to samples, as a radio would. */
function heardIn(sound: Sound, chunkBytes = 1920, loudspeakerMs = 0): readonly number[] {
  let now = 0;
  const detector = new RangeAcousticImpulseDetector(() => now);
  const bytes = pcm16(sound);
  const heard: number[] = [];
  for (let from = 0; from < bytes.length; from += chunkBytes) {
    // Two bytes a sample at 48 kHz make 96 bytes a millisecond. A chunk of 1920 bytes is 20 ms, so
    // the one from byte 48,000 is stamped 500.
    now = from / 96;
    if (detector.add(bytes.subarray(from, from + chunkBytes)) === 0) continue;
    heard.push(Math.round(now));
    detector.suppressFor(loudspeakerMs);
  }
  return heard;
}

const series = [500, 900, 1300, 1700].map((at, seed) => [at, shot(3, seed + 1)] as const);

it.each<[string, Sound, readonly number[]]>([
  ['a shot beside the tablet', hall(1000, [500, shot(1)]), [500]],
  ['a shot at eight metres', hall(1000, [500, shot(8)]), [500]],
  ['a shot, not its echoes', hall(2000, [500, echoes(3)]), [500]],
  ['two guns at once as one', hall(1000, [500, shot(2)], [503, shot(4, 5)]), [500]],
  ['one shot after another', hall(2500, ...series), [500, 900, 1300, 1700]],
  ['shots while people talk', hall(2500, [0, speech(2500, 0.2)], ...series), [500, 900, 1300, 1700]],
  ['shots over music', hall(2500, [0, music(2500, 0.1)], ...series), [500, 900, 1300, 1700]],
])('hears %s', (_, sound, expected) => {
  expect(heardIn(sound)).toEqual(expected);
});

it.each<[string, Sound]>([
  ['people who talk beside the tablet', hall(5000, [0, speech(5000, 0.3)])],
  ['music', hall(5000, [0, music(5000, 0.1)])],
  ['a door', hall(1000, [500, door(0.6)])],
  ['a clap across the room', hall(1000, [500, clap(0.1)])],
  ['a lamp that hums', hall(3000, [0, hum(3000, 0.6)])],
])('%s are no shots', (_, sound) => {
  expect(heardIn(sound)).toEqual([]);
});

it('loses nothing where a chunk ends in the middle of a sample', () => {
  expect(heardIn(hall(1000, [500, shot(2)]), 1919)).toHaveLength(1);
});

it.each([20, 150, 300, 400])('does not hear the answer of a loudspeaker that is %i ms late', (ms) => {
  // At 400 ms the answer begins at 920. The deafness of 340 ms after the shot would end at 840;
  // the delay given to `suppressFor` moves that to 1240.
  expect(heardIn(hall(2500, [500, shot(2)], [520 + ms, shot(1)]), 1920, ms)).toEqual([500]);
});
