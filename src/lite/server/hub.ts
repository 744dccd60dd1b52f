/*
 * Keeps a WebSocket to the server and lets other devices of the account control the player here.
 * keepConnected opens the socket, pings, and opens the next one after a close; startHub sorts
 * incoming messages into a greeting, a command or an offer and replies through the function it got
 * back. State goes out after a greeting and whenever the player calls onchange, so startHub takes
 * that field of the player for itself.
 */
import type { DeviceCapabilities } from '#accounts/records.ts'
import { reconnectDelay } from '#core/hub/connection.ts'
import type { HubMessage } from '#core/hub/messages.ts'
import { type HandoffReason, readCommand, readHandoff } from '#playback/messages.ts'
import { API, inAndroidApp } from '../client.ts'
import { canPlay, liteCaps } from '../player/caps.ts'
import type { LitePlayer } from '../player/player.ts'
import { alerts } from './alerts.ts'
import { tryCall } from './calls.ts'
import { showSignIn } from './requests.ts'

const OPEN_MS = 5000
const PING_MS = 25_000
const OPEN = 1
const SESSION_ENDED = 4401

type Player = Pick<LitePlayer, 'now' | 'command' | 'start' | 'onchange'>

/** Keeps a socket open for as long as the page lives; answers how to send over it. */
function keepConnected(address: string, onMessage: (message: HubMessage) => void): (message: HubMessage) => void {
  let socket: WebSocket | undefined
  let attempt = 0
  let wasOpen = false

  function send(message: HubMessage): void {
    // Messages are dropped while no socket is open; the state is sent anew on the next hello.
    if (socket?.readyState === OPEN) socket.send(JSON.stringify(message))
  }

  const connectLater = () => setTimeout(connect, reconnectDelay(attempt++, Math.random))

  function connect(): void {
    // The server takes a token that has run out for the end of the sign-in.
    if (window.OrvanNative) window.OrvanNative.freshen().then(open, connectLater)
    else open()
  }

  function open(): void {
    // The handlers below hold on to their own socket and timers, as the shared variable moves on
    // to the next one.
    const opened = new WebSocket(address, 'orvan.v1')
    socket = opened
    // A socket that hangs while connecting is closed after 5 s, and its onclose then plans the
    // next attempt.
    const opening = setTimeout(() => opened.close(), OPEN_MS)
    let ping: ReturnType<typeof setInterval> | undefined
    opened.onopen = () => {
      clearTimeout(opening)
      attempt = 0
      wasOpen = true
      ping = setInterval(() => send({ type: 'ping' }), PING_MS)
    }
    opened.onmessage = ({ data }) => onMessage(JSON.parse(data))
    opened.onclose = ({ code }) => {
      clearTimeout(opening)
      clearInterval(ping)
      // Returns without planning a reconnection, as the sign-in is over.
      if (code === SESSION_ENDED) return showSignIn()
      // One drop means little; a reconnection that fails too may mean a lost server.
      if (wasOpen && attempt === 1) void alerts.confirmLoss()
      connectLater()
    }
  }

  connect()
  return send
}

/** Makes this a device that the account's others can see, control and hand a film to. */
export function startHub(root: string, player: Player): void {
  const isTarget = canPlay('video/mp4; codecs="avc1.640029"')
  let hasReported = false

  const send = keepConnected(`${root.replace(/^http/, 'ws')}${API}/ws`, (message) => {
    const { type, data = {} } = message
    window.OrvanBrowse?.onHub(message)
    if (type === 'hello') {
      sendState()
      void reportCapabilities()
    } else if (type === 'command') {
      const command = readCommand(data.command)
      if (command) player.command(command)
    } else if (type === 'handoff.offer') void answerOffer(data)
  })

  function sendState(): void {
    send({ type: 'state', data: { now_playing: player.now() } })
  }

  async function reportCapabilities(): Promise<void> {
    if (hasReported) return
    // Set before the request, so that a second hello meanwhile does not send it twice; a failed or
    // refused one sets it back for the next hello.
    hasReported = true
    const capabilities: DeviceCapabilities = { remote_target: isTarget }
    if (isTarget || inAndroidApp) capabilities.media = liteCaps
    if (inAndroidApp) capabilities.offline_target = true
    hasReported = (await tryCall(root, 'PUT /me/device/capabilities', { body: capabilities }))?.ok === true
  }

  async function answerOffer({ from_device_id, offer_id, handoff }: Record<string, unknown>): Promise<void> {
    const record = readHandoff(handoff)
    // Undefined stands for accepted. Media other than video, or a device that cannot play the
    // codec above, is refused without asking the player.
    const reason: HandoffReason | undefined =
      isTarget && record?.media === 'video' ? await player.start(record) : 'unsupported'
    send({ type: 'handoff.result', data: { target_device_id: from_device_id, offer_id, accepted: !reason, reason } })
  }

  player.onchange = sendState
}
