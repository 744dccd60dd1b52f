/*
 * Runs the now-playing screen, the queue list, the lyrics and the player bar in a browser, on the
 * page's one `musicState` and an API that the test answers. That state outlives a test, so it is
 * filled with three entries before each one and emptied afterwards. Several tests replace methods
 * of `music`, and some of these fakes change the state themselves, so that the components have
 * something to react to. Phone tests switch `device.rail` off before they render and put it back
 * when they finish.
 */
import { afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest'
import { page, userEvent } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { router } from '#core/app/router.svelte.ts'
import { setOpenVideo } from '#core/app/video.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { features } from '#core/shell/features.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { device } from '#core/tv/device.ts'
import { music } from '../../music.ts'
import { musicState } from '../../music-state.svelte.ts'
import MusicHost from '../bar/MusicHost.svelte'
import { track } from '../testing.ts'
import Lyrics from './Lyrics.svelte'
import NowPlaying from './NowPlaying.svelte'
import QueueList from './QueueList.svelte'

beforeAll(async () => {
  await i18n.ready()
  await i18n.ensure('music', 'screens')
})

/**
 * Id and title share their number: `entries(3)` gives e0 to e2, shown as Track 0 to Track 2.
 */
const entries = (count: number) =>
  Array.from({ length: count }, (_, i) => ({ id: `e${i}`, item: track(`${i}`, { runtime_s: 60 }) }))

beforeEach(() => {
  answerApi({})
  // The middle entry is the current one, so there is a neighbour on either side of it.
  Object.assign(musicState, {
    entries: entries(3),
    currentId: 'e1',
    loaded: true,
    bar: true,
    duration: 60,
    position: 0,
  })
  router.go('/now-playing')
})

afterEach(() => {
  setOpenVideo()
  Object.assign(musicState, { entries: [], currentId: '', loaded: false, bar: false, quality: undefined })
})

const button = (name: string) => page.getByRole('button', { name, exact: true })

test('a moved track keeps the button under the finger', async () => {
  // The entry is taken out before it is put in again, so `to` counts places in the list without
  // it. Moving e0 to 1 gives e1, e0, e2, and then to 2 gives e1, e2, e0.
  vi.spyOn(music, 'move').mockImplementation(async (id, to) => {
    const moved = musicState.entries.find((entry) => entry.id === id)
    const rest = musicState.entries.filter((entry) => entry !== moved)
    if (moved) musicState.arranged({ entries: [...rest.slice(0, to), moved, ...rest.slice(to)] })
  })
  await render(QueueList)
  await button('Move Track 0 down').click()
  await expect.element(button('Move Track 0 down')).toHaveFocus()
  // The key goes to whatever has the focus, so the second move happens only if the focus went
  // along with the row.
  await userEvent.keyboard('{Enter}')
  // At the end there is only the way back.
  await expect.element(button('Move Track 0 up')).toHaveFocus()
  expect(musicState.entries.map(({ id }) => id)).toEqual(['e1', 'e2', 'e0'])
})

test('a removed track hands the focus to its neighbour', async () => {
  vi.spyOn(music, 'remove').mockImplementation(async (id) => {
    musicState.arranged({ entries: musicState.entries.filter((entry) => entry.id !== id) })
  })
  await render(QueueList)
  button('Remove Track 1 from the queue').element().focus()
  await userEvent.keyboard('{Enter}')
  const row = (name: string) => page.getByRole('listitem').filter({ hasText: name })
  // The row itself gets the focus, not its remove button, so that a key pressed once more does not
  // take out the next track too.
  await expect.element(row('Track 2')).toHaveFocus()
  // Neither plays nor removes anything.
  await userEvent.keyboard('{Shift}{Enter}')
  // This button is still there only because the keys before it left Track 2 in the queue.
  button('Remove Track 2 from the queue').element().focus()
  await userEvent.keyboard('{Shift}{Enter}')
  // Track 2 was the last row, so the focus goes back to the one before it.
  await expect.element(row('Track 0')).toHaveFocus()
})

test('Escape closes a dialog that is not the screen’s own, and leaves the screen', async () => {
  await render(NowPlaying)
  // Stands outside the rendered screen, as a dialog of some other part of the page would.
  const dialog = document.body.appendChild(document.createElement('dialog'))
  onTestFinished(() => dialog.remove())
  dialog.showModal()
  await userEvent.keyboard('{Escape}')
  // One key press does one thing: the dialog closes, and the unchanged path shows that the screen
  // did not take the same Escape as its own way out.
  expect([dialog.open, router.path]).toEqual([false, '/now-playing'])
})

test('a long queue opens at the current track and draws only what is near', async () => {
  Object.assign(musicState, { entries: entries(900), currentId: 'e700' })
  const { container } = await render(QueueList)
  await expect.element(page.getByRole('img', { name: 'Now playing' })).toBeInViewport()
  // Of 900 rows fewer than 60 may be in the document, though the list has opened far down, at
  // e700.
  expect(container.querySelectorAll('li').length).toBeLessThan(60)
  // The last row has to be drawn once the page is scrolled to its end.
  scrollTo(0, document.body.scrollHeight)
  await expect.element(page.getByText('Track 899')).toBeInViewport()
})

/**
 * Renders the screen as a phone has it and returns once the queue's dialog is visible. The layout
 * is chosen before rendering, and the old `rail` is read first so that it can be put back.
 */
async function openQueueOnPhone() {
  const { rail } = device
  Object.assign(device, { rail: false })
  onTestFinished(() => void Object.assign(device, { rail }))
  await render(NowPlaying)
  await button('Open the queue').click()
  await expect.element(page.getByRole('dialog')).toBeVisible()
}

test('on a phone the other tracks stay under the finger when one is taken out of the queue', async () => {
  await openQueueOnPhone()
  const sheet = page.getByRole('dialog')
  const rows = sheet.getByRole('listitem')
  const place = () => Math.round(rows.first().element().getBoundingClientRect().top)
  // The sheet may still be sliding in; a place measured before its animations end would differ
  // from the later one for that reason alone.
  await Promise.all(
    sheet
      .element()
      .getAnimations()
      .map(({ finished }) => finished),
  )
  // Two frames let the layout that follows the animations settle before it is measured.
  for (let frame = 0; frame < 2; frame++) await new Promise(requestAnimationFrame)
  const before = place()
  // Leaves e0 and e1 and drops e2, so the first row is the same one before and after.
  musicState.arranged({ entries: entries(2) })
  await expect.poll(() => rows.elements().length).toBe(2)
  expect(place()).toBe(before)
})

test('on a phone Escape closes the queue first, then leads back to where one came from', async () => {
  // Gives the history a page to go back to; the second Escape has to end there.
  router.go('/album/x')
  router.go('/now-playing')
  await openQueueOnPhone()
  await userEvent.keyboard('{Escape}')
  await expect.element(page.getByRole('dialog')).not.toBeInTheDocument()
  // The first Escape was used up by the sheet.
  expect(router.path).toBe('/now-playing')
  await userEvent.keyboard('{Escape}')
  await expect.poll(() => router.path).toBe('/album/x')
})

test('a phone on its side shows the controls beside the cover', async () => {
  const { rail } = device
  Object.assign(device, { rail: false })
  // The window size is shared with the tests that follow, so it is set back along with `rail`.
  onTestFinished(async () => {
    Object.assign(device, { rail })
    await page.viewport(1280, 800)
  })
  await page.viewport(780, 360)
  await render(NowPlaying)
  // A ratio of 1 asks for the whole button within the 360 pixels of height, without scrolling.
  await expect.element(button('Play')).toBeInViewport({ ratio: 1 })
})

test('the controls stay where they are when it becomes known how a track plays', async () => {
  await render(NowPlaying)
  const how = page.getByText('How it plays here')
  const place = () => button('Next track').element().getBoundingClientRect().top
  const before = place()
  // Passes whether the text is missing or stands there hidden; what counts is that nobody sees it
  // yet.
  expect(how.elements().some((each) => each.checkVisibility({ visibilityProperty: true }))).toBe(false)
  musicState.playsAs({ original: true, reason: { key: '', params: { message_en: 'As it is.' } }, causes: [] })
  await expect.element(how).toBeVisible()
  // The line that has just appeared must not have pushed the buttons down.
  expect(place()).toBe(before)
})

test('an open video has the screen, and an empty queue none', async () => {
  // The slash in the id must not split the path, hence a%2Fb below.
  setOpenVideo('a/b')
  const view = await render(NowPlaying)
  // Else the player would start a film that was paused.
  expect([router.path, router.returning]).toEqual(['/play/a%2Fb', true])
  // Taken down before the video closes, so that only the second view answers for the empty queue.
  await view.unmount()
  setOpenVideo()
  Object.assign(musicState, { entries: [], currentId: '' })
  router.go('/now-playing')
  await render(NowPlaying)
  await expect.poll(() => router.path).toBe('/home')
})

test('the timeline follows the hand, and the music once it lets go', async () => {
  const seek = vi.spyOn(music, 'seek').mockResolvedValue()
  await render(NowPlaying)
  const slider = page.getByRole('slider', { name: 'Position' })
  await slider.element().focus()
  // Presses the key three times and keeps it down; three steps of five seconds lead to 0:15.
  await userEvent.keyboard('{ArrowRight>3}')
  // While the key is held only the shown time moves, not the music.
  expect(seek).not.toHaveBeenCalled()
  await expect.element(slider).toHaveAttribute('aria-valuetext', '0:15 of 1:00')
  await userEvent.keyboard('{/ArrowRight}')
  // Letting go seeks once, to the final place, and not once per step.
  expect(seek.mock.calls).toEqual([[15]])
})

test.each(['pointerup', 'pointercancel'])(
  'a drag that ends by %s without a change lets the time go on',
  async (end) => {
    vi.spyOn(music, 'seek').mockResolvedValue()
    await render(NowPlaying)
    const slider = page.getByRole('slider', { name: 'Position' })
    // The value stays the same, so no change event follows the input; the end of the drag alone
    // has to hand the timeline back to the music.
    for (const type of ['input', end]) slider.element().dispatchEvent(new Event(type, { bubbles: true }))
    musicState.movedTo(12)
    await expect.element(slider).toHaveAttribute('aria-valuetext', '0:12 of 1:00')
  },
)

test('the words follow the music until somebody looks around, and a pressed line brings them back', async () => {
  // Line i starts at second i, so a position names its line directly.
  const lines = Array.from({ length: 40 }, (_, i) => ({ text: `Line ${i}`, start_s: i }))
  answerApi({ 'GET /music/tracks/song/lyrics': { synced: true, lines } })
  vi.spyOn(music, 'seek').mockImplementation(async (seconds) => {
    musicState.movedTo(seconds)
  })
  const { container } = await render(Lyrics, { itemId: 'song' })
  // A low box makes the forty lines overflow, else there would be nothing to scroll.
  container.style.cssText = 'position: relative; height: 300px'
  const current = () => container.querySelector('[aria-current]')
  await expect.element(page.getByText('Line 0', { exact: true })).toBeVisible()
  musicState.movedTo(20)
  await expect.poll(current).toHaveTextContent('Line 20')
  await expect.element(page.getByText('Line 20')).toBeInViewport()

  const panel = page.getByRole('region', { name: 'Lyrics' }).element()
  await expect.poll(() => panel.scrollTop).toBeGreaterThan(300)
  // The wheel is what tells the panel that a reader is scrolling; `scrollTo` sends no such event.
  panel.dispatchEvent(new WheelEvent('wheel'))
  panel.scrollTo({ top: 0, behavior: 'instant' })
  musicState.movedTo(21)
  await expect.poll(current).toHaveTextContent('Line 21')
  expect(panel.scrollTop).toBe(0)
  await page.getByText('Line 3', { exact: true }).click()
  musicState.movedTo(30)
  await expect.poll(() => panel.scrollTop).toBeGreaterThan(300)
})

test('lyrics that failed are asked for again, those that do not exist are not', async () => {
  const sent = answerApi({ 'GET /music/tracks/broken/lyrics': refusal(500, 'internal') })
  // Every track is shown twice in a fresh view, so a second request can only be missing because
  // the first answer was kept.
  for (const itemId of ['broken', 'broken', 'wordless', 'wordless']) {
    const view = await render(Lyrics, { itemId })
    const text = itemId === 'broken' ? 'The lyrics could not be loaded.' : 'No lyrics for this track.'
    await expect.element(page.getByText(text)).toBeVisible()
    await view.unmount()
  }
  // A 500 is thrown before anything is stored, so it is asked again; the null of a track without
  // lyrics is stored. Split at the slashes, the fourth part of a call is the track's id.
  expect(sent.map(({ call }) => call.split('/')[3])).toEqual(['broken', 'broken', 'wordless'])
})

test('the bar fetches the full screen of the music, and gives way to it and to a video', async () => {
  // Never settles: the test counts that the screen is fetched, and does not need it to arrive.
  const load = vi.fn(() => new Promise<never>(() => {}))
  Object.assign(features, { screens: { nowPlaying: load } })
  // Still the route of the full screen, set before each test; the bar is given it further down.
  const { route } = router
  const home = { id: 'home', path: '/home', titleKey: 'nav.home' } as const
  const view = await render(MusicHost, { route: home, full: false })
  const bar = page.getByRole('region', { name: 'Music player' })
  await expect.element(bar).toBeVisible()
  await expect.element(page.getByRole('link', { name: 'Open the player: Track 1' })).toBeVisible()
  expect(document.title).toContain('Track 1')
  expect(load).toHaveBeenCalledOnce()
  setOpenVideo('film')
  await expect.element(bar).not.toBeInTheDocument()
  setOpenVideo()
  await expect.element(bar).toBeVisible()
  await view.rerender({ route })
  await expect.element(bar).not.toBeInTheDocument()
  // The mark on the root element has to go with the bar, or the page would still count on one.
  expect(document.documentElement.dataset).not.toHaveProperty('musicBar')
})
