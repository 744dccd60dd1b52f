import { connectivity } from '../app/connectivity.svelte.ts'
import { cacheBust } from '../app/server.ts'
import { withDeadline } from '../plain/deadline.ts'

/*
 * What is loaded on demand may not come: the connection is lost, or an update of the server has replaced the file.
 *
 *   a screen, a tab                       `Arrival`: fails visibly, and comes late rather than never
 *   what a press opens                    `lazyImport`: fails after a second try, and the caller says so
 *   what stands beside the screens        `untilLoaded`: nobody misses it at once, so it is tried until it is there
 *   what the screens cannot do without    `importWithRecovery`: past whatever copy is broken
 */

type Load<T> = () => Promise<T>

/** Loads a module on demand, its style sheets with it; a load that fails is tried once more. */
export const lazyImport = <T>(load: Load<T>): Promise<T> => load().catch(load)

export const MAX_LOAD_DELAY_MS = 30_000

/** Ends sooner when a lost server is back. */
const pause = (ms: number) =>
  new Promise<void>((resolve) => {
    const end = () => {
      clearTimeout(timer)
      forget()
      resolve()
    }
    const timer = setTimeout(end, ms)
    const forget = connectivity.onRecovery(end)
  })

/** Tries a load until it succeeds, with growing pauses. */
export async function untilLoaded<T>(load: Load<T>, wait: (ms: number) => Promise<void> = pause): Promise<T> {
  for (let delay = 1000; ; delay = Math.min(delay * 2, MAX_LOAD_DELAY_MS)) {
    try {
      return await load()
    } catch (error) {
      console.error('loading', error)
      connectivity.reportTimeout(error)
      await wait(delay)
    }
  }
}

async function recovery(attempt: number): Promise<typeof import('./recovery.ts')> {
  try {
    return await import('./recovery.ts')
  } catch {
    const hint = document.querySelector<HTMLLinkElement>('link[rel="orvan-recovery"]')
    if (!hint) throw new Error('Missing navigation recovery hint')
    return import(/* @vite-ignore */ cacheBust(hint.href, attempt))
  }
}

/** Loads a piece of the shell; when that fails, once more under addresses that no cache has seen. */
export async function importWithRecovery<T>(name: string, load: Load<T>, attempt = 1): Promise<T> {
  try {
    return await load()
  } catch {
    const hint = document.querySelector<HTMLLinkElement>(`link[rel="orvan-nav"][data-nav="${name}"]`)
    if (!hint) return load()
    return (await recovery(attempt)).recoverNavigation(hint, attempt) as Promise<T>
  }
}

type Outcome<T> = { module: T } | { error: unknown }

/** The module of a screen or a tab, for `$effect(() => arrival.follow(load))`. */
export class Arrival<T> {
  #last = $state.raw<Outcome<T> & { by: Load<T> }>()

  /** Nothing for any other load: what was there before must not see what the next one is for. */
  of(load: Load<T>): Outcome<T> | undefined {
    return this.#last?.by === load ? this.#last : undefined
  }

  follow(load: Load<T>): () => void {
    let wanted = true
    const settle = (outcome: Outcome<T>) => {
      if (wanted) this.#last = { by: load, ...outcome }
    }
    // Late is better than never: a module that still arrives takes the place of the failure.
    const again = () => load().then((module) => settle({ module }), console.error)

    this.#last = undefined
    withDeadline(load).then(
      (module) => settle({ module }),
      (error) => {
        connectivity.reportTimeout(error)
        settle({ error })
        if (wanted) void again()
      },
    )
    const forget = connectivity.onRecovery(() => {
      if (this.#last && 'error' in this.#last) void again()
    })
    return () => {
      wanted = false
      forget()
    }
  }
}
