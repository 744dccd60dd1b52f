/*
 * Draws a search field and, below it, the hits: names that start a new search when pressed, and
 * cards that lead to an item. Typing starts a request after a pause, and a button at the end
 * fetches the next page by its cursor. Requests, lists and that button each run in turns, so that
 * a new one puts an end to the one before it.
 */
import { keyLeavesField } from '#core/tv/fields.ts'
import { tvKeyAction } from '#core/tv/keys.ts'
import type { SearchHit, SearchPage } from '#library/records.ts'
import { append, button, dim, fill, h, listen } from '../dom.ts'
import { createTimer, inTurns } from '../scope.ts'
import { itemCard } from './card.ts'
import { type BrowseContext, getJson } from './context.ts'
import { initialFocus, reach } from './controls.ts'
import { itemLink } from './items.ts'

const TYPING_MS = 300

/** The hits of one text, page after page, for as long as the context lives. */
function resultList(ctx: BrowseContext, box: HTMLElement, onName: (name: string) => void) {
  const { host } = ctx
  const names = h('div', { class: 'choices' })
  const cards = h('div', { class: 'cards' })
  const nextMore = inTurns(ctx)
  let count = 0
  fill(box, names, cards)

  // Names and cards share one running count over all pages, so focus ids stay unique in a list. A
  // hit that is drawn as neither takes no number: after a film, a skipped hit and a person, the
  // ids are `main:r0` and `main:r1`.
  function add({ type, item, name, count: n = 0 }: SearchHit): void {
    const path = item && itemLink(item)
    if (item && path) cards.append(reach(ctx, itemCard(ctx, item, path), `main:r${count++}`))
    else if (name && (type === 'person' || type === 'genre')) {
      const choice = button(host.text('litebrowse.search.person', { name, n }), () => onName(name))
      names.append(reach(ctx, choice, `main:r${count++}`))
    }
  }

  /** Answers the focus id of the first result of the page; nothing when it brought none. */
  return (hits: SearchHit[], loadMore: (() => void) | undefined): string | undefined => {
    const before = count
    // Taken even when no page follows, since this is what removes the button of the page before.
    const turn = nextMore()
    for (const hit of hits) add(hit)
    if (loadMore) {
      const more = button(host.text('litebrowse.search.more'), loadMore, { class: 'choice more' })
      box.append(reach(turn, more, 'main:more'))
      turn.own(() => more.remove())
    }
    return count > before ? `main:r${before}` : undefined
  }
}

export function searchScreen(ctx: BrowseContext): void {
  const { main, host } = ctx
  const label = host.text('litebrowse.search.label')
  const field = h('input', { class: 'field', type: 'search', 'aria-label': label, autocomplete: 'off' })
  const status = h('p', { role: 'status' })
  const results = h('div', { class: 'results' })
  const typing = createTimer(ctx)
  const nextRequest = inTurns(ctx)
  const nextList = inTurns(ctx)
  let addPage: ReturnType<typeof resultList> | undefined

  async function search(q: string, cursor?: string): Promise<void> {
    const request = nextRequest()
    const query = { q, limit: 30, cursor }
    // An empty text asks nothing and yields an empty page, which clears the list. A failed request
    // leaves the old results in place under the error.
    const page = q ? await getJson(host, 'GET /search', { query }).catch(() => undefined) : { items: [], total: 0 }
    // A slow answer for an earlier text must not replace the list of a later one.
    if (!request.live()) return
    if (!page) return fill(status, host.text('litebrowse.error'))

    // Read before the list changes, as removing a focused element loses the focus.
    const hadFocus = results.contains(document.activeElement)
    if (!cursor || !addPage) addPage = resultList(nextList(), results, searchName)
    const { items, next_cursor }: SearchPage = page
    const first = addPage(items, next_cursor ? () => search(q, next_cursor) : undefined)
    // The button for more counts as content, so "none" is said only when no page is left to ask
    // for.
    fill(status, q && !results.textContent && host.text('litebrowse.search.none', { q }))
    // The button that asked for this page has gone with it.
    if (hadFocus && !results.contains(document.activeElement) && !host.focus.focusItem(first ?? 'main:more')) {
      host.focus.focusItem('main:q')
    }
    // Music is left out here, and may fill a page.
    if (!first && next_cursor) return search(q, next_cursor)
  }

  function searchName(name: string): void {
    // A pending timer reads the field when it fires, and would search for this same name again.
    typing.clear()
    field.value = name
    void search(name)
  }

  listen(field, 'input', () => typing.set(TYPING_MS, () => search(field.value.trim())))
  listen<KeyboardEvent>(field, 'keydown', (event) => {
    const action = tvKeyAction(event)
    if (action && keyLeavesField(field, action) && host.focus.handle(action, event.repeat)) event.preventDefault()
  })
  append(main, reach(ctx, field, 'main:q'), dim(host.text('litebrowse.search.hint')), status, results)
  initialFocus(ctx, 'main:q')
}
