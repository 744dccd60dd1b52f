import { dropProbes } from '../app/server.ts'
import { probeWithRetries, RETRY_DELAYS_MS } from '../app/start-probe.ts'

export type SetupStatus = 'loading' | 'incomplete' | 'complete' | 'unavailable' | 'rate_limited'

/** Where the wizard lives. */
export const SETUP_PATH = '/setup'

/** Who was signed in, and with which profiles, was asked before the administrator existed. */
export const onSetupIncomplete = (): void => dropProbes('/me', '/profiles')

class SetupGate {
  status = $state<SetupStatus>('loading')
  /** The wizard shows its last steps although the server is already set up. */
  finishing = $state(false)

  get showWizard(): boolean {
    return this.status === 'incomplete' || this.finishing
  }
  /** Nothing of the wizard stands in the way of the application. */
  get open(): boolean {
    return this.status === 'complete' && !this.finishing
  }

  async check(delays: readonly number[] = RETRY_DELAYS_MS): Promise<void> {
    if (this.status === 'unavailable' || this.status === 'rate_limited') this.status = 'loading'
    let answer: Response
    try {
      answer = await probeWithRetries('/setup', delays)
    } catch {
      // Without any answer the session decides what is shown.
      this.status = 'complete'
      return
    }
    if (answer.status === 429) this.status = 'rate_limited'
    else if (answer.status >= 500 && answer.status !== 501) this.status = 'unavailable'
    else {
      const body = answer.ok ? await answer.json().catch(() => undefined) : undefined
      this.status = body?.completed === false ? 'incomplete' : 'complete'
      if (this.status === 'incomplete') onSetupIncomplete()
    }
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
