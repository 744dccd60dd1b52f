import type { GuestSettings } from '#admin/guest/records.ts'
import type { ServerLimits } from '#admin/limits/records.ts'
import type { NativeAppBuild } from '#core/app/meta.svelte.ts'
import { createSessions, type Sessions } from './accounts/sessions.ts'
import type { AccountState } from './accounts/state.ts'
import { createHub, type Hub } from './hub.ts'
import { configuredLimits } from './limits.ts'
import { createMailbox, type Mailbox } from './mailbox.ts'
import { createNotifier, type Notifier, type Notify } from './notifications/notifier.ts'

/** What tests and the administration may switch while the server runs. */
export interface Settings {
  instance_id: string
  version: string
  build: string
  public_url: string | undefined
  features: string[]
  updating: boolean
  /** Until then the server answers nothing, as in a restart. */
  away_until: number
  native_apps: NativeAppBuild[]
  setup_completed: boolean
  google_signin: boolean
  /** What people without an account may do through public links. */
  guest: GuestSettings
  /** Members may make invites of their own. */
  members_may_invite: boolean
  /** Life of a native shell's access token in seconds. */
  access_token_s: number
}

/** The running server's shared state; every feature is created with it. */
export interface Household {
  /** The server's clock in milliseconds; tests move it forward to let things grow old. */
  now(): number
  advance(seconds: number): void
  /** For what has to happen once its time has come, without anybody asking. */
  onAdvance(listener: () => void): void
  accounts: Map<string, AccountState>
  accountByEmail(email: string): AccountState | undefined
  sessions: Sessions
  hub: Hub
  mail: Mailbox
  /** `notify('admins', 'alert.firing', { alert_kind: 'free_space' })`; `notifications/seed.ts` shows each payload. */
  notify: Notify
  notifier: Notifier
  settings: Settings
  limits: ServerLimits
}

export const iso = (ms: number): string => new Date(ms).toISOString()

export function createHousehold(): Household {
  let ahead = 0
  const waiting: (() => void)[] = []
  const now = () => Date.now() + ahead
  const accounts = new Map<string, AccountState>()
  const settings: Settings = {
    instance_id: '6f1d0c52-8a3e-4b7d-9c41-2e5a7b90d3f8',
    version: '0.1.0',
    build: 'dev',
    public_url: undefined,
    features: ['download_file'],
    updating: false,
    away_until: 0,
    native_apps: [],
    setup_completed: true,
    google_signin: true,
    guest: { enabled: true, members_may_share: false, max_lifetime_days: 30, max_streams: 2, transcode_slots: 1 },
    members_may_invite: false,
    access_token_s: 900,
  }
  const hub = createHub()
  const mail = createMailbox(now)
  const notifier = createNotifier(now, accounts, mail)
  return {
    now,
    advance(seconds) {
      ahead += seconds * 1000
      for (const listener of waiting) listener()
    },
    onAdvance: (listener) => void waiting.push(listener),
    accounts,
    accountByEmail(email) {
      const wanted = String(email).trim().toLowerCase()
      return [...accounts.values()].find((account) => account.email.toLowerCase() === wanted)
    },
    sessions: createSessions(now, hub, settings),
    hub,
    mail,
    notify: notifier.notify,
    notifier,
    settings,
    limits: configuredLimits(),
  }
}
