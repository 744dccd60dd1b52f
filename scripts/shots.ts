/*
 * Takes a picture of each chosen place for each pair of device and locale, and prints the file's
 * path with the errors and faults found there. The choices are checked before the build starts, so
 * a misspelt name costs no time. Each feature and pair gets a server of its own, shared by the
 * places of that feature, which are visited in the order of the table.
 */
import { parseArgs } from 'node:util'
import { places } from './places/index.ts'
import { faultsOf } from './places/inspect.ts'
import { tour } from './places/place.ts'
import { buildApart, DEVICES, LOCALES, openHouse } from './visit.ts'

const { values } = parseArgs({
  options: {
    /** Lists and names of the table of places, such as `library` and `home`; all when absent. */
    feature: { type: 'string', multiple: true },
    place: { type: 'string', multiple: true },
    device: { type: 'string', multiple: true },
    locale: { type: 'string', multiple: true },
    /** The whole page, not only what fits the screen. */
    full: { type: 'boolean', default: false },
    /** A build that is there already. */
    dist: { type: 'string' },
    out: { type: 'string', default: 'shots' },
  },
})

const chosen = <Key extends string>(all: Key[], wanted: string[] | undefined, what: string): Key[] => {
  for (const name of wanted ?? []) if (!all.includes(name as Key)) throw new Error(`There is no ${what} "${name}".`)
  // Keeps the order of the table, not that of the request: from a, b and c, asking for c and a
  // gives a and c.
  return wanted ? all.filter((name) => wanted.includes(name)) : all
}

const devices = chosen(Object.keys(DEVICES) as (keyof typeof DEVICES)[], values.device, 'device')
const locales = chosen(Object.keys(LOCALES) as (keyof typeof LOCALES)[], values.locale, 'locale')
const features = chosen(Object.keys(places), values.feature, 'feature')
/**
 * Only the chosen features are searched, so a place of another one is refused. A name that stands
 * in two of them is taken from both.
 */
const names = chosen(
  features.flatMap((feature) => places[feature] ?? []).map(({ name }) => name),
  values.place,
  'place',
)

/**
 * A build that was passed in gets an empty `remove`, so the clean-up at the end leaves it in
 * place.
 */
const built = values.dist ? { dist: values.dist, remove() {} } : await buildApart()
try {
  for (const feature of features) {
    const wanted = (places[feature] ?? []).filter(({ name }) => names.includes(name))
    if (wanted.length === 0) continue
    for (const visitor of devices.flatMap((device) => locales.map((locale) => ({ device, locale })))) {
      const house = await openHouse({ dist: built.dist })
      try {
        const { goTo } = tour(house, { ...visitor, unhurried: true })
        for (const place of wanted) {
          const file = `${values.out}/${feature}/${place.name}-${visitor.device}-${visitor.locale}.png`
          const { page, errors } = await goTo(place)
          await page.screenshot({ path: file, fullPage: values.full, timeout: 60_000, scale: 'css' })
          console.log([file, ...errors, ...(await faultsOf(page))].join('\n  '))
        }
      } finally {
        await house.close()
      }
    }
  }
} finally {
  await built.remove()
}
