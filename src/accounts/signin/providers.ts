import type { Message } from '#core/api/errors.ts'
import { API_PREFIX, serverBase } from '#core/app/server.ts'
import { hasMessage } from '#core/i18n/i18n.svelte.ts'
import type { OidcProvider } from '../records.ts'

const isGoogle = ({ id }: OidcProvider) => id === 'google'

/** The best known provider first, the others as the server lists them. */
export const orderProviders = (items: readonly OidcProvider[]): OidcProvider[] => [
  ...items.filter(isGoogle),
  ...items.filter((provider) => !isGoogle(provider)),
]

export const providerLabel = (provider: OidcProvider): Message =>
  isGoogle(provider) ? { key: 'auth.oidc.google' } : { key: 'auth.oidc.other', params: { name: provider.display_name } }

interface StartOptions {
  /** The token of the invitation that is accepted. */
  invite?: string | undefined
  /** In-app path to open after the sign-in. */
  returnTo?: string | undefined
}

/** Where the server starts the sign-in with a provider. */
export function oidcStartUrl(provider: string, { invite, returnTo }: StartOptions = {}): string {
  const query = String(new URLSearchParams({ ...(invite && { invite }), ...(returnTo && { return_to: returnTo }) }))
  return `${serverBase()}${API_PREFIX}/auth/oidc/${encodeURIComponent(provider)}/start${query && `?${query}`}`
}

/** The message of the code a provider sign-in came back with. Most texts are in the `server` namespace. */
export function oidcErrorMessage(code: string | null | undefined): Message | undefined {
  if (!code) return
  if (code === 'device_limit') return { key: 'auth.error.deviceLimit' }
  return { key: hasMessage(`error.${code}`) ? `error.${code}` : 'auth.error.generic' }
}
