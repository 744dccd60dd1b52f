import type { Component } from 'svelte'
import type { Route, RouteId, WizardRouteId } from '../app/routes.ts'
import type { DownloadRecord } from '../platform/storage/records.ts'
import type { ItemMenuRequest, MenuSubject } from './menu-subject.ts'

/**
 * What the frame loads of the features on demand. It knows no feature itself: `src/features.ts`
 * hands them in at the start, so that nothing below core/ imports one.
 */

type Stop = () => void

/** A screen is mounted with the current route and follows it itself while its module serves the next one too. */
export type Screen = Component<{ route: Route }>
export type ScreenLoader = () => Promise<{ default: Screen }>
type Piece<Props extends Record<string, unknown> = Record<string, never>> = () => Promise<{ default: Component<Props> }>

/** The manager of offline downloads, as far as the start needs it. */
export interface OfflineManager {
  /** What the profile can play without a network. */
  readonly ready: readonly unknown[]
  start(): Promise<void>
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
  screens: Record<Exclude<RouteId, WizardRouteId>, ScreenLoader>
  /** Asks for the rows of the home screen, where the start or a sign-in leads there. */
  askAhead(): void
  setupWizard: Piece
  /** Runs in the place of the application on the address of a public link. */
  guestEntry: Piece

  /** Repeats a refused administration request once the user has confirmed who they are. */
  stepUp: () => Promise<{ retry(answer: Response, resend: () => Promise<Response>): Promise<Response> }>
  deviceCode: Piece<{ onPassword: () => void }>
  profileMenu: () => Promise<{ openMenu(): void }>

  itemMenu: Piece<{ request: ItemMenuRequest; onclose: () => void }>
  /** What the item menu opens in its own place, each of the feature that it is about. */
  menuSheets: {
    list: Piece<{ id: string; name: string; onclose: () => void }>
    recommend: Piece<{ id: string; name: string; onclose: () => void }>
    share: Piece<{
      id: string
      name: string
      scope: { id: string; name: string }[]
      watchable: boolean
      onclose: () => void
    }>
    delete: Piece<{ subject: MenuSubject; onchange?: (() => void) | undefined; onclose: () => void }>
  }
  /** The rows of the home screen, for the pictures of the screensaver. */
  homeRows: () => Promise<{ items: { item: { name: string; backdrop?: { ref: string } } }[] }[]>

  /** The entry of the navigation that counts requests. */
  requestsNav: Piece<{ iconOnly?: boolean; compact?: boolean }>

  /** Remote control and hand-off, and what the hub's first message of a connection is answered with. */
  devices: () => Promise<{ startDevices(): Stop; reportCapabilities(): Promise<void> }>
  /** Asks administrators without a second factor to protect their account. */
  protectionReminder: () => Promise<{ mountProtectionReminder(): Stop }>
  videoHost: () => Promise<{ host: VideoHost }>
  miniPlayer: Piece
  musicHost: Piece<{ route: Route; full: boolean }>
  /** Plays tracks that are on the device. */
  music: () => Promise<{ playDownloaded(tracks: DownloadRecord[]): Promise<void> }>
  /** Loaded ahead when there is music on the device. */
  musicEngine: () => Promise<unknown>
  /** Takes up what was playing before the page reloaded. */
  restorePlayback: () => Promise<{ restore(): void }>

  offlineManager: () => Promise<OfflineManager>
  downloadsScreen: Piece<{ route: Route }>
  offlineShelf: Piece<{ route: Route }>

  bell: Piece<{ showHint: boolean }>
  /** Keeps the push subscription of this browser in step. */
  pushSync: () => Promise<{ startPushSync(): Stop }>
}

/** Filled before anything runs. */
export const features = {} as Features

export const provideFeatures = (given: Features): void => void Object.assign(features, given)
