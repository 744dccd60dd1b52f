/*
 * Plans playback, serves the media of each session and records how far the viewers are. A start
 * looks up the title, the test's change and the profile's choices, has the title prepared, and
 * opens a session whose id goes into every address handed out. Media requests find their way back
 * through that id, and progress reports use the session's length and markers while it is known.
 * The maps and rules below live as long as the feature, and the control functions alter them for
 * later requests.
 */
import { setTimeout as sleep } from 'node:timers/promises'
import type { HttpBindings } from '@hono/node-server'
import { Hono } from 'hono'
import type { PlaybackExchanges } from '#playback/exchanges.ts'
import type { MusicExchanges } from '#playback/music/exchanges.ts'
import type { PlaybackPlan, PlaybackStartRequest } from '#playback/records.ts'
import type { ProfileState, Session as SignIn } from '../accounts/state.ts'
import { type Feature, refuse } from '../handlers.ts'
import { type Household, iso } from '../household.ts'
import { type Library, profileOf } from '../library/library.ts'
import { progress } from '../library/viewers.ts'
import { type Change, marksOf, secondsOf } from './files.ts'
import { type Choice, prepareFilm } from './film.ts'
import type { Converter, LiteStream } from './plans.ts'
import { createQueues } from './queue.ts'
import { createGate, type Line, sendPieces } from './serve.ts'
import { createSessions, type Prepared } from './sessions.ts'
import { prepareTrack } from './track.ts'

/** What a player told, for tests to read. */
interface Told {
  kind: 'start' | 'progress' | 'stop'
  item_id: string
  body: object
}

const isFilm = (kind: string) => kind === 'film' || kind === 'episode'

/** Plans and their sessions, the media behind them, and the music queues. */
export function playbackFeature(household: Household, library: Library) {
  const { now, settings, hub } = household
  // One object, changed in place by `setPlayback`. The sessions hold the same object, so it must
  // not be replaced by a new one.
  const rules = {
    expires_in_s: 4 * 3600,
    converter: 'adaptive' as Converter,
    lite_stream: 'progressive' as LiteStream,
  }
  const sessions = createSessions(household, rules)
  const queues = createQueues(household, library)
  // Held by the profile's state object itself, so the choices can go when that object does.
  const choices = new WeakMap<ProfileState, Map<string, Choice>>()
  const changes = new Map<string, Change & { since: number }>()
  const told: Told[] = []
  /** By title; '' for all others. */
  const lines = new Map<string, Line>()
  const gate = createGate()

  // Returns the stored object, not a copy: callers write into it to remember something. An entry
  // is created on first sight, and the id may be that of a title or a series.
  function choiceOf(signIn: SignIn, id: string): Choice {
    const profile = profileOf(signIn)
    const all = choices.get(profile) ?? new Map<string, Choice>()
    choices.set(profile, all)
    const choice = all.get(id) ?? {}
    all.set(id, choice)
    return choice
  }

  function prepare(signIn: SignIn, id: string, request: PlaybackStartRequest): Prepared {
    const entry = library.open(signIn, id)
    const change = changes.get(id)
    // Music leaves here, before any version or language is remembered for it.
    if (entry.item.kind === 'track') return prepareTrack(entry, request, change)
    // Something like a whole series can be opened in the library but not played, hence the
    // conflict.
    if (!isFilm(entry.item.kind)) throw refuse(409, 'conflict')

    const choice = choiceOf(signIn, id)
    // A chosen version sticks for later starts that name none; 'auto' clears it.
    if (request.version_id) choice.version = request.version_id === 'auto' ? undefined : request.version_id
    // An episode goes on in the languages of the one before.
    const tracks = choice.tracks ?? (entry.item.series_id ? choiceOf(signIn, entry.item.series_id).tracks : undefined)
    // A title watched to the end starts over from 0, as does one never seen.
    const seen = library.viewer(signIn).seen.get(id)
    const resume_s = seen && !seen.watched ? seen.position_s : 0
    const { converter, lite_stream } = rules
    // The copy carries the series' languages for this start alone, without storing them as the
    // episode's own choice.
    return prepareFilm(entry, request, { change, choice: { ...choice, tracks }, converter, lite_stream, resume_s, now })
  }

  function start(signIn: SignIn, item_id: string, request: PlaybackStartRequest): PlaybackPlan {
    // The title is prepared before the session begins, so a refusal leaves no session behind.
    const { id, url, plan, expires_at } = sessions.begin(signIn, item_id, prepare(signIn, item_id, request))
    const address = (path: string) => path && `/m/${path.replace('*', id)}`
    return {
      item_id,
      session_id: id,
      url: address(url),
      ...plan,
      subtitle_tracks: plan.subtitle_tracks.map((track) => ({ ...track, url: address(track.url) })),
      expires_in_s: Math.round((expires_at - now()) / 1000),
      expires_at: iso(expires_at),
    }
  }

  /** How far a player is; `at` is the moment on its own clock. The session may have been forgotten. */
  function follow(signIn: SignIn, item_id: string, session_id: string, position_s: number, at = ''): void {
    const session = sessions.find(session_id)
    // A missing or unreadable time parses to NaN, and the server's clock steps in.
    const told_at = Date.parse(at) || now()
    // Reports can arrive out of order. One older than the last is dropped, so that it cannot move
    // the position back; one of the same moment still counts.
    if (session && told_at < session.told_at) return
    // Two clocks: `told_at` is the player's and serves to order its reports, `heard_at` is the
    // server's.
    if (session) Object.assign(session, { told_at, heard_at: now() })
    const entry = library.find(item_id)
    if (!entry || !isFilm(entry.item.kind)) return
    const change = changes.get(item_id)
    // The session knows the length of the version that plays, which may be the longer cut. The
    // title's own length is used only once the session is forgotten.
    const duration_s = session?.seconds ?? secondsOf(entry, change)
    const { markers } = session?.plan ?? marksOf(entry, duration_s, change)
    progress(library.viewer(signIn), entry, {
      position_s,
      duration_s,
      device: signIn.device.name,
      at: now(),
      private: session?.private === true,
      credits_s: markers.find(({ kind }) => kind === 'credits')?.start_s,
    })
  }

  const media = new Hono()
  // Below `s/` is what has to be converted first, which players give more time.
  for (const kind of ['f', 's']) {
    // The order of the checks decides the answer: an unknown session is 404, a known one that is
    // no longer open is 410, and an unknown path is 404 again. Only a file that was found counts
    // as a sign of life.
    media.get(`/${kind}/:session/:path{.+}`, async ({ req, env, notFound, body }) => {
      const session = sessions.find(req.param('session'))
      if (!session) return notFound()
      if (!sessions.isOpen(session)) return body(null, 410)
      const path = req.param('path')
      const file = session.open(path, new URL(req.url).searchParams)
      if (!file) return notFound()
      session.heard_at = now()
      if (file.isMedia) sessions.loaded(session)

      // A line set for a title replaces the general one as a whole; the two are not merged.
      const line = lines.get(session.item_id) ?? lines.get('') ?? {}
      // Only a fresh file waits, as if it had just been converted.
      const wait = file.isFresh ? (line.transcode_wait_ms ?? 0) : 0
      if (wait) await sleep(wait)
      const answer = sendPieces(file.content, req.raw, {
        type: file.type,
        tag: `${session.id}/${path}`,
        line: file.isMedia ? line : {},
        gate,
        isLive: file.isLive,
        // Passed as a function, so that the sender can ask again after the wait or in the middle
        // of a long answer.
        isValid: () => sessions.isOpen(session),
        // Breaks the connection itself instead of ending the answer properly. Where the app runs
        // without a Node server there is no socket, and nothing happens.
        cut: () => void (env as Partial<HttpBindings> | undefined)?.incoming?.socket.destroy(),
      })
      if (wait) answer.headers.set('Server-Timing', `cache;desc=miss, transcode-wait;dur=${wait}`)
      return answer
    })
  }

  return {
    media,
    playing: sessions.open,
    control: {
      ...queues.control,
      /** Everything that players told, in order. */
      playbackLog: () => told,
      openStreams: () =>
        sessions
          .open()
          .map(({ id, item_id, kind, device }) => ({ session_id: id, item_id, kind, device: device.name })),
      /** Another length, other tracks or markers for a title, or a fault in its file; the id alone undoes it. */
      changeTitle: (change: Change) => void changes.set(change.item_id, { ...change, since: now() }),
      // Only the named rules change. A film already prepared keeps the converter it was planned
      // with.
      setPlayback: (some: Partial<typeof rules>) => void Object.assign(rules, some),
      /** How media reaches the players, all or those of one title; without anything else the line is undisturbed. */
      setLine: ({ item_id = '', ...line }: Line & { item_id?: string }) => void lines.set(item_id, line),
      /** Every plan grows old at once. */
      expirePlans() {
        for (const session of sessions.open()) session.expires_at = now()
      },
      /** The server forgets what plays, as after a restart, and its hub drops everybody. */
      restart() {
        // Choices, changes, lines and the log outlast this; they are kept outside the sessions.
        sessions.clear()
        hub.dropAll()
      },
    },
    handlers: {
      ...queues.handlers,
      '/playback/{item_id}/start': {
        post({ session, path, body }) {
          // Logged before the refusal, so a test also sees the starts that failed.
          told.push({ kind: 'start', item_id: path.item_id, body })
          if (settings.updating) throw refuse(503, 'updating')
          return start(session, path.item_id, body)
        },
      },
      '/playback/{item_id}/progress': {
        put({ session, path, body }) {
          told.push({ kind: 'progress', item_id: path.item_id, body })
          const playing = sessions.find(body.session_id)
          // Must come before `follow`, which reads the flag from the session when it records the
          // progress.
          if (playing) playing.private = body.private === true
          follow(session, path.item_id, body.session_id, body.position_s, body.at)
        },
      },
      '/playback/{item_id}/stop': {
        post({ session, path, body }) {
          told.push({ kind: 'stop', item_id: path.item_id, body })
          const { session_id, position_s, at } = body
          // The last position has to be recorded while the session still exists, because its
          // length and markers are used. A stop without a position just ends the session.
          if (position_s !== undefined) follow(session, path.item_id, session_id, position_s, at)
          sessions.end(session_id)
          const viewer = library.viewer(session)
          // Another title may have started in the meantime, and its entry has to stay.
          if (viewer.playing?.item_id === path.item_id) delete viewer.playing
        },
      },
      '/items/{item_id}/tracks': {
        put({ session, path, body }) {
          const { id, series_id } = library.open(session, path.item_id).item
          // Stored for the title and its series, so the next episode without a choice of its own
          // finds the languages there. A film writes twice to the same place.
          for (const each of [id, series_id ?? id]) choiceOf(session, each).tracks = body
        },
      },
    },
  } satisfies Feature<PlaybackExchanges & MusicExchanges> & { playing: unknown }
}
