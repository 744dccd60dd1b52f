/*
 * Serves the server's folders, their caps and forecasts, and the sizes of the library titles. One
 * list of places, created per feature, backs both the resource view and the settings view, so a
 * saved path or cap shows in both at once. Saving validates first and then changes the shared
 * place in place. Title sizes are computed from the library on each request.
 */
import { GIB } from '#admin/amounts.ts'
import type { StorageExchanges } from '#admin/exchanges.ts'
import type {
  LargeTitle,
  LocationBody,
  ServerStorageKind,
  ServerStorageLocation,
  StorageStatus,
  UsageLocation,
} from '#admin/storage/records.ts'
import { absent, type Handlers } from '../handlers.ts'
import { type Household, iso } from '../household.ts'
import type { Library } from '../library/library.ts'
import { page } from '../library/pages.ts'
import { DAY, type Entry } from '../library/titles/entries.ts'
import { insistOn, outOfRange } from './fields.ts'
import { titlesOf, totalBytes } from './files.ts'

interface Place extends LocationBody {
  kind: ServerStorageKind
  used_bytes: number
  disk_bytes: number
  /** Bytes a day; absent while there are too few samples to tell. */
  growth?: number
}

/**
 * A function, because saving changes these objects: each feature needs its own set.
 */
const samplePlaces = (): Place[] => [
  {
    kind: 'transcode_cache',
    path: '/data/transcode',
    cap_bytes: 50 * GIB,
    used_bytes: 21e9,
    disk_bytes: 120e9,
    growth: 0,
  },
  { kind: 'offline', path: '/data/offline', cap_bytes: 450 * GIB, used_bytes: 458e9, disk_bytes: 500e9, growth: 4e9 },
  {
    kind: 'image_cache',
    path: '/data/images',
    cap_bytes: 20 * GIB,
    used_bytes: 6.4e9,
    disk_bytes: 60e9,
    growth: 0.2e9,
  },
  { kind: 'database', path: '/data/db', used_bytes: 0.84e9, disk_bytes: 32e9 },
  { kind: 'backups', path: '/backups', used_bytes: 18e9, disk_bytes: 40e9, growth: 0.85e9 },
]

/**
 * The cap is judged before the disk. The offline sample has 458 of 500 GB used, so without a cap
 * it would be `low_space`, being above 450. A cap of 0 skips both cap tests, as if there were
 * none.
 */
function statusOf({ cap_bytes, used_bytes, disk_bytes }: Place): StorageStatus {
  if (cap_bytes && used_bytes > cap_bytes) return 'over_cap'
  if (cap_bytes && used_bytes > 0.9 * cap_bytes) return 'near_cap'
  return used_bytes > 0.9 * disk_bytes ? 'low_space' : 'ok'
}

function settingsOf(place: Place): ServerStorageLocation {
  const { kind, path, cap_bytes, used_bytes } = place
  return { kind, path, ...(cap_bytes !== undefined && { cap_bytes }), used_bytes, status: statusOf(place) }
}

/**
 * The closing slash keeps `/data/offline2` out of `/data/offline`. A folder counts as inside
 * itself, and every absolute path is inside `/`.
 */
const inside = (inner: string, outer: string) => `${inner}/`.startsWith(`${outer.replace(/\/+$/, '')}/`)

export type Storage = ReturnType<typeof storageFeature>

/** The server's own folders, and the room that the libraries take. */
export function storageFeature({ now }: Household, library: Library) {
  const places = samplePlaces()
  const retention = { offline_unused_days: 30 }

  function usageOf({ kind, path, used_bytes, disk_bytes, growth }: Place): UsageLocation {
    const free_bytes = disk_bytes - used_bytes
    const usage = { id: kind, kind, name: path, used_bytes, total_bytes: disk_bytes, free_bytes }
    // Without a growth rate there is one sample and no forecast.
    if (growth === undefined) return { ...usage, growth: [used_bytes] }
    // Past days are worked back from today: offline gives 446, 450, 454 and 458 GB. Its 42 GB free
    // at 4 GB a day are full in 10.5 days. Zero growth leaves out `full_at`, which would otherwise
    // divide by zero.
    return {
      ...usage,
      growth: [3, 2, 1, 0].map((days) => used_bytes - days * growth),
      forecast: {
        growth_bytes_per_day: growth,
        ...(growth > 0 && { full_at: iso(now() + (free_bytes / growth) * DAY) }),
      },
    }
  }

  /** There is no real disk: `/missing` does not exist, and the system's folders cannot be written. */
  function pathRefusal(place: Place, path: unknown) {
    if (typeof path !== 'string' || !path) return 'required'
    // An unchanged path passes before the other rules, so the database's form can be saved
    // although its folder is fixed.
    if (path === place.path) return
    if (place.kind === 'database') return 'fixed'
    if (!path.startsWith('/') || inside(path, '/missing')) return 'path_not_found'
    if (/^\/(etc|proc|sys|usr)(\/|$)/.test(path)) return 'not_writable'
    // Overlap is tested both ways: `/data` is refused for holding other places, `/data/offline/x`
    // for lying in one. The place itself is skipped, so it may move below its own old folder.
    const other = places.find((each) => each !== place && (inside(path, each.path) || inside(each.path, path)))
    return other && { code: 'overlaps', params: { with: other.kind } }
  }

  // Without an id the titles of all libraries are returned.
  const titlesIn = (id: string | undefined) => titlesOf(library).filter((entry) => !id || entry.library === id)
  const sizeOf = (entry: Entry) => totalBytes(library.leavesOf(entry))

  function largeTitle(entry: Entry): LargeTitle {
    const { id, name, kind } = entry.item
    // Kinds other than series and album are reported as `movie`.
    return {
      item_id: id,
      title: name,
      kind: kind === 'series' || kind === 'album' ? kind : 'movie',
      bytes: sizeOf(entry),
    }
  }

  const handlers: Handlers<StorageExchanges> = {
    '/admin/resources/storage': {
      get: () => ({
        locations: places.map(usageOf),
        libraries: library.libraries.map(({ id, name }) => {
          const sizes = titlesIn(id).map(sizeOf)
          return { library_id: id, name, titles: sizes.length, bytes: sizes.reduce((sum, bytes) => sum + bytes, 0) }
        }),
      }),
    },
    '/admin/resources/storage/titles': {
      get({ query }) {
        const titles = titlesIn(query.text('library_id')).map(largeTitle)
        // Sorting must come before paging, since the cursor points at an item in this
        // largest-first order.
        titles.sort((a, b) => b.bytes - a.bytes)
        return page(titles, (title) => title.item_id, query.number('limit') ?? 10, query.text('cursor'))
      },
    },
    '/admin/storage': { get: () => ({ locations: places.map(settingsOf), retention }) },
    '/admin/storage/locations/{kind}': {
      put({ path, body }) {
        const place = places.find(({ kind }) => kind === path.kind) ?? absent()
        const { cap_bytes } = body
        const capIsBad = cap_bytes !== undefined && !(Number.isSafeInteger(cap_bytes) && cap_bytes >= 0)
        // Both fields are checked before the assignment below, so a refused request leaves the
        // place as it was.
        insistOn({ '/path': pathRefusal(place, body.path), '/cap_bytes': capIsBad ? 'invalid' : undefined })
        // A body without `cap_bytes` copies `undefined` over the old value and so removes the cap.
        return settingsOf(Object.assign(place, { path: body.path, cap_bytes }))
      },
    },
    '/admin/storage/retention': {
      put({ body: { offline_unused_days } }) {
        insistOn({ '/offline_unused_days': outOfRange(offline_unused_days, 0, 3650) })
        // Changed in place because the `/admin/storage` answer reads this same object.
        return Object.assign(retention, { offline_unused_days })
      },
    },
  }

  return {
    locations: () => places.map(usageOf),
    handlers,
  }
}
