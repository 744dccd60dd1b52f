import type { Component } from 'svelte'
import type { Route } from '../app/routes.ts'
import { shellLink } from '../platform/native-shell.ts'
import { features, type ScreenLoader } from './features.ts'

/** For a screen that does not look at its route. */
export const withoutRoute = (load: () => Promise<{ default: Component }>): ScreenLoader =>
  load as unknown as ScreenLoader

const notFound = withoutRoute(() => import('./NotFound.svelte'))
export const adultsOnly = withoutRoute(() => import('./AdultsOnly.svelte'))
const offline: ScreenLoader = () => import('./Offline.svelte')

let home: ReturnType<ScreenLoader> | undefined

/** The start preloads the home screen, so its load is shared; a failed one is forgotten. */
const loadHome: ScreenLoader = () => {
  home ??= features.screens.home().catch((error) => {
    home = undefined
    throw error
  })
  return home
}

export function screenLoader(routeId: Route['id']): ScreenLoader {
  if (routeId === 'home') return loadHome
  // There is nothing to administer, whatever address was kept.
  if (shellLink.alone && routeId.startsWith('admin')) return offline
  if (routeId === 'notFound' || routeId === 'setup' || routeId === 'setupStep') return notFound
  return features.screens[routeId]
}
