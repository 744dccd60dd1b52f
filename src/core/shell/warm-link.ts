import { linkPath } from '../app/router.svelte.ts'
import { matchRoute } from '../app/routes.ts'
import { i18n } from '../i18n/i18n.svelte.ts'
import { screenLoader } from './screens.ts'

/** Fetches what a link leads to while the pointer or the focus is still on its way to press it. */
export function warmLink({ target }: Pick<Event, 'target'>): void {
  const path = linkPath(target instanceof Element ? target.closest('a') : null)
  if (path === undefined) return
  const { id, namespace, alsoNamespaces = [] } = matchRoute(path.replace(/\?.*/, '')).route
  // A failure shows when the screen is really wanted.
  screenLoader(id)().catch(() => {})
  if (namespace) i18n.ensure(namespace, ...alsoNamespaces).catch(() => {})
}
