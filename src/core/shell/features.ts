import type { Component } from 'svelte'
import type { Route, RouteId } from '../app/routes.ts'

/**
 * What the frame loads of the features on demand. It knows no feature itself: `src/features.ts`
 * hands them in at the start, so that nothing below core/ imports one.
 */

type Stop = () => void

/** A screen is mounted with the current route and follows it itself while its module serves the next one too. */
export type Screen = Component<{ route: Route }>
export type ScreenLoader = () => Promise<{ default: Screen }>
type Piece<Props extends Record<string, unknown> = Record<string, never>> = () => Promise<{ default: Component<Props> }>

/** The manager of offline downloads, as far as a chosen profile wakes it. */
export interface OfflineManager {
  start(): void
  wake(): void
}

/** The video player's owner, as far as the frame steers it. */
export interface VideoHost {
  hide(): void
  close(): void
  controller?: { toggle(): void; play(): void; pause(): void } | undefined
}

export interface Features {
  /** By route id; routes with the same loader keep the same instance of their screen. */
  screens: Partial<Record<RouteId, ScreenLoader>>
  setupWizard: Piece

  /** Repeats a refused administration request once the user has confirmed who they are. */
  stepUp: () => Promise<{ retry(answer: Response, resend: () => Promise<Response>): Promise<Response> }>
  deviceCode: Piece<{ onPassword: () => void }>
  profileMenu: () => Promise<{ openMenu(): void }>

  itemMenu: Piece<{ request: object; onclose: () => void }>
  /** The rows of the home screen, for the pictures of the screensaver. */
  homeRows: () => Promise<{ items: { item: { name: string; backdrop?: { ref: string } } }[] }[]>

  /** Remote control, hand-off and the hub of a signed-in page. */
  devices: () => Promise<{ startDevices(): Stop | Promise<Stop> }>
  videoHost: () => Promise<{ host: VideoHost }>
  miniPlayer: Piece
  musicHost: Piece<{ route: Route; full: boolean }>
  /** Takes up what was playing before the page reloaded. */
  restorePlayback: () => Promise<{ restore(): void }>

  offlineManager: () => Promise<OfflineManager>
  downloadsScreen: Piece<{ route: Route }>
  offlineShelf: Piece<{ route: Route }>

  /** Absent while there are no notifications to tell of. */
  bell?: Piece<{ showHint: boolean }>
  /** Keeps the push subscription of this browser in step. */
  pushSync: () => Promise<{ startPushSync(): Stop }>

  /** A native shell asks for its server again at the next start. */
  forgetShellMode: () => Promise<void>
}

/** Stands for what this build does not have; its place stays empty. */
const absent = () => Promise.reject(new Error('not part of this build'))

export const features: Features = {
  screens: {},
  setupWizard: () => import('./Unbuilt.svelte'),
  stepUp: absent,
  deviceCode: absent,
  profileMenu: absent,
  itemMenu: absent,
  homeRows: absent,
  devices: absent,
  videoHost: absent,
  miniPlayer: absent,
  musicHost: absent,
  restorePlayback: absent,
  offlineManager: absent,
  downloadsScreen: absent,
  offlineShelf: absent,
  pushSync: absent,
  forgetShellMode: absent,
}

export const provideFeatures = (given: Partial<Features>): void => void Object.assign(features, given)
