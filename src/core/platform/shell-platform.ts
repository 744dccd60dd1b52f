import type { BrowserSignIn } from '../../accounts/signin/shell-oidc.ts'

/** What a native shell adds to the page. */
export interface ShellPlatform {
  browserSignIn?: BrowserSignIn
}

export const shellPlatform = async (): Promise<ShellPlatform | undefined> => undefined
