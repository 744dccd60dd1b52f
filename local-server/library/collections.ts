/*
 * Answers what one person sees of the sample collections. Membership is a test run over the
 * library's titles rather than a stored list of ids, so a title that arrives or goes changes a
 * collection as soon as the library drops its kept lists. `list` and `open` filter the members by
 * `mayOpen`, while the picture comes from the whole collection and is the same for everybody.
 */
import type { Collection, LibraryItem } from '#library/records.ts'
import { type Library, mayOpen, type Person } from './library.ts'
import { sampleCollections } from './titles/collections.ts'
import { type Entry, picture } from './titles/entries.ts'

export type Collections = ReturnType<typeof createCollections>

export function createCollections(library: Library) {
  const all = sampleCollections.map(({ holds, ...collection }) => ({
    ...collection,
    // The bare collection id is the key among the library's kept lists, so it must differ from the
    // names used there, such as `titles`.
    titles: () => library.list(collection.id, () => library.listTitles().filter(holds)),
  }))
  /** A collection shows the picture of one of its titles. */
  const pictureOf = (titles: Entry[]) => titles.find(({ item }) => item.backdrop)

  return {
    /** Those in which somebody may open anything. */
    list: (person: Person): LibraryItem[] =>
      all.flatMap(({ id, name, titles }) => {
        const open = titles().filter((entry) => mayOpen(person, entry))
        // An admin still gets a collection that is empty, with a `child_count` of 0.
        if (open.length === 0 && person.account.role !== 'admin') return []
        const sample = pictureOf(titles())
        return {
          id,
          kind: 'collection',
          name,
          child_count: open.length,
          ...(sample && { image: picture(`${id}.collection`, `${sample.art}.poster`) }),
        }
      }),

    open(person: Person, id: string): Collection | undefined {
      const found = all.find((collection) => collection.id === id)
      if (!found) return
      const { name, overview, titles } = found
      const open = titles().filter((entry) => mayOpen(person, entry))
      if (open.length === 0 && person.account.role !== 'admin') return
      const backdrop = pictureOf(titles())?.item.backdrop
      return { name, overview, ...(backdrop && { backdrop }), items: open.map((entry) => library.view(person, entry)) }
    },

    /** What its picture is made from. */
    design(id: string) {
      const found = all.find((collection) => collection.id === id)
      const sample = found && pictureOf(found.titles())
      return sample && { seed: sample.art, title: found.name, scene: sample.scene }
    },
  }
}
