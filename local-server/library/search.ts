/*
 * Answers searches, offers suggestion chips and keeps each viewer's recent searches. A search
 * gathers people, genres, library titles and catalogue titles into one list in that order, and
 * `page` then cuts it by cursor. Library titles are narrowed to what the person may open before
 * anything is matched, so names and counts rest on those alone. Recent searches live on the viewer
 * object that the library returns for the session.
 */
import { randomUUID } from 'node:crypto'
import type { SearchExchanges } from '#library/exchanges.ts'
import type { SearchHit } from '#library/records.ts'
import type { Catalogue } from '../discover/catalogue.ts'
import type { Handlers } from '../handlers.ts'
import type { Household } from '../household.ts'
import { iso } from '../household.ts'
import { type Library, mayOpen, type Person } from './library.ts'
import { page } from './pages.ts'
import { has, plain } from './text.ts'

/**
 * The cursor finds its place again by this key. People and genres have neither item nor discovery,
 * so type and name stand in, as in `genre:Drama`.
 */
const keyOf = ({ type, name, item, discovery }: SearchHit) => item?.id ?? discovery?.ref ?? `${type}:${name}`

export function searchHandlers({ now }: Household, library: Library, catalogue: Catalogue): Handlers<SearchExchanges> {
  const searchable = new Set(['film', 'series', 'album', 'artist', 'episode', 'track'])

  function find(q: string, person: Person): SearchHit[] {
    const titles = library
      .list('searchable', (all) => all.filter(({ item }) => searchable.has(item.kind)))
      .filter((entry) => mayOpen(person, entry))
    const films = titles.filter(({ item }) => item.kind === 'film' || item.kind === 'series')

    /** Names that fit, with the number of titles behind each. */
    const named = (type: string, namesOf: (entry: (typeof films)[number]) => string[], most: number): SearchHit[] => {
      // Names with equal counts stay in the order they were met, because the sort is stable; the
      // cut to `most` comes after sorting, so the most frequent names survive.
      const counts = new Map<string, number>()
      for (const entry of films) {
        for (const name of namesOf(entry)) if (has(q, name)) counts.set(name, (counts.get(name) ?? 0) + 1)
      }
      return [...counts]
        .sort(([, a], [, b]) => b - a)
        .slice(0, most)
        .map(([name, count]) => ({ type, name, count, source: 'library' }))
    }
    const people = named('person', catalogue.peopleOf, 8)
    const genres = named('genre', ({ genres }) => genres, 4)
    const byName = titles.filter(({ item }) => has(q, item.name, ...(item.artists ?? []).map(({ name }) => name)))
    // A few letters fit too many names to list what all of them did.
    const known = new Set([...people, ...genres].filter(() => plain(q).length > 3).map(({ name }) => name))
    // With `dra` the genre Drama is a hit itself but brings no films along; `dram` has four
    // letters and lists its films too.
    const byPeople = films.filter((entry) =>
      [...catalogue.peopleOf(entry), ...entry.genres].some((name) => known.has(name)),
    )
    // Has to hold the same kinds as `searchable`: a kind missing here would get index -1 and sort
    // before films.
    const order = ['film', 'series', 'artist', 'album', 'episode', 'track']
    // The set drops a title found both by its name and by its people. Within one kind, matches by
    // name stay ahead of the others.
    const here = [...new Set([...byName, ...byPeople])].sort(
      (a, b) => order.indexOf(a.item.kind) - order.indexOf(b.item.kind),
    )
    // The lookup takes no person, unlike `titles`, so a title the library holds but this person
    // may not open is not offered as a discovery under the same id.
    const away = [...catalogue.titles('film', person), ...catalogue.titles('series', person)].filter(
      ({ item }) => !library.find(item.id) && has(q, item.name),
    )
    return [
      ...people,
      ...genres,
      ...here.map((entry) => ({ type: 'item', source: 'library', item: library.view(person, entry) })),
      ...away.map((entry) => ({
        type: entry.item.kind,
        source: 'discovery',
        discovery: catalogue.card(entry, person),
      })),
    ]
  }

  return {
    '/search': {
      get({ session, query }) {
        const q = query.text('q') ?? ''
        // A query of punctuation alone has no words left, and `has` would then accept every name,
        // so it must not reach `find`.
        const hits = plain(q) ? find(q, session) : []
        return { ...page(hits, keyOf, query.number('limit') ?? 40, query.text('cursor')), total: hits.length }
      },
    },
    '/search/chips': {
      // A kids profile gets the genres without the people.
      get({ session }) {
        const chips = ['Comedy', 'Science fiction', 'Animation', 'Documentary', 'Mystery', 'Romance', 'Music']
        const people = ['Buster Keaton', 'Fritz Lang', 'Lillian Gish']
        return {
          items: [
            ...chips.map((name) => ({ kind: 'genre', name })),
            ...(session.profile?.kids ? [] : people.map((name) => ({ kind: 'person', name }))),
          ],
        }
      },
    },
    '/search/recent': {
      get: ({ session }) => ({ items: library.viewer(session).searches }),
      post({ session, body }) {
        const viewer = library.viewer(session)
        const q = String(body.q ?? '').trim()
        // Compared in plain form, so searching `Café` after `cafe` moves the search to the top in
        // its new spelling instead of listing both. A blank search changes nothing.
        const others = viewer.searches.filter((search) => plain(search.q) !== plain(q))
        if (q) viewer.searches = [{ id: randomUUID(), q, at: iso(now()) }, ...others].slice(0, 10)
      },
      delete({ session }) {
        library.viewer(session).searches = []
      },
    },
    '/search/recent/{recent_id}': {
      delete({ session, path }) {
        const viewer = library.viewer(session)
        viewer.searches = viewer.searches.filter(({ id }) => id !== path.recent_id)
      },
    },
  }
}
