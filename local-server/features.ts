import type { AccountsExchanges } from '../src/accounts/exchanges.ts'
import { accountsFeature } from './accounts/index.ts'
import type { AnyHandlers, Feature, Handlers } from './handlers.ts'
import type { Household } from './household.ts'

/** Everything the client may ask: each feature adds its exchanges here and its handlers below. */
type Exchanges = AccountsExchanges

export function createFeatures(household: Household) {
  const accounts = accountsFeature(household)
  const handlers: Handlers<Exchanges> = { ...accounts.handlers }
  const features: Pick<Feature<Exchanges>, 'open' | 'media'>[] = [accounts]
  return {
    handlers: handlers as AnyHandlers,
    open: new Set<string>(features.flatMap(({ open = [] }) => open)),
    media: features.flatMap(({ media = [] }) => media),
    invitations: accounts.invitations,
    /** What tests may do besides asking. */
    commands: { ...accounts.control },
  }
}
