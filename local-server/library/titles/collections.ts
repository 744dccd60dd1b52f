/*
 * Turns the rows of the `collections` table into collections whose `holds` function tests one
 * entry at a time. A row names its rule and gives the values as one text, split at semicolons; an
 * unknown rule throws while the module loads.
 */
import { type Entry, slug } from './entries.ts'
import { table } from './tables.ts'

const among = (values: string[], people: { name: string }[] = []) => people.some(({ name }) => values.includes(name))

/** What a collection may go by. */
const rules: Record<string, (entry: Entry, values: string[]) => boolean> = {
  title: ({ item }, values) => values.some((value) => item.name.startsWith(value)),
  scene: ({ scene }, values) => values.includes(scene),
  // Both ends count, and an entry without a year is treated as year 0.
  years: ({ item: { year = 0 } }, [from, to]) => year >= Number(from) && year <= Number(to),
  director: (entry, values) => among(values, entry.extra().directors),
  cast: (entry, values) => among(values, entry.extra().cast),
  // An entry needs every genre named here, whereas one match is enough for title, scene, director
  // and cast.
  genre: ({ genres }, values) => values.every((value) => genres.includes(value)),
  age: ({ age }, [value]) => age === Number(value),
  language: ({ language }, [value]) => language === value,
  // With `90` the runtime must exceed 5400 seconds; an unknown runtime counts as 0 here and is
  // ruled out explicitly in `shorter`, so it fits neither.
  longer: ({ item: { runtime_s = 0 } }, [minutes]) => runtime_s > Number(minutes) * 60,
  shorter: ({ item: { runtime_s } }, [minutes]) => runtime_s !== undefined && runtime_s < Number(minutes) * 60,
  better: ({ score }, [value]) => score >= Number(value),
  worse: ({ score }, [value]) => score <= Number(value),
  uhd: ({ item }) => item.uhd === true,
}

export const sampleCollections = table<'name' | 'by' | 'values' | 'overview'>('collections').map(
  ({ name, by, values, overview }) => {
    const rule = rules[by]
    if (!rule) throw new Error(`${name}: no rule ${by}`)
    const list = values.split(';')
    // The kind is tested first, so episodes and tracks never belong, whatever the rule says.
    const holds = (entry: Entry) => /^(film|series)$/.test(entry.item.kind) && rule(entry, list)
    return { id: `collection-${slug(name) || 'x'}`, name, overview, holds }
  },
)
