import type { MessageParams } from '#core/api/errors.ts'
import type { LibraryKind } from '#library/records.ts'
import type { GoogleSettings, MailProvider, ServiceId, ServiceSettings, SmtpSecurity } from '../services/records.ts'
import type { ServerStorageKind } from '../storage/records.ts'

export type { ServerStorageKind }

export type SetupStep =
  'admin' | 'services' | 'libraries' | 'storage' | 'hardware' | 'email' | 'google_oauth' | 'tmdb' | 'summary'

export interface SetupStepEntry {
  step: SetupStep
  required: boolean
}

export interface AdminBody {
  email: string
  password: string
  display_name: string
  locale: string
}

export interface SetupLibrary {
  kind: LibraryKind
  path: string
  /** How many items the server found in the folder. */
  entries?: number
}

export interface LibrariesBody {
  items: { path: string; kind: LibraryKind; name: string }[]
}

export interface ServerStorageSettings {
  locations: { kind: ServerStorageKind; path: string; cap_bytes?: number; free_bytes?: number }[]
  /** 0 keeps prepared files for ever. */
  retention: { offline_unused_days: number }
}

export type Acceleration = 'none' | 'vaapi' | 'qsv' | 'nvenc' | 'videotoolbox'

export interface HardwareBody {
  acceleration: Acceleration
  device?: string
}

export interface HardwareOption extends HardwareBody {
  name?: string
}

export interface HardwareProbe {
  options: HardwareOption[]
}

interface EmailFields {
  provider: MailProvider
  from?: string
  host?: string
  port?: number
  security?: SmtpSecurity
  username?: string
}

export interface EmailBody extends EmailFields {
  api_key?: string
  password?: string
}

export interface EmailSettings extends EmailFields {
  secret_set: boolean
}

export interface StartupEntry {
  service: ServiceId
  /** `pending`, `ready`, `failed`, or anything else while the server works on it. */
  state: string
  message_key?: string
  params?: MessageParams
}

export interface SetupState {
  completed: boolean
  admin_created: boolean
  steps: SetupStepEntry[]
  /** Only for a caller whom the server accepts as the one setting it up. */
  services?: (ServiceSettings & { service: ServiceId })[]
  libraries?: SetupLibrary[]
  storage?: ServerStorageSettings
  hardware?: HardwareBody
  email?: EmailSettings
  google_oauth?: GoogleSettings
  tmdb?: { configured: boolean }
  /** Once the setup is complete. */
  startup?: StartupEntry[]
}
