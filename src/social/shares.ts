import type { RequestRule, Share } from '#accounts/records.ts'

/** What an account may open. A share is replaced, never changed in place. */

const off = (): RequestRule => ({ allowed: false, approval: 'manual' })

export const withoutRequests = (share: Omit<Share, 'requests'>): Share => ({
  ...share,
  requests: { films: off(), series: off(), uhd: off(), music: off(), manage: false },
})

/** Stands in for the share of a member who has none. */
export const nothingShare: Share = withoutRequests({
  all_libraries: false,
  libraries: [],
  collections: [],
  folders: [],
  may_download: false,
})

export const everythingShare: Share = withoutRequests({ ...nothingShare, all_libraries: true, may_download: true })

/** For a form that others save, too: all libraries or single ones is one choice, which is not to be merged in halves. */
export type ShareForm = Omit<Share, 'all_libraries' | 'libraries'> & { opened: 'all' | string[] }

export const shareForm = ({ all_libraries, libraries, ...rest }: Share): ShareForm => ({
  ...rest,
  opened: all_libraries ? 'all' : libraries,
})

export const shareOf = ({ opened, ...rest }: ShareForm): Share => ({
  ...rest,
  all_libraries: opened === 'all',
  libraries: opened === 'all' ? [] : opened,
})

export const mayDownloadFile = (share: Share): boolean => share.may_download_file ?? share.may_download

export type Places = Pick<Share, 'libraries' | 'collections' | 'folders'> & { all: boolean }

export const withAccess = (share: Share, { all, libraries, collections, folders }: Places): Share => ({
  ...share,
  all_libraries: all,
  libraries: all ? [] : [...libraries],
  collections: [...collections],
  folders: [...folders],
})

/** 0 is a limit too; without one the field is left out. */
export const withCap = ({ rating_cap: _, ...share }: Share, cap: number | undefined): Share =>
  cap === undefined ? share : { ...share, rating_cap: cap }

export const toggleId = (list: readonly string[], value: string): string[] =>
  list.includes(value) ? list.filter((each) => each !== value) : [...list, value]
