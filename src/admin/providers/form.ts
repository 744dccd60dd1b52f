/*
 * Carries a provider from the server's record into text fields and back into request bodies.
 * `providerForm` starts with an empty secret, because the record only tells whether one is set.
 * `updateProviderBody` leaves out an empty secret and empty scopes, and both `createProviderBody`
 * and `toggleProviderBody` build on it.
 */
import type { CreateProviderBody, OidcProviderConfig, UpdateProviderBody } from './records.ts'

export interface OidcProviderForm {
  id: string
  display_name: string
  issuer_url: string
  client_id: string
  client_secret: string
  scopes: string
  enabled: boolean
}

export type ProviderField = Exclude<keyof OidcProviderForm, 'enabled'>

/** In the order of the form. */
export const providerFieldKeys: Record<ProviderField, { label: string; hint?: string }> = {
  id: { label: 'admin.oidc.id', hint: 'admin.oidc.idHint' },
  display_name: { label: 'admin.oidc.name' },
  issuer_url: { label: 'admin.oidc.issuer', hint: 'admin.oidc.issuerHint' },
  client_id: { label: 'admin.oidc.clientId' },
  client_secret: { label: 'admin.oidc.secret', hint: 'admin.oidc.secretHint' },
  scopes: { label: 'admin.oidc.scopes', hint: 'admin.oidc.scopesHint' },
}

/**
 * `Providers` makes its field pointers from this list, so a key missing above would get its
 * refusal shown as a general failure.
 */
export const providerFields = Object.keys(providerFieldKeys) as ProviderField[]

export const emptyProviderForm = (): OidcProviderForm => ({
  id: '',
  display_name: '',
  issuer_url: '',
  client_id: '',
  client_secret: '',
  scopes: '',
  enabled: true,
})

export function providerForm(provider: OidcProviderConfig): OidcProviderForm {
  const { id, display_name, issuer_url, client_id, scopes, enabled } = provider
  return { id, display_name, issuer_url, client_id, client_secret: '', scopes: scopes.join(' '), enabled }
}

/**
 * Commas and blanks both separate, in any run: 'openid,email  profile' gives three scopes. The
 * filter drops the empty piece that an empty text or an outer separator leaves.
 */
const splitScopes = (text: string): string[] => text.split(/[\s,]+/).filter(Boolean)

/** A secret is sent as typed: blanks may be part of it. */
export function updateProviderBody(form: OidcProviderForm): UpdateProviderBody {
  const { client_secret, enabled } = form
  const scopes = splitScopes(form.scopes)
  return {
    display_name: form.display_name.trim(),
    issuer_url: form.issuer_url.trim(),
    client_id: form.client_id.trim(),
    enabled,
    ...(client_secret && { client_secret }),
    ...(scopes.length > 0 && { scopes }),
  }
}

/**
 * The secret is set again after the spread, which lacks it when empty: a creation carries the
 * field in any case.
 */
export const createProviderBody = (form: OidcProviderForm): CreateProviderBody => ({
  ...updateProviderBody(form),
  id: form.id.trim(),
  client_secret: form.client_secret,
})

export const toggleProviderBody = (provider: OidcProviderConfig): UpdateProviderBody =>
  updateProviderBody({ ...providerForm(provider), enabled: !provider.enabled })
