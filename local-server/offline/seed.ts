/*
 * Gives one particular phone a film that is already saved and a rule for a series, and leaves all
 * other shelves as they are.
 */
import type { Library } from '../library/library.ts'
import type { Downloads, Shelf } from './downloads.ts'
import { presetOf } from './presets.ts'

const PHONE = 'Катин телефон'
const FILM = 'nosferatu'
const SERIES = 'greyfriars-lane'

/** The family's phone already keeps a film, and a series by a rule. */
export function seedShelf(library: Library, downloads: Downloads, shelf: Shelf): void {
  const [film, series] = [library.find(FILM), library.find(SERIES)]
  const preset = film && presetOf(film, 'phone')
  // Only the account's first profile on that phone qualifies. If the library lacks the film, its
  // preset or the series, nothing at all is seeded.
  if (shelf.device.name !== PHONE || shelf.profile !== shelf.account.profiles[0] || !preset || !series) return
  downloads.add(shelf, film, preset, { asked_at: 0, state: 'ready', bytes_done: shelf.device.offline_bytes })
  shelf.rules.set(SERIES, {
    series_id: SERIES,
    series_name: series.item.name,
    keep: '2',
    preset: 'data_saver',
    wifi_only: true,
    delete_watched: true,
    blocked: false,
  })
}
