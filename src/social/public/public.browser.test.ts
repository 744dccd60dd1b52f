/*
 * Exercises the public page, its block for watching and the guest's session key in a real browser.
 * `showPage` renders the whole page with a reading of the test's choice, while `link` stands in
 * for the server below one token and can render the watch block alone. Tests that reach the player
 * mostly stub `MediaAdapter.load`, so plans are made and controls appear without any media being
 * loaded. What was sent is checked as closely as what is shown, since credentials, keys and PINs
 * matter here.
 */
import { expect, onTestFinished, test, vi } from 'vitest'
import { render } from 'vitest-browser-svelte'
import { ApiError } from '#core/api/errors.ts'
import { router } from '#core/app/router.svelte.ts'
import { serverBase } from '#core/app/server.ts'
import { i18n } from '#core/i18n/i18n.svelte.ts'
import { answerApi, refusal } from '#core/testing/api.ts'
import { isKeptAwake } from '#core/tv/stay-awake.ts'
import { MediaAdapter } from '#playback/engine/adapter.ts'
import { aPlan } from '#playback/engine/testing.ts'
import GuestWatch from './GuestWatch.svelte'
import { ensureGuestKey, guestKey } from './guest-key.ts'
import PublicPage from './PublicPage.svelte'
import type { GuestWatchOffer, PublicPageData } from './records.ts'

await i18n.ready()
await i18n.ensure('social', 'discover', 'player', 'server')

const trailer = { key: 'abcdefghijk', name: 'Teaser', type: 'trailer' }
const title: PublicPageData = {
  kind: 'title',
  expires_at: '2026-06-01T12:00:00Z',
  items: [
    { name: 'Harbour', kind: 'film', age_rating: 0, score: 7, trailer },
    { name: 'Second', kind: 'film' },
  ],
}
const episodes = [1, 2].map((episode) => ({ key: `e${episode}`, name: 'Tide', season: 0, episode }))
/**
 * The page is to go by the status; code and message are mere filler.
 */
const failure = (status: number) => new ApiError({ status, code: 'any', messageKey: 'error.any' })

/**
 * The router moves first, because the route handed to the page is read from it. Without `loadPage`
 * the page reads as a member does, through `/public/{token}`.
 */
function showPage(loadPage?: () => Promise<PublicPageData>, token = 'abc') {
  router.go(`/p/${token}`)
  return render(PublicPage, { route: router.route, loadPage })
}

test('a member reads a title with its trailer, and search engines are kept off while it shows', async () => {
  answerApi({ 'GET /public/abc': title })
  const page = await showPage()
  await expect.element(page.getByRole('link', { name: 'Open Orvan' })).toBeVisible()
  // An age rating of 0 must show as "0+" and not vanish as a falsy value, and a score of 7 shows
  // as 7.0. The `s` flag lets the pattern run across line breaks.
  expect(page.container.textContent).toMatch(/Harbour.*0\+\s*Rating 7\.0/s)
  expect(page.container.textContent).not.toContain('Second')
  await expect.element(page.getByRole('button', { name: /Teaser/ })).toBeVisible()
  expect(document.title).toBe('Harbour — Orvan')
  expect(document.querySelector('meta[name=robots]')).not.toBeNull()
  await page.unmount()
  expect(document.querySelector('meta[name=robots]')).toBeNull()
})

test.each([404, 429])('a link that answers %i is dead', async (status) => {
  const page = await showPage(() => Promise.reject(failure(status)))
  await expect.element(page.getByRole('heading')).toHaveTextContent('This link no longer works')
  // No button either: trying again is not offered for a dead link.
  expect(page.container.querySelector('a, button')).toBeNull()
})

test('a failed reading can be repeated, and an offer to watch leaves no trailer and no way in', async () => {
  const watch = { items: episodes.slice(1), pin_required: false, save_as_file: false }
  // The first reading fails; the value set below answers every later one.
  const read = vi.fn().mockRejectedValueOnce(failure(500))
  const page = await showPage(read.mockResolvedValue({ ...title, watch }))
  await page.getByRole('alert').getByRole('button').click()
  await expect.element(page.getByRole('button', { name: 'Watch' })).toBeVisible()
  // The one left is "Watch": a single episode needs no choice, and neither the trailer nor the
  // link into the app is there.
  expect(page.container.querySelectorAll('a, button, select')).toHaveLength(1)
})

/** A link of its own for each test, whose calls are answered by what follows its token. */
function link(answers: Record<string, (body: { pin?: string }) => object>) {
  // Guest keys outlive a test in storage and in the module's memory, so a shared token would carry
  // a session over.
  const token = crypto.randomUUID()
  const sent: { call: string; body: object | undefined; request: Request }[] = []
  const real = fetch
  vi.spyOn(globalThis, 'fetch').mockImplementation(async (input, init) => {
    const request = new Request(input, init)
    // For `.../p/<token>/file/e2` this gives `file/e2`. An address without the prefix splits into
    // one piece, so `call` is undefined and the real `fetch` takes it.
    const [, call] = request.url.split(`${serverBase()}/p/${token}/`)
    if (!call) return real(input, init)
    // A request without a JSON body is recorded with undefined.
    const body = await request.json().catch(() => undefined)
    sent.push({ call, body, request })
    // A call that the test did not foresee is answered as not found.
    const answer = answers[call]?.(body) ?? refusal(404, 'not_found')
    return answer instanceof Response ? answer : Response.json(answer)
  })
  async function show(offer: Partial<GuestWatchOffer> = {}) {
    const watch = { items: episodes, pin_required: false, save_as_file: true, ...offer }
    const screen = await render(GuestWatch, { token, watch, works: () => false })
    return {
      ...screen,
      pin: screen.getByLabelText('Viewing PIN'),
      press: (name: string) => screen.getByRole('button', { name }).click(),
      says: (text: string) => expect.element(screen.getByRole('alert')).toHaveTextContent(text),
    }
  }
  return { token, sent, show }
}

/**
 * A missing PIN and a wrong one are refused with different codes, as the page words them
 * differently.
 */
const withPin = ({ pin }: { pin?: string }) =>
  pin === '2468' ? { key: 'key' } : refusal(403, pin ? 'guest_pin_wrong' : 'guest_pin_required', { left: 4 })

test('a PIN is asked for before anything is sent, can be corrected, and leads to what was wanted', async () => {
  // Saving clicks a link element. The stub keeps the browser from downloading and records which
  // element was clicked.
  const saved = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {})
  const { sent, show } = link({ guest: withPin, 'file/e2': () => ({ url: 'm/g/a', name: 'Tide.mp4' }) })
  const block = await show({ pin_required: true })
  await block.press('Watch')
  await block.getByRole('combobox').selectOptions('0×2 · Tide')
  await block.press('Save as file')
  await expect.element(block.pin).toHaveFocus()
  // The offer already says that a PIN is needed, so no session is asked for in vain.
  expect(sent).toEqual([])

  await block.pin.fill('1111')
  await block.press('Unlock')
  await block.says('Incorrect PIN. Attempts left: 4.')
  // The wrong PIN stays in the field to be corrected.
  await expect.element(block.pin).toHaveValue('1111')
  await block.pin.fill('2468')
  await block.press('Unlock')
  await expect.element(block.pin).not.toBeInTheDocument()
  // The choice of episode 2 and of saving survived the PIN, and the relative address was completed
  // with the server's base.
  expect(saved.mock.contexts).toMatchObject([{ href: `${serverBase()}/m/g/a`, download: 'Tide.mp4' }])
  // Two openings, with the wrong and the right PIN, carry no key; the file call carries the one
  // just given. None takes cookies along.
  expect(sent.map(({ request }) => [request.credentials, request.headers.get('X-Orvan-Guest')])).toEqual([
    ['omit', null],
    ['omit', null],
    ['omit', 'key'],
  ])
})

test('a page whose link has ended says only that, and one whose title has gone still stands', async () => {
  // A day before the link expires. Timers keep running, as just the date is set.
  vi.setSystemTime('2026-05-31T12:00:00Z')
  onTestFinished(() => void vi.useRealTimers())
  const { token } = link({ guest: () => refusal(404, 'not_found') })
  const watch = { items: episodes, pin_required: false, save_as_file: false }
  // Successive readings of the page: two episodes, then one, then a 404 once the list is used up.
  // Each refused opening makes the page read itself again.
  const answers = [
    { ...title, watch },
    { ...title, watch: { ...watch, items: episodes.slice(1) } },
  ]
  const page = await showPage(async () => answers.shift() ?? Promise.reject(failure(404)), token)
  const press = () => page.getByRole('button', { name: 'Watch' }).click()
  await press()
  await expect.element(page.getByRole('alert')).toHaveTextContent('Playback could not start.')
  await expect.element(page.getByText(/works until Jun 1, 2026, \d/)).toBeVisible()
  // With one episode left there is nothing to choose.
  await expect.element(page.getByRole('combobox')).not.toBeInTheDocument()
  await press()
  await expect.element(page.getByRole('heading', { name: 'This link no longer works' })).toBeVisible()
  await expect.element(page.getByText('works until')).not.toBeInTheDocument()
})

test('a player whose film cannot be started says so, and goes on trying', async () => {
  vi.spyOn(MediaAdapter.prototype, 'load').mockResolvedValue()
  // Looked up at each call for a plan, so the refusals end as soon as it is false.
  let held = true
  const play = () => (held ? refusal(429, 'rate_limited') : aPlan({ url: 'm/g/a' }))
  const block = await link({ guest: () => ({ key: 'key' }), 'play/e1': play }).show()
  await block.press('Watch')
  await block.says("Can't reach the server.")
  // Nothing is pressed after this; the controls can appear only because the player asked again by
  // itself.
  held = false
  await expect.element(block.getByLabelText('Quality')).toBeVisible()
})

test('the film says its subtitles itself while the browser shows it alone', async () => {
  vi.spyOn(MediaAdapter.prototype, 'load').mockResolvedValue()
  const block = await link({ guest: () => ({ key: 'key' }), 'play/e1': () => aPlan({ url: 'm/g/a' }) }).show()
  await block.press('Watch')
  await expect.element(block.getByLabelText('Quality')).toBeVisible()
  const video = block.container.querySelector('video')
  // Safari on iPhone sends this when its own player takes over the screen. Subtitles drawn by the
  // page are not visible there, so the text track has to show them.
  video?.dispatchEvent(new Event('webkitbeginfullscreen'))
  await expect.poll(() => video?.textTracks[0]?.mode).toBe('showing')
})

// The offer says that no PIN is needed, and the server's refusal is the first to say otherwise.
test('a PIN that was set while the page was open gets its field', async () => {
  const { sent, show } = link({ guest: withPin })
  const block = await show()
  await block.press('Watch')
  await block.says('Enter the viewing PIN.')
  await expect.element(block.pin).toBeVisible()
  expect(sent[0]?.body).toEqual({})
})

test('a file that lies elsewhere is not saved', async () => {
  const saved = vi.spyOn(HTMLAnchorElement.prototype, 'click').mockImplementation(() => {})
  // The path would do, but the origin is not the server's, and `guestMediaUrl` throws on that.
  const file = { url: 'https://other.test/m/g/a', name: 'Tide.mp4' }
  const block = await link({ guest: () => ({ key: 'key' }), 'file/e1': () => file }).show()
  await block.press('Save as file')
  await block.says('Playback could not start.')
  expect(saved).not.toHaveBeenCalled()
})

test('the player loads nothing from elsewhere, and reads subtitles without an account’s cookie', async () => {
  const load = vi.spyOn(MediaAdapter.prototype, 'load').mockResolvedValue()
  const subtitles = {
    index: 2,
    codec: 'vtt',
    kind: 'text',
    delivery: 'sidecar',
    format: 'vtt',
    url: 'm/g/a/2.vtt',
    forced: false,
    default: true,
    selected: true,
  }
  const tracks = {
    subtitle_tracks: [subtitles],
    audio_tracks: [{ index: 1, codec: 'aac', channels: 2, language: 'ru', delivery: 'direct', selected: true }],
  }
  // The first plan points to another origin and must end in an alert without a load; the second,
  // for the next press, is fine and brings a subtitle file.
  const plans = [aPlan({ url: 'https://other.test/m/g/a' }), aPlan({ url: 'm/g/a', ...tracks })]
  const block = await link({ guest: () => ({ key: 'key' }), 'play/e1': () => plans.shift() ?? {} }).show()
  await block.press('Watch')
  await expect.element(block.getByRole('alert')).toBeVisible()
  expect(load).not.toHaveBeenCalled()

  await block.press('Watch')
  // `fetch` may have been called with a request or with an address and options; both are brought
  // to one form so that credentials can be read.
  const requests = () =>
    vi.mocked(fetch).mock.calls.map(([input, init]) => (input instanceof Request ? input : new Request(input, init)))
  await expect.poll(() => requests().find(({ url }) => url.endsWith('2.vtt'))?.credentials).toBe('omit')
  await expect.element(block.getByLabelText('Audio')).toHaveTextContent('Russian')
})

test('leaving the page closes the player, which frees its place on the server', async () => {
  const audio_tracks = [{ index: 1, codec: 'aac', channels: 2, language: 'ru', delivery: 'direct', selected: true }]
  vi.spyOn(MediaAdapter.prototype, 'load').mockResolvedValue()
  const { sent, show } = link({ guest: () => ({ key: 'key' }), 'play/e1': () => aPlan({ url: 'm/g/a', audio_tracks }) })
  const block = await show()
  await block.press('Watch')
  await expect.element(block.getByLabelText('Audio')).toBeVisible()
  // Sent by hand, as really leaving would end the test. The stop call must have `keepalive`, or
  // the browser could drop it with the page.
  dispatchEvent(new Event('pagehide'))
  await expect.poll(() => sent.at(-1)).toMatchObject({ call: 'play/e1/stop', request: { keepalive: true } })
  await expect.element(block.getByRole('button', { name: 'Watch' })).toBeVisible()
})

test('a guest goes on after an hour from where the film stands here, which no server knows', async () => {
  // Track 2 cannot be switched to within the running plan, so choosing it asks for another one,
  // whose start can then be checked.
  const audio_tracks = [1, 2].map((index) => ({ index, codec: 'aac', delivery: 'new_plan', selected: index === 1 }))
  vi.spyOn(MediaAdapter.prototype, 'load').mockResolvedValue()
  const { sent, show } = link({ guest: () => ({ key: 'key' }), 'play/e1': () => aPlan({ url: 'm/g/a', audio_tracks }) })
  const block = await show()
  await block.press('Watch')
  await expect.element(block.getByLabelText('Audio')).toBeVisible()
  // The real function is taken out first; calling `Date.now` inside the mock would call the mock
  // again. 3,600,000 ms make the hour.
  const { now } = Date
  vi.spyOn(Date, 'now').mockImplementation(() => now() + 3_600_000)
  await block.getByLabelText('Audio').selectOptions('2')
  // No media was loaded, so the film still stands at 0, and that place has to be sent however old
  // the plan is.
  await expect
    .poll(() => sent.filter(({ call }) => call === 'play/e1').at(-1)?.body)
    .toMatchObject({ audio_index: 2, start_s: 0 })
})

test('half a link asks nobody, and says that it does not work', async () => {
  const sent = answerApi({})
  // A path without a token: the page must see that before it makes any call.
  router.go('/p/')
  const page = await render(PublicPage, { route: router.route })
  await expect.element(page.getByRole('heading', { name: 'This link no longer works' })).toBeVisible()
  expect(sent).toEqual([])
})

// While the call runs, the stored key becomes `meanwhile`. If it is still "dead", the one this
// page used, it is removed and the empty text is left; "new" differs from it and stays.
test.each([
  ['is dropped', 'dead', ''],
  ['leaves the one that another tab stored meanwhile', 'new', 'new'],
])('a refused key %s', async (_, meanwhile, left) => {
  const { token, sent, show } = link({
    'play/e1'() {
      guestKey(token, meanwhile)
      awake = isKeptAwake()
      return refusal(401, 'guest_session')
    },
  })
  // Set by the handler above, which first runs after "Watch" is pressed, when this line has long
  // been reached.
  let awake = false
  guestKey(token, 'dead')
  // A stored key makes the PIN needless, so it is not asked for although the offer requires one.
  const block = await show({ pin_required: true })
  await block.press('Watch')
  await block.says('Your guest session ended.')
  expect(guestKey(token)).toBe(left)
  // Exactly one call: no session was opened before it, and none was opened by itself after the
  // refusal.
  expect(sent).toMatchObject([{ call: 'play/e1', body: { start_s: 0, audio_langs: ['en'] } }])
  // The screen is kept awake from the start of playback and let go once it has failed.
  expect([awake, isKeptAwake()]).toEqual([true, false])
  await expect.element(block.getByRole('button', { name: 'Watch' })).toBeVisible()
})

// With storage refusing every write, the key can be found again only in the module's memory. The
// second caller takes its turn after the first and finds it there, so one opening serves both.
test('two who ask at once open one session, and it is kept without storage too', async () => {
  vi.spyOn(Storage.prototype, 'setItem').mockImplementation(() => {
    throw new Error('refused')
  })
  const { token, sent } = link({ guest: () => ({ key: 'key' }) })
  expect(await Promise.all([ensureGuestKey(token, ''), ensureGuestKey(token, '')])).toEqual(['key', 'key'])
  expect(sent).toHaveLength(1)
})
