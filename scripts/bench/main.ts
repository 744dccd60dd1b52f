import { buildApart, openHouse } from '../visit.ts'
import { printHead, RUNS } from './bench.ts'
import { benchDownload } from './download.ts'
import { addLibraries, benchOpening } from './library.ts'
import { benchLite } from './lite.ts'
import { benchPlayer } from './player.ts'
import { benchScrolling } from './scrolling.ts'
import { benchTyping } from './typing.ts'

/**
 * How long a person waits, beside a plain page that draws the very same elements without a script.
 * The ratio says what the application itself costs; the milliseconds belong to this machine.
 */
const benches = {
  opening: benchOpening,
  scrolling: benchScrolling,
  typing: benchTyping,
  player: benchPlayer,
  download: benchDownload,
  lite: benchLite,
}

/** Names of the benches to run; all of them when there is none. */
const wanted = process.argv.slice(2)
for (const name of wanted) if (!Object.hasOwn(benches, name)) throw new Error(`There is no bench "${name}".`)

const { dist, remove } = await buildApart()
const house = await openHouse({ dist })
try {
  addLibraries(house)
  for (const [name, run] of Object.entries(benches)) {
    if (wanted.length > 0 && !wanted.includes(name)) continue
    printHead(`${name}, median of ${RUNS} runs`, ...(name === 'lite' ? ['lite', 'full, on TV'] : []))
    await run({ house, dist })
  }
} finally {
  await house.close()
  await remove()
}
