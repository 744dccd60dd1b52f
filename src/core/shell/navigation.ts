/*
 * Holds the entries of the side rail and the bottom bar as plain data. `entry` builds them, and
 * those that stand in both lists are one shared object, so a change to it shows in both. Nothing
 * is filtered here: flags such as `adminOnly` are only carried along.
 */
import {
  mdiAccountMultipleOutline,
  mdiApps,
  mdiBagSuitcaseOutline,
  mdiBookmarkMultipleOutline,
  mdiCogOutline,
  mdiCompassOutline,
  mdiFilmstrip,
  mdiHomeOutline,
  mdiMagnify,
  mdiMusicNoteOutline,
  mdiShareVariantOutline,
  mdiShieldCrownOutline,
  mdiTelevisionClassic,
  mdiViewGridOutline,
} from '@mdi/js'

export interface NavItem {
  id: string
  path: string
  labelKey: string
  icon: string
  /** Route sections that light the entry up; without them it follows its own path. */
  sections?: string[]
  adminOnly?: boolean
  inviteOnly?: boolean
  visible?: boolean
}

/**
 * Without `sections` an entry lights up for its own id alone, so `films` answers to `['films']`.
 */
const entry = (id: string, path: string, labelKey: string, icon: string, sections = [id]): NavItem => ({
  id,
  path,
  labelKey,
  icon,
  sections,
})

const home = entry('home', '/home', 'nav.home', mdiHomeOutline)
const discover = entry('discover', '/discover', 'nav.discover', mdiCompassOutline)
const trip = entry('trip', '/trip', 'nav.trip', mdiBagSuitcaseOutline)
const friends = entry('friends', '/friends', 'nav.friends', mdiAccountMultipleOutline)

export const railItems: readonly NavItem[] = [
  entry('search', '/search', 'nav.search', mdiMagnify),
  home,
  discover,
  entry('films', '/library/films', 'nav.films', mdiFilmstrip),
  entry('series', '/library/series', 'nav.series', mdiTelevisionClassic),
  entry('music', '/library/music', 'nav.music', mdiMusicNoteOutline),
  trip,
  friends,
  entry('lists', '/lists', 'nav.lists', mdiBookmarkMultipleOutline),
  { ...entry('sharing', '/sharing', 'screen.sharing', mdiShareVariantOutline), inviteOnly: true },
  { ...entry('admin', '/admin', 'nav.admin', mdiShieldCrownOutline), adminOnly: true },
]

export const settingsItem = entry('settings', '/settings', 'nav.settings', mdiCogOutline)
/**
 * Built without `entry`, so it has no sections and follows its path.
 */
export const appsItem: NavItem = { id: 'apps', path: '/apps', labelKey: 'profiles.menu.apps', icon: mdiApps }

/**
 * One library entry stands for three of the rail: it leads to the films, but lights up for series
 * and music too.
 */
export const bottomItems: readonly NavItem[] = [
  home,
  discover,
  entry('library', '/library/films', 'nav.library', mdiViewGridOutline, ['films', 'series', 'music']),
  trip,
  friends,
]
