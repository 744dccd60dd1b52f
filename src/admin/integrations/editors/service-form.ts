/*
 * Turns the saved settings of a service into a form, and the form into the body for testing or
 * saving it. `takesPassword` decides which credential counts, both when asking whether one is
 * stored and when naming it in the body.
 */
import type { ServiceConnectionBody, ServiceId, ServiceMode, ServiceSettings } from '../../services/records.ts'
import { noneAllowedServices, takesPassword } from '../../services/tables.ts'
import { noSecret, secretToSend, type TypedSecret } from '../frame/secret.ts'

export interface ServiceForm {
  mode: ServiceMode
  url: string
  username: string
  secret: TypedSecret
}

/**
 * Without saved settings, a service that may be absent starts at `none` and the others at
 * `existing`.
 */
export const serviceForm = (service: ServiceId, saved?: ServiceSettings): ServiceForm => ({
  mode: saved?.mode ?? (noneAllowedServices.includes(service) ? 'none' : 'existing'),
  url: saved?.url ?? '',
  username: saved?.username ?? '',
  secret: noSecret(),
})

export const credentialStored = (service: ServiceId, saved?: ServiceSettings): boolean =>
  (takesPassword(service) ? saved?.password_set : saved?.api_key_set) ?? false

export function serviceBody(service: ServiceId, form: ServiceForm, saved?: ServiceSettings): ServiceConnectionBody {
  const { mode } = form
  // What was typed for an existing service stays in the form but is not sent in another mode.
  if (mode !== 'existing') return { mode }
  const url = form.url.trim()
  const secret = secretToSend(form.secret, credentialStored(service, saved))
  if (!takesPassword(service)) return { mode, url, ...(secret && { api_key: secret }) }
  return { mode, url, username: form.username.trim(), ...(secret && { password: secret }) }
}
