/*
 * Validates a share that was sent and compares two shares with each other. `readShare` throws on a
 * malformed one and otherwise answers a deep copy, so later changes to the request body cannot
 * reach what is stored. `exceeds` expects two complete shares and is true as soon as one point
 * goes beyond the giver's.
 */
import type { Share } from '#accounts/records.ts'
import { mayDownloadFile } from '#social/shares.ts'
import { invalid } from '../../handlers.ts'

const KINDS = ['films', 'series', 'uhd', 'music'] as const

/** The share of a request, as it is stored. */
export function readShare(sent: Share | undefined, field = ''): Share {
  if (!sent || ![sent.libraries, sent.collections, sent.folders].every(Array.isArray)) {
    throw invalid({ [field]: 'invalid' })
  }
  if (!KINDS.every((kind) => sent.requests?.[kind])) throw invalid({ [`${field}/requests`]: 'invalid' })
  // A missing cap counts as 0 for this check only. The copy keeps it missing, and `exceeds` reads
  // that as no limit.
  if (![0, 6, 12, 16].includes(sent.rating_cap ?? 0)) throw invalid({ [`${field}/rating_cap`]: 'invalid' })
  return structuredClone(sent)
}

const within = (given: string[], own: string[]) => given.every((id) => own.includes(id))

/** Whether a share gives anything that its giver does not have. */
export function exceeds(given: Share, own: Share): boolean {
  const places =
    own.all_libraries ||
    (!given.all_libraries &&
      within(given.libraries, own.libraries) &&
      within(given.collections, own.collections) &&
      within(given.folders, own.folders))
  const requests = KINDS.every((kind) => {
    const [wanted, mine] = [given.requests[kind], own.requests[kind]]
    // No quota means unlimited: asking for none against a quota of 5 compares Infinity with 5 and
    // does not fit.
    const quotaFits = (wanted.quota_per_month ?? Infinity) <= (mine.quota_per_month ?? Infinity)
    return !wanted.allowed || (mine.allowed && quotaFits && (wanted.approval === 'manual' || mine.approval === 'auto'))
  })
  return (
    !places ||
    !requests ||
    (given.requests.manage && !own.requests.manage) ||
    (given.may_download && !own.may_download) ||
    (mayDownloadFile(given) && !mayDownloadFile(own)) ||
    (given.rating_cap ?? Infinity) > (own.rating_cap ?? Infinity)
  )
}
