/** What a native shell offers for signing in through the system browser. */
export interface BrowserSignIn {
  open(url: string): Promise<unknown>
  /** Calls back with the query of every return to the application; settles once it listens. */
  onReturn(callback: (query: string) => void): Promise<unknown>
}

/** What a native shell adds to the page. */
export interface ShellPlatform {
  browserSignIn?: BrowserSignIn
}

/** Nothing in a browser; the shells are not part of this build. */
export const shellPlatform = async (): Promise<ShellPlatform | undefined> => undefined
