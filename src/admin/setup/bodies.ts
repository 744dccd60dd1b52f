/*
 * Turns the drafts of the setup forms into the bodies that the server expects. Names, addresses
 * and paths are trimmed, whereas passwords and most keys go out as typed, because blanks may
 * belong to them. Fields that do not apply to the chosen mode or provider are left out, even when
 * the draft still holds a value for them.
 */
import type { LibraryKind } from '#library/records.ts'
import { GIB } from '../amounts.ts'
import type { GoogleBody, ServiceConnectionBody, ServiceId } from '../services/records.ts'
import { takesPassword } from '../services/tables.ts'
import type {
  AdminDraft,
  EmailDraft,
  GoogleDraft,
  HardwareDraft,
  LibraryFolder,
  ServiceDraft,
  SetupDraft,
  TmdbDraft,
} from './draft.ts'
import type { AdminBody, EmailBody, HardwareBody, LibrariesBody, ServerStorageSettings } from './records.ts'
import { storageKinds, takesDevice } from './tables.ts'

const USUAL_SMTP_PORT = 587

/**
 * Spreading an empty string adds nothing, so a blank user name or an empty password leaves no
 * field behind. A password of blanks alone is still sent.
 */
const loginOf = ({ username, password }: { username: string; password: string }) => ({
  ...(username.trim() && { username: username.trim() }),
  ...(password && { password }),
})

export const adminBody = ({ email, password, displayName }: AdminDraft, locale: string): AdminBody => ({
  email: email.trim(),
  password,
  display_name: displayName.trim(),
  locale,
})

export function connectionBody(service: ServiceId, draft: ServiceDraft): ServiceConnectionBody {
  const { mode, url, apiKey } = draft
  // Address and credentials matter only for a service that already exists; typed leftovers stay in
  // the draft.
  if (mode !== 'existing') return { mode }
  // For radarr a typed password is ignored, and for the download client a typed API key is.
  return { mode, url: url.trim(), ...(takesPassword(service) ? loginOf(draft) : apiKey && { api_key: apiKey }) }
}

/** The folders that are sent. */
export const namedFolders = (folders: LibraryFolder[]): LibraryFolder[] => folders.filter(({ path }) => path.trim())

export const librariesBody = (folders: LibraryFolder[], nameOf: (kind: LibraryKind) => string): LibrariesBody => ({
  items: namedFolders(folders).map(({ path, kind }) => ({ path: path.trim(), kind, name: nameOf(kind) })),
})

/**
 * Sends a location for each storage kind, in the order of the table. The cap is rounded, as a
 * fraction of a GiB need not be a whole number of bytes.
 */
export const storageBody = ({ storage, retentionDays }: SetupDraft): ServerStorageSettings => ({
  locations: storageKinds.map((kind) => ({
    kind,
    path: storage[kind].path.trim(),
    cap_bytes: Math.round(storage[kind].capGb * GIB),
  })),
  retention: { offline_unused_days: retentionDays },
})

/**
 * The device is sent only if the acceleration takes one and the field is not blank.
 */
export const hardwareBody = ({ acceleration, device }: HardwareDraft): HardwareBody =>
  takesDevice(acceleration) && device.trim() ? { acceleration, device: device.trim() } : { acceleration }

export function emailBody(email: EmailDraft): EmailBody {
  const { provider, apiKey, security } = email
  if (provider === 'none') return { provider }
  const from = email.from.trim()
  if (provider === 'resend') return { provider, from, ...(apiKey && { api_key: apiKey }) }
  // parseInt reads leading digits, so '25abc' gives 25. Both 'smtp' (NaN) and '0' are falsy and
  // give 587.
  const port = Number.parseInt(email.port, 10) || USUAL_SMTP_PORT
  return { provider, from, host: email.host.trim(), port, security, ...loginOf(email) }
}

/**
 * While sign-in is off, a typed client ID and secret are not sent.
 */
export const googleBody = ({ enabled, clientId, clientSecret }: GoogleDraft): GoogleBody =>
  enabled ? { enabled, client_id: clientId.trim(), ...(clientSecret && { client_secret: clientSecret }) } : { enabled }

/**
 * Unlike the other keys this one is trimmed, and it is sent even when empty.
 */
export const tmdbBody = ({ apiKey }: TmdbDraft) => ({ api_key: apiKey.trim() })
