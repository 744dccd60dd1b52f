import { sleep } from '#core/plain/sleep.ts'
import type { SetupApi } from './api.ts'
import type { StartupEntry } from './records.ts'

const FOLLOW_MS = 2000

/** How the services come up once the setup is complete. */
export class Startup {
  /** Absent until the server has said. */
  entries = $state.raw<StartupEntry[]>()
  settled = $derived(this.entries?.every(({ state }) => state === 'ready' || state === 'failed') ?? false)
  failures = $derived(this.entries?.filter(({ state }) => state === 'failed').length ?? 0)

  #following: AbortController | undefined

  async follow(entries: StartupEntry[], state: SetupApi['state']): Promise<void> {
    this.reset()
    this.entries = entries
    this.#following = new AbortController()
    const { signal } = this.#following
    while (!this.settled && !signal.aborted) {
      await sleep(FOLLOW_MS)
      // A server that is starting its services may well miss a turn.
      const answer = signal.aborted ? undefined : await state().catch(() => undefined)
      if (answer && !answer.notModified && !signal.aborted) this.entries = answer.data.startup ?? []
    }
  }

  reset(): void {
    this.#following?.abort()
    this.entries = undefined
  }
}
