import type { HttpBindings } from '@hono/node-server'
import { Hono } from 'hono'
import { randomToken } from '../../accounts/secrets.ts'
import { refuse } from '../../handlers.ts'
import type { Household } from '../../household.ts'
import { createGate, sendPieces, toSaveAs } from '../../playback/serve.ts'
import type { Prepared } from '../../playback/sessions.ts'

export const STREAM_LIFE_S = 4 * 3600
/** A player that was silent for so long leaves its place to others. */
const SILENCE_MS = 90_000

interface Wanted {
  prepared: Prepared
  /** The guest and the item: a new plan for both takes the place of the old one. */
  seat: string
  /** Whether the guest may still have it. */
  isAllowed(): boolean
}

interface Stream extends Wanted {
  /** A file that is being saved under this name takes nobody's place. */
  fileName: string | undefined
  expires_at: number
  heard_at: number
}

const converts = ({ plan }: Prepared) =>
  plan.mode !== 'direct' && plan.reason.message_key !== 'playback.reason.remux_audio'

/** What guests play and save, below `/m/g/`. The id of a stream is the grant of its addresses. */
export function createStreams({ now, settings }: Household) {
  const streams = new Map<string, Stream>()
  const gate = createGate()
  const isOpen = (stream: Stream) => now() < stream.expires_at && stream.isAllowed()

  function grant(wanted: Wanted, fileName?: string): string {
    for (const [id, stream] of streams) if (!isOpen(stream)) streams.delete(id)
    const id = randomToken()
    streams.set(id, { ...wanted, fileName, expires_at: now() + STREAM_LIFE_S * 1000, heard_at: now() })
    return id
  }

  const playing = () =>
    [...streams.values()].filter((each) => !each.fileName && isOpen(each) && now() - each.heard_at < SILENCE_MS)
  const seats = (some: Stream[]) => new Set(some.map(({ seat }) => seat)).size

  /** Players never stop a stream that they replace: it goes when its successor is loaded. */
  function endOlder(newer: Stream): void {
    for (const [id, stream] of streams) {
      if (stream === newer) return
      if (!stream.fileName && stream.seat === newer.seat) streams.delete(id)
    }
  }

  const media = new Hono().get('/g/:id/:path{.+}', ({ req, env, body, notFound }) => {
    const { id, path } = req.param()
    const stream = streams.get(id)
    if (!stream || !isOpen(stream)) return body(null, 410)
    const file = stream.prepared.open(path, new URL(req.url).searchParams)
    if (!file) return notFound()
    stream.heard_at = now()
    if (!stream.fileName && file.isMedia) endOlder(stream)
    const answer = sendPieces(file.content, req.raw, {
      type: file.type,
      tag: `${id}/${path}`,
      isLive: file.isLive,
      line: {},
      gate,
      isValid: () => streams.has(id) && isOpen(stream),
      cut: () => void (env as Partial<HttpBindings> | undefined)?.incoming?.socket.destroy(),
    })
    if (stream.fileName) answer.headers.set('Content-Disposition', toSaveAs(stream.fileName))
    return answer
  })

  const own = (id: string, seat: string) => (streams.get(id)?.seat === seat ? streams.get(id) : undefined)

  return {
    media,
    save: (wanted: Wanted, fileName: string) => grant(wanted, fileName),
    isPlaying: (seat: string) => playing().some((each) => each.seat === seat),
    play(wanted: Wanted): string {
      const { max_streams, transcode_slots } = settings.guest
      const others = playing().filter(({ seat }) => seat !== wanted.seat)
      const converting = others.filter(({ prepared }) => converts(prepared))
      const isFull = max_streams > 0 && seats(others) >= max_streams
      // Not 429, which players quietly ask again for.
      if (isFull || (converts(wanted.prepared) && seats(converting) >= transcode_slots)) throw refuse(503, 'guest_busy')
      return grant(wanted)
    },
    heard(id: string, seat: string): void {
      const stream = own(id, seat)
      if (stream) stream.heard_at = now()
    },
    stop(id: string, seat: string): void {
      if (own(id, seat)) streams.delete(id)
    },
  }
}
