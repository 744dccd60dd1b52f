import type { HubMessage } from '#core/hub/messages.ts'
import type { FocusManager } from '#core/tv/manager.ts'
import type { Translate } from './i18n.ts'
import type { Answer, CallName, Given } from './server/calls.ts'

/*
 * What the start script and its modules know of each other. Each module is a script of its own: one that imports
 * a file with state (requests, banners, the loader) gets a second copy of it, so all that comes through the host.
 */

/** Why playback did not start; nothing when it did. */
export type StartResult = 'busy' | 'updating' | 'failed' | undefined

/** Handed to a module for one screen. */
export interface ScreenHost {
  /** Of the server, without a trailing slash. */
  root: string
  focus: FocusManager
  /** The focus was in the content, so the screen takes it. Otherwise it only remembers where it would begin. */
  enter: boolean
  t: Translate
  href(path: string): string
  go(path: string, replace?: boolean): void
  /** Asks the server. Every answer resolves, whatever its status. */
  call<Name extends CallName>(name: Name, ...given: Given<Name>): Promise<Answer<Name>>
  /** Whether the server is really lost; if so, the banner shows. */
  confirmLoss(): Promise<boolean>
  /** Puts an element into the focus group `main`; answers how to take it out. */
  register(element: HTMLElement, id: string): () => void
  play(itemId: string, position: number): Promise<StartResult>
  /** Tells of the end of all that has played; `saved` settles when the server has been told where it stopped. */
  onStopped(listener: (saved: Promise<void>) => void): () => void
  /** What the library's images must carry where no cookie vouches for them. */
  imageGrant(): string | undefined
}

export interface ScreenModule {
  /** Draws below the heading in `main`; answers what ends the screen. */
  render(main: HTMLElement, routeId: string, params: Record<string, string>, host: ScreenHost): () => void
}

export interface BrowseModule extends ScreenModule {
  onHub(message: HubMessage): void
}

export interface NativeModule extends ScreenModule {
  /** Owns the page until it answers the server's root; by then `fetch` and `WebSocket` carry the sign-in. */
  start(app: HTMLElement, locale: string): Promise<string>
  /** Of the current sign-in. */
  imageGrant(): string | undefined
  /** Renews a token that has run out. Fails while that cannot be had. */
  freshen(): Promise<void>
  /** It is signing out, and reloads the page itself once the shell has forgotten the sign-in. */
  isLeaving(): boolean
}

export type QrModule = (into: HTMLElement, address: string, locale: string) => void

declare global {
  interface Window {
    OrvanBrowse?: BrowseModule
    OrvanNative?: NativeModule
    OrvanQr?: QrModule
  }
}
