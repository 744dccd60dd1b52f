import { parseArgs } from 'node:util'
import { places } from '../places/index.ts'
import { buildApart, type DEVICES, openHouse } from '../visit.ts'
import { dice, inTime, STRETCH, Walker } from './walker.ts'

/*
 * Walks at random through the built application, on a computer, a phone and a TV at once, while the server fails now and
 * then, and tells what must never happen. A seed repeats the decisions, not the moments at which answers arrive; so each
 * finding names the steps before it.
 */

const { values } = parseArgs({
  options: {
    steps: { type: 'string', default: '600' },
    seed: { type: 'string', default: `${Date.now() % 1e6}` },
    /** Lists of the table of places; all that one server can show when absent. */
    feature: { type: 'string', multiple: true },
    /** A build that is there already. */
    dist: { type: 'string' },
  },
})

const WALKERS = ['desktop', 'phone', 'tv'] satisfies (keyof typeof DEVICES)[]
/** After so many stretches the household is worn out, and a fresh one takes its place. */
const STRETCHES = 10

const steps = Number(values.steps)
const seed = Number(values.seed)
const features = values.feature ?? Object.keys(places).filter((name) => !['shells', 'lite', 'setup'].includes(name))

const found = new Map<string, number>()
const built = values.dist ? { dist: values.dist, remove() {} } : await buildApart()

console.log(`seed ${seed}`)
try {
  for (let round = 0, taken = 0; taken < steps; round++) {
    const house = await openHouse({ dist: built.dist })
    const walkers = WALKERS.map(
      (device, at) =>
        new Walker({
          house,
          device,
          features,
          random: dice((seed + 1) * 997 + round * WALKERS.length + at),
          report(what, trail, page) {
            const kind = what.replace(/\d+/g, '#').slice(0, 300)
            found.set(kind, (found.get(kind) ?? 0) + 1)
            if (found.get(kind) !== 1) return
            console.log(`\n● ${found.size} ${what}\n    ${trail.map((step) => step.slice(0, 90)).join('\n    ')}`)
            page?.screenshot({ path: `shots/storm/${seed}-${found.size}.png` }).catch(() => {})
          },
        }),
    )
    for (let stretch = 0; stretch < STRETCHES && taken < steps; stretch++, taken += STRETCH * walkers.length) {
      console.log(`  ${taken} steps`)
      await Promise.allSettled(walkers.map((each) => inTime(each.walk(), 120_000)))
      for (const each of walkers) each.stop()
      house.control.clearFaults()
      await Promise.allSettled(walkers.map((each) => inTime(each.calm(), 120_000)))
    }
    await house.close()
  }
} finally {
  await built.remove()
}
console.log(found.size === 0 ? 'Nothing found.' : `${found.size} found.`)
for (const [what, times] of found) console.log(`${times} × ${what.split('\n')[0]}`)
process.exit(found.size === 0 ? 0 : 1)
