/*
 * Drives the subtitle style editor, its settings screen and the captions over the picture in a
 * real browser, with the server's answers faked per route. An editor takes the open profile when
 * it is made, so the profile has to be set before each one. Changes go from the editor through a
 * short delay into a queue of saves, and the tests watch both the requests sent and the state
 * shown. The last tests render the captions alone and read what the browser computed or put into
 * the video's own text track.
 */
import { beforeEach, describe, expect, test, vi } from 'vitest'
import { page } from 'vitest/browser'
import { render } from 'vitest-browser-svelte'
import { type Profile, profileState } from '#core/app/profiles.svelte.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { deferred } from '#core/testing/deferred.ts'
import { prefer } from '#core/testing/prefer.ts'
import Captions from '../Captions.svelte'
import { resolveSubtitleStyle } from '../subtitle-style.ts'
import Subtitles from './Subtitles.svelte'
import { StyleEditor } from './style-editor.svelte.ts'

const profile: Profile = { id: 'a', name: 'Anna', color: '#6c8cff', kids: false, has_pin: false, selected: true }
const PATCH = 'PATCH /profiles/a'

beforeEach(() => profileState.set({ items: [profile], max: 3 }))

describe('saving', () => {
  // The editor reads the profiles when it is made and again after each save, so that route is
  // answered as well. The returned function lists only the styles that were sent, in order.
  const answer = (patch: Parameters<typeof answerApi>[0][string] = {}) => {
    const sent = answerApi({ [PATCH]: patch, 'GET /profiles': { items: [profile], max: 3 } })
    return () => sent.flatMap(({ call, body }) => (call === PATCH ? [(body as { sub_style: object }).sub_style] : []))
  }

  test('quick changes leave as one; a change during a save follows it, and only then all is saved', async () => {
    const first = deferred<object>()
    let calls = 0
    // The first save hangs until `first` is resolved, later ones are answered at once. That holds
    // the queue open while another change is made.
    const styles = answer(() => (calls++ === 0 ? first.promise : {}))
    const editor = new StyleEditor()
    editor.choosePreset('large')
    editor.move('size_pct', 1)
    editor.choosePreset('cinema')
    // All three changes fall within the 400 ms delay, and a preset replaces the whole style, so
    // neither the large preset nor the size step is left in the request.
    await expect.poll(styles).toEqual([{ preset: 'cinema' }])
    editor.choosePreset('classic')
    // This save waits behind the one that hangs. When that one ends, the style is already another
    // object, so it may not report `saved`; the second save does.
    editor.leave()
    first.resolve({})
    await expect.poll(styles).toEqual([{ preset: 'cinema' }, { preset: 'classic' }])
    await expect.poll(() => editor.saveState).toBe('saved')
  })

  test('leaving saves at once, and nothing when nothing waits', async () => {
    // With the clock standing still the delay cannot run out, so whatever is sent was sent by
    // `leave()`. The first call finds no timer, the second saves and clears it, the third finds
    // none again.
    vi.useFakeTimers()
    const styles = answer()
    const editor = new StyleEditor()
    editor.leave()
    editor.choosePreset('large')
    editor.leave()
    editor.leave()
    vi.useRealTimers()
    await expect.poll(() => editor.saveState).toBe('saved')
    expect(styles()).toEqual([{ preset: 'large' }])
  })

  test('a change is made to the style as another device has left it', async () => {
    const elsewhere = { ...profile, sub_style: { preset: 'large' } }
    const sent = answerApi({ [PATCH]: {}, 'GET /profiles': { items: [elsewhere], max: 3 } })
    const editor = new StyleEditor()
    // The change is made before the profiles have been read. It is applied again to the style that
    // arrives, and its save waits for that reading, so the size of 150 from the large preset goes
    // along with the new colour.
    editor.set('color', '#ffe14d')
    editor.leave()
    await expect.poll(() => editor.saveState).toBe('saved')
    const change = sent.find(({ call }) => call === PATCH)?.body
    expect(change).toMatchObject({ sub_style: { primary: { size_pct: 150, color: '#ffe14d' } } })
    expect(editor.track.size_pct).toBe(150)
  })

  test('a refusal is told and keeps the change on the screen', async () => {
    answer(refusal(503, 'unavailable'))
    const editor = new StyleEditor()
    editor.choosePreset('large')
    editor.leave()
    // A failed save only sets the state; the style is not taken back.
    await expect.poll(() => editor.saveState).toBe('failed')
    expect(editor.preset).toBe('large')
  })
})

test('steps stay in their range and free of rounding noise', () => {
  const editor = new StyleEditor()
  editor.move('line_spacing', 1)
  expect(editor.track.line_spacing).toBe(1.35)
  editor.set('line_spacing', 0.8)
  // 0.8 less 0.1 is below the minimum and comes back as 0.8; likewise 300 plus 10 is held at 300.
  // Without the rounding, sums of decimal fractions could show long tails.
  editor.move('line_spacing', -1)
  editor.set('size_pct', 300)
  editor.move('size_pct', 1)
  expect(editor.track).toMatchObject({ line_spacing: 0.8, size_pct: 300 })
})

describe('the screen', () => {
  // The match has to be exact, because `Classic` would also find `Back to Classic`.
  const button = (name: string) => page.getByRole('button', { name, exact: true })
  // The promise is returned so that the tests wait for the texts by which they find the buttons.
  beforeEach(() => i18n.ensure('subtitles'))

  test('a second subtitle above the first has only what is its own to set', async () => {
    answerApi({})
    await render(Subtitles)
    await page.getByRole('switch').click()
    await page.getByRole('tab', { name: 'Second' }).click()
    await expect.element(page.getByText('Il nous attend toujours là-haut.')).toBeVisible()
    // `elements()` does not wait, so an empty list means something only after the sample of the
    // second subtitle has been seen. Font, size and outline come from the first subtitle until the
    // second moves to the top.
    for (const name of ['Increase: Size', 'Serif', 'Shadow']) expect(button(name).elements(), name).toEqual([])
    await button('Top of the picture').click()
    for (const name of ['Increase: Size', 'Serif', 'Shadow']) await expect.element(button(name)).toBeVisible()
    await page.getByRole('switch').click()
    await expect.element(page.getByRole('heading', { name: 'Look' })).toBeVisible()
  })

  test('a change that was refused is told where it was made, not only at the end of the page', async () => {
    answerApi({ [PATCH]: refusal(503, 'unavailable'), 'GET /profiles': { items: [profile], max: 3 } })
    await render(Subtitles)
    await button('Large').click()
    const alert = page.getByRole('alert')
    await expect.element(alert).toHaveTextContent('Could not save. Try again.')
    // The end of the page has to be out of view, or an alert placed down there would pass as well.
    await expect.element(button('Back to settings')).not.toBeInViewport()
    await expect.element(alert).toBeInViewport()
    await expect.element(button('Large')).toBeInViewport()
  })

  test('a child sees how the subtitles look and cannot change them', async () => {
    // Replaces the profile set before each test; `kids` is what locks the editor.
    profileState.set({ items: [{ ...profile, kids: true, sub_style: { preset: 'large' } }], max: 3 })
    await render(Subtitles)
    await expect.element(page.getByText('Subtitle style is set from a profile of an adult.')).toBeVisible()
    await expect.element(button('Large')).toHaveAttribute('aria-pressed', 'true')
    for (const name of ['Classic', 'Decrease: Line spacing', '#ffe14d', 'Back to Classic']) {
      await expect.element(button(name)).toBeDisabled()
    }
    await expect.element(button('Back to settings')).toBeEnabled()
  })
})

test('what a subtitle or a stored style holds is never taken for markup or for more style', async () => {
  // Pasted into a style attribute as they are, these values would each add declarations after the
  // semicolon. The computed style below would then show `fixed` or a background image.
  const style = resolveSubtitleStyle({
    primary: { color: 'red; position: fixed', font: 'x\n; position: fixed; background: url(/leak)' },
  })
  const screen = await render(Captions, {
    props: { primary: [{ start: 0, end: 1, lines: ['<img src=x> & co'] }], secondary: [], style },
  })
  const line = screen.getByText('<img src=x> & co').element()
  expect(getComputedStyle(line)).toMatchObject({ position: 'static', backgroundImage: 'none' })
})

test('subtitles keep the colours that were chosen for them also with a contrast theme of the system', async () => {
  await prefer({ 'forced-colors': 'active' })
  const screen = await render(Captions, {
    props: {
      primary: [{ start: 0, end: 1, lines: ['Salt'] }],
      secondary: [],
      style: resolveSubtitleStyle({ primary: { color: '#ffe14d' } }),
    },
  })
  // With forced colours the browser puts its own in place of those of the page unless an element
  // opts out. `#ffe14d` is 255, 225, 77.
  expect(getComputedStyle(screen.getByText('Salt').element()).color).toBe('rgb(255, 225, 77)')
})

test('a video that the browser shows alone, in its own full screen, says the lines itself', async () => {
  await i18n.ensure('player')
  const video = document.createElement('video')
  const said = (...lines: string[]) => ({
    primary: [{ start: 0, end: 9, lines }],
    secondary: [],
    style: resolveSubtitleStyle(undefined),
    video,
  })
  const { rerender } = await render(Captions, said('Salt & sand', '<3 > 2'))
  // First another element is in full screen, where the page can still lay lines over the picture,
  // so the video must not get a track yet.
  const fullscreen = vi.spyOn(document, 'fullscreenElement', 'get').mockReturnValue(document.body)
  const change = () => document.dispatchEvent(new Event('fullscreenchange'))
  change()
  expect(video.textTracks).toHaveLength(0)
  fullscreen.mockReturnValue(video)
  change()
  // A track that is off has no cues, hence the empty list. Reading the cue as parsed text shows
  // whether `&` and `<` were escaped: a bare `<3 > 2` would be taken for a tag.
  const texts = () => [...(video.textTracks[0]?.cues ?? [])].map((cue) => (cue as VTTCue).getCueAsHTML().textContent)
  await expect.poll(texts).toEqual(['Salt & sand\n<3 > 2'])
  await rerender(said('Where to?'))
  await expect.poll(texts).toEqual(['Where to?'])

  fullscreen.mockReturnValue(null)
  change()
  await expect.poll(() => video.textTracks[0]?.mode).toBe('disabled')
  video.dispatchEvent(new Event('webkitbeginfullscreen'))
  await expect.poll(texts).toEqual(['Where to?'])
  // A track cannot be removed from a video, so coming back to full screen has to use the first one
  // again.
  expect(video.textTracks).toHaveLength(1)
})
