/*
 * Turns a share, or one of its fields, into message keys with parameters; the wording is left to
 * whoever looks the keys up.
 */
import type { Share } from '#accounts/records.ts'
import type { Message } from '#core/api/errors.ts'

/** What is open, in a few words. */
export function shareChips(share: Share | undefined): Message[] {
  const counted = (place: 'libraries' | 'collections' | 'folders') => {
    // An undefined share and an empty list both give a falsy n, so neither leaves a "0 folders"
    // chip.
    const n = share?.[place].length
    return n ? [{ key: `sharing.chip.${place}`, params: { n } }] : []
  }
  // With all_libraries set, the listed libraries are not counted.
  const libraries = share?.all_libraries ? [{ key: 'sharing.chip.all' }] : counted('libraries')
  const chips = [...libraries, ...counted('collections'), ...counted('folders')]
  return chips.length > 0 ? chips : [{ key: 'sharing.chip.none' }]
}

export const downloadChip = ({ may_download }: Share): Message => ({
  key: may_download ? 'sharing.chip.download' : 'sharing.chip.nodownload',
})

/**
 * The type test keeps a cap of 0 a limit; a truthiness test would word it as no cap.
 */
export const capChip = (cap: Share['rating_cap']): Message =>
  typeof cap === 'number' ? { key: 'sharing.chip.cap', params: { cap } } : { key: 'sharing.chip.nocap' }
