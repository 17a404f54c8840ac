// Creates the sounds in resources/chimes/ by adding up sine waves. Run this after changing one:
// npx node scripts/make-chimes.ts [id...]

import { writeFileSync } from "node:fs";
import { join } from "node:path";
import { CHIMES, type Chime } from "../shared/chimes.ts";

/**
 * Samples per second. All times in seconds are multiplied by this to get places in the sample
 * array.
 */
const RATE = 22_050;

/**
 * Describes how a note is formed, independent of its pitch and length. Sounds share these objects,
 * so a variation is made as a copy with some fields replaced.
 */
interface Voice {
  /** `ratio` is a multiple of the note's frequency. After `fade` seconds a third is left. */
  partials: [ratio: number, gain: number, fade: number][];
  /**
   * Seconds in which the note rises evenly from silence. It must be above 0, because the first
   * sample would otherwise be 0 / 0.
   */
  attack: number;
  /** How long the note continues after its end, in seconds. */
  release: number;
  /** Struck and plucked notes fade from the start, whatever their length. */
  struck?: boolean;
  /**
   * The largest change of pitch as a share of the frequency: 0.006 goes 0.6 % up and down.
   */
  vibrato?: number;
  /** The note slides from this multiple of its frequency to its own. */
  slide?: [from: number, seconds: number];
}

/**
 * A fade in seconds that is too slow to hear: after 10 seconds, 99 % is still left.
 */
const SUSTAINED = 1000;

/** Partials at whole multiples of the frequency, each weaker than the one before. */
function harmonics(
  count: number,
  gain: (index: number) => number,
  fade = SUSTAINED,
): Voice["partials"] {
  // Higher partials also fade sooner. With a fade of 0.75, the fourth has 0.75 / 4 ** 0.7, about
  // 0.28 seconds.
  return Array.from({ length: count }, (_, at) => [at + 1, gain(at + 1), fade / (at + 1) ** 0.7]);
}

/**
 * The upper ratios aren't whole numbers, which makes the sound metallic. The slowest partial has a
 * fade of 1 second, so under 2 % of it is left when the 4 seconds end.
 */
const bell: Voice = {
  partials: [
    [0.5, 0.25, 1],
    [1, 1, 0.7],
    [2, 0.45, 0.45],
    [2.76, 0.25, 0.3],
    [4.07, 0.12, 0.15],
    [5.4, 0.08, 0.08],
  ],
  attack: 0.003,
  release: 4,
  struck: true,
};

const wood: Voice = {
  partials: [
    [1, 1, 0.22],
    [3.98, 0.3, 0.06],
    [9.9, 0.1, 0.02],
  ],
  attack: 0.002,
  release: 1.2,
  struck: true,
};

const glass: Voice = {
  partials: [
    [1, 1, 0.5],
    [2.32, 0.3, 0.3],
    [4.25, 0.16, 0.15],
    [6.63, 0.06, 0.08],
  ],
  attack: 0.004,
  release: 2.5,
  struck: true,
};

const ping: Voice = {
  partials: [
    [1, 1, 0.32],
    [2, 0.08, 0.15],
  ],
  attack: 0.012,
  release: 2,
  struck: true,
};

/**
 * Its users add a slide from below, which turns the short tone into a drop.
 */
const drop: Voice = { partials: [[1, 1, 0.07]], attack: 0.004, release: 0.4, struck: true };

const breath: Voice = {
  partials: [
    [1, 1, SUSTAINED],
    [2, 0.18, SUSTAINED],
    [3, 0.06, SUSTAINED],
  ],
  attack: 0.5,
  release: 0.8,
};

/**
 * The first two partials are held back a little, so the upper ones stand out and the tone is
 * brighter.
 */
const brass: Voice = {
  partials: harmonics(12, (n) => (n < 3 ? 0.8 : 1) / n ** 0.9),
  attack: 0.045,
  release: 0.16,
  vibrato: 0.003,
  slide: [0.985, 0.06],
};

const horn: Voice = {
  partials: harmonics(8, (n) => 1 / n ** 1.4),
  attack: 0.12,
  release: 0.35,
  vibrato: 0.002,
  slide: [0.95, 0.16],
};

const strings: Voice = {
  partials: harmonics(10, (n) => 1 / n ** 1.2),
  attack: 0.35,
  release: 0.7,
  vibrato: 0.004,
};

/**
 * For quick notes. With the slow attack of the strings, a note would still be swelling when the
 * next one starts.
 */
const bowed: Voice = { ...strings, attack: 0.02, release: 0.09 };

const harp: Voice = {
  partials: harmonics(7, (n) => 1 / n ** 1.5, 0.75),
  attack: 0.004,
  release: 2.5,
  struck: true,
};

// The notes used here are strong around 700 and 1200 Hz, like an open "ah".
const choir: Voice = {
  partials: [
    [1, 0.7, SUSTAINED],
    [2, 0.8, SUSTAINED],
    [3, 1, SUSTAINED],
    [4, 0.5, SUSTAINED],
    [5, 0.45, SUSTAINED],
    [6, 0.15, SUSTAINED],
    [8, 0.06, SUSTAINED],
  ],
  attack: 0.6,
  release: 1,
  vibrato: 0.006,
};

/**
 * Even partials have a quarter of the usual strength, which gives a hollow tone close to a square
 * wave.
 */
const synth: Voice = {
  partials: harmonics(9, (n) => (n % 2 ? 1 / n : 0.25 / n), 0.5),
  attack: 0.006,
  release: 0.5,
  struck: true,
};

const siren: Voice = {
  partials: harmonics(9, (n) => 1 / n ** 0.7),
  attack: 0.02,
  release: 0.06,
  slide: [0.8, 0.1],
};

/**
 * The fast slide down from 2.2 times the pitch makes the thump: note 38 falls from about 160 Hz to
 * 73 Hz.
 */
const drum: Voice = {
  partials: [
    [1, 1, 0.16],
    [1.6, 0.4, 0.07],
    [2.3, 0.2, 0.03],
  ],
  attack: 0.002,
  release: 0.9,
  struck: true,
  slide: [2.2, 0.06],
};

/** Notes are MIDI numbers, times and lengths are beats. */
type Note = [beat: number, note: number, beats?: number, gain?: number];

/**
 * Collects one sound in memory. Notes and noises are added first, then the room, which only echoes
 * what is already there, and at the end wav() scales the sum. The gains within a sound therefore
 * only matter relative to each other.
 */
class Track {
  readonly samples: Float64Array;
  readonly #loops: boolean;
  /**
   * The state of the random numbers, which must never become 0. It starts the same for each track,
   * so a sound comes out the same in every run, and it goes on from one noise to the next.
   */
  #noise = 1;

  constructor({ seconds, kind }: Pick<Chime, "seconds" | "kind">) {
    this.samples = new Float64Array(Math.round(seconds * RATE));
    this.#loops = kind === "long";
  }

  play(voice: Voice, gain: number, beatSeconds: number, notes: Note[]): void {
    for (const [beat, note, beats = 1, noteGain = 1] of notes) {
      // Note 69 is 440 Hz and 12 notes are an octave, so 81 gives 880 Hz and 72 about 523 Hz.
      const frequency = 440 * 2 ** ((note - 69) / 12);
      this.#tone(voice, frequency, beat * beatSeconds, beats * beatSeconds, gain * noteGain);
    }
  }

  /**
   * Adds one note to the track, sample by sample. `start` and `held` are in seconds.
   */
  #tone(voice: Voice, frequency: number, start: number, held: number, gain: number): void {
    const { attack, release, struck, vibrato = 0, slide } = voice;
    // A struck note ignores how long it is held: a bell always takes 4 seconds. Brass held for 1
    // second takes 1.16.
    const seconds = struck ? release : held + release;
    // Frequencies above half the rate would come back as false lower tones. The limit is about
    // 9900 Hz, with some room for vibrato. Glass at note 96 (2093 Hz) keeps its partial at 4.25
    // but loses the one at 6.63.
    const partials = voice.partials.filter(([ratio]) => ratio * frequency < RATE * 0.45);
    const first = Math.round(start * RATE);
    let phase = 0;
    for (let at = 0; at < seconds * RATE; at++) {
      const time = at / RATE;
      // The vibrato swings 5.2 times a second and reaches its full depth after half a second, so a
      // note begins steady.
      let pitch = 1 + vibrato * Math.min(1, time * 2) * Math.sin(2 * Math.PI * 5.2 * time);
      // After slide[1] seconds, 5 % of the distance is left. A drum starts at 2.2 times its pitch
      // and is at 1.06 after 0.06 seconds.
      if (slide) pitch *= 1 + (slide[0] - 1) * Math.exp((-3 * time) / slide[1]);
      // The phase is summed up step by step because the pitch changes. Multiplying the current
      // pitch by the time would shift the whole wave with each change.
      phase += (2 * Math.PI * frequency * pitch) / RATE;

      let value = 0;
      for (const [ratio, loudness, fade] of partials) {
        value += loudness * Math.exp(-time / fade) * Math.sin(phase * ratio);
      }
      const swell = Math.min(1, time / attack);
      // Struck notes have mostly faded by themselves, so only their last 0.05 seconds are faded to
      // avoid a click. For others this stays above 1 while the note is held and falls to 0 during
      // the release.
      const left = struck ? (seconds - time) / 0.05 : (seconds - time) / release;
      this.#add(first + at, value * gain * swell * Math.min(1, left) ** 1.5);
    }
  }

  /** A short noise, for cymbals and sticks. */
  hiss(gain: number, beatSeconds: number, beats: number[], fade = 0.03): void {
    for (const beat of beats) {
      const first = Math.round(beat * beatSeconds * RATE);
      let last = 0;
      // After six fades, only about 0.25 % is left.
      for (let at = 0; at < fade * 6 * RATE; at++) {
        // The product stays far below 2 ** 53, so the remainder is exact.
        this.#noise = (this.#noise * 48271) % 2147483647;
        const white = this.#noise / 1073741823.5 - 1;
        // Taking the difference from the previous value weakens the low frequencies, so the noise
        // hisses instead of rumbling.
        this.#add(first + at, gain * (white - last) * Math.exp(-at / RATE / fade));
        last = white;
      }
    }
  }

  /** In a loop, notes that still sound at the end go on at the beginning. */
  #add(at: number, value: number): void {
    // Without a loop, whatever lies beyond the end is dropped. With a length of 1000, sample 1003
    // of a loop is added to sample 3.
    const { length } = this.samples;
    if (at < length) this.samples[at]! += value;
    else if (this.#loops) this.samples[at % length]! += value;
  }

  /**
   * Adds the echo of a room, with delays that feed back into themselves. A loop is calculated
   * twice, so that the echo is already there at its beginning.
   */
  room(wet: number, feedback = 0.6): void {
    const { samples } = this;
    // The delays read from this copy. Otherwise each would also repeat the echoes that the ones
    // before it have added.
    const dry = samples.slice();
    // The delays have no simple ratio to each other, so their echoes rarely coincide. `feedback`
    // must stay below 1, or the echo would grow instead of dying away.
    for (const delaySeconds of [0.0297, 0.0371, 0.0411, 0.0437]) {
      const line = new Float64Array(Math.round(delaySeconds * RATE));
      for (let at = 0; at < dry.length * (this.#loops ? 2 : 1); at++) {
        const place = at % line.length;
        // The line is a ring: this place was last written exactly one delay ago, and is read
        // before it is overwritten.
        const echo = line[place]!;
        line[place] = dry[at % dry.length]! + echo * feedback;
        // In a loop, the first round only fills the line. The echo is added in the second, so each
        // sample gets it once.
        if (!this.#loops || at >= dry.length) samples[at % dry.length]! += (echo * wet) / 4;
      }
    }
  }

  /** The sound as 16-bit mono. A `drive` above 1 makes it louder by compressing its loud parts. */
  wav(peak: number, drive = 1): Buffer {
    const { samples } = this;
    // The loudest sample becomes 1 before anything else is applied, so the track must contain some
    // sound.
    const loudest = samples.reduce((most, value) => Math.max(most, Math.abs(value)), 0);
    // A loop isn't faded, because its end has to run into its beginning without a gap.
    const fadeSamples = this.#loops ? 0 : 0.06 * RATE;
    const bytes = Buffer.alloc(44 + samples.length * 2);
    bytes.write("RIFF", 0);
    // This size leaves out the first 8 bytes, which are the name and the size itself.
    bytes.writeUInt32LE(bytes.length - 8, 4);
    bytes.write("WAVEfmt ", 8);
    bytes.writeUInt32LE(16, 16);
    bytes.writeUInt16LE(1, 20);
    bytes.writeUInt16LE(1, 22);
    bytes.writeUInt32LE(RATE, 24);
    bytes.writeUInt32LE(RATE * 2, 28);
    bytes.writeUInt16LE(2, 32);
    bytes.writeUInt16LE(16, 34);
    bytes.write("data", 36);
    bytes.writeUInt32LE(samples.length * 2, 40);
    samples.forEach((value, at) => {
      // The loudest sample stays at 1 whatever the drive. One at half its level becomes 0.61 with
      // a drive of 1 and 0.86 with 2.5.
      const pressed = Math.tanh((value / loudest) * drive) / Math.tanh(drive);
      const fade = fadeSamples ? Math.min(1, (samples.length - 1 - at) / fadeSamples) : 1;
      // `peak` must not exceed 1, because writeInt16LE throws on values that don't fit into 16
      // bits.
      bytes.writeInt16LE(Math.round(pressed * fade * peak * 32767), 44 + at * 2);
    });
    return bytes;
  }
}

/** Repeats the notes after every `every` beats. */
function repeat(times: number, every: number, notes: Note[]): Note[] {
  // Only the beat is moved: with 4 times every 4 beats, a note at 1.5 also comes at 5.5, 9.5 and
  // 13.5.
  return Array.from({ length: times }, (_, turn) =>
    notes.map(([beat, ...rest]): Note => [beat + turn * every, ...rest]),
  ).flat();
}

function chord(beat: number, beats: number, notes: number[]): Note[] {
  return notes.map((note) => [beat, note, beats]);
}

/** One function for each sound. In loops, a whole number of beats fits into the length. */
const SOUNDS: Record<string, (track: Track) => void> = {
  bell(track) {
    track.play(bell, 1, 1, [
      [0, 76],
      [0.42, 72, 1, 0.9],
    ]);
    track.room(0.5, 0.7);
  },
  ding: (track) => track.play(bell, 1, 1, [[0, 81]]),
  trio: (track) =>
    track.play(bell, 1, 0.2, [
      [0, 72],
      [1, 76],
      [2, 79],
    ]),
  marimba: (track) =>
    track.play(wood, 1, 0.15, [
      [0, 72],
      [1, 79],
      [2, 76],
    ]),
  rosewood(track) {
    track.play(wood, 1, 0.26, [
      [0, 60],
      [1, 55],
      [2, 52],
    ]);
    track.room(0.5);
  },
  glass: (track) => track.play(glass, 1, 1, [[0, 88]]),
  tock(track) {
    track.play(wood, 1, 1, [[0, 67]]);
    track.hiss(0.12, 1, [0], 0.004);
  },
  // The bell is struck and all notes start at 0, so the length of the beat has no effect here.
  bloom: (track) => track.play(bell, 1, 0.02, chord(0, 1, [72, 76, 79])),
  sparkle: (track) =>
    track.play(glass, 1, 0.12, [
      [0, 84],
      [1, 88],
      [2, 91],
      [3, 96],
    ]),
  // The echoes are written as notes, each with about 0.4 of the gain before it.
  sonar: (track) =>
    track.play(ping, 1, 0.55, [
      [0, 86],
      [1, 86, 1, 0.4],
      [2, 86, 1, 0.17],
      [3, 86, 1, 0.07],
    ]),
  depth(track) {
    track.play({ ...ping, partials: [...ping.partials, [0.5, 0.5, 0.7]] }, 1, 0.8, [
      [0, 67],
      [1, 67, 1, 0.3],
      [2, 67, 1, 0.1],
    ]);
    track.room(0.9, 0.8);
  },
  droplet(track) {
    track.play({ ...drop, slide: [0.55, 0.07] }, 1, 1, [
      [0, 84],
      [0.34, 89, 1, 0.7],
    ]);
    track.room(1.4, 0.82);
  },
  bubbles(track) {
    const rising = [72, 76, 79, 83, 88];
    track.play(
      { ...drop, slide: [0.7, 0.09] },
      1,
      0.17,
      rising.map((note, at) => [at, note]),
    );
    track.room(0.9, 0.78);
  },
  // Starts an octave lower and rises for almost the whole note, which lasts 2.8 seconds with its
  // release.
  glide: (track) => track.play({ ...breath, attack: 0.2, slide: [0.5, 2.4] }, 1, 1, [[0, 79, 2]]),
  beacon: (track) =>
    track.play(breath, 1, 1.5, [
      [0, 72, 0.4],
      [1, 72, 0.4],
    ]),
  glow(track) {
    // The notes enter one by one but are all held until 1.5 seconds: the fourth starts at 0.48 and
    // is held for 1.02.
    [60, 67, 72, 76, 83].forEach((note, at) =>
      track.play({ ...breath, attack: 0.15 }, 1, 1, [[at * 0.16, note, 1.5 - at * 0.16]]),
    );
    track.room(0.4);
  },

  summit(track) {
    // 16 beats in 7.6 seconds. The divided number must agree with the length in the catalogue if
    // the sound is to repeat in time.
    const beat = 7.6 / 16;
    const call: Note[] = [
      [0, 67, 0.7],
      [0.75, 67, 0.2],
      [1, 72, 1.8],
      [3, 76, 0.9],
      [4, 79, 2.6],
      [7, 76, 0.9],
      [8, 77, 1.4],
      [9.5, 76, 0.4],
      [10, 74, 1.8],
      [12, 79, 3.2],
    ];
    track.play(brass, 1, beat, call);
    track.play(brass, 0.5, beat, [
      ...chord(1, 2.6, [64, 60]),
      ...chord(4, 3.4, [72, 67, 48]),
      ...chord(8, 3.4, [69, 65, 53]),
      ...chord(12, 3.2, [74, 71, 55]),
    ]);
    track.play(drum, 1.6, beat, [
      [0, 38],
      [4, 38],
      [8, 38],
      [12, 38],
      [14, 38, 1, 0.6],
      [15, 38, 1, 0.8],
    ]);
    track.room(0.6, 0.7);
  },
  warhorn(track) {
    const beat = 10 / 16;
    track.play(horn, 1.2, beat, [
      [0, 50, 2.6],
      [3, 57, 3.6],
      [8, 50, 1.6],
      [10, 57, 1.6],
      [12, 62, 3],
    ]);
    track.play(horn, 0.7, beat, [
      [3, 45, 3.6],
      [12, 50, 3],
    ]);
    track.play(
      drum,
      2,
      beat,
      repeat(4, 4, [
        [0, 33],
        [1.5, 33, 1, 0.5],
        [2, 33, 1, 0.8],
        [3, 38, 1, 0.5],
        [3.5, 38, 1, 0.6],
      ]),
    );
    track.room(0.8, 0.75);
  },
  first_light(track) {
    // The unit here is a whole bar of about 2.6 seconds, so the positions below count bars, not
    // beats.
    const bar = 20.9 / 8;
    const chords = [
      [48, 55, 64, 71],
      [45, 52, 60, 67],
      [41, 48, 57, 64],
      [43, 50, 59, 62],
    ];
    for (let turn = 0; turn < 8; turn++) {
      const notes = chords[turn % 4]!;
      // Eight notes that rise and fall again. The first chord gives 48, 55, 64, 71, 79, 76, 71,
      // 64, which the next line raises by an octave.
      const up = [...notes, notes[1]! + 24, notes[2]! + 12, notes[3]!, notes[2]!];
      const run = up.map((note, at): Note => [turn + at / 8, note + 12, 1, at === 0 ? 1 : 0.75]);
      track.play(harp, 0.8, bar, run);
      track.play(strings, turn < 4 ? 0.14 : 0.22, bar, chord(turn, 0.85, notes));
    }
    track.play(strings, 0.2, bar, [
      [4, 79, 0.8],
      [5, 76, 0.8],
      [6, 72, 0.45],
      [6.5, 76, 0.4],
      [7, 74, 0.8],
    ]);
    track.room(0.7, 0.75);
  },
  stormrider(track) {
    const beat = 12.8 / 32;
    const roots = [50, 50, 46, 48, 50, 53, 46, 45];
    roots.forEach((root, bar) => {
      const gallop = repeat(4, 1, [
        [0, root, 0.4],
        [0.5, root, 0.18, 0.7],
        [0.75, root, 0.18, 0.7],
      ]);
      const inBar = gallop.map(([at, ...rest]): Note => [at + bar * 4, ...rest]);
      track.play(bowed, 0.8, beat, inBar);
      // The same rhythm seven semitones higher, a fifth above the roots.
      track.play(
        bowed,
        0.45,
        beat,
        inBar.map(([at, note, ...rest]): Note => [at, note + 7, ...rest]),
      );
    });
    track.play({ ...strings, attack: 0.08 }, 0.8, beat, [
      [0, 74, 3],
      [3, 76, 0.9],
      [4, 77, 3.6],
      [8, 77, 1.8],
      [10, 74, 1.8],
      [12, 76, 3.6],
      [16, 74, 1.8],
      [18, 81, 1.8],
      [20, 81, 2.8],
      [23, 79, 0.9],
      [24, 77, 3.6],
      [28, 76, 3.4],
    ]);
    track.play(drum, 1.3, beat, repeat(16, 2, [[0, 36]]));
    track.room(0.4);
  },
  nebula(track) {
    const beat = 15 / 32;
    const roots = [45, 41, 48, 43];
    for (let bar = 0; bar < 8; bar++) {
      const root = roots[bar % 4]!;
      // The third above the root, two octaves up: minor (27) for the first chord, major (28) for
      // the others.
      const third = bar % 4 === 0 ? 27 : 28;
      const pattern = [12, 19, 24, third, 24, 19, 31, 24];
      track.play(
        synth,
        0.6,
        beat,
        pattern.map((step, at): Note => [bar * 4 + at / 2, root + step, 1, at % 2 ? 0.7 : 1]),
      );
      track.play(
        { ...breath, attack: 0.2 },
        0.35,
        beat,
        chord(bar * 4, 3.4, [root + 12, root + 19]),
      );
      // The bass comes between the drum beats, at 0.5, 1.5, 2.5 and 3.5 of each bar.
      track.play(synth, 0.9, beat, repeat(4, 1, [[bar * 4 + 0.5, root]]));
    }
    track.play(drum, 1.5, beat, repeat(32, 1, [[0, 34]]));
    track.hiss(
      0.16,
      beat,
      Array.from({ length: 32 }, (_, at) => at + 0.5),
    );
    track.hiss(
      0.25,
      beat,
      Array.from({ length: 16 }, (_, at) => at * 2 + 1),
      0.06,
    );
    track.room(0.35);
  },
  citadel(track) {
    // A larger bell, which fades more slowly and has a minor third at 1.19. Attack and `struck`
    // come from the copied bell.
    const toll: Voice = {
      ...bell,
      partials: [
        [0.5, 0.7, 2.2],
        [1, 1, 1.5],
        [1.19, 0.5, 1],
        [1.5, 0.35, 0.8],
        [2, 0.5, 0.7],
        [2.74, 0.2, 0.3],
      ],
      release: 6,
    };
    // A beat is 3 seconds here and a toll lasts 6, so each one still sounds when the next begins.
    track.play(toll, 1, 3, [
      [0, 57],
      [1, 57, 1, 0.8],
      [2, 57, 1, 0.9],
      [3, 57, 1, 0.8],
    ]);
    track.play(choir, 0.2, 3, [
      ...chord(0, 0.8, [45, 57, 60, 64]),
      ...chord(1, 0.8, [41, 57, 60, 65]),
      ...chord(2, 0.8, [48, 55, 60, 64]),
      ...chord(3, 0.8, [43, 55, 59, 62]),
    ]);
    track.room(0.9, 0.8);
  },
  triumph(track) {
    const beat = 3.6 / 8;
    track.play(brass, 1, beat, [
      [0, 72, 0.3],
      [0.33, 72, 0.3],
      [0.67, 72, 0.3],
      [1, 76, 0.9],
      [2, 79, 0.9],
      [3, 76, 0.4],
      [3.5, 79, 0.4],
      [4, 84, 2.9],
    ]);
    track.play(brass, 0.5, beat, [
      ...chord(1, 0.9, [67, 60]),
      ...chord(2, 1.8, [71, 67, 55]),
      ...chord(4, 2.9, [79, 76, 60]),
    ]);
    track.room(0.5);
  },
  battle_stations(track) {
    const beat = 6.9 / 16;
    track.play(
      siren,
      1,
      beat,
      repeat(4, 4, [
        [0, 69, 0.9],
        [1, 74, 0.9],
        [2, 69, 0.9],
        [3, 74, 0.9],
      ]),
    );
    const low: Note[] = [
      [0, 57, 3.8],
      [4, 58, 3.8],
    ];
    track.play(siren, 0.6, beat, repeat(2, 8, low));
    track.play(drum, 2.2, beat, repeat(16, 1, [[0, 38]]));
    // 32 strokes, one every half beat, fill all 16 beats.
    track.hiss(
      0.4,
      beat,
      [...Array(32).keys()].map((at) => at / 2),
      0.04,
    );
  },
};

/** Long notes sound louder than struck ones with the same peak. */
const PEAKS: Record<string, number> = { glide: 0.4, beacon: 0.45, battle_stations: 0.98 };

const folder = join(import.meta.dirname, "..", "resources", "chimes");
const asked = process.argv.slice(2);
for (const chime of CHIMES) {
  // Without arguments, all sounds are written.
  if (asked.length > 0 && !asked.includes(chime.id)) continue;
  const track = new Track(chime);
  const sound = SOUNDS[chime.id];
  // The loop ends here, but files of earlier chimes have already been written.
  if (!sound) throw new Error(`no sound is written for the chime "${chime.id}"`);
  sound(track);
  const drive = chime.id === "battle_stations" ? 2.5 : 1;
  // The folder must exist already, because writeFileSync creates only the file.
  writeFileSync(join(folder, `${chime.file}.wav`), track.wav(PEAKS[chime.id] ?? 0.7, drive));
}
