const rate = 48_000;

/** Samples between -1 and 1, at 48 kHz. */
export type Sound = Float64Array;

export function silence(ms: number): Sound {
  return new Float64Array(Math.round((ms * rate) / 1000));
}

/** The same noise at every run. */
function noise(seed: number): () => number {
  let state = seed;
  return () => {
    state = (Math.imul(state, 1_664_525) + 1_013_904_223) >>> 0;
    return state / 2 ** 31 - 1;
  };
}

function make(ms: number, sample: (seconds: number) => number): Sound {
  return silence(ms).map((_, at) => sample(at / rate));
}

const fading = (seconds: number, halfLife: number) => 2 ** (-seconds / halfLife);
const wave = (hertz: number, seconds: number) => Math.sin(2 * Math.PI * hertz * seconds);

/** Lets high tones through only as far as `share` says: 1 all of them, 0 none. */
function dulled(sound: Sound, share: number): Sound {
  let last = 0;
  return sound.map((sample) => {
    last += share * (sample - last);
    return last;
  });
}

export function scaled(sound: Sound, level: number): Sound {
  const loudest = sound.reduce((most, sample) => Math.max(most, Math.abs(sample)), 0);
  return sound.map((sample) => (sample / loudest) * level);
}

/** Each sound begins at its millisecond; what is too loud for a microphone is cut. */
export function mixed(ms: number, ...parts: readonly (readonly [atMs: number, sound: Sound])[]): Sound {
  const all = silence(ms);
  for (const [atMs, sound] of parts) {
    const from = Math.round((atMs * rate) / 1000);
    for (let at = 0; at < sound.length && from + at < all.length; at++) {
      all[from + at] = (all[from + at] as number) + (sound[at] as number);
    }
  }
  return all.map((sample) => Math.min(Math.max(sample, -1), 1));
}

/** A crack and the dull push of air behind it. Far away the crack is duller and the room longer. */
export function shot(metres: number, seed = 1): Sound {
  const hiss = noise(seed);
  const raw = make(250, (t) => hiss() * fading(t, 0.0025) + 0.5 * wave(140, t) * fading(t, 0.012));
  const room = noise(seed + 1);
  const answer = make(250, (t) => 0.12 * room() * fading(t, 0.03));
  const whole = raw.map((sample, at) => sample + (answer[at] as number));
  return scaled(dulled(whole, metres > 5 ? 0.6 : 0.9), Math.min(1, 2 / metres));
}

/** The shot again from the walls, each time later and weaker. */
export function echoes(metres: number): Sound {
  const heard = shot(metres);
  const back = (level: number) => dulled(heard, 0.5).map((sample) => sample * level);
  return mixed(700, [0, heard], [45, back(0.5)], [110, back(0.3)], [190, back(0.18)]);
}

/** Syllables of a voice, four a second. Its higher tones are ever weaker, as the throat makes them. */
export function speech(ms: number, level: number): Sound {
  const air = noise(7);
  const breath = dulled(make(ms, air), 0.3);
  const voice = make(ms, (t) => {
    const pitch = 130 + 5 * wave(0.7, t);
    const tones = [1, 2, 3, 4, 5, 6, 8, 12].reduce((sum, n) => sum + wave(pitch * n, t) / n ** 1.7, 0);
    return tones * Math.max(0, wave(4, t)) ** 0.6;
  });
  return scaled(
    voice.map((sample, at) => sample + 0.3 * (breath[at] as number)),
    level,
  );
}

/** Chords with a bass drum and a snare, 120 beats a minute. */
export function music(ms: number, level: number): Sound {
  const snare = noise(9);
  const band = make(ms, (t) => {
    const beat = t % 0.5;
    const chord = [220, 277, 330, 440].reduce((sum, tone) => sum + wave(tone, t), 0) / 4;
    const drum = wave(60, beat) * fading(beat, 0.05);
    const rim = t % 1 >= 0.5 ? snare() * fading(beat, 0.03) : 0;
    return 0.5 * chord + 0.8 * drum + 0.4 * rim;
  });
  return scaled(band, level);
}

/** A heavy door falls shut. */
export function door(level: number): Sound {
  const wood = noise(11);
  const slam = make(400, (t) => wave(70, t) * fading(t, 0.06) + 0.3 * wood() * fading(t, 0.02));
  return scaled(dulled(slam, 0.08), level);
}

export function clap(level: number): Sound {
  const hands = noise(13);
  return scaled(
    make(120, (t) => hands() * fading(t, 0.008) * wave(1500, t)),
    level,
  );
}

/** Of a lamp or a transformer. */
export function hum(ms: number, level: number): Sound {
  return scaled(
    make(ms, (t) => wave(50, t) + 0.4 * wave(150, t) + 0.2 * wave(250, t)),
    level,
  );
}

/** Air and far voices: what a hall sounds like while nothing happens. */
export function room(ms: number, level: number): Sound {
  const air = noise(17);
  return scaled(dulled(make(ms, air), 0.3), level);
}

export function pcm16(sound: Sound): Uint8Array {
  return new Uint8Array(Int16Array.from(sound, (sample) => Math.max(-32768, Math.min(32767, sample * 32768))).buffer);
}
