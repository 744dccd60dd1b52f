/** Plain rules of updates, which the front end for TVs and old browsers shares. */

interface AdvertisedBuild {
  version?: unknown
  build?: unknown
}

/** Whether the server serves another web build than this one; a nameless one is no build. */
export function isNewerBuild({ version, build: served }: AdvertisedBuild, build: string): boolean {
  return (
    /^v?\d+(\.\d+)+([-+]|$)/.test(String(version)) && typeof served === 'string' && served !== '' && served !== build
  )
}

const AUTO_RELOAD_KEY = 'orvan.autoReload'
const AUTO_RELOAD_PAUSE_MS = 10 * 60_000

interface TextStore {
  get(key: string): string | null
  set(key: string, value: string): void
}

/**
 * Allows one automatic reload in a while: when the same old build comes back, the next one would
 * not help either. Where nothing can be kept there is none.
 */
export function mayAutoReload(store: TextStore, now: number): boolean {
  const last = Number(store.get(AUTO_RELOAD_KEY))
  if (last > 0 && Math.abs(now - last) < AUTO_RELOAD_PAUSE_MS) return false
  store.set(AUTO_RELOAD_KEY, String(now))
  return store.get(AUTO_RELOAD_KEY) === String(now)
}

const IDLE_CHECK_MS = 1000

/** Shows something while it is wanted and nobody is busy. */
export function deferUntilIdle(busy: () => boolean, show: (on: boolean) => void): (wanted: boolean) => void {
  let timer: ReturnType<typeof setInterval> | undefined
  const check = () => show(!busy())
  return (wanted) => {
    clearInterval(timer)
    if (!wanted) return show(false)
    check()
    timer = setInterval(check, IDLE_CHECK_MS)
  }
}
