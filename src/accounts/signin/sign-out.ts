import { handOver } from '#core/app/begun.ts'
import { router } from '#core/app/router.svelte.ts'
import { session } from '#core/app/session.svelte.ts'
import { authApi } from '../api/auth.ts'
import { isUnauthorized } from './checks.ts'

/** Ends the session and opens the sign-in page at the given address. What comes `first` needs the session. */
async function leave(address: string, first?: () => Promise<unknown>): Promise<void> {
  await handOver(async (keepalive) => {
    if (!keepalive) await first?.()
    await authApi()
      .logout(keepalive)
      .catch((error) => {
        // A session that had already ended is as good as signed out.
        if (!isUnauthorized(error)) throw error
      })
  })
  // In one turn: in between, the route guard would send a signed-in user back home.
  router.go(address, true)
  session.anonymous()
}

async function turnPushOff(): Promise<void> {
  if (globalThis.Notification?.permission !== 'granted') return
  const [{ disable }, { createPushApi }] = await Promise.all([
    import('#notifications/push-client.ts'),
    import('#notifications/api.ts'),
  ])
  await disable(createPushApi())
}

/** The one way out. Throws when the server did not end the session; the user then stays signed in, without push. */
export const signOut = (): Promise<void> =>
  // A push that stays on must not keep anybody signed in.
  leave('/signin', () => turnPushOff().catch(() => {}))

/**
 * For actions that need a fresh sign-in: a link to the sign-in page alone would lead straight back,
 * because the user is signed in.
 */
export const signInAgain = (address: string): Promise<void> => leave(address)
