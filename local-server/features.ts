import { accountsFeature } from './accounts/index.ts'
import { createCatalogue } from './discover/catalogue.ts'
import { discoverFeature } from './discover/index.ts'
import { createRequests } from './discover/requests.ts'
import { together } from './handlers.ts'
import type { Household } from './household.ts'
import { libraryFeature } from './library/index.ts'
import { createLibrary } from './library/library.ts'
import { notificationsFeature } from './notifications/index.ts'
import { playbackFeature } from './playback/index.ts'
import { createFriends } from './social/friends.ts'
import { socialFeature } from './social/index.ts'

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
  const features = [accounts, library, discover, social, notifications, playback] as const
  return { ...together(features), invitations: accounts.invitations }
}
