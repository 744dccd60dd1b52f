import type { BearerTokens } from '../api/records.ts'
import type { Downloader, StorageAdapter, StorageLocation } from './storage/contract.ts'
import type { Updater } from './updater.ts'

/** What the application needs of its host: a browser or a native shell. Optional members exist where it offers them. */
export interface Platform {
  /** `web`, `android` or `macos`. */
  client: string
  /** Downloads go into the first. */
  storage(): Promise<StorageLocation[]>
  /** Made once per location and kept, also when that failed. */
  adapter(location: StorageLocation): Promise<StorageAdapter>
  network: NetworkMonitor
  downloader?: Downloader
  secrets?: SecretStore
  updater?: Updater
  servers?: ServerList
  session?: NativeSession
  info?(): Promise<{ version: string }>
  /** Tells the shell that the page came up. */
  started?(): Promise<void>
  /** Nothing when the user cancels. */
  addLocation?(): Promise<StorageLocation | undefined>
  forgetLocation?(id: string): Promise<void>
  /** In the system browser. */
  openUrl?(url: string): Promise<void>
  browserSignIn?: BrowserSignIn
}

export type NetworkType = 'wifi' | 'cellular' | 'ethernet' | 'none' | 'unknown'

export interface NetworkMonitor {
  readonly type: NetworkType
  /** Answers the end of the calls. */
  onChange(callback: (type: NetworkType) => void): () => void
}

/** Small texts in the shell's protected store. */
export interface SecretStore {
  get(name: string): Promise<string | undefined>
  set(name: string, value: string): Promise<void>
  delete(name: string): Promise<void>
}

export interface SavedServer {
  id: string
  origin: string
  /** Without a trailing slash; empty for the root. */
  path: string
  name: string
  current: boolean
}

export interface ServerList {
  list(): Promise<SavedServer[]>
  /** The saved server becomes the current one. */
  save(id: string, url: string, name: string): Promise<SavedServer>
  select(id: string): Promise<SavedServer>
  remove(id: string): Promise<void>
  /** From the old root to the new one, keeping the sign-in. */
  move?(from: string, to: string): Promise<SavedServer>
}

/** A sign-in whose tokens the shell keeps and renews. `rejected` is an access token that the server has just refused. */
export interface NativeSession {
  state(): Promise<{ origin?: string; signedIn: boolean }>
  signIn(tokens: BearerTokens): Promise<void>
  /** `forget` drops the server too. */
  signOut(forget?: boolean): Promise<void>
  access(force?: boolean, rejected?: string): Promise<string | undefined>
  credentials(
    force?: boolean,
    rejected?: string,
    origin?: string,
  ): Promise<{ token: string; image_grant: string } | undefined>
}

/** Signing in through the system browser. */
export interface BrowserSignIn {
  open(url: string): Promise<unknown>
  /** Calls back with the query of every return to the application; answers the end of the calls once it listens. */
  onReturn(callback: (query: string) => void): Promise<() => void>
}
