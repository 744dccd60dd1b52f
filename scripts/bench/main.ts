import { buildApart, openHouse } from '../visit.ts'
import { printHead, RUNS } from './bench.ts'
import { benchDownload } from './download.ts'
import { addLibraries, benchOpening, benchStart } from './library.ts'
import { benchLite, benchLiteStart } from './lite.ts'
import { benchPlayer } from './player.ts'
import { benchScrolling } from './scrolling.ts'
import { benchTyping } from './typing.ts'

/**
 * How long a person waits, beside a plain page that draws the very same elements without a script.
 * The ratio says what the application itself costs; the milliseconds belong to this machine.
 */
const benches = {
  start: benchStart,
  'lite-start': benchLiteStart,
  player: benchPlayer,
  download: benchDownload,
  opening: benchOpening,
  scrolling: benchScrolling,
  typing: benchTyping,
  lite: benchLite,
}

/** With so many titles the local server itself takes its time, for every home screen as well. */
const ofLibraries = ['opening', 'scrolling', 'typing', 'lite']

/** Names of the benches to run; all of them when there is none. */
const wanted = process.argv.slice(2)
for (const name of wanted) if (!Object.hasOwn(benches, name)) throw new Error(`There is no bench "${name}".`)

const { dist, remove } = await buildApart()
const house = await openHouse({ dist })
try {
  let filled = false
  for (const [name, run] of Object.entries(benches)) {
    if (wanted.length > 0 && !wanted.includes(name)) continue
    if (!filled && ofLibraries.includes(name)) {
      addLibraries(house)
      filled = true
    }
    printHead(`${name}, median of ${RUNS} runs`, ...(name === 'lite-start' ? ['lite', 'full, on TV'] : []))
    await run({ house, dist })
  }
} finally {
  await house.close()
  await remove()
}
