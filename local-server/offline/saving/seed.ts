/*
 * Fills the store with past downloads, so that lists and the audit have something to show.
 * `seedDownloads` hands out sample films to three members, and `seedPast` writes events and an
 * outcome for each download but the newest. Everything is derived from the running number `n`, so
 * apart from the clock and the random event ids the result is the same each time.
 */
import type { FileDownloadEvent, FileKind } from '#offline/files/records.ts'
import { randomId } from '../../accounts/secrets.ts'
import { type Household, iso } from '../../household.ts'
import { type Library, sampleTitles } from '../../library/library.ts'
import { presetOf } from '../presets.ts'
import type { Download, Downloads } from './downloads.ts'

const HOUR = 3_600_000
/**
 * The order matters: members take their films one after another from a single list, so no film
 * goes to two of them.
 */
const COUNTS = { 'daniel@orvan.test': 34, 'olga@orvan.test': 7, 'anna@orvan.test': 3 }
const KINDS: FileKind[] = ['original', 'preset', 'on_the_fly']
const MISHAPS = ['interrupted', 'started', 'revoked', 'refused', 'no_content', 'unavailable'] as const
const AGENT = 'Mozilla/5.0 (X11; Linux x86_64; rv:128.0) Gecko/20100101 Firefox/128.0'

/** The seeded notification of a prepared file leads here. */
const ANNOUNCED = '01JB8ZK3M5N7P9Q2R4S6T8V0WX'

function seedPast({ events, files: [file], created_at }: Download, n: number): void {
  if (!file || n === 0) return
  const size = file.entry.extra().file?.size_bytes ?? 2e9
  const note = (outcome: FileDownloadEvent['outcome'], bytes: number, range_start = 0) => {
    // The first event falls on the creation, the next one a minute later. `unshift` keeps the
    // newest in front, as the file route does.
    const at = iso(created_at + events.length * 60_000)
    events.unshift({
      id: randomId(),
      at,
      ip: `192.168.1.${20 + (n % 4)}`,
      user_agent: AGENT,
      range_start,
      bytes,
      outcome,
    })
  }
  const mishap = MISHAPS[n % MISHAPS.length] ?? 'started'
  // An interrupted file got a third of the way, and the later request goes on from there: of 3 GB,
  // 1 GB is noted first, then 2 GB with `range_start` at 1 GB.
  const before = mishap === 'interrupted' ? Math.round(size / 3) : 0
  note(mishap, before)
  // Numbers 1, 8, 15 and so on fail for good and get no `served` event.
  if (n % 7 === 1) file.error = 'storage'
  else {
    note('served', size - before, before)
    file.served_at = created_at + HOUR
  }
}

/** Some weeks of downloads. The newest of each member is still to be fetched. */
export function seedDownloads({ now, accountByEmail }: Household, library: Library, downloads: Downloads): void {
  // `filter` makes a new array, so the `splice` below uses up this list and not the library's.
  const films = sampleTitles().library.filter(({ item }) => item.kind === 'film')
  for (const [email, count] of Object.entries(COUNTS)) {
    const account = accountByEmail(email)
    for (const [n, title] of films.splice(0, count).entries()) {
      // Shifted by one so that the newest, `n` = 0, is a `preset`, the kind that gets announced; 1
      // is `on_the_fly` and 2 `original`.
      const kind = KINDS[(n + 1) % KINDS.length] ?? 'original'
      const preset = presetOf(title, kind === 'original' ? 'original' : 'phone')
      if (!account || !preset) continue
      // With a count of 34 the newest is 34 hours old, the next 53, and the last 661, about four
      // weeks.
      const order = { account, title, kind, preset, created_at: now() - (count + n * 19) * HOUR }
      const announced = n === 0 && account.role === 'admin' && { id: ANNOUNCED }
      seedPast(downloads.add({ ...order, ...announced }, library.leavesOf(title)), n)
    }
  }
}
