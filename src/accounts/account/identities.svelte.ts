import { hasCode } from '#core/api/client.ts'
import { isWebAddress } from '#core/plain/web-address.ts'
import { shellKind } from '#core/platform/native-shell.ts'
import { Reading } from '#core/ui/reading.svelte.ts'
import { authApi } from '../api/auth.ts'
import { withStepUp } from '../protection/with-step-up.ts'
import type { LinkedIdentity } from '../records.ts'
import { orderProviders } from '../signin/providers.ts'
import { PanelState } from './panel.svelte.ts'

async function readAccounts() {
  const auth = authApi()
  const [{ items: linked }, { items: providers }] = await Promise.all([auth.identities(), auth.providers()])
  // Native shells cannot come back from a provider's pages with a link.
  const free = shellKind ? [] : providers.filter(({ id }) => !linked.some(({ provider }) => provider === id))
  return { linked, linkable: orderProviders(free) }
}

/** The accounts of other providers that sign this one in. */
export class Identities extends PanelState {
  accounts = new Reading(readAccounts)

  /** `returnTo` is where the provider's pages lead back to. */
  link = (provider: string, returnTo: string) =>
    this.change(async () => {
      const start = () => authApi().startLink(provider, returnTo)
      const { authorize_url } = await withStepUp(start, (error) => hasCode(error, 'reauth_required'))
      if (!isWebAddress(authorize_url, document.baseURI)) throw new TypeError(`no sign-in page: ${authorize_url}`)
      location.assign(authorize_url)
      // Busy while the page leaves; browsers may bring it back as it was.
      await new Promise((resolve) => addEventListener('pageshow', resolve, { once: true }))
      return undefined
    })

  async unlink({ provider, display_name: name }: LinkedIdentity): Promise<void> {
    if (this.busy) return
    await this.change(async () => {
      await authApi().unlink(provider)
      return { key: 'auth.identities.unlinked', params: { name } }
    })
    await this.accounts.load()
  }
}
