/*
 * Tests the library through the server's own addresses, with signed-in members of a sample
 * household. One household is opened for all tests and they change it, so their order matters: the
 * deletions come last, because they remove titles such as `salt-road` that earlier tests look for.
 * Requests go through an `Ask`, and `read` and `row` wrap it for the common cases.
 */
import { beforeAll, describe, expect, test } from 'vitest'
import type { HomeRow, LibraryItem, LibraryItemsPage } from '#library/records.ts'
import { type Ask, openHousehold } from '../testing.ts'

/** Signed in with a profile chosen. */
async function as(ask: Ask, name: string): Promise<Ask> {
  // The profile's id is looked up by name first. Selecting it changes the session behind `ask`,
  // which is why the same `ask` is returned.
  const { body } = await ask('GET', '/profiles')
  const profile = body.items.find((each: { name: string }) => each.name === name)
  await ask('POST', `/profiles/${profile.id}/select`, {})
  return ask
}

let house: Awaited<ReturnType<typeof openHousehold>>
let anna: Ask
beforeAll(async () => {
  house = await openHousehold()
  anna = await as(await house.anna(), 'Anna')
})

const read = async <T>(ask: Ask, path: string): Promise<T> => {
  const { status, body } = await ask('GET', path)
  // The path is the message of the check, so a failure in a test with many requests names the one
  // that went wrong.
  expect(status, path).toBe(200)
  return body
}
const names = ({ items }: { items: LibraryItem[] }) => items.map(({ name }) => name)

describe('a library section', () => {
  // The query is appended to a first parameter, so each one passed must begin with `&`.
  const films = (query: string, ask = anna) => read<LibraryItemsPage>(ask, `/libraries/films/items?limit=60${query}`)

  test('pages hold every title once and end', async () => {
    const seen: string[] = []
    let page = await films('')
    const { total } = page
    // The last page is the one without a cursor. More than 300 titles at 60 a page make at least
    // six pages, so the cursor is followed several times; the length then shows a lost title and
    // the set a repeated one.
    while (true) {
      seen.push(...page.items.map(({ id }) => id))
      if (!page.next_cursor) break
      page = await films(`&cursor=${page.next_cursor}`)
    }
    expect(total).toBeGreaterThan(300)
    expect(seen).toHaveLength(total)
    expect(new Set(seen).size).toBe(total)
  })

  test('a letter places the first page, and the letters add up', async () => {
    // The letter is a place to start, not a filter: the counts of the letters still add up to the
    // full total.
    const { items, letters = [], total, next_cursor } = await films('&letter=M')
    expect(items[0]?.name).toMatch(/^M/)
    expect(letters.reduce((sum, { count }) => sum + count, 0)).toBe(total)
    expect(letters.at(-1)?.letter).toBe('#')
    // The cursor alone carries the place; the letter is not sent again.
    const after = await films(`&cursor=${next_cursor}`)
    expect(after.items.some(({ id }) => items.some((item) => item.id === id))).toBe(false)
  })

  // Each line holds a query, a title it must find and one it must not. Between them they show that
  // a genre with a comma in its name stays one value, that the case and order of words do not
  // matter, and that `е` finds `ё`.
  test.each([
    ['&genre=Comedy&genre=Crime', 'Paper Tigers', 'Salt Road'],
    [`&genre=${encodeURIComponent('Song, dance and revue')}`, 'Cabaret Nocturne', 'Paper Tigers'],
    ['&year_min=1990&year_max=1999', 'Paper Tigers', 'Salt Road'],
    ['&q=ROAD%20salt', 'Salt Road', 'Paper Tigers'],
    ['&q=елка', 'Ёлка для привидения', 'Salt Road'],
  ])('%s finds %s and not %s', async (query, found, other) => {
    const listed = names(await films(query))
    expect(listed).toContain(found)
    expect(listed).not.toContain(other)
  })

  test('sorts follow their values in both directions', async () => {
    for (const [sort, value] of [
      ['year', ({ year = 0 }: LibraryItem) => year],
      ['runtime', ({ runtime_s = 0 }: LibraryItem) => runtime_s],
    ] as const) {
      for (const [order, sign] of [
        ['asc', 1],
        ['desc', -1],
      ] as const) {
        // A missing year or runtime counts as 0. The sign turns the comparison round: 1990 before
        // 2000 gives -10 for `asc` and 10 for `desc`.
        const values = (await films(`&sort=${sort}&order=${order}`)).items.map(value)
        expect(values).toEqual(values.toSorted((a, b) => (a - b) * sign))
      }
    }
  })

  test('children see less, and cannot open the rest', async () => {
    // Mia is a profile within Daniel's account, so his sign-in is used with her profile selected.
    const mia = await as(await house.daniel(), 'Mia')
    const [hers, all] = [await films('', mia), await films('')]
    expect(hers.total).toBeGreaterThan(40)
    expect(hers.total).toBeLessThan(all.total / 2)
    // A title above her age answers 404 as if it did not exist; Anna's request proves that it
    // does.
    expect((await mia('GET', '/items/nosferatu')).status).toBe(404)
    expect((await anna('GET', '/items/nosferatu')).status).toBe(200)
  })
})

describe('what a profile watched', () => {
  const at = new Date().toISOString()
  const series = (ask: Ask) => read<LibraryItem & { next_episode_id?: string }>(ask, '/items/harbour-watch')
  // The first page of a row comes with the whole home screen, later ones from the row's own
  // address. Both ask for 12 entries, so the pages join.
  const row = async (ask: Ask, id: string, cursor?: string): Promise<HomeRow> => {
    if (cursor) return read(ask, `/me/home/rows/${id}?limit=12&cursor=${cursor}`)
    const { rows } = await read<{ rows: HomeRow[] }>(ask, '/me/home?limit=12')
    return rows.find((each) => each.id === id) as HomeRow
  }

  test('a mark on a season covers its episodes, and everything follows', async () => {
    const olga = await as(await house.signedIn('olga@orvan.test', 'пароль12'), 'Ольга')
    // Clears whatever the sample profile had watched, so that the counts below start from 0 of 19.
    await olga('DELETE', `/items/harbour-watch/watched?at=${at}`)
    expect(await series(olga)).toMatchObject({ episodes_watched: 0, episode_count: 19 })
    expect((await series(olga)).next_episode_id).toBeUndefined()

    // The first season has 8 episodes, so the count becomes 8 and the next one to watch is the
    // first of season 2.
    await olga('POST', '/items/harbour-watch-s1/watched', { at })
    expect(await series(olga)).toMatchObject({ episodes_watched: 8, next_episode_id: 'harbour-watch-s2e01' })
    // The mark carries the present time, the latest in this profile, so the series leads the row.
    // Its entry is a `next` one, as nothing of that episode was played.
    const [first] = (await row(olga, 'continue')).items
    expect(first).toMatchObject({ next: true, item: { id: 'harbour-watch-s2e01' } })

    // Works for an episode that was never started: a record is made only to keep it out of the
    // row.
    await olga('DELETE', '/me/continue/harbour-watch-s2e01')
    expect((await row(olga, 'continue')).items.map(({ item }) => item.id)).not.toContain('harbour-watch-s2e01')
    // Anna's own progress is another matter.
    expect((await series(anna)).episodes_watched).toBeLessThan(8)
  })

  test('the second page of "continue" brings a series back that the first one had', async () => {
    const first = await row(anna, 'continue')
    const second = await row(anna, 'continue', first.next_cursor)
    // Entries are told apart by item and not by series, so several episodes of one series can fall
    // on different pages. Items without a `series_id` contribute nothing to the comparison.
    const seriesOf = ({ items }: HomeRow) => items.flatMap(({ item }) => item.series_id ?? [])
    expect(seriesOf(second).some((id) => seriesOf(first).includes(id))).toBe(true)
    expect(first.items[0]?.resume?.thread.length).toBeGreaterThan(0)
    // Anna's first entry has a `resume`, so leaving out the others must still give the same item
    // and position.
    const { items } = await read<{ items: object[] }>(anna, '/me/continue?limit=1&resume_only=true')
    expect(items).toMatchObject([
      { item: { id: first.items[0]?.item.id }, position_s: first.items[0]?.resume?.position_s },
    ])
  })

  test('two friends can watch the same film', async () => {
    const { items } = await row(anna, 'friends')
    // Both entries hold the same item and differ only by friend, so a key of the item alone would
    // lose one. The plain sort puts Latin letters before Cyrillic ones.
    const together = items.filter(({ item, watching_now }) => watching_now && item.id === 'nosferatu')
    expect(together.map(({ friend }) => friend?.name).sort()).toEqual(['Daniel', 'Ольга'])
  })

  test('the layout is kept, applied and put back', async () => {
    const before = await read<{ rows: { id: string; hidden: boolean }[] }>(anna, '/me/home/layout')
    // Reversing the rows and hiding one tests order and visibility with a single layout.
    const rows = before.rows.toReversed().map(({ id }) => ({ id, hidden: id === 'friends' }))
    expect((await anna('PUT', '/me/home/layout', { rows })).body).toMatchObject({ customized: true })
    const shown = await read<{ rows: HomeRow[] }>(anna, '/me/home?limit=12')
    expect(shown.rows.map(({ id }) => id)).toEqual(rows.filter(({ hidden }) => !hidden).map(({ id }) => id))
    // Anna had no layout of her own before, so deleting hers must give back exactly the first
    // answer, `customized` included.
    expect((await anna('DELETE', '/me/home/layout')).body).toEqual(before)
  })
})

test('search finds titles, people and genres here and elsewhere, in pages that end', async () => {
  type Hits = {
    items: { type: string; source: string; name?: string; item?: LibraryItem }[]
    total: number
    next_cursor?: string
  }
  // A name brings up the person first, and the films of that person among the hits.
  const keaton = await read<Hits>(anna, '/search?q=keaton&limit=40')
  expect(keaton.items[0]).toMatchObject({ type: 'person', name: 'Buster Keaton' })
  expect(keaton.items.map(({ item }) => item?.id)).toContain('the-general')

  let page = await read<Hits>(anna, '/search?q=comedy&limit=40')
  const { total } = page
  let count = page.items.length
  // More than 40 hits at 40 a page mean that at least one cursor is followed; the pages together
  // must hold as many hits as the first one promised.
  while (page.next_cursor) {
    page = await read<Hits>(anna, `/search?q=comedy&limit=40&cursor=${page.next_cursor}`)
    count += page.items.length
  }
  expect(total).toBeGreaterThan(40)
  expect(count).toBe(total)
  expect((await read<Hits>(anna, '/search?q=piano&limit=40')).items.some(({ source }) => source === 'discovery')).toBe(
    true,
  )

  await anna('DELETE', '/search/recent')
  // The third search equals the first but for case and accent, so it replaces it and moves to the
  // front: two entries remain of three, in the spelling used last.
  for (const q of ['Metropolis', 'Fritz Lang', 'metrópolis']) await anna('POST', '/search/recent', { q })
  const { items } = await read<{ items: { q: string }[] }>(anna, '/search/recent')
  expect(items.map(({ q }) => q)).toEqual(['metrópolis', 'Fritz Lang'])
})

describe('deleting from the menu', () => {
  // `more` adds to the item, such as the `leaves` to delete. The override is off by default; tests
  // that need it spread this first and set `override: true` after it, as the later property wins.
  const target = (item_id: string, more = {}) => ({ items: [{ item_id, ...more }], override: false })
  const now = { action: 'delete', confirm: true, dry_run: false }

  test('a title that matters to somebody needs the override', async () => {
    // Being on a watchlist is what makes the title matter here; the preview must name the person
    // and that reason.
    await anna('PUT', '/me/watchlist/salt-road')
    const { body } = await anna('POST', '/admin/cleanup/preview', target('salt-road'))
    expect(body.blocked).toEqual(['salt-road'])
    expect(body.people).toContainEqual({ name: 'Anna', reasons: expect.arrayContaining(['watchlist']) })
    expect((await anna('POST', '/admin/cleanup/apply', { ...target('salt-road'), ...now })).status).toBe(409)
    await anna('POST', '/admin/cleanup/apply', { ...target('salt-road'), ...now, override: true })
    expect((await anna('GET', '/items/salt-road')).status).toBe(404)
  })

  test('an episode takes along what shares its file, and its series counts anew', async () => {
    // One episode is chosen and one other shares its file: `s2e06` goes along with `s2e05`,
    // `s2e07` stays, and the series counts two fewer.
    const leaves = { leaves: ['tiny-planets-s2e05'] }
    const before = (await anna('GET', '/items/tiny-planets')).body.episode_count
    const { body } = await anna('POST', '/admin/cleanup/preview', target('tiny-planets', leaves))
    expect(body.items[0]).toMatchObject({ leaf_count: 1, shared_count: 1 })
    await anna('POST', '/admin/cleanup/apply', { ...target('tiny-planets', leaves), ...now, override: true })
    expect((await anna('GET', '/items/tiny-planets-s2e06')).status).toBe(404)
    expect((await anna('GET', '/items/tiny-planets-s2e07')).status).toBe(200)
    expect((await anna('GET', '/items/tiny-planets')).body.episode_count).toBe(before - 2)
  })

  test('a scheduled title leaves soon, an album has no app that could remove it, members may not', async () => {
    // Scheduling only announces the title, 14 days ahead. The answer calls it a `movie`, while the
    // library's own kind is `film`.
    await anna('POST', '/admin/cleanup/schedule', { ...target('metropolis'), override: true, days: 14 })
    const { body } = await anna('GET', '/leaving-soon')
    expect(body.items).toContainEqual(expect.objectContaining({ item_id: 'metropolis', kind: 'movie' }))
    // The override lifts the objections of people, but not this refusal.
    expect(
      (await anna('POST', '/admin/cleanup/apply', { ...target('the-planets'), ...now, override: true })).status,
    ).toBe(409)
    const daniel = await as(await house.daniel(), 'Daniel')
    expect((await daniel('POST', '/admin/cleanup/preview', target('metropolis'))).status).toBe(403)
  })
})
