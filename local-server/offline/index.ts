/*
 * Answers the requests a device makes about keeping titles offline, and gives tests controls over
 * the same state. A request is first resolved to a shelf, one per pair of profile and device,
 * whose downloads and rules it then reads or changes. The shelves, settings and held jobs live in
 * one downloads object that the file server, the rules and the controls share. Requests that ask
 * for titles or list them check the right to download; removing and syncing do not.
 */
import type { OfflineExchanges } from '#offline/exchanges.ts'
import type { Session } from '../accounts/state.ts'
import { absent, type Feature, invalid, refuse } from '../handlers.ts'
import type { Household } from '../household.ts'
import { type Library, profileOf } from '../library/library.ts'
import type { Entry } from '../library/titles/entries.ts'
import { createDownloads, type JobState, type OfflineSettings, type Shelf } from './downloads.ts'
import { isMusic, offer, presetOf } from './presets.ts'
import { evaluate } from './rules.ts'
import { seedShelf } from './seed.ts'
import { serveFiles } from './serve.ts'
import { createSync } from './sync.ts'

const KEEPS = ['1', '2', '3', '5', '10', 'season', 'all']

/** What the devices keep for the road: downloads with their prepared files, rules, and what was watched meanwhile. */
export function offlineFeature(household: Household, library: Library) {
  const downloads = createDownloads(household, library)
  const files = serveFiles(downloads)
  const sync = createSync(household, library)

  function shelfOf(session: Session, target?: string): Shelf {
    const { account } = session
    const profile = profileOf(session)
    // Only the account's own devices are searched, so an id from another account ends as absent,
    // just like an unknown one. Without a target the session's device is meant.
    const device = target ? (account.devices.find(({ id }) => id === target) ?? absent()) : session.device
    const known = downloads.shelves.find((shelf) => shelf.device === device && shelf.profile === profile)
    if (known) return known
    const shelf: Shelf = { account, profile, device, downloads: new Map(), rules: new Map(), removed: new Set() }
    // Joins the list before seeding, because room and everywhere count only listed shelves.
    // Seeding runs once per shelf, as later calls return the known one.
    downloads.shelves.push(shelf)
    seedShelf(library, downloads, shelf)
    return shelf
  }

  function allowedShelf(session: Session, target?: string): Shelf {
    const { role, share } = session.account
    // Only an explicit false refuses: a member without share settings may download, and an admin
    // may in any case.
    if (role !== 'admin' && share?.may_download === false) throw refuse(403, 'download_not_allowed')
    return shelfOf(session, target)
  }

  function downloadable(session: Session, id: string): Entry {
    const entry = library.open(session, id)
    if (entry.item.kind === 'artist' || entry.item.kind === 'collection')
      throw invalid({ '/item_id': 'not_downloadable' })
    return entry
  }

  function knownPreset(entry: Entry, id: string) {
    // The list depends on the title, so 'phone' is invalid for an album and 'audio_high' for a
    // film.
    const preset = presetOf(entry, id)
    if (!preset) throw invalid({ '/preset': 'invalid' })
    return preset
  }

  return {
    media: files.media,
    control: {
      ...files.control,
      // A new prepare_ms also moves jobs already under way, since their state is worked out at
      // each view, while file_bytes misses files already prepared.
      setOffline: (some: Partial<OfflineSettings>) => void Object.assign(downloads.settings, some),
      /** Keeps the jobs of all titles, or of one, in a state; without a state they go on. */
      holdJobs: ({ item_id = '', state }: { item_id?: string; state?: JobState }) =>
        void downloads.held.set(item_id, state),
      /** Takes a title from every device, as its owner would from elsewhere. */
      removeDownload(item_id: string) {
        for (const shelf of downloads.shelves) downloads.remove(shelf, item_id)
      },
      /** What every device holds, as it last reported. */
      heldDownloads: () =>
        downloads.everywhere().map(({ shelf, download: { entry, preset, state, bytes_done } }) => ({
          item_id: entry.item.id,
          preset: preset.id,
          state,
          bytes_done,
          device: shelf.device.name,
          profile: shelf.profile.name,
        })),
    },
    handlers: {
      '/offline/presets': {
        post({ session, body }) {
          allowedShelf(session)
          const entry = downloadable(session, body.item_id)
          return offer(entry, library.leavesOf(entry), body.device, body.free_bytes)
        },
      },
      '/offline/downloads': {
        get: ({ session, query }) => ({
          items: [...allowedShelf(session, query.text('target_device_id')).downloads.values()].map(downloads.view),
        }),
        post({ session, body }) {
          const shelf = allowedShelf(session, body.target_device_id)
          const entry = downloadable(session, body.item_id)
          // The preset is checked before request runs, so a bad one adds nothing. A series becomes
          // one download per episode.
          const held = downloads.request(shelf, library.leavesOf(entry), knownPreset(entry, body.preset))
          return { items: held.map(downloads.view) }
        },
      },
      '/offline/downloads/{item_id}': {
        put({ session, path, body: { state, bytes_done, imported } }) {
          const shelf = allowedShelf(session)
          if (imported) {
            const entry = downloadable(session, path.item_id)
            const asItIs = knownPreset(entry, isMusic(entry) ? 'audio_original' : 'original')
            // An asked_at of 0 puts the whole preparation in the past, so the job shows as ready
            // at once unless it is held. A preset this title does not have falls back to the
            // original.
            downloads.add(shelf, entry, presetOf(entry, imported.preset) ?? asItIs, { asked_at: 0 })
          }
          const download = shelf.downloads.get(path.item_id) ?? absent()
          download.state = state
          // Needs the old bytes_done, because it moves the device's total by the difference:
          // reports of 100 and then 250 add 150 the second time.
          downloads.setBytes(shelf, download, bytes_done)
        },
        delete({ session, path }) {
          if (!downloads.remove(shelfOf(session), path.item_id)) absent()
        },
      },
      // Who may not download still marks titles without a network.
      '/offline/sync': { post: ({ session, body }) => sync(shelfOf(session), body) },
      '/offline/rules': {
        get: ({ session, query }) => ({
          items: [...allowedShelf(session, query.text('target_device_id')).rules.values()],
        }),
      },
      '/offline/rules/evaluate': { post: ({ session }) => evaluate(library, downloads, allowedShelf(session)) },
      '/offline/rules/{series_id}': {
        put({ session, path: { series_id }, query, body: { keep, preset, wifi_only, delete_watched } }) {
          const shelf = allowedShelf(session, query.text('target_device_id'))
          const series = library.open(session, series_id)
          if (series.item.kind !== 'series') absent()
          if (!KEEPS.includes(keep)) throw invalid({ '/keep': 'invalid' })
          knownPreset(series, preset)
          const rule = {
            series_id,
            series_name: series.item.name,
            keep,
            preset,
            wifi_only,
            delete_watched,
            blocked: false,
          }
          // Stored before evaluating, which walks the shelf's rules and sets blocked on this same
          // object, so the answer shows whether the limit held anything back.
          shelf.rules.set(series_id, rule)
          evaluate(library, downloads, shelf)
          return { rule }
        },
        // Ends the rule only: downloads it queued stay, and an unknown series is no error.
        delete: ({ session, path, query }) =>
          void shelfOf(session, query.text('target_device_id')).rules.delete(path.series_id),
      },
    },
  } satisfies Feature<OfflineExchanges>
}
