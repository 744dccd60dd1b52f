/*
 * Turns the state of the updates into the messages of a status line. Several fields may be set at
 * once and the first match decides: with `failed` and `checked` both set, only `checkFailed` is
 * shown.
 */
import type { Message } from '../../api/errors.ts'
import type { UpdateCandidate } from '../updater.ts'

interface UpdateState {
  checking: boolean
  checked: boolean
  failed: boolean
  available: UpdateCandidate | undefined
  undone: { version: string } | undefined
}

const text = (name: string, version?: string): Message => ({ key: `settings.shell.${name}`, params: { version } })

/** The sentences of the status line under "This app". */
export function updateStatus({ undone, checking, available, failed, checked }: UpdateState): Message[] {
  if (undone) return [text('undone', undone.version)]
  if (checking) return [text('checking')]
  // An update that is not installed in place adds a second message.
  if (available) return [text('available', available.version), ...(available.inPlace ? [] : [text('downloadHint')])]
  if (failed) return [text('checkFailed')]
  return checked ? [text('upToDate')] : []
}
