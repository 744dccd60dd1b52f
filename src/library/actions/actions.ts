import type { ItemKind } from '#core/api/records.ts'
import type { MenuSubject } from '#core/shell/menu-subject.ts'

/** What the profile and the device allow. */
export interface ItemMenuContext {
  admin: boolean
  kids: boolean
  /** Offline downloads are possible now. */
  offline: boolean
  /** So is saving ordinary files. */
  fileDownload: boolean
  /** This kind of title may be requested. */
  request: boolean
}

export type LibraryAction = (typeof libraryActions)[number][0]
export type ItemAction = LibraryAction | 'open' | 'request'

interface Case extends ItemMenuContext {
  subject: MenuSubject
  continuing: boolean
}

/** Started and not finished. */
export const isResumable = ({ kind, watch }: MenuSubject): boolean =>
  (kind === 'film' || kind === 'episode') && (watch?.position_s ?? 0) > 0 && watch?.watched !== true

const resumable = ({ subject }: Case) => isResumable(subject)
const adult = ({ kids }: Case) => !kids
const admin = (given: Case) => given.admin

type Rule = readonly [action: string, kinds: readonly ItemKind[], when?: (given: Case) => boolean]

/** In the order of the menu: the action, the kinds that have it, and when. */
const libraryActions = [
  ['play', ['film', 'episode', 'series', 'album', 'track']],
  ['shuffle', ['album']],
  ['fromStart', ['film', 'episode'], resumable],
  ['download', ['film', 'episode', 'series', 'album'], ({ offline }) => offline],
  ['downloadFile', ['film', 'episode', 'season', 'album'], ({ fileDownload }) => fileDownload],
  ['watched', ['film', 'episode', 'series', 'season']],
  ['later', ['film', 'series']],
  ['favourite', ['film', 'series', 'album']],
  ['list', ['film', 'series', 'album']],
  ['recommend', ['film', 'series', 'album'], adult],
  ['share', ['film', 'series', 'album'], adult],
  ['device', ['film', 'episode', 'series']],
  ['private', ['film', 'series'], adult],
  ['removeContinue', ['film', 'episode'], (given) => given.continuing || resumable(given)],
  ['optimize', ['film', 'episode', 'series', 'season'], admin],
  ['delete', ['film', 'episode', 'series', 'season', 'album', 'track'], admin],
] as const satisfies readonly Rule[]

const kindsWithActions: readonly ItemKind[] = ['film', 'episode', 'series', 'album', 'season', 'track']

/** Kinds whose cards open the menu; seasons and tracks have it on their pages only. */
export const hasItemMenu = (kind: ItemKind): boolean => ['film', 'episode', 'series', 'album'].includes(kind)

export function itemActions(
  subject: MenuSubject,
  context: ItemMenuContext,
  { continuing = false }: { continuing?: boolean | undefined } = {},
): ItemAction[] {
  const { kind, catalogue } = subject
  if (!kindsWithActions.includes(kind)) return []
  if (catalogue) {
    const open: ItemAction[] = kind === 'album' ? [] : ['open']
    return context.request && !catalogue.request ? [...open, 'request'] : open
  }
  const given = { ...context, subject, continuing }
  return libraryActions
    .filter(([, kinds, when]: Rule) => kinds.includes(kind) && (!when || when(given)))
    .map(([action]) => action)
}
