import type { ApiClient } from '#core/api/client.ts'
import type { AccountsExchanges } from '../exchanges.ts'

/** What every family of this folder is made over. */
export type AccountsClient = ApiClient<AccountsExchanges>
