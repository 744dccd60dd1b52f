import { activeProfile } from '#core/app/profiles.svelte.ts'
import { router } from '#core/app/router.svelte.ts'
import { readingAhead } from '#core/app/scope.ts'
import { homeApi } from '../api/home.ts'

type Answer = ReturnType<ReturnType<typeof homeApi>['rows']>

let ahead: { rows: Answer; isCurrent: () => boolean } | undefined

/** The start loads the home screen while it still waits for texts and profile: rows asked for now save a round trip. */
export function askAhead(): void {
  if (activeProfile.status === 'ready' || router.route.id !== 'home') return
  ahead = { rows: homeApi().rows(), isCurrent: readingAhead() }
  // Nobody may ever read them.
  ahead.rows.catch(() => {})
}

/** What was asked for ahead serves one reading, and nobody but the viewer of that moment. */
export function readRows(): Answer {
  const early = ahead
  ahead = undefined
  const read = () => homeApi().rows()
  // Refused before anybody had signed in, perhaps.
  return early?.isCurrent() ? early.rows.catch(read) : read()
}
