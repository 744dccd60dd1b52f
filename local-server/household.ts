import type { NativeAppBuild } from '#core/app/meta.svelte.ts'
import { createSessions, type Sessions } from './accounts/sessions.ts'
import type { AccountState } from './accounts/state.ts'
import { createHub, type Hub } from './hub.ts'
import { createMailbox, type Mailbox } from './mailbox.ts'

/** What tests and the administration may switch while the server runs. */
export interface Settings {
  instance_id: string
  version: string
  build: string
  public_url: string | undefined
  features: string[]
  updating: boolean
  native_apps: NativeAppBuild[]
  setup_completed: boolean
  /** How many devices an account may be signed in on. */
  device_limit: number
  /** Life of a native shell's access token in seconds. */
  access_token_s: number
}

/** The running server's shared state; every feature is created with it. */
export interface Household {
  /** The server's clock in milliseconds; tests move it forward to let things grow old. */
  now(): number
  advance(seconds: number): void
  accounts: Map<string, AccountState>
  accountByEmail(email: string): AccountState | undefined
  sessions: Sessions
  hub: Hub
  mail: Mailbox
  settings: Settings
}

export const iso = (ms: number): string => new Date(ms).toISOString()

export function createHousehold(): Household {
  let ahead = 0
  const now = () => Date.now() + ahead
  const accounts = new Map<string, AccountState>()
  const settings: Settings = {
    instance_id: '6f1d0c52-8a3e-4b7d-9c41-2e5a7b90d3f8',
    version: '0.1.0',
    build: 'dev',
    public_url: undefined,
    features: [],
    updating: false,
    native_apps: [],
    setup_completed: true,
    device_limit: 10,
    access_token_s: 900,
  }
  const hub = createHub()
  return {
    now,
    advance(seconds) {
      ahead += seconds * 1000
    },
    accounts,
    accountByEmail(email) {
      const wanted = String(email).trim().toLowerCase()
      return [...accounts.values()].find((account) => account.email.toLowerCase() === wanted)
    },
    sessions: createSessions(now, hub, settings),
    hub,
    mail: createMailbox(now),
    settings,
  }
}
