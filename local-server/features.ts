import type { AccountsExchanges } from '../src/accounts/exchanges.ts'
import type { DiscoverExchanges, RequestsExchanges } from '../src/discover/exchanges.ts'
import type { HomeExchanges, LibraryExchanges, SearchExchanges } from '../src/library/exchanges.ts'
import type { NotificationsExchanges } from '../src/notifications/exchanges.ts'
import type { PlaybackExchanges } from '../src/playback/exchanges.ts'
import type { MusicExchanges } from '../src/playback/music/exchanges.ts'
import type { SocialExchanges } from '../src/social/exchanges.ts'
import { accountsFeature } from './accounts/index.ts'
import { createCatalogue } from './discover/catalogue.ts'
import { discoverFeature } from './discover/index.ts'
import { createRequests } from './discover/requests.ts'
import type { AnyHandlers, Feature, Handlers } from './handlers.ts'
import type { Household } from './household.ts'
import type { UpkeepExchanges } from './library/cleanup.ts'
import { libraryFeature } from './library/index.ts'
import { createLibrary } from './library/library.ts'
import { notificationsFeature } from './notifications/index.ts'
import { playbackFeature } from './playback/index.ts'
import { createFriends } from './social/friends.ts'
import { socialFeature } from './social/index.ts'

/** Everything the client may ask: each feature adds its exchanges here and its handlers below. */
type Exchanges = AccountsExchanges &
  LibraryExchanges &
  HomeExchanges &
  SearchExchanges &
  UpkeepExchanges &
  DiscoverExchanges &
  RequestsExchanges &
  SocialExchanges &
  NotificationsExchanges &
  PlaybackExchanges &
  MusicExchanges

export function createFeatures(household: Household) {
  const accounts = accountsFeature(household)
  const titles = createLibrary(household)
  const requests = createRequests(household, titles)
  const catalogue = createCatalogue(titles, requests)
  const friends = createFriends(household, titles)
  const library = libraryFeature(household, titles, { requests, catalogue, friends })
  const discover = discoverFeature(titles, catalogue, requests)
  const social = socialFeature(household, titles, friends)
  const notifications = notificationsFeature(household)
  const playback = playbackFeature(household, titles)
  const handlers: Handlers<Exchanges> = {
    ...accounts.handlers,
    ...library.handlers,
    ...discover.handlers,
    ...social.handlers,
    ...notifications.handlers,
    ...playback.handlers,
  }
  const features: Pick<Feature<Exchanges>, 'open' | 'media'>[] = [accounts, notifications, playback]
  return {
    handlers: handlers as AnyHandlers,
    open: new Set<string>(features.flatMap(({ open = [] }) => open)),
    media: features.flatMap(({ media = [] }) => media),
    invitations: accounts.invitations,
    /** What tests may do besides asking. */
    commands: { ...accounts.control, ...library.control, ...discover.control, ...playback.control },
  }
}
