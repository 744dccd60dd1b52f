import { dropProbes } from '../app/server.ts'
import { probeWithRetries, RETRY_DELAYS_MS } from '../app/start-probe.ts'

export type SetupStatus = 'loading' | 'incomplete' | 'complete' | 'unavailable' | 'rate_limited'

/** Where the wizard lives. */
export const SETUP_PATH = '/setup'

/** Who was signed in, and with which profiles, was asked before the administrator existed. */
export const onSetupIncomplete = (): void => dropProbes('/me', '/profiles')

async function askForSetup(delays: readonly number[]): Promise<SetupStatus> {
  let answer: Response
  try {
    answer = await probeWithRetries('/setup', delays)
  } catch {
    // Without any answer the session decides what is shown.
    return 'complete'
  }
  if (answer.status === 429) return 'rate_limited'
  if (answer.status >= 500 && answer.status !== 501) return 'unavailable'
  const body = answer.ok ? await answer.json().catch(() => undefined) : undefined
  return body?.completed === false ? 'incomplete' : 'complete'
}

class SetupGate {
  status = $state<SetupStatus>('loading')
  /** The wizard shows its last steps although the server is already set up. */
  finishing = $state(false)

  get showWizard(): boolean {
    return this.status === 'incomplete' || this.finishing
  }
  /** The server cannot say whether it is set up. */
  get isStuck(): boolean {
    return this.status === 'unavailable' || this.status === 'rate_limited'
  }
  /** Nothing of the wizard stands in the way of the application. */
  get open(): boolean {
    return this.status === 'complete' && !this.finishing
  }

  async check(delays: readonly number[] = RETRY_DELAYS_MS): Promise<void> {
    if (this.isStuck) this.status = 'loading'
    this.#settle(await askForSetup(delays))
  }

  /** Like `check`, but unseen: what stands on the page stays until the server has another answer. */
  async checkAgain(): Promise<void> {
    const status = await askForSetup([])
    if (this.isStuck) this.#settle(status)
  }

  #settle(status: SetupStatus): void {
    this.status = status
    if (status === 'incomplete') onSetupIncomplete()
  }

  /** The wizard reports that the server is set up. */
  completed(finishing: boolean): void {
    this.status = 'complete'
    this.finishing = finishing
  }

  /** The wizard's last step is left. */
  leave(): void {
    this.finishing = false
  }
}

export const setupGate = new SetupGate()
