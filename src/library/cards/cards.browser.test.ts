/*
 * Renders library cards, catalogue cards and the download pill in a real browser and reads the
 * resulting DOM. The cases cover where a card leads, what its detail and badge say, and how
 * clicks, keyboard and menu behave. Some state lives in shared modules, such as the item menu, the
 * watched overrides and the remembered tile, so cases set or read it there instead of through
 * props.
 */
import { expect, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { takeTileTarget } from '#core/app/screen-memory.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { itemMenu } from '#core/shell/item-menu.svelte.ts'
import CatalogueCard from '#discover/CatalogueCard.svelte'
import { offline } from '#offline/offline.svelte.ts'
import { downloadRecord } from '#offline/testing.ts'
import { setWatchedOverride } from '../actions/overrides.svelte.ts'
import LibraryCard from '../LibraryCard.svelte'
import type { LibraryItem } from '../records.ts'
import DownloadStatePill from './DownloadStatePill.svelte'

// The assertions compare English texts, so these have to be loaded before the first render.
await i18n.ready()
await i18n.ensure('browse', 'discover')

const film: LibraryItem = { id: 'f', kind: 'film', name: 'Salt', year: 1962, end_year: 1964 }
/**
 * `as const` keeps 'requested' a literal type, which a plain string would widen.
 */
const requested = { catalog_ref: 'mb:album:1', request: { status: 'requested' } } as const

/**
 * Extra props go last and so win over the defaults. The tile is what the cases inspect, while its
 * options button lies outside it, under the same parent.
 */
const tile = async (item: LibraryItem, more = {}) => {
  const { container } = await render(LibraryCard, { item, width: 150, ...more })
  return container.querySelector('.tile') as HTMLElement
}

// The columns are the case, the item, the tag of the tile, its link and its detail line. A DIV
// with a null link is a card that leads nowhere. The colon of a catalogue reference is escaped in
// the path, so tmdb:1 becomes tmdb%3A1.
test.each<[string, LibraryItem, string, string | null, string]>([
  ['a film', film, 'A', '/film/f', '1962–1964'],
  ['an album', { ...film, kind: 'album', artists: [{ name: 'A' }, { name: 'B' }] }, 'A', '/album/f', 'A, B'],
  ['an album without artists', { ...film, kind: 'album', end_year: undefined }, 'A', '/album/f', '1962'],
  ['a collection', { ...film, kind: 'collection', child_count: 2 }, 'A', '/collections/f', '2 titles'],
  ['an episode', { ...film, kind: 'episode' }, 'DIV', null, '1962–1964'],
  ['a requested film', { ...film, ...requested, catalog_ref: 'tmdb:1' }, 'A', '/discover/title/tmdb%3A1', '1962–1964'],
  ['a requested album', { ...film, ...requested, kind: 'album' }, 'DIV', null, '1962–1964'],
])('%s leads where it can', async (_, item, element, href, detail) => {
  const card = await tile(item)
  expect([card.tagName, card.getAttribute('href')]).toEqual([element, href])
  expect(card.querySelector('.detail')?.textContent).toBe(detail)
})

test('a requested album opens what the grid offers, and has no menu', async () => {
  const onalbum = vi.fn()
  const item: LibraryItem = { ...film, ...requested, kind: 'album' }
  // Without this callback the same item renders as a DIV, as in the table above.
  const card = await tile(item, { onalbum })
  card.click()
  expect(onalbum).toHaveBeenCalledWith(item)
  // An options button would be a second one under this parent.
  expect(card.parentElement?.querySelectorAll('button')).toHaveLength(1)
  expect(card.querySelector('.badge')?.textContent).toBe('Requested')
})

test('a tile remembers itself for the way back, and opens its menu', async () => {
  const card = await tile({ ...film, catalog_ref: 'tmdb:1' })
  // Keeps the link from navigating away from the test page, while the card's own click handling
  // still runs.
  card.addEventListener('click', (event) => event.preventDefault())
  card.click()
  // The catalogue reference is what is remembered here, not the item id 'f'.
  expect(takeTileTarget()).toBe('tmdb:1')
  await userEvent.hover(card)
  await page.getByRole('button', { name: 'Actions for Salt' }).click()
  expect(itemMenu.request).toMatchObject({ subject: { id: 'f', kind: 'film' } })
})

test('the keyboard reaches the options button right after its card', async () => {
  ;(await tile(film)).focus()
  // One Tab is enough, so no other focusable element may come between the card and its button.
  await userEvent.tab()
  expect(document.activeElement?.getAttribute('aria-label')).toBe('Actions for Salt')
})

test('a mark made elsewhere on the page shows at once', async () => {
  // 60 of 120 seconds gives the 50%. The id is used by no other case, so the override set below
  // cannot change their cards.
  const card = await tile({ ...film, id: 'marked', watch: { position_s: 60, duration_s: 120 } })
  expect(card.querySelector('[data-progress]')?.getAttribute('aria-label')).toBe('50% watched')
  // The card is not rendered again by the test: it has to follow the shared override by itself.
  setWatchedOverride('marked', true)
  await vi.waitFor(() => expect(card.querySelector('.badge')?.textContent?.trim()).toBe('Watched'))
  // The watched mark replaces the progress bar instead of standing beside it.
  expect(card.querySelector('[data-progress]')).toBeNull()
})

test('a catalogue card shows its score and leads to the library when it can', async () => {
  const card = { ref: 'tmdb:1', kind: 'film', name: 'Salt', year: 1962, score: 7 } as const
  const { container, rerender } = await render(CatalogueCard, { card, width: 130, where: 'similar' })
  const link = container.querySelector('a')
  expect(link?.querySelector('.detail')?.textContent).toBe('1962 · ★ 7.0')
  expect(link?.getAttribute('href')).toBe('/discover/title/tmdb%3A1')
  // The same link element is read before and after, so the card has to update it in place. An item
  // id in the library wins over the catalogue page.
  await rerender({ card: { ...card, in_library: { item_id: 'f' } } })
  expect(link?.getAttribute('href')).toBe('/film/f')
  expect(link?.querySelector('.badge')?.textContent).toBe('In library')
})

test('the pill says how far a download is, where there can be one', async () => {
  vi.spyOn(offline, 'find').mockReturnValue(downloadRecord({ state: 'paused', bytesDone: 30, size: 100 }))
  // A record exists from the start, so the empty pill below is due to the missing support alone.
  const supported = vi.spyOn(offline, 'supported', 'get').mockReturnValue(false)
  expect((await render(DownloadStatePill, { id: 'f' })).container.textContent).toBe('')
  supported.mockReturnValue(true)
  // Stubbed so that no real start runs. The spy is set after the first render, so it counts calls
  // from here on.
  const start = vi.spyOn(offline, 'start').mockResolvedValue()
  // 30 of 100 bytes are done, and a paused record still reads as downloading.
  expect((await render(DownloadStatePill, { id: 'f' })).container.textContent?.trim()).toBe('Downloading 30%')
  expect(start).toHaveBeenCalledTimes(1)
})
