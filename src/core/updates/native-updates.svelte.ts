import type { UpdateCandidate, Updater } from '../platform/updater.ts'

const PERIOD_MS = 6 * 3_600_000
/** So that the apps of a household do not all ask at the same moment. */
const SPREAD_MS = 600_000

type Install = () => Promise<unknown>

/** Looks for new versions of the native app the page runs in. */
class NativeUpdate {
  checking = $state(false)
  /** A check has ended since the start. */
  checked = $state(false)
  failed = $state(false)
  available = $state.raw<UpdateCandidate & { inPlace: boolean }>()
  /** The version that did not start and was taken back. */
  undone = $state.raw<{ version: string }>()

  #updater: Updater | undefined
  #onAvailable: ((install: Install) => void) | undefined

  /** Checks now and every few hours; `onAvailable` hears of each update found. */
  start(updater: Updater, onAvailable: (install: Install) => void): () => void {
    this.#updater = updater
    this.#onAvailable = onAvailable
    const forget = updater.onUndone?.((update) => {
      this.undone = update
      this.available = undefined
    })
    let timer: ReturnType<typeof setTimeout> | undefined
    const check = async () => {
      await this.checkNow()
      if (this.#updater === updater) timer = setTimeout(check, PERIOD_MS + Math.floor(Math.random() * SPREAD_MS))
    }
    void check()
    return () => {
      clearTimeout(timer)
      forget?.()
      if (this.#updater === updater) this.#updater = undefined
    }
  }

  async checkNow(): Promise<void> {
    const updater = this.#updater
    if (!updater || this.checking) return
    this.checking = true
    try {
      const found = await updater.check()
      if (this.#updater !== updater) return
      this.available = found && { ...found, inPlace: found.inPlace !== false }
      this.failed = false
      if (found) this.#onAvailable?.(this.install)
    } catch (error) {
      console.error('update check', error)
      this.failed = true
    } finally {
      this.checking = false
      this.checked = true
    }
  }

  install = async (): Promise<void> => {
    if (this.#updater && this.available) await this.#updater.apply(this.available.url)
  }
}

export const nativeUpdate = new NativeUpdate()
