/*
 * Plays titles against a running server over HTTP, the way a browser would, and checks what the
 * addresses in a plan deliver: ranges, segments, subtitles and music, and how long they live. Each
 * test signs in afresh and starts a title, then loads its address. The server is started once and
 * shared, so lengths, limits, the clock and remembered progress carry over from one test to the
 * next; tests that change a setting for everybody put it back where later ones would suffer.
 */
import { afterAll, beforeAll, expect, test } from 'vitest'
import { parseSubtitles } from '#core/media/cues.ts'
import type { HomeRow } from '#library/records.ts'
import type { PlaybackPlan } from '#playback/records.ts'
import { type LocalServer, startServer } from '../server.ts'

let server: LocalServer
beforeAll(async () => {
  server = await startServer()
})
afterAll(() => server.close())

/**
 * Without max_height, so the number of lines does not hold a film back up to the planner's own
 * default.
 */
const device = { video_codecs: ['h264'], audio_codecs: ['aac', 'mp3'], containers: ['mp4', 'mkv', 'mp3'] }

/** Somebody in a browser of their own, with a profile chosen. */
async function signIn(email: string, password: string) {
  // Each call of signIn has a cookie of its own, which lets two people use the server side by
  // side.
  let cookie = ''
  async function ask(method: string, path: string, body?: object) {
    const answer = await fetch(`${server.url}api/v1${path}`, {
      method,
      headers: { Cookie: cookie, 'Content-Type': 'application/json' },
      ...(body && { body: JSON.stringify(body) }),
    })
    // Only the name and value go back to the server, without the attributes after the first
    // semicolon.
    const cookies = answer.headers.getSetCookie().map((each) => each.split(';')[0])
    if (cookies.length > 0) cookie = cookies.join('; ')
    // An answer such as 204 has no text, and parsing that as JSON would throw.
    const text = await answer.text()
    return { status: answer.status, body: text ? JSON.parse(text) : undefined }
  }
  // These three steps build on each other: the login gives the cookie that lists the profiles, and
  // a profile must be selected before anything is started.
  await ask('POST', '/auth/password/login', { email, password })
  const { body } = await ask('GET', '/profiles')
  await ask('POST', `/profiles/${body.items[0].id}/select`, {})
  const start = async (id: string, more = {}): Promise<PlaybackPlan> =>
    (await ask('POST', `/playback/${id}/start`, { device, ...more })).body
  return { ask, start }
}
const anna = () => signIn('anna@orvan.test', 'harbour lights')

/**
 * Sends no cookie: the address from the plan is enough to load from. A relative one is resolved
 * against the server.
 */
const load = (url: string, headers = {}) => fetch(new URL(url, server.url), { headers })
const film = 'the-general'

test('a file is read in parts, and only parts of the same file', async () => {
  const { start } = await anna()
  const { url } = await start(film)
  const first = await load(url, { Range: 'bytes=0-0' })
  expect([first.status, first.headers.get('Content-Type')]).toEqual([206, 'video/mp4'])
  // One byte is enough to learn the size, which stands after the slash, as in "bytes 0-0/5000".
  const size = Number(first.headers.get('Content-Range')?.split('/')[1])
  expect((await first.arrayBuffer()).byteLength).toBe(1)

  const bytes = async (range: string) => Buffer.from(await (await load(url, { Range: range })).arrayBuffer())
  // The same last 1000 bytes are read in two ways, once by an open range and once by counting from
  // the end, and must agree.
  const [whole, end] = [await bytes(`bytes=${size - 100_000}-`), await bytes('bytes=-1000')]
  expect(whole.subarray(-1000).equals(end)).toBe(true)
  // Bytes count from zero, so the size itself is the first position past the end.
  expect((await load(url, { Range: `bytes=${size}-` })).status).toBe(416)
  // The tag belongs to some other file, so the range must be ignored and the whole file sent, lest
  // parts of two files be joined.
  const other = await load(url, { Range: 'bytes=0-9', 'If-Range': '"another"' })
  expect(other.status).toBe(200)
  // Lets go of the answer instead of downloading the whole film.
  await other.body?.cancel()
})

test('an address lives until its successor plays, until it is stopped, and no longer than its plan', async () => {
  const { ask, start } = await anna()
  const status = async ({ url }: PlaybackPlan) => {
    const answer = await load(url, { Range: 'bytes=0-0' })
    await answer.body?.cancel()
    return answer.status
  }
  // Starting again does not end the old address; the first read from the new one does. The order
  // of the three checks is therefore the test itself.
  const old = await start(film)
  const renewed = await start(film)
  expect(await status(old)).toBe(206)
  expect(await status(renewed)).toBe(206)
  expect(await status(old)).toBe(410)

  // Stopping twice must succeed both times, as a page may repeat it.
  for (let i = 0; i < 2; i++) {
    expect((await ask('POST', `/playback/${film}/stop`, { session_id: renewed.session_id })).status).toBe(204)
  }
  expect(await status(renewed)).toBe(410)

  // Set back right after the start, which also shows that a plan keeps the lifetime it was given.
  server.control.setPlayback({ expires_in_s: 60 })
  const short = await start(film)
  server.control.setPlayback({ expires_in_s: 14_400 })
  expect(short.expires_in_s).toBe(60)
  expect(await status(short)).toBe(206)
  // Moves the household's clock instead of waiting, one second past the 60.
  server.household.advance(61)
  expect(await status(short)).toBe(410)
})

test('a stream has every segment of its length, and each is as heavy as its quality', async () => {
  const { start } = await anna()
  // At four seconds a segment, 130 seconds make 32 full ones and a rest of two, so 33 in all.
  server.control.changeTitle({ item_id: film, seconds: 130 })
  // Four fifths of 5,000,000 bits are 4,000,000, so 720p is the highest quality the line carries,
  // and the master list has to begin with it.
  const { url, duration_s } = await start(film, { force_transcode: true, bandwidth_bps: 5_000_000 })
  expect(duration_s).toBe(130)
  const read = async (name: string) => (await load(url.replace('master.m3u8', name))).text()
  const master = await read('master.m3u8')
  // What the line carries comes first.
  expect(master.match(/RESOLUTION=\d+x\d+/g)).toEqual([
    'RESOLUTION=1280x720',
    'RESOLUTION=854x480',
    'RESOLUTION=1920x1080',
  ])
  expect(master.match(/TYPE=AUDIO/g)).toHaveLength(2)

  const lengths = [...(await read('v720.m3u8')).matchAll(/#EXTINF:([\d.]+)/g)].map(([, length]) => Number(length))
  expect(lengths).toHaveLength(33)
  expect(lengths.reduce((sum, length) => sum + length, 0)).toBe(130)
  // Segments count from zero, so 32 is the last. It weighs as much as a full one, 2,500,000 × 4 /
  // 8 = 1,250,000 bytes, although it lasts two seconds.
  const segment = await load(url.replace('master.m3u8', 'v720/32.m4s'))
  expect((await segment.arrayBuffer()).byteLength).toBe((2_500_000 * 4) / 8)
  expect((await load(url.replace('master.m3u8', 'v720/33.m4s'))).status).toBe(404)
})

test('subtitles say the same in every format', async () => {
  const { start } = await anna()
  // Three tracks that differ in nothing but their format, so the parsed cues can be compared as
  // they are.
  const subtitle_tracks = (['webvtt', 'subrip', 'ass'] as const).map((codec) => ({ codec, language: 'ru' }))
  server.control.changeTitle({ item_id: film, seconds: 7200, subtitle_tracks })
  const { subtitle_tracks: tracks } = await start(film)
  const [vtt, srt, ass] = await Promise.all(
    tracks.map(async ({ url, format }) => parseSubtitles(await (await load(url)).text(), format)),
  )
  // One cue every six seconds: 7200 / 6 = 1200, and the cue at 1002 starts at 6012. That is past
  // the first hour, so the hours in each format's time stamps are tested too.
  expect(vtt).toHaveLength(1200)
  expect(vtt?.[1002]).toEqual({ start: 6012, end: 6016.5, lines: ['- Видишь свет?', '- Каждые двенадцать секунд.'] })
  expect(srt).toEqual(vtt)
  expect(ass).toEqual(vtt)
})

test('what is told of a film shows on the home screen, in its next start, and to friends unless it is private', async () => {
  const [me, friend] = [await signIn('olga@orvan.test', 'пароль12'), await anna()]
  // The credits start at 900, which is the point from which the film counts as watched further
  // down.
  server.control.changeTitle({
    item_id: film,
    seconds: 1000,
    markers: [{ kind: 'credits', start_s: 900, end_s: 1000 }],
  })
  const { session_id, start_s } = await me.start(film)
  expect(start_s).toBe(0)
  // The extra fields come last, so a test can replace the time or mark the report as private.
  const tell = (position_s: number, more = {}) =>
    me.ask('PUT', `/playback/${film}/progress`, {
      session_id,
      position_s,
      duration_s: 1000,
      paused: false,
      at: new Date().toISOString(),
      ...more,
    })
  const row = async (): Promise<HomeRow> =>
    (await me.ask('GET', '/me/home?limit=12')).body.rows.find(({ id }: HomeRow) => id === 'continue')
  const watching = async (): Promise<string[]> =>
    (await friend.ask('GET', '/me/friends?limit=20')).body.watching
      .filter(({ friend: { name } }: { friend: { name: string } }) => name === 'Ольга')
      .map(({ item }: { item: { id: string } }) => item.id)

  await tell(300)
  // Sent before, and overtaken.
  await tell(100, { at: new Date(Date.now() - 5000).toISOString() })
  expect((await row()).items[0]).toMatchObject({ item: { id: film }, resume: { position_s: 300 } })
  expect(await watching()).toEqual([film])
  // What was told last by its own time counts, so the late report of 100 has not moved the place.
  expect((await me.start(film)).start_s).toBe(300)

  await tell(310, { private: true })
  expect(await watching()).toEqual([])

  // Five seconds into the credits the film is finished: it leaves the row to continue, and the
  // next start is from the beginning.
  await tell(905)
  expect((await me.ask('GET', `/items/${film}`)).body.watch).toEqual({ watched: true })
  expect((await row()).items.map(({ item }) => item.id)).not.toContain(film)
  expect((await me.start(film)).start_s).toBe(0)
})

test('music lasts as long as its track says, also from the middle and for slow lines', async () => {
  const { start } = await anna()
  // Turns weight back into time at a constant bitrate: at 64 kbps, 8000 bytes are one second.
  const seconds = async (plan: PlaybackPlan, kbps: number) => {
    const answer = await load(plan.url)
    expect(answer.headers.get('Content-Type')).toBe('audio/mpeg')
    return ((await answer.arrayBuffer()).byteLength * 8) / (kbps * 1000)
  }
  const track = await start('the-planets-1-01')
  expect(track.mode).toBe('direct')
  expect(await seconds(track, 64)).toBeCloseTo(track.duration_s ?? 0, 1)
  // Too slow a line for the file, so the music is converted to 24 kbps. The plan still gives the
  // length of the whole track, while the bytes cover just what follows the first 100 seconds.
  const small = await start('the-planets-1-01', { bandwidth_bps: 50_000, start_s: 100 })
  expect(small).toMatchObject({ mode: 'audio_transcode', duration_s: track.duration_s })
  expect(await seconds(small, 24)).toBeCloseTo((track.duration_s ?? 0) - 100, 1)
})

test('an account plays only so many films at once', async () => {
  const { ask, start } = await anna()
  server.control.setLimits({ streams_per_account: 1 })
  // Plans from earlier tests would take up the account's single place.
  server.control.expirePlans()
  const { url } = await start('nosferatu')
  expect(url).toBeTruthy()
  // Uses ask because start hands back the body alone, and the status matters here.
  const refused = await ask('POST', `/playback/${film}/start`, { device })
  expect(refused).toMatchObject({
    status: 503,
    body: { code: 'server_busy.streams_per_account', params: { limit: 1 } },
  })
  // The limit holds for the whole server, and the next test starts films as well.
  server.control.setLimits({ streams_per_account: 6 })
})

test('the lite front end gets one live stream from a little earlier, with its subtitles in the picture', async () => {
  const { start } = await anna()
  const item_id = 'three-suitcases'
  server.control.changeTitle({ item_id, audio_tracks: [{ codec: 'aac' }], subtitle_tracks: [{ codec: 'subrip' }] })
  // With one sound in the file, the subtitles have number 2.
  const wishes = { lite: true, start_s: 600, subtitle_indexes: [2] }
  const plan = await start(item_id, wishes)
  // The live stream begins four seconds before the place asked for, and the plan says so.
  expect(plan).toMatchObject({ mode: 'progressive', start_s: 596, subtitle_tracks: [{ delivery: 'burned' }] })
  const part = await load(plan.url, { Range: 'bytes=0-9' })
  // A live stream cannot be read in parts, so the range is ignored and 200 comes back. A time past
  // the end of the film is not found.
  expect([part.status, (await load(`${plan.url}?t=99999`)).status]).toEqual([200, 404])
  await part.body?.cancel()

  server.control.setPlayback({ lite_stream: 'hls' })
  // As segments the same wishes start exactly at 600, without the earlier beginning.
  expect(await start(item_id, wishes)).toMatchObject({ mode: 'hls_engine', start_s: 600 })
})
