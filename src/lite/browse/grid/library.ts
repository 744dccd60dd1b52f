/*
 * Shows the libraries of one kind as a grid with options and a status line, and restores that grid
 * after a visit to a title. `libraryScreen` gets the libraries and hands them to `gridScreen`,
 * where each query opens a new listing and grid in a turn of its own. A turn that ends on the way
 * to a title leaves its listing in `saved`, which the next grid takes over.
 */
import type { Library, LibraryKind } from '#library/records.ts'
import { append, dim, fill, h, listen } from '../../dom.ts'
import { inTurns } from '../../scope.ts'
import { LIBRARY_EVENT, REQUEST_EVENT } from '../changes.ts'
import { type BrowseContext, getJson } from '../context.ts'
import { entering, initialFocus } from '../controls.ts'
import type { Words } from '../items.ts'
import { loadScreen, showNotice } from '../screen.ts'
import { followChanges } from './follow.ts'
import { cardId, Grid } from './grid.ts'
import { Listing, type Query } from './listing.ts'
import { optionRow } from './options.ts'

interface SavedGrid {
  libraries: Library[]
  listing: Listing
  openedKey: string | undefined
  scrolled: number
}

/** The grid from which a title was opened, until the next grid is built. */
let saved: SavedGrid | undefined
// Belongs to the module and not to a screen, so that a listing put aside still hears of request
// steps.
listen<CustomEvent>(window, REQUEST_EVENT, ({ detail }) => saved?.listing.note(detail))

const TITLE_PATH = /^\/(film|series|discover\/title)\//

function statusText({ text }: Words, { total, requested, query }: Listing): string {
  // Of 12 titles with 3 requested, 9 are available. The filter for requests shows both numbers
  // even at zero.
  if (requested > 0 || query.filter === 'requested') {
    return text('litebrowse.library.availability', { available: total - requested, requested })
  }
  return total > 0 ? text('litebrowse.library.total', { n: total }) : text('litebrowse.library.empty')
}

function gridScreen(ctx: BrowseContext, libraries: Library[], first: Library): void {
  const { main, host } = ctx
  const status = dim('', 'status')
  const box = h('div', { class: 'vgrid', role: 'list' })
  const nextTurn = inTurns(ctx)
  // A grid of another kind of library does not match and is dropped by the next line.
  const before = libraries.some(({ id }) => id === saved?.listing.query.libraryId) ? saved : undefined
  saved = undefined

  /** Puts a listing in the place of the one before. */
  function open(listing: Listing) {
    const turn = nextTurn()
    const grid = new Grid(turn, box, listing)
    const showStatus = () => fill(status, statusText(host, listing))
    const catchUp = followChanges(turn, listing, () => {
      showStatus()
      // When the focused title is gone the first card takes over, and in an empty grid the option
      // for requests.
      if (!grid.redraw() && !grid.focusCard(0)) host.focus.focusItem('main:requested')
    })
    turn.own(() => {
      // Relies on the address having changed before the turn ends. A new query ends the turn on
      // the same address, so nothing is saved then.
      const opensTitle = TITLE_PATH.test(location.pathname.slice(host.href('').length))
      const keeps = opensTitle && listing.items.length > 0
      saved = keeps ? { libraries, listing, openedKey: grid.openedKey, scrolled: pageYOffset } : undefined
    })
    grid.draw()
    return { turn, grid, showStatus, catchUp }
  }

  /** `entry` says whether the first card takes the focus; without one it stays on the option that was pressed. */
  async function load(query: Query, entry?: BrowseContext): Promise<void> {
    const listing = new Listing(host, query)
    const { turn, grid, showStatus } = open(listing)
    fill(status, host.text('litebrowse.loading'))
    const isLoaded = await listing.reload(turn.live)
    // Another query may have been chosen during the wait; its status and focus must not be
    // overwritten.
    if (!turn.live()) return
    if (!isLoaded) {
      fill(status)
      // The notice takes a turn too, in place of the failed listing. Its retry enters anew, so the
      // focus moves to the first card.
      return showNotice(nextTurn(), 'litebrowse.error', () => load(query, entering(ctx)))
    }
    showStatus()
    grid.draw()
    if (entry) initialFocus(entry, listing.items.length > 0 ? cardId(0) : 'main:s-name')
    else host.focus.remember('main', cardId(0))
  }

  function restore({ listing, openedKey, scrolled }: SavedGrid): void {
    const { grid, showStatus, catchUp } = open(listing)
    showStatus()
    // `open` has drawn once already, which gave the box its full height; without that the page
    // could not scroll this far. The next draw adds the cards at the new position.
    scrollTo(0, scrolled)
    grid.draw()
    grid.openedKey = openedKey
    // A title that is no longer listed gives -1, which becomes the first card.
    initialFocus(ctx, cardId(Math.max(0, grid.indexOf(openedKey))))
    catchUp()
  }

  const query = before?.listing.query ?? { libraryId: first.id, sort: 'name' }
  append(main, optionRow(ctx, libraries, query, load), status, box)
  if (before) restore(before)
  else void load(query, ctx)
}

export function libraryScreen(ctx: BrowseContext, kind: LibraryKind): void {
  const loader = loadScreen(ctx, {
    async load() {
      // Coming back from a title asks nothing, unless something has changed meanwhile.
      if (saved?.libraries[0]?.kind === kind && !saved.listing.isStale) return saved.libraries
      // A stale grid comes this way, yet is still restored: only the libraries are asked for here,
      // and `catchUp` reloads the titles.
      const { items } = await getJson(ctx.host, 'GET /libraries')
      return items.filter((library) => library.kind === kind)
    },
    draw(view, libraries) {
      if (libraries[0]) return gridScreen(view, libraries, libraries[0])
      showNotice(view, 'litebrowse.library.none')
      view.own(listen(window, LIBRARY_EVENT, () => loader.restart()))
    },
  })
}
