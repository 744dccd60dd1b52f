import { connectivity } from './connectivity.svelte.ts'
import { session } from './session.svelte.ts'
import { viewer } from './viewer.svelte.ts'

/*
 * When to read again. That is more often than somebody else watches: a profile that is only renamed or created changes
 * what the server answers, too.
 */

let bumps = 0

/** Changes with everything that is kept per profile. */
const epoch = () => viewer.turn + bumps

/** Names what data kept per account and profile belongs to. */
export const scopeKey = (): string => {
  const { signIn, account } = viewer
  return `${signIn ? account : ''}/${signIn ?? ''}/${epoch()}`
}

/** Everything kept per profile is read again from here on. */
export const bumpScope = (): void => {
  bumps++
}

/** Call it when asking ahead; the answer says whether what comes may still be shown. */
export const readingAhead = (): (() => boolean) => {
  const now = epoch()
  return () => now === epoch()
}

export const isOfflineMode = (): boolean => connectivity.offline || session.status === 'offline'
