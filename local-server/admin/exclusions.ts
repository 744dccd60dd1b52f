/*
 * Keeps the patterns that hide titles from the library and answers the admin route that reads and
 * replaces them. A put checks both lists, swaps them in together and calls refresh, which moves
 * titles between the library and the hidden list. The mount mappings are checked and stored but
 * have no part in the matching.
 */
import type { ExclusionsExchanges, LibraryExclusions } from '#admin/libraries/exchanges.ts'
import { type Feature, invalid } from '../handlers.ts'
import type { Library } from '../library/library.ts'
import type { Entry } from '../library/titles/entries.ts'
import { copyOf, folderOf, matchesGlob, titlesOf } from './files.ts'

const download_folders = ['/media/downloads/complete', '/media/downloads/incomplete']

const isList = (value: unknown): value is string[] =>
  Array.isArray(value) && value.every((line) => typeof line === 'string' && line.trim() !== '')

/** An absolute pattern begins at the root, any other at each folder on the way. */
function excludes(pattern: string, title: Entry): boolean {
  const path = `/media/${title.library}/${folderOf(title)}`
  return matchesGlob(pattern.startsWith('/') ? pattern : `**/${pattern}`, path)
}

/** Excluded titles are put aside, and come back as they were once no pattern matches them. */
export function exclusionsFeature(library: Library): Feature<ExclusionsExchanges> {
  let exclusions: LibraryExclusions = {
    patterns: ['@eaDir', '.recycle', '*.partial'],
    mount_mappings: ['/downloads=/media/downloads'],
  }
  let hidden: Entry[] = []

  function refresh(): void {
    const isExcluded = (title: Entry) => exclusions.patterns.some((pattern) => excludes(pattern, title))
    const going = titlesOf(library).filter(isExcluded)
    // This must come before hidden is reassigned: the next statement drops the titles that no
    // longer match, and they would be lost.
    library.put(...hidden.filter((title) => !isExcluded(title)))
    // The copies are made before the removal because copyOf looks up each title's parts in the
    // library.
    hidden = [...hidden.filter(isExcluded), ...going.map((title) => copyOf(library, title))]
    library.remove(...going)
  }

  return {
    handlers: {
      '/admin/library-exclusions': {
        get: () => ({ ...exclusions, download_folders }),
        put({ body: { patterns, mount_mappings } }) {
          if (!isList(patterns)) throw invalid({ '/patterns': 'invalid' })
          // Both sides of the sign need text: `/downloads=/media/downloads` passes, `/downloads=`
          // does not.
          if (!isList(mount_mappings) || !mount_mappings.every((line) => /^.+=.+$/.test(line))) {
            throw invalid({ '/mount_mappings': 'invalid' })
          }
          exclusions = { patterns, mount_mappings }
          refresh()
        },
      },
    },
  }
}
