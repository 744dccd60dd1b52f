/*
 * Answers a request for the titles of one library. The listing is sorted first, mixed with titles
 * that are still waited for, narrowed by rights, filters, genres, text and years, and only then
 * cut into a page. Totals, letters and genres are counted over the whole narrowed list, not over
 * the page. A request with `ref` takes a short way out and looks up one title alone.
 */
import type { LibraryExchanges } from '#library/exchanges.ts'
import type { LibraryItem, LibraryItemsPage, LibrarySort } from '#library/records.ts'
import { refOf } from '../discover/catalogue.ts'
import type { Requests } from '../discover/requests.ts'
import { absent, type Call } from '../handlers.ts'
import { type Library, mayOpen } from './library.ts'
import { page } from './pages.ts'
import { has } from './text.ts'
import type { Entry } from './titles/entries.ts'

type ItemsCall = Call<LibraryExchanges['/libraries/{library_id}/items']['get']>

/**
 * Numbers compare by value, so `Part 2` comes before `Part 10`; case and accents make no
 * difference.
 */
const collator = new Intl.Collator('en', { numeric: true, sensitivity: 'base' })

const letters = new Map<string, string>()

/** `A` to `Z`; everything else stands behind them under `#`. */
export function letterOf(name: string): string {
  let letter = letters.get(name)
  if (!letter) {
    // NFD splits an accent from its letter, so `Élan` goes under `E`. Leading punctuation is
    // skipped, but a digit counts as the first character: `9 Lives` goes under `#`, as do names in
    // other scripts.
    const first =
      name
        .normalize('NFD')
        .match(/[\p{L}\p{N}]/u)?.[0]
        ?.toUpperCase() ?? '#'
    letter = first >= 'A' && first <= 'Z' ? first : '#'
    letters.set(name, letter)
  }
  return letter
}

const byName = (a: Entry, b: Entry): number => {
  const [behindA, behindB] = [letterOf(a.item.name) === '#', letterOf(b.item.name) === '#']
  return Number(behindA) - Number(behindB) || collator.compare(a.item.name, b.item.name)
}

/**
 * All ascending; `listItems` reverses the result for descending order. A missing year or runtime
 * counts as 0. Where an order has no second criterion, ties keep the order they came in, as
 * sorting is stable.
 */
const orders: Record<LibrarySort, (a: Entry, b: Entry) => number> = {
  name: byName,
  added: (a, b) => a.added_at - b.added_at,
  year: (a, b) => (a.item.year ?? 0) - (b.item.year ?? 0) || byName(a, b),
  score: (a, b) => a.score - b.score || byName(a, b),
  runtime: (a, b) => (a.item.runtime_s ?? 0) - (b.item.runtime_s ?? 0),
  updated: (a, b) => a.updated_at - b.updated_at,
  artist: (a, b) =>
    collator.compare(a.item.artists?.[0]?.name ?? '', b.item.artists?.[0]?.name ?? '') || orders.year(a, b),
}

/** One listing of a library: its titles, and those that somebody waits for. */
export function listItems(library: Library, requests: Requests, { session, path, query }: ItemsCall): LibraryItemsPage {
  const record = library.libraries.find(({ id }) => id === path.library_id) ?? absent()
  const { seen } = library.viewer(session)
  // Waiting titles belong to no library yet, so only the first library of their kind shows them;
  // otherwise each library of that kind would repeat them.
  const isFirst = record === library.libraries.find(({ kind }) => kind === record.kind)
  const waiting = isFirst ? requests.waitingFor(session, record.kind) : []

  const ref = query.text('ref')
  if (ref) {
    const here = library.list('all', (all) => all).find((entry) => refOf(entry) === ref && mayOpen(session, entry))
    // A title already in the library wins over a waiting one with the same reference. If neither
    // is found, the answer is an empty list, not an error.
    const item = here ? library.view(session, here) : waiting.find((entry) => entry.item.catalog_ref === ref)?.item
    return { items: item ? [item] : [], total: item ? 1 : 0 }
  }

  const kind = record.kind === 'music' ? (query.text('view') === 'artists' ? 'artist' : 'album') : undefined
  const sort = (Object.hasOwn(orders, query.text('sort') ?? '') ? query.text('sort') : 'name') as LibrarySort
  // The key names all that the callback depends on: library, kind and sort. Nothing in it belongs
  // to a viewer, so rights and filters have to be applied afterwards.
  const sorted = library.list(`${record.id} ${kind} ${sort}`, (all) =>
    all
      .filter((entry) => entry.library === record.id)
      .filter(({ item }) => (kind ? item.kind === kind : item.kind === 'film' || item.kind === 'series'))
      .sort(orders[sort]),
  )

  const tests: Record<string, (entry: Entry) => unknown> = {
    '4k': ({ item }) => item.uhd,
    hdr: ({ hdr }) => hdr,
    has_new: (entry) => library.view(session, entry).has_new,
    airing: ({ airing }) => airing,
    // The item's own value decides, even when it is `false`; the children are asked only if it has
    // none.
    lossless: (entry) => entry.item.lossless ?? library.childrenOf(entry).some(({ item }) => item.lossless),
    requested: (entry) => entry.item.request ?? requests.brought(entry),
    // One unwatched leaf is enough, so a half-watched series still passes.
    unwatched: (entry) => library.leavesOf(entry).some(({ item }) => !seen.get(item.id)?.watched),
  }
  // A key without a test matches nothing, so a filter that is not known empties the list instead
  // of being ignored.
  const filters = query.list('filter').map((key) => tests[key] ?? (() => false))
  const genres = query.list('genre')
  const text = query.text('q')
  const [from, to] = [query.number('year_min') ?? 0, query.number('year_max') ?? 9999]
  // A title without a year counts as 0: it passes while no `year_min` is set and drops out with
  // any above 0.
  const inYears = ({ item: { year = 0 } }: Entry) => kind === 'artist' || (year >= from && year <= to)

  // Copied before sorting, so that the list from `library.list` stays untouched.
  const all = waiting.length > 0 && kind !== 'artist' ? [...sorted, ...waiting].sort(orders[sort]) : sorted
  const ofAnyYear = all.filter(
    (entry) =>
      mayOpen(session, entry) &&
      filters.every((test) => test(entry)) &&
      genres.every((genre) => entry.genres.includes(genre)) &&
      (!text || has(text, entry.item.name, ...(entry.item.artists ?? []).map(({ name }) => name))),
  )
  // Kept apart from `ofAnyYear`, from which the year facet is made: choosing a year must not
  // remove the other years from the choice.
  const listed = ofAnyYear.filter(inYears)
  if ((query.text('order') ?? (sort === 'added' ? 'desc' : 'asc')) === 'desc') listed.reverse()

  const letter = query.text('letter')
  const first = letter ? listed.findIndex(({ item }) => letterOf(item.name) === letter) : 0
  const cursor = query.text('cursor')
  // A letter sets where the first page starts; with a cursor the whole list is handed on. A letter
  // that nobody has gives -1 and starts at the top.
  const start = cursor || first < 0 ? 0 : first
  const keyOf = ({ item }: Entry) => item.id
  const { items, next_cursor } = page(listed.slice(start), keyOf, query.number('limit') ?? 60, cursor)

  const counts = new Map<string, number>()
  const found = new Set<string>()
  for (const { item, genres } of listed) {
    const letter = letterOf(item.name)
    counts.set(letter, (counts.get(letter) ?? 0) + 1)
    for (const genre of genres) found.add(genre)
  }
  const years = new Set(ofAnyYear.map(({ item }) => item.year ?? 0).filter(Boolean))
  // Waiting entries go out as they are; the others are first fitted to the viewer.
  return {
    items: items.map((entry): LibraryItem => (entry.item.request ? entry.item : library.view(session, entry))),
    ...(next_cursor && { next_cursor }),
    total: listed.length,
    requested_count: listed.filter(({ item }) => item.request).length,
    ...(kind !== 'artist' && {
      facets: {
        genres: [...found].sort(collator.compare),
        years: [...years].sort((a, b) => b - a),
      },
    }),
    letters: [...counts]
      .map(([letter, count]) => ({ letter, count }))
      .sort((a, b) => order(a.letter) - order(b.letter)),
  }
}

/**
 * `#` goes last. Each letter occurs once in the counts, so two infinities are not subtracted from
 * each other, which would give `NaN`.
 */
const order = (letter: string): number => (letter === '#' ? Number.POSITIVE_INFINITY : letter.charCodeAt(0))
