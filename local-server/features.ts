/*
 * Builds the features around one household and joins them into the handlers, open paths, media and
 * commands of a single server. State that several features need, such as titles, requests,
 * friends, lists and links, is created once and handed to each of them, so they work on the same
 * objects. The constants stand in the order of these dependencies: whatever is passed on must have
 * been created further up.
 */
import { accountsFeature } from './accounts/index.ts'
import { cleanupFeature } from './admin/cleanup/index.ts'
import { exclusionsFeature } from './admin/exclusions.ts'
import { adminFeatures } from './admin/index.ts'
import { integrationsFeature } from './admin/integrations/index.ts'
import { createIntegrations } from './admin/integrations/state.ts'
import { setupFeature } from './admin/setup/index.ts'
import { versionsFeature } from './admin/versions/index.ts'
import { createCatalogue } from './discover/catalogue.ts'
import { discoverFeature } from './discover/index.ts'
import { createRequests } from './discover/requests.ts'
import { together } from './handlers.ts'
import type { Household } from './household.ts'
import { libraryFeature } from './library/index.ts'
import { createLibrary } from './library/library.ts'
import { notificationsFeature } from './notifications/index.ts'
import { offlineFeature } from './offline/index.ts'
import { filesFeature } from './offline/saving/index.ts'
import { playbackFeature } from './playback/index.ts'
import { createFriends } from './social/friends.ts'
import { guestsFeature } from './social/guests/index.ts'
import { seedLinks } from './social/guests/seed.ts'
import { socialFeature } from './social/index.ts'
import { createLinks } from './social/links.ts'
import { createLists } from './social/lists.ts'
import { sharingFeature } from './social/sharing/index.ts'

export function createFeatures(household: Household) {
  const accounts = accountsFeature(household)
  const connections = createIntegrations(household, accounts.providers)
  const titles = createLibrary(household)
  const requests = createRequests(household, titles)
  const catalogue = createCatalogue(titles, requests)
  const friends = createFriends(household, titles)
  const cleanup = cleanupFeature(household, titles, { requests, services: connections.services })
  const library = libraryFeature(household, titles, { requests, catalogue, friends, cleanup })
  // Passed as a function, so that the source is looked up when discover asks and not fixed while
  // the server is put together.
  const discover = discoverFeature(titles, catalogue, requests, () => connections.catalogueSource() !== 'none')
  const lists = createLists(titles)
  const links = createLinks(household, titles, lists)
  const sharing = sharingFeature(household, accounts.invitations, requests)
  const social = socialFeature(household, titles, friends, lists, links)
  const notifications = notificationsFeature(household)
  const playback = playbackFeature(household, titles)
  // Takes a command from the notifications, which therefore have to exist first; versions depends
  // on playback in the same way.
  const integrations = integrationsFeature(household, connections, notifications.control.renewPushKey)
  const setup = setupFeature(household, connections, accounts.invitations)
  const versions = versionsFeature(household, titles, playback.control.openStreams)
  const exclusions = exclusionsFeature(titles)
  const admin = adminFeatures(household, titles, playback.playing, cleanup.jobs, links, accounts.providers)
  // Where two features answer the same method of one path, or name the same command, the later one
  // in this list wins.
  const features = [
    ...admin,
    cleanup,
    versions,
    exclusions,
    integrations,
    setup,
    accounts,
    library,
    discover,
    social,
    guestsFeature(household, titles, lists, links),
    sharing,
    notifications,
    playback,
    offlineFeature(household, titles),
    filesFeature(household, titles),
  ] as const
  return {
    ...together(features),
    invitations: accounts.invitations,
    // Runs when the caller asks for it, and works on the same `links` that the social, guest and
    // admin features were given.
    seedLinks: () => seedLinks(household, titles, links),
  }
}
