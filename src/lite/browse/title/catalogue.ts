/*
 * Shows a title of the catalogue with the state of its request, and hands over to the library's
 * screen once the answer says that the title is there. Each drawing notes the request's status,
 * which decides whether index events and the timer lead to a reload. Events and timer share one
 * loader, so a single path redraws the screen.
 */
import { everyWhileVisible } from '#core/plain/every-while-visible.ts'
import type { CatalogueTitle, RequestState } from '#discover/records.ts'
import type { LibraryItemDetail } from '#library/records.ts'
import { h, listen } from '../../dom.ts'
import { INDEX_EVENT, LIBRARY_EVENT, REQUEST_EVENT } from '../changes.ts'
import { type BrowseContext, getJson } from '../context.ts'
import { initialFocus, reach } from '../controls.ts'
import { requestText } from '../items.ts'
import { loadScreen } from '../screen.ts'
import { titleHeader } from './header.ts'

const ARRIVAL_MS = 5000

/** The catalogue names some things otherwise than the library does. */
const asItem = ({ studios: _, ...title }: CatalogueTitle): LibraryItemDetail => ({
  ...title,
  id: title.ref,
  request_poster: title.poster,
  runtime_s: title.runtime_minutes && title.runtime_minutes * 60,
  age_rating: title.age_label,
  directors: title.crew?.filter(({ job }) => job === 'Director'),
})

/** A title that the library does not have yet. It follows its request, and gives way to the real one on arrival. */
export function catalogueScreen(ctx: BrowseContext): void {
  const { host } = ctx
  let status: RequestState | undefined
  let isLoading = false

  const loader = loadScreen(ctx, {
    keepsShown: true,
    async load() {
      isLoading = true
      try {
        return await getJson(host, 'GET /discover/title/{ref}', { path: { ref: ctx.id } })
      } finally {
        isLoading = false
      }
    },
    draw(view, title) {
      const { kind, in_library, request } = title
      // Replaces this address instead of adding to it, so Back does not return to a screen that
      // would lead forward again.
      if (in_library) return host.go(`/${kind}/${encodeURIComponent(in_library.item_id)}`, true)
      status = request?.status
      const state = request && h('p', { class: 'dim request-state' }, requestText(host, request))
      const info = titleHeader(view, asItem(title), state)
      // There is no button from which a remote could scroll.
      info.tabIndex = -1
      reach(view, info, 'main:info')
      initialFocus(view, 'main:info')
    },
  })

  // A reload asked for during a load is dropped, not queued. The flag is reset in `finally`, so a
  // failed load does not block later ones.
  const reload = () => isLoading || loader.refresh()
  ctx.own(listen(window, LIBRARY_EVENT, reload))
  ctx.own(listen<CustomEvent>(window, REQUEST_EVENT, ({ detail }) => detail.ref === ctx.id && reload()))
  ctx.own(listen(window, INDEX_EVENT, () => (status === 'importing' || status === 'available') && reload()))
  // "Available" without a library item is the gap before arrival: asks every five seconds until
  // the answer carries the item.
  ctx.own(everyWhileVisible(() => status === 'available' && reload(), ARRIVAL_MS))
}
