/*
 * Plays link owners and their guests against a real server with a base path, which each test opens
 * for itself with Anna already signed in. signIn gives an owner's calls with cookies, guestOf
 * turns a link into a guest with a key and its first item, and ask is the plain request beneath
 * both. Time and settings are changed directly on the household, so links, keys and streams can be
 * seen to die without waiting.
 */
import { expect, onTestFinished, test } from 'vitest'
import { startServer } from '../../server.ts'
import { PAUSE_S, TRIES_PER_ADDRESS, TRIES_PER_LINK } from './pins.ts'

const device = { containers: ['mp4', 'mkv'], video_codecs: ['h264', 'hevc'], audio_codecs: ['aac'] }

/** A real socket and a base path: the guests' routes lie outside the API. */
async function open() {
  const server = await startServer({ base: '/media/' })
  onTestFinished(server.close)
  async function ask(method: string, path: string, body?: object, headers: Record<string, string> = {}) {
    // server.url ends in /media/, so p/x is asked for below the base, while an address that starts
    // with a slash, such as a stream's, replaces the whole path.
    const answer = await fetch(new URL(path, server.url), { method, headers, body: body && JSON.stringify(body) })
    // Other bodies are cancelled unread, so no film is downloaded just to see its status; body is
    // then undefined.
    const isJson = answer.headers.get('Content-Type')?.includes('json')
    // biome-ignore lint/suspicious/noExplicitAny: tests say what they expect of it
    const read: any = isJson ? await answer.json() : await answer.body?.cancel()
    return { status: answer.status, headers: answer.headers, body: read }
  }
  async function signIn(email: string, password: string) {
    const { headers } = await ask('POST', 'api/v1/auth/password/login', { email, password })
    const Cookie = headers.getSetCookie().reduce((all, cookie) => `${all}${cookie.split(';')[0]}; `, '')
    const own = (method: string, path: string, body?: object) => ask(method, `api/v1${path}`, body, { Cookie })
    await own('POST', `/profiles/${(await own('GET', '/profiles')).body.items[0].id}/select`, {})
    const link = async (terms: object = {}) => {
      const wanted = { kind: 'title', ref: 'metropolis', expires_in_days: 7, watch: true, max_devices: 3, ...terms }
      return (await own('POST', '/me/public-links', wanted)).body
    }
    const notices = async (kind: string) =>
      (await own('GET', '/me/notifications')).body.items.filter((each: { kind: string }) => each.kind === kind).length
    return { ask: own, link, notices }
  }
  // Each call registers one more device on the link, so two calls make two guests. The link must
  // allow watching and have no PIN.
  async function guestOf({ token }: { token: string }) {
    const { key } = (await ask('POST', `p/${token}/guest`, {})).body
    const item: string = (await ask('GET', `p/${token}/info`)).body.watch.items[0].key
    const post = (path: string, body?: object) => ask('POST', path, body, { 'X-Orvan-Guest': key })
    const play = (more: object = {}) => post(`p/${token}/play/${item}`, { device, ...more })
    return { item, post, play, save: () => post(`p/${token}/file/${item}`) }
  }
  return { ...server, ask, signIn, guestOf, anna: await signIn('anna@orvan.test', 'harbour lights') }
}

test('every sample link has a page with pictures that names no owner', async () => {
  const { ask, links } = await open()
  for (const { token } of links) {
    const { body } = await ask('GET', `p/${token}/info`)
    expect(JSON.stringify(body)).not.toMatch(/Anna|classics/)
    // Picture addresses come without the base, so the leading slash is cut and ask resolves the
    // rest below it.
    expect((await ask('GET', body.items[0].poster.slice(1))).headers.get('Content-Type')).toBe('image/jpeg')
  }
  expect((await ask('GET', 'p/sample-title/info')).body.items[0].trailer.type).toBe('trailer')
  expect((await ask('GET', 'api/v1/public/sample-title')).status).toBe(401)
  expect((await ask('GET', 'p/never-issued/info')).body.code).toBe('not_found')
})

type World = Awaited<ReturnType<typeof open>>
const olga = ({ household }: World) => household.accountByEmail('olga@orvan.test') ?? expect.unreachable()

// The link lasts 7 days, so advancing by 8 passes its end. test.for hands each row over as one
// array, which the test takes apart itself.
test.for<[string, (world: World) => unknown]>([
  ['it expires', ({ household }) => household.advance(8 * 86_400)],
  ['its owner’s access is closed', (world) => Object.assign(olga(world), { suspended: true })],
  ['its owner is removed', (world) => world.household.accounts.delete(olga(world).id)],
  ['its owner may not open the title any more', (world) => delete olga(world).share],
])('a link and its streams are dead once %s', async ([, happen]) => {
  const world = await open()
  world.household.settings.guest.members_may_share = true
  const link = await (await world.signIn('olga@orvan.test', 'пароль12')).link()
  const guest = await world.guestOf(link)
  const { url } = (await guest.play()).body
  const statuses = async () =>
    [await world.ask('GET', `p/${link.token}/info`), await guest.play(), await world.ask('GET', url)].map(
      ({ status }) => status,
    )
  expect(url).toMatch(/^\/media\/m\/g\//)
  // All three work first, so the later refusals come from what happened in between. The stream is
  // that of the first play, and it survives the replay that statuses makes just before asking for
  // it.
  expect(await statuses()).toEqual([200, 200, 200])
  happen(world)
  expect(await statuses()).toEqual([404, 404, 410])
})

test('a key opens only the items of its own link, and files only where they may be saved', async () => {
  const { anna, ask, guestOf } = await open()
  const [film, season] = [await anna.link(), await anna.link({ ref: 'saltmarsh-s1', save_as_file: true })]
  const [one, other] = [await guestOf(film), await guestOf(season)]
  // The other link does not know this key, so the call fails on the key. The next one uses the
  // right key for its link and fails on the item.
  expect((await one.post(`p/${season.token}/play/${other.item}`, { device })).body.code).toBe('guest_session')
  expect((await one.post(`p/${film.token}/play/${other.item}`, { device })).status).toBe(404)
  expect((await one.save()).status).toBe(403)
  const { url, name } = (await other.save()).body
  expect(name).toMatch(/^Saltmarsh 1x1 .+\.mp4$/)
  const { headers } = await ask('GET', url)
  expect(headers.get('Content-Type')).toBe('video/mp4')
  // An app would otherwise show the film in its own place.
  expect(headers.get('Content-Disposition')).toMatch(/^attachment; .+Saltmarsh%201x1/)
})

test('guests save no file that the owner of the link may not download as a file', async () => {
  const world = await open()
  world.household.settings.guest.members_may_share = true
  const owner = await world.signIn('olga@orvan.test', 'пароль12')
  const guest = await world.guestOf(await owner.link({ save_as_file: true }))
  const share = olga(world).share ?? expect.unreachable()
  share.may_download_file = true
  expect((await guest.save()).status).toBe(200)
  // The same guest and link are refused as soon as the permission goes: it is looked up at each
  // save, not fixed when the link is made.
  share.may_download_file = false
  expect((await guest.save()).status).toBe(403)
})

test('a removed device loses its key and its stream, and frees its place; the owner hears of the first play', async () => {
  const { anna, ask, guestOf } = await open()
  const link = await anna.link({ max_devices: 1 })
  const before = await anna.notices('guest.first_play')
  const guest = await guestOf(link)
  await guest.play()
  const { url } = (await guest.play()).body
  // Two plays in a row give one notice. The count is compared with an earlier one, so notices from
  // before do not matter.
  expect(await anna.notices('guest.first_play')).toBe(before + 1)
  const another = () => ask('POST', `p/${link.token}/guest`, {})
  expect((await another()).body).toMatchObject({ code: 'guest_device_limit', params: { max: 1 } })

  const [{ devices }] = (await anna.ask('GET', '/me/public-links')).body.links
  // The owner's list carries neither the guest's key nor its digest.
  expect(Object.keys(devices[0]).sort()).toEqual(['id', 'last_seen_at', 'name'])
  await anna.ask('DELETE', `/me/public-links/${link.id}/devices/${devices[0].id}`)
  expect((await guest.play()).body.code).toBe('guest_session')
  expect((await ask('GET', url)).status).toBe(410)
  expect((await another()).status).toBe(200)
})

test('wrong PINs make an address wait, and in the end lock the link until its owner unlocks it', async () => {
  const { anna, ask, household } = await open()
  const link = await anna.link({ pin: '123456' })
  const before = await anna.notices('guest.pin_locked')
  const enter = async (pin?: string) => (await ask('POST', `p/${link.token}/guest`, { pin })).body
  const guess = (times: number) => Promise.all(Array.from({ length: times }, () => enter('000000')))
  expect((await enter()).code).toBe('guest_pin_required')
  // The attempt without a PIN above cost nothing: the first wrong PIN leaves one less than the
  // full number.
  expect(await enter('000000')).toMatchObject({ code: 'guest_pin_wrong', params: { left: TRIES_PER_ADDRESS - 1 } })

  // wrong is the count the link has reached after each round. With 5 tries per address and 20 per
  // link, say, the rounds end at 5, 10 and 15, and the guesses after the loop bring 20. A round
  // sends more guesses than one address may make; the surplus is turned away and does not count
  // toward the link.
  for (let wrong = TRIES_PER_ADDRESS; wrong < TRIES_PER_LINK; wrong += TRIES_PER_ADDRESS) {
    await guess(TRIES_PER_LINK)
    // Even the right PIN is refused during the pause.
    expect((await enter('123456')).code).toBe('guest_pin_locked')
    household.advance(PAUSE_S)
  }
  await guess(TRIES_PER_LINK)
  household.advance(PAUSE_S)
  // The pause is over, so this refusal comes from the link's own lock, which outlasts it.
  expect((await enter('123456')).code).toBe('guest_pin_link_locked')
  expect(await anna.notices('guest.pin_locked')).toBe(before + 1)

  // No new PIN is sent: the lock goes and the old PIN works again.
  await anna.ask('POST', `/me/public-links/${link.id}/pin`, {})
  expect(await enter('123456')).toHaveProperty('key')
})

test('the guest settings limit streams and conversions, and turn watching off', async () => {
  const { anna, ask, guestOf, household } = await open()
  const link = await anna.link()
  const [one, other] = [await guestOf(link), await guestOf(link)]
  const set = (some: object) => Object.assign(household.settings.guest, some)
  const converted = { force_transcode: true }

  const { session_id } = (await one.play(converted)).body
  // The first guest holds the one conversion that the settings allow at the start.
  expect(await other.play(converted)).toMatchObject({ status: 503, body: { code: 'guest_busy' } })
  set({ max_streams: 1 })
  // Now even a play without conversion is refused, as the first stream still fills the single
  // place until it is stopped.
  expect((await other.play()).status).toBe(503)
  await one.post(`p/${link.token}/play/${one.item}/stop`, { session_id })
  const { url } = (await other.play(converted)).body
  expect((await ask('GET', url)).status).toBe(200)

  set({ enabled: false })
  expect((await other.play()).body.code).toBe('guest_off')
  expect((await ask('GET', url)).status).toBe(410)
  // The page itself stays; just the offer to watch goes.
  expect((await ask('GET', `p/${link.token}/info`)).body).not.toHaveProperty('watch')
})
