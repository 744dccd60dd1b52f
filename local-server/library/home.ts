/*
 * Builds the home screen from a table of rows, each of which works out its entries for one person
 * when asked. `layoutOf` decides on order and visibility, from the viewer's own layout or else
 * from the table; `/me/home` then takes the first page of each visible row, and the address of a
 * single row goes on from a cursor. Nothing is kept here: the layout and what was put away live in
 * the library's viewer for the profile.
 */
import type { ItemKind } from '#core/api/records.ts'
import type { HomeExchanges } from '#library/exchanges.ts'
import type { HomeEntry, HomeLayout, HomeRow } from '#library/records.ts'
import type { Cleanup } from '../admin/cleanup/index.ts'
import type { Catalogue } from '../discover/catalogue.ts'
import { absent, type Handlers, refuse } from '../handlers.ts'
import { iso } from '../household.ts'
import type { Friends } from '../social/friends.ts'
import type { Collections } from './collections.ts'
import { type Library, mayOpen, type Person } from './library.ts'
import { page } from './pages.ts'
import type { Entry } from './titles/entries.ts'
import { isBegun, nextEpisode } from './viewers.ts'

interface RowKind {
  kind: string
  title_key?: string
  entries(person: Person): HomeEntry[]
}

/** Two entries of a row may hold the same item: two friends watch it. */
const keyOf = ({ item, friend }: HomeEntry) => `${item.id} ${friend?.profile_id ?? ''}`

export function homeHandlers(
  library: Library,
  {
    catalogue,
    friends,
    cleanup,
    collections,
  }: { catalogue: Catalogue; friends: Friends; cleanup: Cleanup; collections: Collections },
): Handlers<HomeExchanges> {
  // The sorted list is kept once for everybody, so it must not depend on the person. Access is
  // checked afterwards and before the cut at 30, so somebody who may open little still gets up to
  // 30 entries.
  const newest = (person: Person, ...kinds: ItemKind[]): HomeEntry[] =>
    library
      .list(`newest ${kinds}`, (all) =>
        all.filter(({ item }) => kinds.includes(item.kind)).sort((a, b) => b.added_at - a.added_at),
      )
      .filter((entry) => mayOpen(person, entry))
      .slice(0, 30)
      .map((entry) => ({ item: library.view(person, entry) }))

  // Gives an array of one or none, so that callers can loop or `flatMap` over ids and those that
  // are gone or not allowed simply drop out.
  const known = (person: Person, id: string): Entry[] => {
    const entry = library.find(id)
    return entry && mayOpen(person, entry) ? [entry] : []
  }

  /** What was begun and how each series goes on, the latest first. */
  function toContinue(person: Person): HomeEntry[] {
    const viewer = library.viewer(person)
    const found: { at: number; entry: HomeEntry }[] = []
    const watchedSeries = new Map<string, number>()
    for (const [id, seen] of viewer.seen) {
      for (const { item } of known(person, id)) {
        // Noted before the check below, because finished and put-away episodes count as well.
        // Episodes seen at 100 and 250 date the series 250, in whichever order they come.
        if (item.series_id) watchedSeries.set(item.series_id, Math.max(seen.at, watchedSeries.get(item.series_id) ?? 0))
        if (!isBegun(seen) || seen.put_away) continue
        const { position_s, duration_s, device, at, thread } = seen
        const resume = { position_s, duration_s, updated_at: iso(at), thread, ...(device && { last_device: device }) }
        found.push({ at, entry: { item: { ...item, watch: { position_s, duration_s } }, resume } })
      }
    }
    for (const [id, at] of watchedSeries) {
      for (const series of known(person, id)) {
        const next = nextEpisode(viewer, library.leavesOf(series))
        // Any record rules the next episode out here: a begun one is already listed with its
        // `resume`, and one put away unseen has a record for just this purpose.
        if (!next || viewer.seen.has(next.item.id)) continue
        found.push({ at, entry: { item: next.item, next: true } })
      }
    }
    return found.sort((a, b) => b.at - a.at).map(({ entry }) => entry)
  }

  function becauseWatched(person: Person): HomeEntry[] {
    const { seen } = library.viewer(person)
    const seeds = [...seen]
      .filter(([, { watched }]) => watched)
      .sort(([, a], [, b]) => b.at - a.at)
      .flatMap(([id]) => known(person, id))
      .filter(({ item }) => item.kind === 'film')
      .slice(0, 4)
    // Each of the four latest watched films suggests up to four others, so at most 16. Only films
    // that are here and have no record in `seen` qualify; a begun one is left out too.
    const likes = seeds.map((seed) =>
      catalogue
        .similar(seed, person)
        .filter(({ item }) => library.find(item.id) && !seen.has(item.id))
        .slice(0, 4)
        .map((entry) => ({
          item: library.view(person, entry),
          because: { item_id: seed.item.id, name: seed.item.name },
        })),
    )
    // A map keeps the first place of a key but its last value. A film suggested by the first and
    // the third seed stands where the first put it, with `because` naming the third.
    return [...new Map(likes.flat().map((entry) => [entry.item.id, entry])).values()]
  }

  // The order of these keys is the order of the rows for a profile without a layout of its own.
  const rows: Record<string, RowKind> = {
    continue: { kind: 'continue', entries: toContinue },
    friends: {
      kind: 'friends',
      entries(person) {
        const { watching, recent } = friends.activity(person, 20)
        const now = watching.map(({ friend, item }) => ({ item, friend, watching_now: true }))
        return [...now, ...recent.map(({ friend, item }) => ({ item, friend }))].filter(
          ({ item }) => item.kind === 'film' || item.kind === 'episode',
        )
      },
    },
    recommended: {
      kind: 'recommended',
      entries: (person) =>
        friends.inbox(person).flatMap(({ item_id, from }) =>
          known(person, item_id).map((entry) => ({
            item: library.view(person, entry),
            friend: { profile_id: from.id, name: from.name, color: from.color },
          })),
        ),
    },
    new_films: { kind: 'new_films', entries: (person) => newest(person, 'film') },
    new_series: {
      kind: 'new_series',
      // Sorted by `updated_at`, which `arrive` renews while it leaves `added_at` alone, so a
      // series climbs again when a further season comes.
      entries: (person) =>
        library
          .list('latest episodes', (all) =>
            all.filter(({ item }) => item.kind === 'series').sort((a, b) => b.updated_at - a.updated_at),
          )
          .filter((entry) => mayOpen(person, entry))
          .slice(0, 24)
          .map((entry) => ({ item: library.view(person, entry) })),
    },
    watchlist: {
      kind: 'watchlist',
      entries: (person) =>
        [...library.viewer(person).watchlist.keys()]
          .reverse()
          .flatMap((id) => known(person, id))
          .map((entry) => ({ item: library.view(person, entry) })),
    },
    because: { kind: 'because', entries: becauseWatched },
    new_music: { kind: 'new_music', entries: (person) => newest(person, 'album') },
    collections: {
      kind: 'collections',
      title_key: 'browse.collections',
      entries: (person) => collections.list(person).map((item) => ({ item })),
    },
    // Newer servers know rows that this client does not.
    seasonal: {
      kind: 'seasonal',
      title_key: 'home.row.seasonal',
      // Takes the sixth to the ninth of the newest films; with five or fewer the row is empty.
      entries: (person) => newest(person, 'film').slice(5, 9),
    },
  }

  function layoutOf(person: Person): HomeLayout {
    const { layout } = library.viewer(person)
    const own = layout ?? Object.keys(rows).map((id) => ({ id, hidden: false }))
    return {
      customized: layout !== undefined,
      rows: own.flatMap(({ id, hidden }) => {
        // An id that the table does not know yields no `kind`, and its row is dropped instead of
        // failing the whole layout.
        const { kind, title_key } = rows[id] ?? {}
        return kind ? { id, hidden, kind, ...(title_key && { title_key }) } : []
      }),
    }
  }

  return {
    '/me/home': {
      get({ session, query }) {
        const limit = query.number('limit') ?? 12
        // Hidden rows go before any entries are worked out, so they cost nothing.
        const shown = layoutOf(session).rows.filter(({ hidden }) => !hidden)
        return {
          rows: shown.map(
            ({ hidden: _, ...row }): HomeRow => ({
              ...row,
              ...page(rows[row.id]?.entries(session) ?? [], keyOf, limit),
            }),
          ),
        }
      },
    },
    '/me/home/rows/{row_id}': {
      get({ session, path, query }) {
        // Only the table's own keys count: a path such as `constructor` would otherwise find an
        // inherited member of the object.
        const row = Object.hasOwn(rows, path.row_id) ? rows[path.row_id] : undefined
        // Uses the same `keyOf` and entries as `/me/home`, so that the cursor given there
        // continues here.
        return page((row ?? absent()).entries(session), keyOf, query.number('limit') ?? 12, query.text('cursor'))
      },
    },
    '/me/home/layout': {
      get: ({ session }) => layoutOf(session),
      put({ session, body }) {
        const known = (body.rows ?? []).filter(({ id }) => Object.hasOwn(rows, id))
        if (known.length === 0) throw refuse(422, 'invalid', { fields: { '/rows': 'required' } })
        // Rows that the body leaves out are added at the end, visible. Sending only `friends` puts
        // it first and the other rows after it in the order of the table, so no row gets lost.
        const left = Object.keys(rows).filter((id) => !known.some((row) => row.id === id))
        library.viewer(session).layout = [
          ...known.map(({ id, hidden }) => ({ id, hidden: hidden === true })),
          ...left.map((id) => ({ id, hidden: false })),
        ]
        return layoutOf(session)
      },
      delete({ session }) {
        // The property itself goes, since `layoutOf` takes anything but `undefined` for a
        // customized layout.
        delete library.viewer(session).layout
        return layoutOf(session)
      },
    },
    '/me/continue': {
      // An entry without `resume` is a next episode not yet started: it gets position 0, and
      // `resume_only=true` leaves it out before the limit is applied.
      get: ({ session, query }) => ({
        items: toContinue(session)
          .filter(({ resume }) => resume || query.text('resume_only') !== 'true')
          .slice(0, query.number('limit') ?? 12)
          .map(({ item, resume }) => ({ item, position_s: resume?.position_s ?? 0 })),
      }),
    },
    '/me/continue/{item_id}': {
      delete({ session, path }) {
        const viewer = library.viewer(session)
        const { item } = library.open(session, path.item_id)
        // A next episode has no record yet, so one is made to carry `put_away`. Its `at` of 0
        // cannot move the series in `toContinue`, where the latest time wins.
        const seen = viewer.seen.get(item.id) ?? {
          position_s: 0,
          duration_s: item.runtime_s ?? 0,
          watched: false,
          at: 0,
          thread: [],
        }
        viewer.seen.set(item.id, { ...seen, put_away: true })
      },
    },
    '/leaving-soon': {
      get: ({ session }) => ({
        items: cleanup
          .scheduled()
          .filter(({ item_id }) => known(session, item_id).length > 0)
          .map(({ item_id, kind, title, delete_at }) => ({ item_id, kind, title, delete_at })),
      }),
    },
  }
}
