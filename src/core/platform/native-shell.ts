/**
 * What the rest of the application reads of a native shell: which one the page runs in and the
 * link to its server. Free of imports, so that every layer may use it.
 */
export type ShellKind = 'android' | 'macos'

/** Page globals by which the two native shells are recognised. */
export const SHELL_GLOBALS = { android: 'OrvanAndroid', macos: 'OrvanMac' } as const

const has = (name: string) => typeof window === 'object' && name in window

/** Fixed for the page; absent in a plain browser. */
export const shellKind: ShellKind | undefined = has(SHELL_GLOBALS.android)
  ? 'android'
  : has(SHELL_GLOBALS.macos)
    ? 'macos'
    : undefined

export interface ShellLink {
  /** Root of the chosen server, without a trailing slash. */
  root?: string
  /** Which of several saved servers it is; absent where the shell keeps only one. */
  serverId?: string
  /** The shell works without a server. */
  alone: boolean
  /** As which device the server sees this one. Seen as a new one, it has no downloads and no rules there. */
  seenAs?: string | undefined
  /** Suffix of image addresses that carries the image grant; begins with "&g=". */
  img: string
  /** Subprotocols the hub offers after its own. */
  protocols(): string[] | Promise<string[]>
}

/** Filled in by the shell's start; in a browser it stays as it is. */
export const shellLink: ShellLink = { alone: false, img: '', protocols: () => [] }
