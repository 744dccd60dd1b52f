import { type Random, randomOf } from '../library/random.ts'

/* The sample music, played by a few instruments made of nothing but arithmetic. */

export const RATE = 48_000

/** Left and right. */
export type Sound = [Float32Array, Float32Array]

type Instrument = (frequency: number, seconds: number, random: Random) => Float32Array

const length = (seconds: number) => Math.round(seconds * RATE)

/** A plucked string: noise that runs round and round and loses its edges. */
const harp: Instrument = (frequency, seconds, random) => {
  const period = Math.round(RATE / frequency)
  const string = Float32Array.from({ length: period }, () => random.between(-1, 1))
  for (let pass = 0; pass < 3; pass++) {
    for (let i = 0; i < period; i++) string[i] = ((string[i] ?? 0) + (string[(i + 1) % period] ?? 0)) / 2
  }
  return Float32Array.from({ length: length(seconds) }, (_, i) => {
    const [at, next] = [i % period, (i + 1) % period]
    const value = string[at] ?? 0
    string[at] = 0.4985 * (value + (string[next] ?? 0))
    return value * 1.6 * Math.min(1, (seconds - i / RATE) * 12)
  })
}

/** An electric piano: a tone that shakes another one, hard at first, then less and less. */
const keys: Instrument = (frequency, seconds) => {
  const turn = (2 * Math.PI * frequency) / RATE
  return Float32Array.from({ length: length(seconds) }, (_, i) => {
    const t = i / RATE
    const bark = 0.9 * Math.exp(-t * 5) * Math.sin(turn * i)
    const tine = 0.12 * Math.exp(-t * 9) * Math.sin(turn * 7 * i)
    const fade = Math.min(1, t * 200) * Math.exp(-t * 1.5) * Math.min(1, (seconds - t) * 12)
    return fade * 0.55 * (Math.sin(turn * i + bark) + tine)
  })
}

const bell: Instrument = (frequency, seconds) => {
  const turn = (2 * Math.PI * frequency) / RATE
  return Float32Array.from({ length: length(seconds) }, (_, i) => {
    const t = i / RATE
    const tones = Math.sin(turn * i) * Math.exp(-t * 2.2) + 0.35 * Math.sin(turn * 2.76 * i) * Math.exp(-t * 6)
    return 0.45 * Math.min(1, t * 400) * tones * Math.min(1, (seconds - t) * 12)
  })
}

/** Strings from afar: a few voices that are not quite in tune. */
const pad: Instrument = (frequency, seconds, random) => {
  const voices = [0.996, 1, 1.003, 2.002].map(
    (off, i) => [frequency * off, random() * 6, i === 3 ? 0.15 : 0.3] as const,
  )
  return Float32Array.from({ length: length(seconds) }, (_, i) => {
    const t = i / RATE
    const swell = Math.min(1, t / 1.2) * Math.min(1, (seconds - t) / 1.2)
    let sum = 0
    for (const [f, phase, loud] of voices) {
      const wave = 2 * Math.PI * f * t + phase
      sum += loud * (Math.sin(wave) + 0.2 * Math.sin(2 * wave))
    }
    return 0.3 * swell * sum
  })
}

interface Piece {
  /** Semitones above the root, one chord a bar; they go round. */
  chords: number[][]
  root: number
  /** In seconds. A bar takes two or three, so that four of them fit into 24 and 12. */
  beat: number
  beats: number
  lead: Instrument
  figure: Instrument
  /** Which note of the chord the accompaniment plays, beat by beat; none at -1. */
  pattern: number[]
  /** Strings below everything. */
  ground: boolean
}

const scale = [0, 2, 4, 7, 9]

export const pieces = {
  harbour: {
    chords: [
      [0, 7, 16, 23],
      [-3, 4, 12, 19],
      [5, 12, 16, 21],
      [-5, 7, 14, 17],
    ],
    root: 48,
    beat: 0.5,
    beats: 6,
    lead: keys,
    figure: harp,
    pattern: [0, 1, 2, 3, 2, 1],
    ground: true,
  },
  lantern: {
    chords: [
      [0, 12, 16, 19],
      [5, 12, 17, 21],
      [-3, 12, 16, 21],
      [-5, 11, 14, 19],
    ],
    root: 53,
    beat: 1 / 3,
    beats: 6,
    lead: bell,
    figure: harp,
    pattern: [0, 2, 3, 1, 3, 2],
    ground: false,
  },
  tide: {
    chords: [
      [0, 7, 15, 22],
      [-4, 8, 12, 19],
      [-2, 5, 14, 17],
      [3, 7, 10, 19],
    ],
    root: 50,
    beat: 0.75,
    beats: 4,
    lead: bell,
    figure: keys,
    pattern: [0, 2, 1, 3],
    ground: true,
  },
  orchard: {
    chords: [
      [0, 4, 12, 19],
      [7, 11, 14, 19],
      [9, 12, 16, 21],
      [5, 9, 12, 17],
    ],
    root: 50,
    beat: 0.25,
    beats: 8,
    lead: harp,
    figure: harp,
    pattern: [0, 2, 1, 2, 3, 2, 1, 2],
    ground: false,
  },
  kettle: {
    chords: [
      [2, 9, 12, 17],
      [7, 11, 17, 21],
      [0, 7, 11, 16],
      [-3, 7, 13, 16],
    ],
    root: 46,
    beat: 1 / 3,
    beats: 9,
    lead: keys,
    figure: keys,
    pattern: [0, -1, 2, 3, -1, 1, 3, -1, 1],
    ground: false,
  },
} satisfies Record<string, Piece>

export type PieceName = keyof typeof pieces

/** A room around the sound. */
function room(dry: Float32Array, spread: number): Float32Array {
  const wet = new Float32Array(dry.length)
  for (const delay of [1557, 1617, 1491, 1422]) {
    const line = new Float32Array(delay * 2 + spread)
    for (let i = 0, at = 0, soft = 0; i < dry.length; i++, at = (at + 1) % line.length) {
      const echo = line[at] ?? 0
      soft = echo * 0.7 + soft * 0.3
      line[at] = (dry[i] ?? 0) + soft * 0.8
      wet[i] = (wet[i] ?? 0) + echo * 0.09
    }
  }
  return dry.map((value, i) => value * 0.8 + (wet[i] ?? 0))
}

/**
 * A piece played twice round and to its end: `seconds`, the same again, and a last chord of `last` seconds.
 * The second round begins with what still sounds from the first, so it can be repeated without a seam.
 */
export function perform(name: PieceName, seconds: number, last: number): Sound {
  const { chords, root, beat, beats, lead, figure, pattern, ground }: Piece = pieces[name]
  const random = randomOf(name)
  const round = length(seconds)
  const dry: Sound = [new Float32Array(2 * round + length(last)), new Float32Array(2 * round + length(last))]
  const pitch = (note: number) => 440 * 2 ** ((root + note - 69) / 12)

  function strike(instrument: Instrument, at: number, note: number, long: number, loud: number, side: number): void {
    const sound = instrument(pitch(note), long, random)
    const start = length(at + random.between(0, 0.012))
    // What is played in a round is played in both.
    const starts = start < round ? [start, start + round] : [start + round]
    for (const from of starts) {
      for (const [i, loudness] of [loud * (1 - side), loud * side].entries()) {
        const channel = dry[i] as Float32Array
        for (let k = 0; k < sound.length && from + k < channel.length; k++) {
          channel[from + k] = (channel[from + k] ?? 0) + (sound[k] ?? 0) * loudness
        }
      }
    }
  }

  let step = 7
  const bar = beat * beats
  for (let i = 0; i < Math.round(seconds / bar); i++) {
    const chord = chords[i % chords.length] ?? []
    const start = i * bar
    if (ground) for (const note of chord) strike(pad, start, note, bar + 1.2, 0.2, 0.5)
    strike(keys, start, (chord[0] ?? 0) - 12, bar, 0.4, 0.5)
    for (let b = 0; b < beats; b++) {
      const note = chord[pattern[b % pattern.length] ?? 0]
      if (note !== undefined) strike(figure, start + b * beat, note + 12, 1.8, 0.26, 0.32)
      // The tune wanders up and down five notes, and rests where a singer would breathe.
      if (i % 8 > 1 && random.chance(b % 2 ? 0.22 : 0.55)) {
        step = Math.min(13, Math.max(3, step + random.pick([-2, -1, -1, 0, 1, 1, 2])))
        const tune = (scale[step % 5] ?? 0) + 12 * Math.floor(step / 5)
        strike(lead, start + b * beat, tune + 12, 2.4, 0.3, 0.62)
      }
    }
  }
  const home = chords[0] ?? []
  for (const [i, note] of [(home[0] ?? 0) - 12, ...home].entries()) {
    strike(i ? figure : keys, seconds + i * 0.09, i ? note + 12 : note, last, 0.34, 0.5)
  }

  const wet = dry.map((side, i) => room(side, i * 23)) as Sound
  const loudest = wet[0].reduce((most, value, i) => Math.max(most, Math.abs(value), Math.abs(wet[1][i] ?? 0)), 0)
  for (const side of wet) {
    for (let i = 0; i < side.length; i++) {
      const fade = Math.min(1, (side.length - i) / length(last / 2))
      side[i] = ((side[i] ?? 0) * fade * 0.85) / loudest
    }
  }
  return wet
}

/** As players of raw sound want it: 32-bit float, left and right in turn. */
export function interleave([left, right]: Sound): Uint8Array {
  const out = new Float32Array(left.length * 2)
  for (let i = 0; i < left.length; i++) {
    out[i * 2] = left[i] ?? 0
    out[i * 2 + 1] = right[i] ?? 0
  }
  return new Uint8Array(out.buffer)
}
