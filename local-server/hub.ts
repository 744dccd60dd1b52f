/*
 * Keeps the open connections of signed-in pages and passes messages between them. A socket joins
 * with its session, gets a greeting and a snapshot of the account's devices, and from then on its
 * frames go through `receive`. A frame is answered, stored as the page's state, or relayed to
 * another device of the same account after a check. Whoever owns the socket has to call `leave`
 * when it closes, because nothing else takes a connection out of the shared set.
 */
import type { HubMessage } from '#core/hub/messages.ts'
import type { Session } from './accounts/state.ts'

/** The open end of a connection; a test may hand in its own. */
export interface HubSocket {
  send(text: string): void
  close(code: number, reason?: string): void
}

interface Connection {
  socket: HubSocket
  session: Session
  /**
   * What the page last reported about itself; `now_playing` and `driving` are read from here.
   */
  state: Record<string, unknown>
}

export interface Hub {
  /** Takes over an opened socket and answers what to do with its frames. */
  join(session: Session, socket: HubSocket): { receive(text: string): void; leave(): void }
  /** Sends to every page of an account, or to those that `to` picks. */
  send(accountId: string, message: HubMessage, to?: (session: Session) => boolean): void
  online(deviceId: string): boolean
  /** Closes the connections of an ended sign-in. */
  end(session: Session): void
  /** Drops every connection as a restart of the server would. */
  dropAll(): void
  timing: { heartbeat_s: number; idle_timeout_s: number }
}

const RELAYED = new Set(['command', 'handoff.offer', 'handoff.result'])

/** Whether a message would bring a moving picture before a driver's eyes. */
function showsVideo({ type, data }: HubMessage, target: Connection): boolean {
  // A `play` command to a page whose `now_playing` is a video counts as showing it, while `pause`
  // and `stop` do not.
  const media = (holder: unknown) => (holder as { media?: string } | undefined)?.media
  if (type === 'handoff.offer') return media(data?.handoff) === 'video'
  const action = (data?.command as { action?: string } | undefined)?.action
  return type === 'command' && action !== 'pause' && action !== 'stop' && media(target.state.now_playing) === 'video'
}

export function createHub(): Hub {
  // A set keeps the order of joining, which is why the last page found for a device is its newest.
  const connections = new Set<Connection>()
  const ofAccount = (id: string) => [...connections].filter(({ session }) => session.account.id === id)
  const ofDevice = (id: unknown) => [...connections].filter(({ session }) => session.device.id === id)
  const tell = ({ socket }: Connection, message: HubMessage) => socket.send(JSON.stringify(message))
  // Sums up all pages of a device: it stays online until the last one leaves, and what it plays
  // comes from the first page that reports something.
  const presence = (deviceId: string) => {
    const own = ofDevice(deviceId)
    const playing = own.find(({ state }) => state.now_playing)?.state.now_playing
    return { device_id: deviceId, online: own.length > 0, ...(playing ? { now_playing: playing } : {}) }
  }

  const hub: Hub = {
    timing: { heartbeat_s: 25, idle_timeout_s: 60 },
    join(session, socket) {
      const connection: Connection = { socket, session, state: {} }
      // Other pages of the same device are told as well; only the connection that caused the news
      // is left out.
      const announce = () => {
        for (const other of ofAccount(session.account.id)) {
          if (other !== connection) tell(other, { type: 'device.presence', data: presence(session.device.id) })
        }
      }
      // Must come before the snapshot, so that the joining device already appears there as online.
      connections.add(connection)
      tell(connection, { type: 'hello', data: { ...hub.timing } })
      const devices = new Set(ofAccount(session.account.id).map((each) => each.session.device.id))
      tell(connection, { type: 'devices.snapshot', data: { items: [...devices].map(presence) } })
      announce()

      const refusal = (message: HubMessage, target: Connection | undefined) => {
        const id = message.data?.target_device_id
        // A device that the account does not own is told apart from one that merely has no page
        // open.
        if (!session.account.devices.some((device) => device.id === id)) return 'invalid_target'
        if (!target) return 'target_offline'
        // Whoever was let offer something gets an answer.
        const isAsked = message.type !== 'handoff.result'
        // A child's profile may only reach pages that run under the very same profile.
        if (isAsked && session.profile?.kids && target.session.profile !== session.profile) return 'not_allowed'
        if (target.state.driving === true && showsVideo(message, target)) return 'video_while_driving'
      }
      const relay = (message: HubMessage) => {
        const { type, id, data } = message
        // A device may have pages signed in to another account; those are passed over, and if no
        // others remain the target counts as offline.
        const pages = ofDevice(data?.target_device_id).filter((page) => page.session.account === session.account)
        // A device with several pages open answers with the one that plays, else with the newest.
        const target = pages.find(({ state }) => state.now_playing) ?? pages.at(-1)
        const code = refusal(message, target)
        // The refusal goes back to the sender, with `re` naming the message it belongs to. When
        // relaying, `from_device_id` is set last, so a sender cannot put another device in its
        // place.
        if (code) tell(connection, { type: 'error', ...(id && { re: id }), data: { code } })
        else if (target) tell(target, { type, ...(id && { id }), data: { ...data, from_device_id: session.device.id } })
      }

      return {
        receive(text) {
          const message = parse(text)
          if (!message) return
          if (message.type === 'ping') tell(connection, { type: 'pong', ...(message.id && { re: message.id }) })
          else if (message.type === 'state') {
            // Replaces the whole state: a page that leaves out `now_playing` no longer counts as
            // playing.
            connection.state = message.data ?? {}
            announce()
          } else if (RELAYED.has(message.type)) relay(message)
        },
        leave() {
          // A second call finds nothing to delete and so announces nothing.
          if (connections.delete(connection)) announce()
        },
      }
    },
    send(accountId, message, to = () => true) {
      for (const connection of ofAccount(accountId)) if (to(connection.session)) tell(connection, message)
    },
    online: (deviceId) => ofDevice(deviceId).length > 0,
    end(session) {
      for (const connection of connections) {
        // Only closes the socket; the entry goes when `leave` is called, which may happen during
        // this loop, as a set allows deleting while it is walked.
        if (connection.session === session) connection.socket.close(4401, 'session ended')
      }
    },
    dropAll() {
      for (const { socket } of connections) socket.close(1012, 'restart')
    },
  }
  return hub
}

/**
 * Gives undefined for broken JSON, and for values such as `null` or a number that have no text as
 * `type`; `receive` drops these silently.
 */
function parse(text: string): HubMessage | undefined {
  try {
    const message = JSON.parse(text)
    return typeof message?.type === 'string' ? message : undefined
  } catch {
    return undefined
  }
}
