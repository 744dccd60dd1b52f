import { hasCode } from '#core/api/errors.ts'
import { router } from '#core/app/router.svelte.ts'
import { readingAhead } from '#core/app/scope.ts'
import { homeApi } from '../api/home.ts'

type Answer = ReturnType<ReturnType<typeof homeApi>['rows']>

let ahead: { rows: Answer; isCurrent: () => boolean } | undefined

/**
 * Prefetch: the rows are asked for while the start still loads the home screen, its texts and the profile, and before the
 * navigation loads, whose files take all connections that a browser opens over HTTP/1.1.
 */
export function askAhead(): void {
  if (router.route.id !== 'home') return
  const asked = { rows: homeApi().rows(), isCurrent: readingAhead() }
  ahead = asked
  asked.rows.catch(() => {
    // By the time that somebody reads them, the server may answer.
    if (ahead === asked) ahead = undefined
  })
}

/** What was asked for ahead serves one reading, and nobody but the viewer of that moment. */
export function readRows(): Answer {
  const early = ahead
  ahead = undefined
  const read = () => homeApi().rows()
  if (!early?.isCurrent()) return read()
  return early.rows.catch((error) => {
    // Nobody waits twice for a server that is silent.
    if (hasCode(error, 'network')) throw error
    // Refused before anybody had signed in, perhaps.
    return read()
  })
}
