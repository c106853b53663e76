// Makes public/audio/shot.wav: a sharp crack over a short, dull thump. Run it again after changing the sound.
import { writeFileSync } from 'node:fs';

const rate = 48_000;
const seconds = 0.28;
const loudest = 0.89;

/** The same noise at every run. */
function noiseSource(seed) {
  let state = seed;
  return () => {
    // Keeps the state within 32 bits without a sign, so the result lies from -1 up to just below
    // 1: a state of 2 ** 31 gives 0.
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 31 - 1;
  };
}

/**
 * Halves with each half-life: with 0.006, a quarter is left after 0.012 seconds.
 */
const fading = (time, halfLife) => 2 ** (-time / halfLife);

function shot() {
  const noise = noiseSource(20_250_115);
  let dull = 0;
  return Float64Array.from({ length: rate * seconds }, (_, at) => {
    const time = at / rate;
    const hiss = noise();
    // Moves 12% of the way towards each new noise value, which smooths the hiss. It builds on the
    // sample before, so samples must be made in order.
    dull += 0.12 * (hiss - dull);
    const crack = hiss * fading(time, 0.006);
    const tail = dull * 1.6 * fading(time, 0.035);
    // The thump falls from 190 to 60 Hz.
    const thump = Math.sin(2 * Math.PI * (60 * time + 130 * 0.03 * (1 - Math.exp(-time / 0.03)))) * fading(time, 0.03);
    // Brings the last 20 ms down to zero in a straight line, so that the sound does not end in a
    // click.
    const ending = Math.min(1, (seconds - time) / 0.02);
    return Math.tanh(1.4 * (crack + tail + 0.8 * thump)) * ending;
  });
}

function wav(samples) {
  const peak = samples.reduce((most, sample) => Math.max(most, Math.abs(sample)), 0);
  const file = Buffer.alloc(44 + samples.length * 2);
  file.write('RIFF', 0);
  file.writeUInt32LE(file.length - 8, 4);
  file.write('WAVEfmt ', 8);
  file.writeUInt32LE(16, 16);
  file.writeUInt16LE(1, 20); // PCM
  file.writeUInt16LE(1, 22); // one channel
  file.writeUInt32LE(rate, 24);
  file.writeUInt32LE(rate * 2, 28);
  file.writeUInt16LE(2, 32);
  file.writeUInt16LE(16, 34);
  file.write('data', 36);
  file.writeUInt32LE(samples.length * 2, 40);
  samples.forEach((sample, at) => {
    // Scales the loudest sample to 0.89 of the 16-bit range, about 29,163.
    file.writeInt16LE(Math.round((sample / peak) * loudest * 32_767), 44 + at * 2);
  });
  return file;
}

writeFileSync(new URL('../public/audio/shot.wav', import.meta.url), wav(shot()));
