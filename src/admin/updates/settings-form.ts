/*
 * Turns the stored update settings into the texts that a form edits, and back. `formToSettings`
 * drops a bad drain limit silently and does not look at the window, so a caller has to ask
 * `parseDrain` and `windowError` first if the user is to be told.
 */
import type { UpdateChannel, UpdateMode, UpdateSettings } from './records.ts'

export const updateModes: readonly UpdateMode[] = ['off', 'notify', 'auto']
export const updateChannels: readonly UpdateChannel[] = ['stable', 'beta']

export const drainMinutes = { min: 5, max: 240, usual: 30 }

export interface UpdateSettingsForm extends Pick<UpdateSettings, 'channel' | 'modes'> {
  start: string
  end: string
  drain: string
}

export const settingsToForm = ({ channel, modes, window, drain_minutes }: UpdateSettings): UpdateSettingsForm => ({
  channel,
  modes: { ...modes },
  start: window.start,
  end: window.end,
  drain: String(drain_minutes ?? drainMinutes.usual),
})

export function parseDrain({ drain }: Pick<UpdateSettingsForm, 'drain'>): number | undefined {
  if (!/^\d{1,3}$/.test(drain.trim())) return
  const minutes = Number(drain)
  return minutes >= drainMinutes.min && minutes <= drainMinutes.max ? minutes : undefined
}

export const isClock = (text: string): boolean => /^([01]\d|2[0-3]):[0-5]\d$/.test(text)

export function windowError({ start, end }: Pick<UpdateSettingsForm, 'start' | 'end'>): 'format' | 'same' | undefined {
  // Format comes first, so `7:00` given twice is `format`, not `same`. An end before the start
  // passes, as the window may span midnight.
  if (!isClock(start) || !isClock(end)) return 'format'
  return start === end ? 'same' : undefined
}

export function formToSettings(form: UpdateSettingsForm): UpdateSettings {
  const { channel, modes, start, end } = form
  const minutes = parseDrain(form)
  // Without a valid limit the key is left out. The truth test cannot lose a valid 0, because the
  // minimum is 5.
  return { channel, modes: { ...modes }, window: { start, end }, ...(minutes && { drain_minutes: minutes }) }
}
