import { connectivity } from './connectivity.svelte.ts'
import { session } from './session.svelte.ts'

let epoch = 0

/** Changes with everything that is kept per profile. */
export const scopeEpoch = (): number => epoch

/** Names what data kept per account and profile belongs to. */
export const scopeKey = (): string => `${session.account?.id ?? ''}/${session.account?.session_id ?? ''}/${epoch}`

/** Everything kept per profile is read again from here on. */
export const bumpScope = (): void => {
  epoch++
}

export const isOfflineMode = (): boolean => connectivity.offline || session.status === 'offline'
