import { router } from '#core/app/router.svelte.ts'
import { session } from '#core/app/session.svelte.ts'
import { authApi } from '../api/auth.ts'
import { isUnauthorized } from './checks.ts'

/** Ends the session and opens the sign-in page at the given address. */
async function leave(address: string): Promise<void> {
  try {
    await authApi().logout()
  } catch (error) {
    // A session that had already ended is as good as signed out.
    if (!isUnauthorized(error)) throw error
  }
  // In one turn: in between, the route guard would send a signed-in user back home.
  router.go(address, true)
  session.anonymous()
}

/** The one way out. Throws when the server did not end the session; nothing has changed then. */
export const signOut = (): Promise<void> => leave('/signin')

/**
 * For actions that need a fresh sign-in: a link to the sign-in page alone would lead straight back,
 * because the user is signed in.
 */
export const signInAgain = (address: string): Promise<void> => leave(address)
