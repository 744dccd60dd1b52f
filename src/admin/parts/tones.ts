import type { CheckTone } from '../services/records.ts'

/** How the console marks a state. */
export type Tone = CheckTone

/** A `Tone` in the words of the kit: `<Pill tone={kitTones[tone]}>`. */
export const kitTones = { ok: 'good', warn: 'warning', bad: 'danger' } as const satisfies Record<Tone, string>

/** For a percentage that is a worry from `warn` on, and a problem from `bad` on. */
export const toneFrom =
  (warn: number, bad: number) =>
  (pct: number | undefined = 0): Tone =>
    pct >= bad ? 'bad' : pct >= warn ? 'warn' : 'ok'
