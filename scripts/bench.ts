import { writeFile } from 'node:fs/promises'
import type { Page } from 'playwright-core'
import { buildApart, openHouse } from './visit.ts'

/**
 * How long a person waits, beside a plain page that draws the very same elements without a script.
 * The ratio says what the application itself costs; the milliseconds belong to this machine.
 */

const RUNS = 7

interface Shown {
  shownAt?: number
}

/** Notes in the page when the first element of a selector has been painted. */
const watch = (selector: string) =>
  new MutationObserver((_, observer) => {
    if (!document.querySelector(selector)) return
    observer.disconnect()
    requestAnimationFrame(() =>
      setTimeout(() => {
        ;(globalThis as Shown).shownAt = performance.now()
      }),
    )
  }).observe(document, { childList: true, subtree: true })

const shownAt = async (page: Page): Promise<number> =>
  (await page.waitForFunction(() => (globalThis as Shown).shownAt)).evaluate((at) => at as number)

const median = (times: number[]) => times.sort((a, b) => a - b)[Math.floor(times.length / 2)] ?? Number.NaN

async function repeat(run: () => Promise<number>): Promise<number> {
  const times: number[] = []
  for (let i = 0; i < RUNS; i++) times.push(await run())
  return median(times)
}

/** Puts what is on the page now beside the application, as a document of its own. */
async function freeze(page: Page, file: string): Promise<void> {
  await page.waitForLoadState('networkidle')
  const html = await page.evaluate(() => {
    const copy = document.documentElement.cloneNode(true) as HTMLElement
    for (const extra of copy.querySelectorAll('script, link:not([rel="stylesheet"])')) extra.remove()
    return `<!doctype html>${copy.outerHTML}`
  })
  await writeFile(file, html)
}

const { dist, remove } = await buildApart()
const house = await openHouse({ dist })
try {
  console.log(`\nMedian of ${RUNS} runs        Orvan    plain page   ratio\n`)

  /** From the request of an address until its element stands. */
  async function compareLoad(name: string, path: string, selector: string): Promise<void> {
    const page = await house.visit({ as: 'anna@orvan.test' })
    await page.addInitScript(watch, selector)
    const load = async (address: string) => {
      await page.goto(address, { waitUntil: 'commit' })
      return shownAt(page)
    }
    // The first visit fills the browser's cache.
    await load(path)
    const own = await repeat(() => load(path))
    await freeze(page, `${dist}/plain.html`)
    const plain = await repeat(() => load('plain.html'))
    await page.context().close()
    const ms = (time: number) => `${time.toFixed(0).padStart(8)} ms`
    console.log(`${name.padEnd(20)} ${ms(own)} ${ms(plain)} ${(own / plain).toFixed(1).padStart(9)}`)
  }

  await compareLoad('start, signed in', 'home', 'main a')
} finally {
  await house.close()
  await remove()
}
