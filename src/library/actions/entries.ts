/*
 * Gives each menu action its icon and its words for the state a title is in. menuEntry looks the
 * action up in a table of small functions and calls the one it finds with the state; the functions
 * read nothing else and change nothing. Labels are message keys, not finished text. Which actions
 * appear at all is decided in actions.ts.
 */
import {
  mdiBookmark,
  mdiBookmarkOutline,
  mdiCast,
  mdiCheck,
  mdiCheckCircleOutline,
  mdiCloseCircleOutline,
  mdiDownload,
  mdiEyeOff,
  mdiFileDownloadOutline,
  mdiHeart,
  mdiHeartOutline,
  mdiInformationOutline,
  mdiLayersTripleOutline,
  mdiLinkVariant,
  mdiPlay,
  mdiPlaylistPlus,
  mdiReplay,
  mdiSendOutline,
  mdiShuffle,
  mdiTrashCanOutline,
  mdiUndo,
} from '@mdi/js'
import type { Message } from '#core/api/errors.ts'
import type { MenuSubject } from '#core/shell/menu-subject.ts'
import { type ItemAction, isResumable } from './actions.ts'
import { isWatched } from './watched.ts'

/** What the words of an entry depend on. */
export interface MenuState {
  subject: MenuSubject
  /**
   * For this and the next two, undefined gets the same words as false, so a mark that is not known
   * yet looks unset.
   */
  later: boolean | undefined
  favourite: boolean | undefined
  private: boolean | undefined
  optimizing: boolean
  /** How its download on this device is doing. */
  downloaded: Message | undefined
  /** Only seasons can be asked for. */
  partly: boolean
}

interface Entry {
  icon: string
  label: Message
}

const entry = (icon: string, key: string): Entry => ({ icon, label: { key } })

/**
 * A film left at 60 seconds says continue; at 0, or once watched, it says play. Albums and tracks
 * have their own word, whatever their position.
 */
const playEntry = (subject: MenuSubject) => {
  if (subject.kind === 'album' || subject.kind === 'track') return entry(mdiPlay, 'browse.menu.listen')
  return entry(mdiPlay, isResumable(subject) ? 'browse.menu.continue' : 'browse.menu.play')
}

/**
 * The Record type demands a function for every ItemAction, so a new row in libraryActions does not
 * compile until it has its look here.
 */
const looks: Record<ItemAction, (state: MenuState) => Entry> = {
  play: ({ subject }) => playEntry(subject),
  shuffle: () => entry(mdiShuffle, 'browse.menu.shuffle'),
  fromStart: () => entry(mdiReplay, 'browse.menu.fromStart'),
  // The message about the download is shown as it is given, in place of a fixed key.
  download: ({ downloaded }) =>
    downloaded ? { icon: mdiCheck, label: downloaded } : entry(mdiDownload, 'browse.menu.download'),
  downloadFile: () => entry(mdiFileDownloadOutline, 'browse.menu.downloadFile'),
  // Names what choosing it will do, unlike later and favourite, which show how things stand.
  watched: ({ subject }) =>
    isWatched(subject)
      ? entry(mdiUndo, 'browse.menu.markUnwatched')
      : entry(mdiCheckCircleOutline, 'browse.menu.markWatched'),
  later: ({ later }) =>
    later ? entry(mdiBookmark, 'browse.menu.laterOn') : entry(mdiBookmarkOutline, 'browse.watchlist.add'),
  favourite: ({ favourite }) =>
    favourite ? entry(mdiHeart, 'browse.menu.favouriteOn') : entry(mdiHeartOutline, 'browse.menu.favourite'),
  list: () => entry(mdiPlaylistPlus, 'browse.lists.add'),
  recommend: () => entry(mdiSendOutline, 'social.recommend.button'),
  share: () => entry(mdiLinkVariant, 'social.share.button'),
  device: () => entry(mdiCast, 'browse.menu.device'),
  // The state is not taken apart here because private is a reserved word in modules and cannot
  // name a variable.
  private: (state) => entry(mdiEyeOff, state.private ? 'social.private.on' : 'social.private.add'),
  removeContinue: () => entry(mdiCloseCircleOutline, 'browse.menu.removeContinue'),
  optimize: ({ optimizing }) =>
    entry(mdiLayersTripleOutline, optimizing ? 'browse.menu.optimizeOn' : 'browse.menu.optimize'),
  delete: () => entry(mdiTrashCanOutline, 'browse.menu.delete'),
  open: () => entry(mdiInformationOutline, 'discover.menu.open'),
  request: ({ partly }) => entry(mdiDownload, partly ? 'discover.requestMissing' : 'discover.request'),
}

export const menuEntry = (action: ItemAction, state: MenuState): Entry => looks[action](state)
