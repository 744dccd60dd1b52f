/*
 * Renders the title screen in a browser against prepared API answers and checks what a visitor
 * sees and where the router ends up; a few tests drive the Title store without a screen. An answer
 * given as a function is worked out per request, which lets a test change it midway or hold it
 * back with a deferred. Calling the item menu's onchange then makes an open page read its title
 * again. Where a reading should change nothing visible, the tests first wait for its request to be
 * counted.
 */
import { beforeEach, describe, expect, onTestFinished, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { router } from '#core/app/router.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { itemMenu } from '#core/shell/item-menu.svelte.ts'
import type { ItemMenuRequest } from '#core/shell/menu-subject.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import type { CatalogueTitle } from '#discover/records.ts'
import type { LibraryItemDetail } from '../records.ts'
import TitleScreen from './Title.svelte'
import { Title } from './title.svelte.ts'

// The tests look for elements by their displayed words, so the messages have to be there before
// the first render.
await i18n.ready()
await i18n.ensure('browse', 'discover')

/**
 * Film and catalogue title differ in name, and only the catalogue has a tagline, so the text on
 * the page tells which of the two it came from.
 */
const film: LibraryItemDetail = { id: 'salt', kind: 'film', name: 'Salt' }
const title: CatalogueTitle = { ref: 'tmdb:film:1', kind: 'film', name: 'Salt of the Sea', tagline: 'Dry' }

/**
 * The router goes first because the screen is handed its route. The text is read anew at each
 * call, with runs of white space collapsed so that the layout of the markup does not matter.
 */
async function open(path: string) {
  router.go(path)
  const screen = await render(TitleScreen, { route: router.route })
  const text = () => screen.container.textContent?.replace(/\s+/g, ' ').trim()
  return { ...screen, text }
}

/** The item menu has changed the film. */
const change = () => (itemMenu.request as ItemMenuRequest).onchange?.()

beforeEach(() => {
  // Refused requests are part of these tests, and this keeps errors logged on the way out of the
  // output.
  vi.spyOn(console, 'error').mockReturnValue()
})

describe('a film', () => {
  test('that was begun goes on where it stopped; its file is described at the end', async () => {
    answerApi({
      'GET /items/salt': {
        ...film,
        watch: { position_s: 3725, duration_s: 7200 },
        audio_tracks: [
          { language: 'en', codec: 'aac', channels: 2 },
          { language: 'und', codec: 'eac3', channels: 6 },
          { language: 'und', title: 'Commentary' },
        ],
        subtitle_tracks: [{ language: 'ru', forced: true, hearing_impaired: true }],
        file: {
          container: 'mkv',
          video_codec: 'hevc',
          video_range: 'dolby_vision',
          width: 3840,
          height: 2160,
          frame_rate: 23.976,
          bitrate_per_s: 24_500_000,
          versions: 1,
        },
      },
    })
    const { container, getByRole, getByText } = await open('/film/salt')
    // 3725 seconds are 3600 + 2 × 60 + 5, hence 1:02:05. The address itself carries no time.
    await expect.element(getByRole('link', { name: 'Continue from 1:02:05' })).toHaveAttribute('href', '/play/salt')
    const tracks = [...container.querySelectorAll('header dd > *')].map((track) => track.textContent)
    // Six channels read as 5.1. For a track of language "und" its title stands in, and without a
    // title it is an unknown language; a missing codec adds nothing.
    expect(tracks).toEqual([
      'English, AAC 2.0',
      'Unknown language, EAC3 5.1',
      'Commentary',
      'Russian, forced, for the hard of hearing',
    ])
    await getByText('About the file').click()
    const facts = [...container.querySelectorAll('details dl > div')].map((fact) => fact.textContent?.trim())
    // 24,500,000 bits per second make 24.5 Mbit/s. The comparison is exact, so a single version
    // must not add a row.
    expect(facts).toEqual([
      'Container MKV',
      'Video HEVC, Dolby Vision',
      'Resolution 3840×2160',
      'Frame rate 23.976',
      'Bit rate 24.5 Mbit/s',
    ])
  })

  test('that is called like its file is no wider than a phone', async () => {
    // Registered before the viewport shrinks, so that later tests get the wide one back even if an
    // assertion here fails.
    onTestFinished(() => page.viewport(1280, 800))
    await page.viewport(360, 780)
    answerApi({ 'GET /items/salt': { ...film, name: 'Salt.1987.1080p.BluRay.x264.Restored.Edition' } })
    const { getByRole } = await open('/film/salt')
    await expect.element(getByRole('heading', { name: /^Salt/ })).toBeVisible()
    // The name has no spaces to wrap at. If it stuck out, the scroll width would exceed the 360
    // pixels of the viewport.
    expect(document.documentElement.scrollWidth).toBe(360)
  })

  test('under the address of a series moves to its own, without a step in the history', async () => {
    answerApi({ 'GET /items/salt': film })
    router.go('/home')
    router.go('/series/salt')
    // Taken after both steps, so that only an entry added by the move to the film's own address
    // could raise it.
    const { length } = history
    await render(TitleScreen, { route: router.route })
    await vi.waitFor(() => expect(router.path).toBe('/film/salt'))
    expect(history.length).toBe(length)
  })

  test('that answers once its page was left leads nowhere', async () => {
    const slow = deferred<LibraryItemDetail>()
    const sent = answerApi({ 'GET /items/salt': () => slow.promise })
    // Opened under the series address, where a film's answer would move the router if the page
    // were still there.
    const { unmount } = await open('/series/salt')
    await vi.waitFor(() => expect(sent).toHaveLength(1))
    await unmount()
    router.go('/home')
    slow.resolve(film)
    // A second reading of the same item, awaited to its end, gives the late answer time to take
    // effect before the path is checked.
    await new Title('film', 'salt').load()
    expect(router.path).toBe('/home')
  })

  test('changed before the slow catalogue has answered still gets what the catalogue knows', async () => {
    const slow = deferred<CatalogueTitle>()
    // Only the first catalogue request hangs. The second is answered at once, so the tagline can
    // appear while the first is still open.
    let asked = 0
    answerApi({
      'GET /items/salt': film,
      'GET /discover/library/salt': () => (++asked === 1 ? slow.promise : title),
    })
    const { getByRole, getByText } = await open('/film/salt')
    await getByRole('button', { name: 'More' }).click()
    change()
    await expect.element(getByText('Dry')).toBeVisible()
    slow.resolve(title)
    change()
    await vi.waitFor(() => expect(asked).toBe(2))
  })

  test('stays as it is when it cannot be read again, and says so when it is gone', async () => {
    let answer: unknown = film
    const sent = answerApi({ 'GET /items/salt': () => answer })
    const { getByRole, text } = await open('/film/salt')
    await getByRole('button', { name: 'More' }).click()
    // Counts the readings of the item alone, since other requests may be recorded too.
    const reads = () => sent.filter(({ call }) => call === 'GET /items/salt').length
    answer = refusal(500, 'internal')
    change()
    // The Play link was there before the change, so without this wait the next check could pass
    // before the page had asked again.
    await vi.waitFor(() => expect(reads()).toBe(2))
    await expect.element(getByRole('link', { name: 'Play' })).toBeVisible()
    // Unlike the 500, which leaves the film on the page, a 404 means that the library no longer
    // has it.
    answer = refusal(404, 'not_found')
    change()
    await expect.element(getByRole('link', { name: 'Back to films' })).toHaveAttribute('href', '/library/films')
    expect(text()).toContain('This title is not in your library')
  })
})

test('a title that cannot be read says so until it can', async () => {
  let answer: unknown = refusal(500, 'internal')
  answerApi({ 'GET /items/salt': () => answer })
  const { getByRole } = await open('/film/salt')
  await expect.element(getByRole('alert')).toHaveTextContent('The library could not be loaded')
  answer = film
  await getByRole('button', { name: 'Try again' }).click()
  await expect.element(getByRole('heading', { name: 'Salt' })).toBeVisible()
})

test('who comes back to a film sees what the catalogue knows of it by now', async () => {
  answerApi({ 'GET /items/salt': film, 'GET /discover/library/salt': { ...title, tagline: 'Wet' } })
  // Starts from what an earlier visit left, so the old tagline shows before anything is requested;
  // loading then has to replace it although a catalogue title is already known.
  const salt = new Title('film', 'salt', { item: film, readAt: 0, catalogue: title })
  expect(salt.view.tagline).toBe('Dry')
  await salt.load()
  expect(salt.view.tagline).toBe('Wet')
})

test('a reading that another one overtook leaves the error to it', async () => {
  // Handed out in order of request: the first reading never ends, the second is refused.
  const answers = [new Promise(() => {}), refusal(500, 'internal')]
  answerApi({ 'GET /items/salt': () => answers.shift() })
  const salt = new Title('film', 'salt')
  // Not awaited, since it would never finish. The error expected below can only come from the
  // second reading.
  void salt.load()
  await salt.load()
  expect(salt.error).toMatchObject({ status: 500 })
})

test('the next title never shows what came late for the one before', async () => {
  const slow = deferred<LibraryItemDetail>()
  answerApi({
    'GET /items/salt': () => slow.promise,
    'GET /items/orchard': { ...film, id: 'orchard', name: 'Orchard' },
  })
  const { text } = await open('/film/salt')
  // The screen is not rendered again; the same one has to follow the router to the other title.
  router.go('/film/orchard')
  await vi.waitFor(() => expect(text()).toContain('Orchard'))
  slow.resolve(film)
  await slow.promise
  // A check that something is absent passes at once, so the late answer first gets 20 ms to reach
  // the page.
  await new Promise((resolve) => setTimeout(resolve, 20))
  expect(text()).not.toContain('Salt')
})

describe('a title of the catalogue', () => {
  // The ref of the title with its colons encoded as %3A, as it also stands in the API call.
  const path = '/discover/title/tmdb%3Afilm%3A1'
  // The item id ties the catalogue title to the film in the library, which is read by a request of
  // its own.
  const owned = { ...title, in_library: { item_id: 'salt' }, year: 2020, genre_links: [{ id: '7', name: 'Drama' }] }

  test('plays once the library has it, and goes on doing so through a hiccup', async () => {
    let item: unknown = film
    const sent = answerApi({ 'GET /discover/title/tmdb%3Afilm%3A1': owned, 'GET /items/salt': () => item })
    const { getByRole } = await open(path)
    await expect.element(getByRole('link', { name: 'Play' })).toHaveAttribute('href', '/play/salt')
    await expect.element(getByRole('link', { name: '2020' })).toHaveAttribute('href', '/discover/browse/year/film/2020')
    await expect.element(getByRole('link', { name: 'Drama' })).toHaveAttribute('href', '/discover/browse/genre/film/7')
    await getByRole('button', { name: 'More' }).click()
    item = refusal(500, 'internal')
    change()
    // One reading on opening and one after the change; only then does a visible Play link show
    // that the refusal did not remove it.
    await vi.waitFor(() => expect(sent.filter(({ call }) => call === 'GET /items/salt')).toHaveLength(2))
    await expect.element(getByRole('link', { name: 'Play' })).toBeVisible()
    item = refusal(404, 'not_found')
    change()
    await expect.element(getByRole('link', { name: 'Play' })).not.toBeInTheDocument()
    // The name is the catalogue's, so the page outlives the loss of the library item and gives up
    // only the link to play.
    await expect.element(getByRole('heading', { name: 'Salt of the Sea' })).toBeVisible()
  })

  // The id matches, but the item is a series where the catalogue has a film, so the heading stays
  // the catalogue's and no Play is offered.
  test('that the library has as another kind does not play', async () => {
    answerApi({
      'GET /discover/title/tmdb%3Afilm%3A1': owned,
      'GET /items/salt': { ...film, kind: 'series', name: 'Another' },
    })
    const { getByRole, text } = await open(path)
    await expect.element(getByRole('heading', { name: 'Salt of the Sea' })).toBeVisible()
    expect(text()).not.toContain('Play')
  })

  test('that the server does not know leads back', async () => {
    answerApi({})
    const { getByRole } = await open(path)
    await expect.element(getByRole('link', { name: 'Back to Discover' })).toHaveAttribute('href', '/discover')
  })
})

// Tests both sides of the limit: 240 characters stay whole, 241 get the button.
test('only an overview of more than 240 characters is cut short', async () => {
  answerApi({
    'GET /items/salt': { ...film, overview: 'a'.repeat(240) },
    'GET /items/orchard': { ...film, id: 'orchard', overview: 'a'.repeat(241) },
  })
  const { getByRole, text } = await open('/film/salt')
  // Waits for the overview to show, as the button would be missing from a page still loading as
  // well.
  await vi.waitFor(() => expect(text()).toContain('aaa'))
  expect(text()).not.toContain('Read more')
  router.go('/film/orchard')
  await getByRole('button', { name: 'Read more' }).click()
  await expect.element(getByRole('button', { name: 'Show less' })).toHaveAttribute('aria-expanded', 'true')
})
