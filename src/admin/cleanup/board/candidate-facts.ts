/*
 * Words what is known about a cleanup candidate as one translated line. Watchers and the last
 * watching are given for each title; the other facts are handed to `factsLine` as a falsy value
 * when they do not apply.
 */
import { translate } from '#core/i18n/i18n.svelte.ts'
import { factsLine } from '#core/plain/facts-line.ts'
import { formatters } from '#core/ui/formatters.ts'
import type { CleanupCandidate } from '../records.ts'

function lastWatched({ last_watched_at, last_watched_by: name }: CleanupCandidate): string {
  // Without a date the name is not looked at, even if there is one.
  if (!last_watched_at) return translate('admin.cleanup.neverWatched')
  const when = translate('admin.cleanup.lastWatched', { when: formatters().relative(Date.parse(last_watched_at)) })
  return name ? `${when} ${translate('admin.cleanup.by', { name })}` : when
}

export function candidateFacts(candidate: CleanupCandidate): string {
  // The rating is tested by its type, so a rating of 0 is still told; a single version is not
  // worth a mention.
  const { watchers, versions, rating, added_at, delete_at } = candidate
  const { number, date } = formatters()
  return factsLine(
    translate('admin.cleanup.watchers', { ...watchers, progress: watchers.in_progress }),
    lastWatched(candidate),
    versions > 1 && translate('admin.cleanup.versions', { count: versions }),
    typeof rating === 'number' &&
      translate('admin.cleanup.rating', { rating: number(rating, { maximumFractionDigits: 1 }) }),
    added_at && translate('admin.cleanup.added', { date: date(Date.parse(added_at)) }),
    delete_at && translate('admin.cleanup.leaves', { date: date(Date.parse(delete_at)) }),
  )
}
