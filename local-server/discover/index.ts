/*
 * Answers the discover and request routes by building lists of catalogue entries or calling the
 * request store. A list starts as the catalogue's titles for a kind and person, is shaped by a
 * row, re-sorted if asked, filtered, cut into a page and turned into cards. The list is built anew
 * for every page, so its order must come out the same each time for a cursor to keep its place.
 * The request routes check the body or look up the title, and leave rights and state changes to
 * the requests object, whose commands also serve as the feature's control.
 */
import type { DiscoverExchanges, RequestsExchanges } from '#discover/exchanges.ts'
import { isRequestActive } from '#discover/live-request.ts'
import type { CatalogueKind } from '#discover/records.ts'
import { absent, type Feature, invalid } from '../handlers.ts'
import type { Library, Person } from '../library/library.ts'
import { page, pageAmong } from '../library/pages.ts'
import { hashOf } from '../library/random.ts'
import type { Entry } from '../library/titles/entries.ts'
import { type Catalogue, kinds, type Wanted } from './catalogue.ts'
import type { Requests } from './requests.ts'

const PAGE = 24
const terms = ['q', 'genre', 'year', 'sort', 'category'] as const
const musicGenres = 'rock pop electronic hip-hop jazz folk metal indie classical soul blues ambient'.split(' ')
const keyOf = ({ item }: Entry) => item.id
/**
 * A title without a year counts as year 0 and sinks to the end.
 */
const newest = (a: Entry, b: Entry) => (b.item.year ?? 0) - (a.item.year ?? 0)
const best = (a: Entry, b: Entry) => b.score - a.score

/** The rows of the catalogue: how a list is cut down and ordered for each. */
const rows: Record<string, (all: Entry[]) => Entry[]> = {
  trending_films: (all) => shuffled(all, 'trending'),
  popular_films: (all) => all,
  // A missing year counts as 0 here too, so undated titles drop out. The filter has made a new
  // array, which is why sorting in place leaves the catalogue's own list alone.
  upcoming_films: (all) => all.filter(({ item }) => (item.year ?? 0) >= 2025).sort(newest),
  top_rated_films: (all) => all.toSorted(best),
  trending_series: (all) => shuffled(all, 'trending'),
  popular_series: (all) => all,
  airing_series: (all) => all.filter(({ airing }) => airing),
  top_rated_series: (all) => all.toSorted(best),
  new_releases: (all) => all.toSorted(newest),
  popular_albums: (all) => all,
  acclaimed_albums: (all) => shuffled(all, 'acclaimed'),
}

/**
 * Orders by a hash of the word and the item id instead of by chance, so the order holds from one
 * page to the next. Another word gives the same titles another order.
 */
const shuffled = (all: Entry[], word: string) =>
  all.toSorted((a, b) => hashOf(word + a.item.id) - hashOf(word + b.item.id))

const sorts: Record<string, (a: Entry, b: Entry) => number> = { rating: best, year: newest }

/**
 * The kind picks rows by their id: "album" takes new_releases, popular_albums and
 * acclaimed_albums, "film" takes the four ids with "films", and anything else gets the series
 * rows.
 */
const rowsOf = (kind: string) =>
  Object.entries(rows).filter(([id]) =>
    (kind === 'album' ? /albums|releases/ : kind === 'film' ? /films/ : /series/).test(id),
  )

/** `connected`: films and series have a source. Music has its own. */
export function discoverFeature(library: Library, catalogue: Catalogue, requests: Requests, connected: () => boolean) {
  // Without a sort the list keeps the order it came in, which is the order of its row. Sorting
  // makes a copy, since the list may be the catalogue's own.
  const sorted = (list: Entry[], sort?: string) => {
    const order = sorts[sort ?? '']
    return order ? list.toSorted(order) : list
  }

  function find(
    kind: string,
    person: Person,
    wanted: Wanted & { sort?: string | undefined; category?: string | undefined },
  ) {
    const all = catalogue.titles(kind, person)
    // A category must belong to the kind: "popular_albums" asked for with kind "film" matches no
    // row, and the whole catalogue of films is used.
    const row = rowsOf(kind).find(([id]) => id === wanted.category)?.[1]
    // The row comes first and the sort after it, so an explicit sort overrides the row's order.
    // Equal entries stay in row order because toSorted is stable.
    return sorted(row ? row(all) : all, wanted.sort).filter((entry) => catalogue.matches(entry, wanted))
  }

  const pageOf = <T>(list: Entry[], cursor: string | undefined, as: (entry: Entry) => T) => {
    // next_cursor is left out of the answer when there is no further page.
    const { items, next_cursor } = page(list, keyOf, PAGE, cursor)
    return { items: items.map(as), ...(next_cursor && { next_cursor }) }
  }

  /** What the page of a studio or year is called; nothing where there is no such page. */
  function labelOf(axis: string | undefined, key: string): string | undefined {
    if (axis === 'studio') return catalogue.studio(key)?.name
    // Accepts a year or a decade from 1900 to 2099: "1994" and "1990s" pass, "1995s" and "2100" do
    // not.
    return axis === 'year' && /^(19|20)\d(\d|0s)$/.test(key) ? key : undefined
  }

  return {
    control: requests.commands,
    handlers: {
      '/discover': {
        get({ session, query }) {
          // Without a source the page still answers, but says that it is unavailable; the find
          // route below answers as absent instead.
          if (!connected()) return { available: false, rows: [] }
          const wanted = query.text('kind') as CatalogueKind | undefined
          const card = (entry: Entry) => catalogue.card(entry, session)
          const { seen } = library.viewer(session)
          // Films watched to the end, latest first. Ids that the library no longer finds vanish in
          // flatMap, because an empty array adds nothing.
          const watched = [...seen]
            .filter(([, { watched }]) => watched)
            .sort(([, a], [, b]) => b.at - a.at)
            .flatMap(([id]) => library.find(id) ?? [])
            .filter(({ item }) => item.kind === 'film')
          return {
            available: true,
            rows: (wanted ? [wanted] : kinds).flatMap((kind) => {
              const all = catalogue.titles(kind, session)
              return rowsOf(kind).map(([id, row]) => ({ id, items: row(all).slice(0, 20).map(card) }))
            }),
            because: watched.slice(0, 2).map((seed) => ({
              seed: { item_id: seed.item.id, name: seed.item.name },
              items: catalogue.similar(seed, session).slice(0, 10).map(card),
            })),
          }
        },
      },
      '/discover/find': {
        get({ session, query }) {
          if (!connected()) absent()
          // The names are taken apart in the order of terms, so the two must change together.
          const [q, genre, year, sort, category] = terms.map((name) => query.text(name))
          const found = find(query.text('kind') ?? 'film', session, {
            q,
            genre,
            year,
            sort,
            category,
            rating: query.number('rating'),
          })
          // The total counts everything found, not just the entries on this page.
          return {
            ...pageOf(found, query.text('cursor'), (entry) => catalogue.card(entry, session)),
            total: found.length,
          }
        },
      },
      '/discover/music': {
        get({ session }) {
          const all = catalogue.titles('album', session)
          // Rows of albums are cut to 20 before they become cards, so no cards are built for
          // entries that are not shown.
          const items = (row: (all: Entry[]) => Entry[]) =>
            row(all)
              .slice(0, 20)
              .map((entry) => catalogue.album(entry, session))
          return { rows: rowsOf('album').map(([id, row]) => ({ id, items: items(row) })) }
        },
      },
      '/discover/music/find': {
        get({ session, query }) {
          const [q, genre, year, sort, category] = terms.map((name) => query.text(name))
          const found = find('album', session, { q, genre, year, sort, category })
          return {
            ...pageOf(found, query.text('cursor'), (entry) => catalogue.album(entry, session)),
            total: found.length,
          }
        },
      },
      '/discover/music/genres': { get: () => ({ genres: musicGenres.map((id) => ({ id })) }) },
      '/discover/genres': { get: () => ({ genres: catalogue.genres() }) },
      '/discover/title/{ref}': {
        get: ({ session, path }) => catalogue.title(catalogue.find(path.ref, session) ?? absent(), session),
      },
      '/discover/library/{item_id}': {
        get({ session, path }) {
          // The entry is opened through the library for this session; kinds other than film and
          // series have no title page and end as absent.
          const entry = library.open(session, path.item_id)
          return entry.item.kind === 'film' || entry.item.kind === 'series' ? catalogue.title(entry, session) : absent()
        },
      },
      '/discover/browse': {
        get({ session, query }) {
          const [axis, key = '', kind = 'film'] = [query.text('axis'), query.text('key'), query.text('kind')]
          // An axis other than genre or year is treated as a studio here. If it is not "studio"
          // either, no label is found below and the answer is absent.
          const wanted: Wanted = axis === 'genre' ? { genre: key } : axis === 'year' ? { year: key } : { studio: key }
          const found = find(kind, session, { ...wanted, sort: query.text('sort') })
          const genre = catalogue.genres().find(({ id }) => id === wanted.genre)
          // A year is offered for all kinds without looking, while a studio lists just the kinds
          // in which it has a title. A genre brings its own kinds and never gets here.
          const exists = (each: string) => axis === 'year' || find(each, session, wanted).length > 0
          // The label decides whether the page exists: a genre's name, else a studio's name or the
          // year itself, else absent.
          return {
            ...pageOf(found, query.text('cursor'), (entry) => catalogue.card(entry, session)),
            label: genre?.name ?? labelOf(axis, key) ?? absent(),
            kinds: genre?.kinds ?? kinds.filter(exists),
          }
        },
      },
      '/discover/person/{ref}': {
        get({ session, path, query }) {
          const { about, credits } = catalogue.person(path.ref, session) ?? absent()
          // The role is part of the key because one person can stand twice at the same title, say
          // as director and as actor. With the id alone a cursor could not tell the two credits
          // apart.
          const { items, ...rest } = page(credits, ({ entry, role }) => keyOf(entry) + role, PAGE, query.text('cursor'))
          const shown = items.map(({ entry, role }) => ({
            title: catalogue.card(entry, session),
            ...(role && { role }),
          }))
          return { ...about, credits: shown, ...rest }
        },
      },
      '/discover/studio/{ref}': { get: ({ path }) => catalogue.studio(path.ref) ?? absent() },

      '/requests': {
        get({ session, query }) {
          const list = requests.list(session, query.text('scope') ?? 'mine')
          const state = query.text('state')
          // The state is passed as a test instead of filtering the list first. A request that has
          // changed state since the last page is then still in the list, so a cursor that points
          // at it keeps its place.
          return pageAmong(
            list,
            (request) => !state || request.state === state,
            query.number('limit') ?? 50,
            query.text('cursor'),
          )
        },
        // The title is looked up for this session first, so a reference that the catalogue does
        // not give this person ends as absent before any request is made.
        post: ({ session, body }) => requests.create(session, catalogue.find(body.ref, session) ?? absent(), body),
      },
      '/requests/access': { get: ({ session }) => requests.access(session) },
      '/requests/count': {
        get({ session }) {
          const { manage, films, series, music } = requests.access(session)
          // One kind that is not "none" is enough to show requests, and a manager sees them in any
          // case.
          return {
            visible: manage || [films, series, music].some(({ mode }) => mode !== 'none'),
            // An approver's own request is counted once.
            active: requests.list(session, 'mine').filter((own) => isRequestActive(own.state) && !own.can_decide)
              .length,
            approvals: requests.list(session, 'all').filter(({ can_decide }) => can_decide).length,
          }
        },
      },
      '/requests/{request_id}': {
        get: ({ session, path }) => requests.get(session, path.request_id),
        delete({ session, path }) {
          requests.cancel(session, path.request_id)
        },
      },
      '/requests/{request_id}/approve': {
        // No decision object means approval; decline passes one with the reason.
        post: ({ session, path }) => requests.decide(session, path.request_id, undefined),
      },
      '/requests/{request_id}/decline': {
        post({ session, path, body }) {
          // A reason of nothing but blanks is refused like a missing one, and the trimmed text is
          // what gets stored.
          const reason = String(body.reason ?? '').trim()
          if (!reason) throw invalid({ '/reason': 'required' })
          return requests.decide(session, path.request_id, { reason })
        },
      },
      '/requests/{request_id}/retry': { post: ({ session, path }) => requests.retry(session, path.request_id) },
    },
  } satisfies Feature<DiscoverExchanges & RequestsExchanges>
}
