/*
 * Signs this device in with a code that is approved on another one: it requests the code, draws it
 * and polls for the outcome. Each poll plans the next one only after its own answer has come. An
 * expired code leads back to `start`, while a denial or a final failure drops the code and ends
 * the polling. `close` stops the timer, and answers that arrive later are ignored.
 */
import type { Message } from '#core/api/client.ts'
import { ensureServerTexts } from '#core/api/present.ts'
import { session } from '#core/app/session.svelte.ts'
import { device } from '#core/tv/device.ts'
import { type QrPath, qr } from '#core/ui/qr.ts'
import { authApi } from '../api/auth.ts'
import type { DeviceCodeStart } from '../records.ts'
import { authErrorMessage } from './checks.ts'

const DEFAULT_INTERVAL_S = 5

/** Asks for a code, shows it and waits until another device has approved it. */
export class DeviceCodeSignIn {
  phase = $state<'starting' | 'waiting' | 'denied' | 'failed'>('starting')
  code = $state.raw<DeviceCodeStart>()
  drawing = $state.raw<QrPath>()
  failure = $state.raw<Message>()

  #timer: ReturnType<typeof setTimeout> | undefined
  /**
   * Clearing the timer cannot recall a request already under way, so code that resumes after one
   * looks at this flag before it changes the state.
   */
  #closed = false

  /** A code that just expired stays on screen until the new one is drawn. */
  async start(): Promise<void> {
    clearTimeout(this.#timer)
    if (!this.code) this.phase = 'starting'
    this.failure = undefined
    try {
      const code = await authApi().startDevice(device.tv ? 'tv' : undefined)
      const drawing = await qr(code.verification_uri_complete)
      if (this.#closed) return
      // Code and drawing are set together once both are ready, so a new code never stands beside
      // the old drawing.
      this.code = code
      this.drawing = drawing
      this.phase = 'waiting'
      this.#schedule(code.interval_s)
    } catch (error) {
      if (!this.#closed) this.#end('failed', authErrorMessage(error))
    }
  }

  close(): void {
    this.#closed = true
    clearTimeout(this.#timer)
  }

  /**
   * Dropping the code also lets the next `start` show the `starting` phase, which it sets only
   * when there is no code.
   */
  #end(phase: 'denied' | 'failed', failure?: Message): void {
    this.code = undefined
    this.failure = failure
    this.phase = phase
  }

  #schedule(seconds = DEFAULT_INTERVAL_S): void {
    if (!this.#closed) this.#timer = setTimeout(() => void this.#poll(), seconds * 1000)
  }

  async #poll(): Promise<void> {
    const { code } = this
    if (!code) return
    try {
      const answer = await authApi().pollDevice(code.device_code)
      if (this.#closed) return
      if (answer.status === 'approved' && answer.sign_in) session.signedIn(answer.sign_in.account)
      else if (answer.status === 'denied') this.#end('denied')
      else if (answer.status === 'expired') void this.start()
      else this.#schedule(answer.interval_s ?? code.interval_s)
    } catch (error) {
      if (this.#closed) return
      const message = authErrorMessage(error)
      if (message.key === 'error.device_limit') {
        // The text of this refusal is in the `server` namespace, so it is loaded before the phase
        // changes. The screen may be closed meanwhile, hence the second look at the flag.
        await ensureServerTexts()
        if (!this.#closed) this.#end('failed', message)
        return
      }
      // The code stays good while the network is away, so the waiting goes on.
      const wait = message.params?.retry_after_s
      // A rate limit brings its own wait in seconds. Any other failure doubles the interval: 5 s
      // becomes 10 s.
      this.#schedule(typeof wait === 'number' ? wait : 2 * (code.interval_s ?? DEFAULT_INTERVAL_S))
    }
  }
}

/** Read out character by character. */
export const spelled = (code: string): string => [...code.replace('-', '')].join(' ')
