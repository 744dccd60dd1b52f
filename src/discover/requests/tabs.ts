/*
 * Says what each tab of requests asks the server for, and applies the same condition to single
 * requests that arrive later. The two have to agree, or a row would come or go with the next
 * reading.
 */
import type { MediaRequest, RequestState } from '../records.ts'

export type ListTab = 'mine' | 'approvals' | 'failed' | 'all'
export type RequestTab = ListTab | 'members'

export const requestTabQueries: Record<ListTab, { scope: 'mine' | 'all'; state?: RequestState }> = {
  mine: { scope: 'mine' },
  approvals: { scope: 'all', state: 'requested' },
  failed: { scope: 'all', state: 'failed' },
  all: { scope: 'all' },
}

export const requestEmptyTexts = (tab: ListTab) => ({
  title: `requests.empty.${tab}.title`,
  hint: `requests.empty.${tab}.hint`,
})

export const offeredTabs = ({ manage, admin }: { manage: boolean; admin: boolean }): RequestTab[] => [
  'mine',
  ...(manage ? (['approvals', 'failed', 'all'] as const) : []),
  ...(admin ? (['members'] as const) : []),
]

export function belongsToTab(tab: ListTab, request: MediaRequest, profileId: string | undefined): boolean {
  // Without a profile nothing matches, not even a request that has no profile either.
  if (tab === 'mine') return profileId !== undefined && request.requester.profile_id === profileId
  // `all` has no state, so the request's own is compared with itself and fits; an approved one
  // fails `approvals`, which wants `requested`.
  const { state = request.state } = requestTabQueries[tab]
  return request.state === state
}

/** In its place when it is listed, else first. */
export const upsertRequest = (list: MediaRequest[], request: MediaRequest): MediaRequest[] =>
  list.some(({ id }) => id === request.id)
    ? list.map((each) => (each.id === request.id ? request : each))
    : [request, ...list]
