import { activeProfile } from '#core/app/profiles.svelte.ts'
import { router } from '#core/app/router.svelte.ts'
import { scopeEpoch } from '#core/app/scope.ts'
import { session } from '#core/app/session.svelte.ts'
import { homeApi } from '../api/home.ts'

type Answer = ReturnType<ReturnType<typeof homeApi>['rows']>

const viewer = () => `${session.generation}/${scopeEpoch()}`

let ahead: { rows: Answer; viewer: string } | undefined

/** The start loads the home screen while it still waits for texts and profile: rows asked for now save a round trip. */
export function askAhead(): void {
  if (activeProfile.status === 'ready' || router.route.id !== 'home') return
  ahead = { rows: homeApi().rows(), viewer: viewer() }
  ahead.rows.catch(() => {
    // Whoever reads the rows hears of it.
  })
}

/** What was asked for ahead serves one reading, and nobody but the viewer of that moment. */
export function readRows(): Answer {
  const early = ahead
  ahead = undefined
  return early?.viewer === viewer() ? early.rows : homeApi().rows()
}
