/*
 * Lists, adds, changes and removes sign-in providers in a map that is shared with its other
 * holders. A body is judged by `reasonsAgainst`, cut down by `settingsOf` and answered through
 * `view`. Google's entry is kept out throughout: `find` does not see it, and its id counts as
 * taken.
 */
import type { ProvidersExchanges } from '#admin/exchanges.ts'
import type { OidcProviderConfig, UpdateProviderBody } from '#admin/providers/records.ts'
import type { Provider } from '../accounts/sign-in/providers.ts'
import { absent, type Feature } from '../handlers.ts'
import { insistOn } from './fields.ts'

const required = (text: string | undefined) => (text ? undefined : 'required')

/**
 * A pointer with undefined has no objection. Scopes may be left out, but a list that is given must
 * contain `openid`, so an empty one is invalid.
 */
const reasonsAgainst = ({ display_name, issuer_url, client_id, scopes }: UpdateProviderBody) => ({
  '/display_name': required(display_name),
  '/issuer_url': required(issuer_url) ?? (/^https:\/\/[^\s/]+/.test(issuer_url) ? undefined : 'https_required'),
  '/client_id': required(client_id),
  '/scopes': scopes && !scopes.includes('openid') ? 'invalid' : undefined,
})

/**
 * Names the fields one by one, so an id or a secret in the body does not reach the stored
 * provider.
 */
const settingsOf = ({ display_name, issuer_url, client_id, enabled, scopes = [] }: UpdateProviderBody) => ({
  display_name,
  issuer_url,
  client_id,
  enabled,
  scopes,
})

/**
 * Leaves out `person`, the identity stored beside the configuration.
 */
const view = ({ person: _, ...config }: Provider, root: string): OidcProviderConfig => ({
  ...config,
  redirect_uri: `${root}/api/v1/auth/oidc/${config.id}/callback`,
})

/** The sign-in page's providers, but for Google, which is an integration. No secret is kept: nobody would check it. */
export function providersFeature(providers: Map<string, Provider>): Feature<ProvidersExchanges> {
  const extra = () => [...providers.values()].filter(({ id }) => id !== 'google')
  const find = (id: string) => extra().find((each) => each.id === id) ?? absent()

  return {
    handlers: {
      '/admin/oidc-providers': {
        get: ({ root }) => ({ items: extra().map((each) => view(each, root)) }),
        post({ body, root }) {
          const { id } = body
          const taken = id === 'google' || providers.has(id)
          // An empty id is `required`, `google` is `taken` and `My Club` is `invalid`. The id
          // becomes part of the callback address and of the email below.
          insistOn({
            '/id': required(id) ?? (taken ? 'taken' : /^[a-z0-9-]+$/.test(id) ? undefined : 'invalid'),
            '/client_secret': required(body.client_secret),
            ...reasonsAgainst(body),
          })
          const person = { subject: 'robin', email: `robin@${id}.test`, email_verified: true, name: 'Robin' }
          const added = { id, ...settingsOf(body), client_secret_set: true, person }
          providers.set(id, added)
          return view(added, root)
        },
      },
      '/admin/oidc-providers/{provider}': {
        put({ path, body, root }) {
          const provider = find(path.provider)
          insistOn(reasonsAgainst(body))
          // Changes the stored object, which keeps its `id`, `person` and `client_secret_set`.
          return view(Object.assign(provider, settingsOf(body)), root)
        },
        // Goes through `find` so that an unknown id, or Google's, ends in `absent` and is not
        // deleted.
        delete: ({ path }) => void providers.delete(find(path.provider).id),
      },
    },
  }
}
