import type { Collection, LibraryItem } from '#library/records.ts'
import { type Library, mayOpen, type Person } from './library.ts'
import { type Entry, picture, slug } from './titles/entries.ts'
import { table } from './titles/tables.ts'

const among = (values: string[], people: { name: string }[] = []) => people.some(({ name }) => values.includes(name))

/** What a collection may go by. */
const rules: Record<string, (entry: Entry, values: string[]) => boolean> = {
  title: ({ item }, values) => values.some((value) => item.name.startsWith(value)),
  scene: ({ scene }, values) => values.includes(scene),
  years: ({ item: { year = 0 } }, [from, to]) => year >= Number(from) && year <= Number(to),
  director: (entry, values) => among(values, entry.extra().directors),
  cast: (entry, values) => among(values, entry.extra().cast),
  genre: ({ genres }, values) => values.every((value) => genres.includes(value)),
  age: ({ age }, [value]) => age === Number(value),
  language: ({ language }, [value]) => language === value,
  longer: ({ item: { runtime_s = 0 } }, [minutes]) => runtime_s > Number(minutes) * 60,
  shorter: ({ item: { runtime_s } }, [minutes]) => runtime_s !== undefined && runtime_s < Number(minutes) * 60,
  better: ({ score }, [value]) => score >= Number(value),
  worse: ({ score }, [value]) => score <= Number(value),
  uhd: ({ item }) => item.uhd === true,
}

export type Collections = ReturnType<typeof createCollections>

export function createCollections(library: Library) {
  const all = table<'name' | 'by' | 'values' | 'overview'>('collections').map(({ name, by, values, overview }) => {
    const rule = rules[by]
    if (!rule) throw new Error(`${name}: no rule ${by}`)
    const list = values.split(';')
    const id = `collection-${slug(name) || 'x'}`
    const titles = () => library.list(id, () => library.listTitles().filter((entry) => rule(entry, list)))
    return { id, name, overview, titles }
  })
  /** A collection shows the picture of one of its titles. */
  const pictureOf = (titles: Entry[]) => titles.find(({ item }) => item.backdrop)

  return {
    list: (person: Person): LibraryItem[] =>
      all.map(({ id, name, titles }) => {
        const sample = pictureOf(titles())
        return {
          id,
          kind: 'collection',
          name,
          child_count: titles().filter((entry) => mayOpen(person, entry)).length,
          ...(sample && { image: picture(`${id}.collection`, `${sample.art}.poster`) }),
        }
      }),

    open(person: Person, id: string): Collection | undefined {
      const found = all.find((collection) => collection.id === id)
      if (!found) return
      const { name, overview, titles } = found
      const backdrop = pictureOf(titles())?.item.backdrop
      return {
        name,
        overview,
        ...(backdrop && { backdrop }),
        items: titles()
          .filter((entry) => mayOpen(person, entry))
          .map((entry) => library.view(person, entry)),
      }
    },

    /** What its picture is made from. */
    design(id: string) {
      const found = all.find((collection) => collection.id === id)
      const sample = found && pictureOf(found.titles())
      return sample && { seed: sample.art, title: found.name, scene: sample.scene }
    },
  }
}
