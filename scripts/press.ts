import { parseArgs } from 'node:util'
import { places } from './places/index.ts'
import { pressEverything } from './pressing.ts'
import { buildApart, DEVICES } from './visit.ts'

const { values } = parseArgs({
  options: {
    /** Lists and names of the table of places; all when absent, but for the lite front end. */
    feature: { type: 'string', multiple: true },
    place: { type: 'string', multiple: true },
    device: { type: 'string', default: 'desktop' },
    /** A build that is there already. */
    dist: { type: 'string' },
    /** Places that are walked at once. */
    workers: { type: 'string', default: '3' },
  },
})

const device = values.device as keyof typeof DEVICES
if (!(device in DEVICES)) throw new Error(`There is no device "${device}".`)
const features = values.feature ?? Object.keys(places).filter((name) => name !== 'lite')

const built = values.dist ? { dist: values.dist, remove() {} } : await buildApart()
let found = 0
const report = (place: string, button: string, what: string) => {
  found++
  console.log(`${place}: “${button}” ${what}`)
}
try {
  for (const feature of features) {
    const wanted = (places[feature] ?? []).filter(({ name }) => !values.place || values.place.includes(name))
    const walked = (place: string) => console.log(`— ${place}`)
    await pressEverything(wanted, { dist: built.dist, device, workers: Number(values.workers), report, walked })
  }
} finally {
  await built.remove()
}
console.log(found === 0 ? 'Nothing found.' : `${found} found.`)
process.exitCode = found === 0 ? 0 : 1
