/*
 * Holds what the wizard's forms edit and copies the server's state into it. A new draft starts
 * from defaults, and hydrateDraft then changes that same object section by section, leaving a
 * section alone when the state has nothing for it. Typed keys and passwords are not touched on the
 * way; only the flags that tell whether the server holds a secret follow the state. Callers that
 * need the old values must clone the draft first.
 */
import type { LibraryKind } from '#library/records.ts'
import { GIB } from '../amounts.ts'
import type { ServiceId, ServiceMode, SmtpSecurity } from '../services/records.ts'
import { isServiceId, noneAllowedServices, serviceIds } from '../services/tables.ts'
import type { Acceleration, ServerStorageKind, SetupLibrary, SetupState } from './records.ts'
import { libraryKinds, storageDefaults, storageKinds } from './tables.ts'

// Secrets are write-only: the server only says that it holds one, and an empty field keeps it.

export interface AdminDraft {
  displayName: string
  email: string
  password: string
  confirm: string
}

export interface ServiceDraft {
  mode: ServiceMode
  url: string
  apiKey: string
  username: string
  password: string
  secretSet: boolean
}

export interface LibraryFolder {
  /**
   * Exists only on this side: what the server sends for a folder has no id, so this one links a
   * row to its field and its problem.
   */
  id: number
  kind: LibraryKind
  path: string
}

export interface StorageDraft {
  path: string
  /**
   * A whole number after hydration, in units of GIB, while the server counts in bytes.
   */
  capGb: number
}

export interface HardwareDraft {
  acceleration: Acceleration
  device: string
}

export interface EmailDraft {
  provider: 'resend' | 'smtp' | 'none'
  from: string
  apiKey: string
  host: string
  port: string
  security: SmtpSecurity
  username: string
  password: string
  /** For the provider that was saved, which need not be the chosen one. */
  secretSet: boolean
  testTo: string
}

export interface GoogleDraft {
  enabled: boolean
  clientId: string
  clientSecret: string
  secretSet: boolean
}

export interface TmdbDraft {
  apiKey: string
  configured: boolean
}

/** What the forms of the wizard edit. */
export interface SetupDraft {
  admin: AdminDraft
  services: Record<ServiceId, ServiceDraft>
  libraries: LibraryFolder[]
  storage: Record<ServerStorageKind, StorageDraft>
  retentionDays: number
  hardware: HardwareDraft
  email: EmailDraft
  google: GoogleDraft
  googleRedirectUri: string
  tmdb: TmdbDraft
}

/**
 * Shared by every draft in the module, so a row made for one draft cannot clash with a row of
 * another when the two are merged.
 */
let lastFolderId = 0

export const newLibraryFolder = (kind: LibraryKind, path = ''): LibraryFolder => ({ id: ++lastFolderId, kind, path })

/**
 * Calls make once for each key, so a factory such as newService gives every entry an object of its
 * own. The cast restores the key type, which Object.fromEntries widens to string.
 */
export const recordOf = <Key extends string, Value>(keys: readonly Key[], make: (key: Key) => Value) =>
  Object.fromEntries(keys.map((key) => [key, make(key)])) as Record<Key, Value>

const newService = (): ServiceDraft => ({
  mode: 'bundled',
  url: '',
  apiKey: '',
  username: '',
  password: '',
  secretSet: false,
})

export const newSetupDraft = (): SetupDraft => ({
  admin: { displayName: '', email: '', password: '', confirm: '' },
  services: recordOf(serviceIds, newService),
  libraries: libraryKinds.map((kind) => newLibraryFolder(kind, `/media/${kind}`)),
  storage: recordOf(storageKinds, (kind) => ({ path: storageDefaults[kind].path, capGb: storageDefaults[kind].capGb })),
  retentionDays: 60,
  hardware: { acceleration: 'none', device: '' },
  email: {
    provider: 'none',
    from: '',
    apiKey: '',
    host: '',
    port: '587',
    security: 'starttls',
    username: '',
    password: '',
    secretSet: false,
    testTo: '',
  },
  google: { enabled: false, clientId: '', clientSecret: '', secretSet: false },
  googleRedirectUri: '',
  tmdb: { apiKey: '', configured: false },
})

function hydrateServices({ services }: SetupDraft, entries: SetupState['services'] = []): void {
  // One entry with a mode is enough to show that the step was saved. Without any, the missing
  // modes mean only that nobody has chosen yet.
  const stepWasSaved = entries.some(({ mode }) => mode)
  for (const { service, mode, url, username, api_key_set, password_set } of entries) {
    if (!isServiceId(service)) continue
    const draft = services[service]
    // If radarr comes with 'existing' and another service without a mode, that other one becomes
    // 'none' when it may be left out, and otherwise keeps the mode of the draft.
    draft.mode = mode ?? (stepWasSaved && noneAllowedServices.includes(service) ? 'none' : draft.mode)
    draft.url = url || draft.url
    draft.username = username || draft.username
    draft.secretSet = api_key_set || password_set
  }
}

/** The rows keep their ids, and with them the focus. */
const hydrateLibraries = (rows: LibraryFolder[], saved: SetupLibrary[]): LibraryFolder[] =>
  saved.map(({ kind, path }, i) => ({ id: rows[i]?.id ?? newLibraryFolder(kind).id, kind, path }))

function hydrateStorage(draft: SetupDraft, { locations, retention }: NonNullable<SetupState['storage']>): void {
  for (const { kind, path, cap_bytes } of locations) {
    if (!storageKinds.includes(kind)) continue
    // A missing cap keeps the draft's number. A given one is rounded, so 2.6 times GIB shows as 3.
    const capGb = cap_bytes === undefined ? draft.storage[kind].capGb : Math.round(cap_bytes / GIB)
    draft.storage[kind] = { path, capGb }
  }
  draft.retentionDays = retention.offline_unused_days
}

function hydrateEmail({ email }: SetupDraft, saved: NonNullable<SetupState['email']>): void {
  // An absent sender, host or user name empties its field, but absent security keeps the present
  // choice, and so does an absent port below.
  const { provider, from = '', host = '', username = '', port, security = email.security } = saved
  Object.assign(email, { from, host, username, security, secretSet: saved.secret_set })
  email.provider = provider === 'resend' || provider === 'smtp' ? provider : 'none'
  if (port !== undefined) email.port = String(port)
}

/** Copies what the server holds into the draft. The administrator's fields and typed secrets stay. */
export function hydrateDraft(draft: SetupDraft, state: SetupState): void {
  const { libraries, storage, hardware, email, google_oauth: google, tmdb } = state
  hydrateServices(draft, state.services)
  // An empty list leaves the present rows, so the suggested folders survive until some are saved.
  if (libraries?.length) draft.libraries = hydrateLibraries(draft.libraries, libraries)
  if (storage) hydrateStorage(draft, storage)
  if (hardware) draft.hardware = { acceleration: hardware.acceleration, device: hardware.device ?? '' }
  if (email) hydrateEmail(draft, email)
  if (google) {
    const { enabled, client_id: clientId = '', client_secret_set: secretSet } = google
    Object.assign(draft.google, { enabled, clientId, secretSet })
    draft.googleRedirectUri = google.redirect_uri ?? ''
  }
  if (tmdb) draft.tmdb.configured = tmdb.configured
}
