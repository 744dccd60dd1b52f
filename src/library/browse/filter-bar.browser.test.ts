/*
 * Renders the filter bar and the search field in a real browser and checks what they offer and
 * what they report. Queries are parsed from address strings, both for the props and for the
 * expected results. The components do not change their own query or text: a test sees the choice
 * in a callback and plays the parent by rendering again with new props. The search field's tests
 * run on fake timers, so its pause can be measured to the millisecond.
 */
import { afterEach, beforeEach, describe, expect, test, vi } from 'vitest'
import { render } from 'vitest-browser-svelte'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import SearchField from '#core/lists/SearchField.svelte'
import type { LibraryKind } from '../records.ts'
import FilterBar from './FilterBar.svelte'
import { type LibraryQuery, parseLibraryQuery } from './query.ts'

// Buttons are found and compared by their texts, so these must be loaded before the first render.
await i18n.ready()
await i18n.ensure('browse')

const read = (kind: LibraryKind, address: string) => parseLibraryQuery(kind, new URLSearchParams(address))

const facets = { genres: ['War', 'Crime'], years: [1999, 2001] }
const letters = [
  { letter: 'A', count: 1 },
  { letter: 'B', count: 2 },
]
const libraries = [
  { id: 'a', name: 'A', on: true },
  { id: 'b', name: 'B', on: false },
]

// A span that is exactly a decade gets its name: 1990 to 1999 reads "1990s", while 1990 to 2005
// leaves the plain "Years". Letters are not offered when sorting by year. Artists have no years,
// so `from=1990` brings them neither a chip nor "Clear filters".
test.each<[LibraryKind, string, string]>([
  ['movies', '', 'Sort: Name ↑, 4K, HDR, Requested, Library: A, Genres, Years, Letter'],
  [
    'movies',
    'sort=year&genre=War&from=1990&to=1999',
    'Sort: Year ↓, 4K, HDR, Requested, Library: A, Genres 1, 1990s, Clear filters',
  ],
  ['music', 'view=artists&from=1990', 'Sort: Name ↑, Albums, Artists, Lossless, Library: A, Letter'],
  [
    'series',
    'from=1990&to=2005&letter=B',
    'Sort: Name ↑, New episodes, Still airing, Requested, Library: A, Genres, Years, Letter B, Clear filters',
  ],
])('%s "%s" offers what fits', async (kind, address, offered) => {
  const query = read(kind, address)
  const { container } = await render(FilterBar, { kind, query, facets, letters, libraries, onchange() {} })
  const buttons = [...container.querySelectorAll('button')]
  // One joined string also fails on a surplus button or a changed order.
  expect(buttons.map((button) => button.textContent?.trim()).join(', ')).toBe(offered)
})

// The `query` prop stays the same throughout, so every click is applied to the starting query and
// not to the result of the click before it.
test('one panel is open at a time, and it stays while chips are chosen', async () => {
  const onchange = vi.fn<(query: LibraryQuery) => void>()
  const query = read('movies', 'q=x&filter=4k&genre=War&from=1990&to=1999&sort=added')
  const { container, getByRole } = await render(FilterBar, { kind: 'movies', query, facets, libraries, onchange })
  await getByRole('button', { name: 'Genres' }).click()
  await getByRole('button', { name: 'Crime' }).click()
  expect(onchange.mock.lastCall?.[0].genres).toEqual(['War', 'Crime'])
  await getByRole('button', { name: 'Library: A' }).click()
  expect(container.querySelectorAll('[id^=panel-]')).toHaveLength(1)
  // Without `exact` the name would match any button that contains a "b", such as "Library: A".
  await getByRole('button', { name: 'B', exact: true }).click()
  // Another library keeps the sorting but drops the search, filter, genre and years.
  expect(onchange.mock.lastCall?.[0]).toEqual(read('movies', 'lib=b&sort=added'))
})

test('an open panel keeps the places of its chips, but not for another library', async () => {
  const shown = { kind: 'movies' as const, query: read('movies', ''), facets, letters, libraries, onchange() {} }
  const { container, getByRole, rerender } = await render(FilterBar, shown)
  await getByRole('button', { name: 'Genres' }).click()
  const chips = () =>
    [...container.querySelectorAll<HTMLButtonElement>('#panel-genres button')].map(
      ({ textContent, disabled }) => textContent?.trim() + (disabled ? ' -' : ''),
    )
  // War is missing from the new facets but keeps its place, disabled (" -"), and Drama is added at
  // the end. Chips therefore do not move under the pointer.
  await rerender({ query: read('movies', 'genre=Crime'), facets: { genres: ['Crime', 'Drama'], years: [] } })
  expect(chips()).toEqual(['War -', 'Crime', 'Drama'])
  // Only the chosen library changes here, which is enough to drop the kept places and with them
  // War.
  await rerender({ libraries: libraries.map((each) => ({ ...each, on: !each.on })) })
  expect(chips()).toEqual(['Crime', 'Drama'])
})

describe('the search field', () => {
  beforeEach(() => void vi.useFakeTimers())
  afterEach(() => void vi.useRealTimers())

  async function open(text: string) {
    const onsearch = vi.fn()
    const screen = await render(SearchField, {
      text,
      clearLabel: 'Clear',
      focusId: 'search',
      label: 'Search',
      onsearch,
    })
    const field = screen.container.querySelector('input') as HTMLInputElement
    // Setting `value` from a script fires no event, so the input event has to be sent by hand.
    const type = (value: string) => {
      field.value = value
      field.dispatchEvent(new Event('input', { bubbles: true }))
    }
    return { ...screen, field, type, onsearch }
  }

  // The second entry at 299 ms restarts the wait. Nothing is sent by 598 ms, and "salt" goes out
  // at 599. Enter sends "salty" without a wait and must also end the pending one, or the last 1000
  // ms would bring it a second time.
  test('searches once when the typing pauses, or at once on Enter', async () => {
    const { field, type, onsearch } = await open('')
    type('sa')
    vi.advanceTimersByTime(299)
    type('salt')
    vi.advanceTimersByTime(299)
    expect(onsearch).not.toHaveBeenCalled()
    vi.advanceTimersByTime(1)
    expect(onsearch.mock.calls).toEqual([['salt']])
    type('salty')
    field.dispatchEvent(new KeyboardEvent('keydown', { key: 'Enter', bubbles: true }))
    vi.advanceTimersByTime(1000)
    expect(onsearch.mock.calls).toEqual([['salt'], ['salty']])
  })

  test('is cleared at once and keeps the focus', async () => {
    const { container, field, onsearch } = await open('salt')
    container.querySelector('button')?.click()
    // The timers have not been advanced, so this call cannot come from the typing pause.
    expect(onsearch.mock.calls).toEqual([['']])
    expect(document.activeElement).toBe(field)
  })

  test('sends nothing when nothing changed, and nothing after it has gone', async () => {
    const { type, onsearch, unmount } = await open('')
    // Blanks alone count as the empty text that is already there.
    type('   ')
    vi.advanceTimersByTime(300)
    type('x')
    await unmount()
    vi.advanceTimersByTime(300)
    expect(onsearch).not.toHaveBeenCalled()
  })

  test('follows the address, except over what is being typed', async () => {
    const { field, type, rerender, onsearch } = await open('a')
    await rerender({ text: 'b' })
    expect(field.value).toBe('b')
    type('b ')
    // The pause after "b " is still running, so the new address must not overwrite the field.
    await rerender({ text: 'c' })
    expect(field.value).toBe('b ')
    vi.advanceTimersByTime(300)
    expect(onsearch.mock.calls).toEqual([['b ']])
    // The address comes back without the trailing blank. The field keeps it, or the next word
    // would be joined to this one.
    await rerender({ text: 'b' })
    expect(field.value).toBe('b ')
  })
})
