/*
 * Turns what an invitation shares into rows of an icon, a title key and a value message. The
 * caller translates titles and values; only the phrases for requests are translated here, because
 * they are joined into a single param.
 */
import { mdiAccountGroupOutline, mdiDownloadOutline, mdiInformationOutline, mdiPlus } from '@mdi/js'
import type { Message } from '#core/api/errors.ts'
import type { RequestRules, Share } from '../records.ts'

export interface InviteRow {
  icon: string
  title: string
  value: Message
}

/**
 * Each entry is both a key of the rules and the ending of a text key, and the order here is the
 * order in the sentence.
 */
const kinds = ['films', 'series', 'uhd', 'music'] as const

function requests(rules: RequestRules, translate: (key: string, params?: Record<string, unknown>) => string): Message {
  const allowed = kinds.filter((kind) => rules[kind].allowed)
  if (allowed.length === 0) return { key: 'auth.invite.requestsNone' }
  // With films on `auto` and music on another approval, this gives the automatic phrase for films
  // and the manual one for music, joined by a comma.
  const named = allowed.map((kind) =>
    translate(rules[kind].approval === 'auto' ? 'auth.invite.requestsAuto' : 'auth.invite.requestsManual', {
      kind: translate(`auth.invite.kind.${kind}`),
    }),
  )
  return { key: 'auth.invite.requestsSome', params: { kinds: named.join(', ') } }
}

/** What the invitation gives, in a few lines. */
export function inviteRows(
  share: Share,
  translate: (key: string, params?: Record<string, unknown>) => string,
): InviteRow[] {
  // Two libraries, one collection and one folder count as 4. The number is shown only when the
  // share does not open all libraries.
  const count = share.libraries.length + share.collections.length + share.folders.length
  const rows: InviteRow[] = [
    {
      icon: mdiAccountGroupOutline,
      title: 'auth.invite.opens',
      value: share.all_libraries
        ? { key: 'auth.invite.opensAll' }
        : { key: 'auth.invite.opensSome', params: { count } },
    },
    {
      icon: mdiDownloadOutline,
      title: 'auth.invite.download',
      value: { key: share.may_download ? 'auth.invite.downloadYes' : 'auth.invite.downloadNo' },
    },
    { icon: mdiPlus, title: 'auth.invite.requests', value: requests(share.requests, translate) },
  ]
  // Tested by type, so a cap of 0 still gets its row and a missing one gets none.
  if (typeof share.rating_cap === 'number') {
    const value = { key: 'auth.invite.capAge', params: { age: share.rating_cap } }
    rows.push({ icon: mdiInformationOutline, title: 'auth.invite.cap', value })
  }
  return rows
}
