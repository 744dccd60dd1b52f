import type { BearerTokens } from '#core/api/records.ts'
import type { NetworkType } from '#core/platform/platform.ts'

/** How a stand-in says no. */
export class HostRefusal extends Error {
  readonly code: string

  constructor(code: string, message = code) {
    super(message)
    this.code = code
  }
}

/** A server that the app has been connected to before, with the sign-in that it kept. */
export interface KeptServer {
  root: string
  id: string
  tokens?: BearerTokens
}

// biome-ignore lint/suspicious/noExplicitAny: each command knows what the page sends it
export type HostCommands = Record<string, (options: any) => unknown>

export const NEW_VERSION = '1.6.0'
export const APP_VERSION = '1.5.0'

/** What the stand-ins of both shells have: commands in, events out, and a way for tests to watch and disturb them. */
export function createHost() {
  const listeners = new Set<(event: string, payload: unknown) => void>()
  const refused = new Map<string, string>()
  const calls: { name: string; options: Record<string, unknown> }[] = []
  const emit = (event: string, payload: unknown) => {
    for (const listener of [...listeners]) listener(event, payload)
  }

  const host = {
    network: 'wifi' as NetworkType,
    emit,
    onEvent(listener: (event: string, payload: unknown) => void): () => void {
      listeners.add(listener)
      return () => void listeners.delete(listener)
    },
    /** What the page has asked for, in order and without the bytes. */
    calls,
    callsOf: (name: string) => calls.filter((call) => call.name === name).map(({ options }) => options),
    /** Refuses every command that begins so; without a code it is served again. */
    refuse: (prefix: string, code?: string) => void (code ? refused.set(prefix, code) : refused.delete(prefix)),
    /** The device changes its network; at `none` the web view says that it is offline. */
    setNetwork(type: NetworkType) {
      host.network = type
      emit('network', { type })
    },
  }

  const serving = (commands: HostCommands) => async (name: string, options: Record<string, unknown>) => {
    const { data: _, bytes: __, ...small } = options
    calls.push({ name, options: small })
    for (const [prefix, code] of refused) if (name.startsWith(prefix)) throw new HostRefusal(code)
    const command = Object.hasOwn(commands, name) ? commands[name] : undefined
    if (!command) throw new HostRefusal('unknown', `no command ${name}`)
    return command(options)
  }

  return { host, serving }
}
