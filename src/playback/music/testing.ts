/*
 * Stands in for the music server, so that queue and playback code can run without one. `newQueue`
 * builds the client side around one shared state, and `queueServer` answers its requests from a
 * single queue object kept in a closure. A change passes the `before` hook, then the version
 * check, then edits that object, and its answer carries the raised version. Starting a track hands
 * out a plan whose address is a generated tone, so an audio element has something real to load.
 */
import { answerApi, refusal, type Sent } from '#core/testing/api.ts'
import type { LibraryItem } from '#library/records.ts'
import { MusicState } from '../music-state.svelte.ts'
import type { PlaybackPlan } from '../records.ts'
import { QueueWatch } from './queue-watch.ts'
import type { MusicQueue, QueueEntry } from './records.ts'
import { ServerQueue } from './server-queue.ts'

/** A tone as a file, so that real elements really play. */
export function toneUrl(seconds: number, hertz = 440): string {
  // One byte for each sample, one channel: a second takes 8000 bytes after the 44 of the header,
  // so 30 seconds make 240044.
  const rate = 8000
  const samples = Math.round(seconds * rate)
  const wave = new Uint8Array(44 + samples)
  const view = new DataView(wave.buffer)
  // The four spaces hold bytes 4 to 7, where the size is written below; without them `WAVE` would
  // not begin at byte 8.
  wave.set(new TextEncoder().encode('RIFF    WAVEfmt '))
  wave.set(new TextEncoder().encode('data'), 36)
  // Offset, value and width in bytes. WAV numbers are little-endian, hence the `true` passed to
  // the setters.
  const header: [number, number, 2 | 4][] = [
    [4, 36 + samples, 4],
    [16, 16, 4],
    [20, 1, 2],
    [22, 1, 2],
    [24, rate, 4],
    [28, rate, 4],
    [32, 1, 2],
    [34, 8, 2],
    [40, samples, 4],
  ]
  for (const [at, value, size] of header) {
    if (size === 4) view.setUint32(at, value, true)
    else view.setUint16(at, value, true)
  }
  // Samples of 8 bits are unsigned with silence at 128, so the wave swings between 68 and 188 and
  // never wraps around.
  for (let i = 0; i < samples; i++) wave[44 + i] = 128 + 60 * Math.sin((2 * Math.PI * hertz * i) / rate)
  return URL.createObjectURL(new Blob([wave], { type: 'audio/wav' }))
}

export const track = (id: string, more: Partial<LibraryItem> = {}): LibraryItem => ({
  id,
  kind: 'track',
  name: `Track ${id}`,
  ...more,
})

const plan = (item_id: string, more: Partial<PlaybackPlan>): PlaybackPlan => ({
  item_id,
  session_id: `session-${item_id}`,
  mode: 'direct',
  reason: { message_key: 'playback.reason.audio_direct' },
  causes: [],
  url: '',
  start_s: 0,
  markers: [],
  audio_tracks: [],
  subtitle_tracks: [],
  ...more,
})

type Given = Partial<PlaybackPlan> | Response | undefined

interface Options {
  /** Answers a start instead of the plan. */
  start?: (itemId: string, sent: Sent) => Given | Promise<Given>
  /** Called before a change is looked at. */
  before?: (sent: Sent) => unknown
}

/** The queue as a page has it that knows nothing yet. */
export function newQueue() {
  const state: Readonly<MusicState> = new MusicState()
  const queue = new ServerQueue(state)
  return { state, queue, watch: new QueueWatch(state, queue) }
}

/** How long every track is. */
const TRACK_S = 30

/** A server with a queue that behaves: entries are `e1`, `e2` … for the tracks `a`, `b` … */
export function queueServer(ids: string[], { start, before }: Options = {}) {
  // Counts on through every refill, so an entry id is never used twice: after `a` and `b` became
  // `e1` and `e2`, a new queue of `c` holds `e3`.
  let made = 0
  const entryOf = (id: string): QueueEntry => ({ id: `e${++made}`, item: track(id) })
  const queue: MusicQueue = { entries: [], position_s: 0, shuffle: false, repeat: 'off', version: 1 }
  // Without tracks, or with a `first` that is not among them, `current_id` becomes undefined.
  const fill = (tracks: string[], first = tracks[0]) => {
    queue.entries = tracks.map(entryOf)
    queue.current_id = queue.entries.find(({ item }) => item.id === first)?.id
    queue.position_s = 0
  }
  fill(ids)

  // Also returned to the test: calling it there raises the version as another device's change
  // would. The copy keeps later edits out of an answer already given.
  const answer = () => {
    queue.version++
    return structuredClone(queue)
  }
  // The hook runs before the comparison, so it can make a request come too late: if it raises
  // version 1 to 2, a request with `If-Match` 1 is refused with 412. A request without that header
  // is let through.
  const change = (apply: (sent: Sent) => void) => async (sent: Sent) => {
    await before?.(sent)
    const match = sent.headers.get('If-Match')
    if (match && match !== String(queue.version)) return refusal(412, 'version_mismatch')
    apply(sent)
    return answer()
  }
  const body = <T>(sent: Sent) => sent.body as T
  const without = (id: string) => queue.entries.filter((entry) => entry.id !== id)

  const answers: Record<string, (sent: Sent) => unknown> = {
    'GET /music/queue': () => structuredClone(queue),
    'PUT /music/queue': change((sent) => {
      const { source, start_item_id } = body<{ source: { ids?: string[] }; start_item_id?: string }>(sent)
      fill(source.ids ?? ids, start_item_id)
    }),
    'DELETE /music/queue': change(() => fill([])),
    'DELETE /music/queue/now-playing': change(() => {
      queue.resume_here = false
    }),
    'PATCH /music/queue': async (sent) => {
      await before?.(sent)
      const { playing, ...patch } = body<Partial<MusicQueue> & { playing?: true }>(sent)
      Object.assign(queue, patch, playing && { resume_here: true })
      return { version: answer().version }
    },
    'POST /music/queue/items': change((sent) => {
      const { source } = body<{ source: { id: string } }>(sent)
      queue.entries = [...queue.entries, entryOf(source.id)]
    }),
  }
  // Routes are fixed beforehand, so entries past `e20` can be neither moved nor removed.
  for (let n = 1; n <= 20; n++) {
    const id = `e${n}`
    answers[`PATCH /music/queue/items/${id}`] = change((sent) => {
      const entry = queue.entries.find((each) => each.id === id)
      const entries = without(id)
      // The index counts in the list without the entry: moving `e1` to 2 in `e1 e2 e3` gives `e2
      // e3 e1`.
      if (entry) entries.splice(body<{ to_index: number }>(sent).to_index, 0, entry)
      queue.entries = entries
    })
    answers[`DELETE /music/queue/items/${id}`] = change(() => {
      queue.entries = without(id)
    })
  }
  for (const id of ['a', 'b', 'c', 'd', 'e', 'f']) {
    answers[`POST /playback/${id}/start`] = async (sent) => {
      // A `Response` goes out untouched, a partial plan overrides the defaults, and undefined
      // leaves the plan as it is.
      const given = await start?.(id, sent)
      return given instanceof Response ? given : plan(id, { url: toneUrl(TRACK_S), ...given })
    }
    answers[`POST /playback/${id}/stop`] = () => undefined
    answers[`PUT /playback/${id}/progress`] = () => undefined
  }
  const sent = answerApi(answers)
  // Matches a part of the call, so a short path also finds the longer ones that contain it.
  const calls = (part: string) => sent.filter(({ call }) => call.includes(part))
  return { queue, sent, calls, answer }
}
