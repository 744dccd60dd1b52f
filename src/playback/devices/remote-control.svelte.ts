import { router } from '#core/app/router.svelte.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import { hub } from '#core/hub/hub.svelte.ts'
import { estimatedPosition, type Handoff, type RemoteCommand } from '../messages.ts'
import { catchUp, continueMusic, continueVideo, loadHost } from './here.svelte.ts'
import { messageId } from './ids.ts'
import { type PlayingDevice, remoteDevices } from './remote-devices.svelte.ts'
import { waitFor } from './wait-for.ts'

const MAX_COMMANDS = 32
const STOP_MS = 5000
const NOTICE_MS = 4000

/** Steers what another device plays. */
class RemoteControl {
  #refusedBy = $state('')
  /** Which device a command went to, by its id: only a refusal is ever answered. */
  #commands = new Map<string, string>()
  #timer: ReturnType<typeof setTimeout> | undefined

  /** The name of the device that refused the last command, for a moment. */
  get refusedBy(): string {
    return this.#refusedBy
  }

  /** False when the hub is not there to carry it. What comes of it shows in what the device then tells. */
  command(target: string, command: RemoteCommand): boolean {
    const id = messageId('c')
    this.#commands.set(id, target)
    const [oldest] = this.#commands.keys()
    if (oldest && this.#commands.size > MAX_COMMANDS) this.#commands.delete(oldest)
    return hub.send({ type: 'command', id, data: { target_device_id: target, command } })
  }

  /** The server did not pass a message on. */
  refused(id: string): void {
    const target = this.#commands.get(id)
    if (target === undefined) return
    this.#commands.delete(id)
    this.#refusedBy = remoteDevices.name(target)
    clearTimeout(this.#timer)
    this.#timer = setTimeout(() => {
      this.#refusedBy = ''
    }, NOTICE_MS)
  }

  /** Goes on here with what the device plays, which stops there. */
  async bringHere({ device, playing, heardAt }: PlayingDevice): Promise<void> {
    const { state, ...info } = playing
    const handoff: Handoff = { ...info, position_s: estimatedPosition(playing, heardAt), paused: state === 'paused' }
    const video = playing.media === 'video'
    if (video) void loadHost()
    this.command(device.id, { action: 'stop' })
    await viewer.unlessGone(waitFor(() => !hub.presence.get(device.id)?.now_playing || undefined, STOP_MS))
    const sharesProfile = remoteDevices.sharesProfile(device.id)
    // What stood still there may have been watched on elsewhere; without an answer it goes on from where it stood.
    if (video && handoff.paused && sharesProfile) await viewer.unlessGone(catchUp(handoff).catch(() => {}))
    if (video) return void (await continueVideo(handoff))
    await continueMusic(handoff, sharesProfile)
    // Not before there is a queue to show.
    router.go('/now-playing')
  }

  reset(): void {
    this.#commands.clear()
    this.#refusedBy = ''
  }
}

export const remoteControl = new RemoteControl()
