/*
 * Checks the forms before they are sent and sorts the server's complaints to the fields they
 * concern. Both end as Problems, where an empty record means that nothing is wrong. A SlotOf turns
 * a path from the server into the key of a field, and inSlots applies it to a whole record.
 */
import type { Message } from '#core/api/errors.ts'
import { emailPattern } from '#core/plain/email-pattern.ts'
import type { ServiceId } from '../services/records.ts'
import type { AdminDraft, LibraryFolder, ServiceDraft } from './draft.ts'
import { storageKinds } from './tables.ts'

/** What is wrong with a form, by the slot of each field. */
export type Problems = Record<string, Message>

/** The slot of a field that the server names by its path in the body; nothing when the form has none for it. */
export type SlotOf = (path: string) => string | undefined

export const SHORTEST_PASSWORD = 8

export const validateEmail = (slot: string, email: string): Problems =>
  emailPattern.test(email.trim()) ? {} : { [slot]: { key: 'setup.admin.emailInvalid' } }

export function validateAdmin({ displayName, email, password, confirm }: AdminDraft): Problems {
  const problems = validateEmail('/email', email)
  if (!displayName.trim()) problems['/display_name'] = { key: 'setup.admin.nameRequired' }
  if (password.length < SHORTEST_PASSWORD) {
    problems['/password'] = { key: 'setup.admin.passwordShort', params: { min: SHORTEST_PASSWORD } }
  }
  // An empty repetition is a problem even when the password is empty too and the two are equal.
  if (!confirm || confirm !== password) problems['/confirm'] = { key: 'setup.admin.passwordMismatch' }
  return problems
}

export const validateService = ({ mode, url }: ServiceDraft): Problems =>
  mode === 'existing' && !url.trim() ? { '/url': { key: 'setup.services.urlRequired' } } : {}

export const isFine = (problems: Problems): boolean => Object.keys(problems).length === 0

export function inSlots(problems: Problems, slotOf: SlotOf): Problems {
  const moved = Object.entries(problems).map(([path, message]) => [slotOf(path), message] as const)
  // A complaint without a slot is dropped here, so a caller that wants to show it must keep the
  // original record.
  return Object.fromEntries(moved.filter(([slot]) => slot !== undefined))
}

/** The entry that a path such as `/items/2/path` is about. */
function entryAt<T>(path: string, list: string, entries: readonly T[]): T | undefined {
  const [, name, place] = path.split('/')
  // '/items/2/path' splits into '', 'items', '2' and 'path', which picks entries[2]. An empty
  // place is turned away first, because Number('') is 0 and would pick the first entry.
  return name === list && place ? entries[Number(place)] : undefined
}

const among =
  (...paths: string[]): SlotOf =>
  (path) =>
    paths.includes(path) ? path : undefined

export const adminSlots = among('/display_name', '/email', '/password')
export const hardwareSlots = among('/device')
export const emailSlots = among('/api_key', '/host', '/port', '/username', '/password', '/from', '/to')
export const googleSlots = among('/client_id', '/client_secret')
export const tmdbSlots = among('/api_key')

const connectionSlots = among('/url', '/username', '/password', '/api_key')

/**
 * The prefix keeps equal fields of different services apart: '/url' of requests becomes
 * 'requests:/url'.
 */
export const serviceSlots =
  (service: ServiceId): SlotOf =>
  (path) =>
    connectionSlots(path) && `${service}:${path}`

/**
 * Needs the folders in the order in which they were sent, since the server counts in that list and
 * not in the rows on the screen.
 */
export const folderSlots =
  (sent: LibraryFolder[]): SlotOf =>
  (path) => {
    const folder = entryAt(path, 'items', sent)
    return folder && `folder:${folder.id}`
  }

export const storageSlots: SlotOf = (path) => {
  const kind = entryAt(path, 'locations', storageKinds)
  return kind && `storage:${kind}`
}
