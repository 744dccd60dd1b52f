import type { ItemRequest, RequestAccess, RequestAccessRule, RequestKind, RequestQuota } from './records.ts'

/** What a profile may request, and on what terms. */

export const accessRuleFor = (access: RequestAccess, kind: RequestKind): RequestAccessRule =>
  ({ film: access.films, series: access.series, album: access.music })[kind]

export const canRequest = (access: RequestAccess | undefined, kind: RequestKind): access is RequestAccess =>
  access !== undefined && accessRuleFor(access, kind).mode !== 'none' && access.available[kind] === true

/** Whether anything fetches films or series; nothing while that is not known. */
export const hasRequestService = (access: RequestAccess | undefined): boolean | undefined =>
  access && (access.available.film || access.available.series)

/** Albums have no 4K version. */
export const canRequestUhd = (access: RequestAccess | undefined, kind: RequestKind): boolean =>
  kind !== 'album' && canRequest(access, kind) && access.uhd.mode !== 'none' && access.uhd_available?.[kind] === true

const rulesFor = (access: RequestAccess, kind: RequestKind, uhd: boolean) => [
  accessRuleFor(access, kind),
  ...(uhd ? [access.uhd] : []),
]

export const approvalMode = (access: RequestAccess, kind: RequestKind, uhd: boolean): 'approval' | 'auto' =>
  rulesFor(access, kind, uhd).some(({ mode }) => mode === 'approval') ? 'approval' : 'auto'

const left = ({ limit, used }: RequestQuota) => limit - used

/** Requests left this month; nothing where there is no limit. The tightest one counts. */
export function quotaLeft(access: RequestAccess, kind: RequestKind, uhd: boolean): number | undefined {
  const quotas = rulesFor(access, kind, uhd).flatMap(({ quota }) => quota ?? [])
  return quotas.length > 0 ? Math.max(0, Math.min(...quotas.map(left))) : undefined
}

/** Of the seasons that the library lacks, those nobody waits for. */
export const requestableSeasons = (
  missing: readonly number[] = [],
  requests: Record<string, ItemRequest> = {},
): number[] =>
  missing.filter((season) => {
    const status = requests[season]?.status
    return status === undefined || status === 'declined' || status === 'failed'
  })
