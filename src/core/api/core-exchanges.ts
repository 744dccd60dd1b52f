import type { ServerMeta } from '../app/meta.svelte.ts'
import type { ProfileList } from '../app/profiles.svelte.ts'
import type { Account } from '../app/session.svelte.ts'

/** What the application reads before any feature runs. */
export interface CoreExchanges {
  '/me': { get: { answer: Account } }
  '/profiles': { get: { answer: ProfileList } }
  '/meta': { get: { answer: ServerMeta } }
}
