/*
 * Lists the requests of the setup as types: for each path and method, what goes out and what comes
 * back. It holds no code that runs; a caller typed by it gets its path parameters, body and answer
 * checked together. An answer typed unknown has to be narrowed before its content can be used.
 */
import type {
  GoogleBody,
  GoogleSettings,
  HardwareCheck,
  ServiceCheck,
  ServiceConnectionBody,
  ServiceId,
  ServiceSettings,
} from '../services/records.ts'
import type {
  AdminBody,
  EmailBody,
  HardwareBody,
  HardwareProbe,
  LibrariesBody,
  ServerStorageSettings,
  SetupLibrary,
  SetupState,
} from './records.ts'

/**
 * Saving and testing a service take the same path and body, so a connection can be tested as
 * typed, before it is saved.
 */
type Connection = { path: { service: ServiceId }; body: ServiceConnectionBody }

/** Each takes the setup token in the header `X-Setup-Token`, or the administrator's session. */
export interface SetupExchanges {
  '/setup': { get: { answer: SetupState } }
  '/setup/admin': { post: { body: AdminBody; answer: unknown } }
  '/setup/services/{service}': { put: Connection & { answer: ServiceSettings } }
  '/setup/services/{service}/test': { post: Connection & { answer: ServiceCheck } }
  '/setup/libraries': { put: { body: LibrariesBody; answer: { items: SetupLibrary[] } } }
  '/setup/storage': { put: { body: ServerStorageSettings; answer: ServerStorageSettings } }
  '/setup/hardware': { get: { answer: HardwareProbe }; put: { body: HardwareBody; answer: { check?: HardwareCheck } } }
  '/setup/email': { put: { body: EmailBody; answer: unknown } }
  '/setup/email/test': { post: { body: { to: string }; answer: ServiceCheck } }
  '/setup/google-oauth': { put: { body: GoogleBody; answer: GoogleSettings } }
  '/setup/tmdb': { put: { body: { api_key: string }; answer: unknown } }
  '/setup/tmdb/test': { post: { body: { api_key?: string }; answer: ServiceCheck } }
  '/setup/complete': { post: { answer: SetupState } }
}
