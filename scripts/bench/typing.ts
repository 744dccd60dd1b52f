import type { Page } from 'playwright-core'
import { type Bench, freeze, median, printTime, repeat, withPage } from './bench.ts'

/** Every beginning of it finds a screen full of titles. */
const TEXT = 'the last'
/** Between keys: each pause lets a search go out, and the next key comes while its results are drawn. */
const PAUSES_MS = [150, 170, 190, 210]

interface Typed {
  waits?: number[]
}

/** Notes in the page how long each key waited until the page took it. */
const watchKeys = () => {
  const waits: number[] = []
  ;(globalThis as Typed).waits = waits
  addEventListener('keydown', ({ timeStamp }) => waits.push(performance.now() - timeStamp), true)
}

/** How long each key of the text waited. */
async function type(page: Page, address: string): Promise<number[]> {
  await page.goto(address)
  await page.getByRole('searchbox').fill('')
  await page.waitForLoadState('networkidle')
  await page.evaluate(watchKeys)
  for (const [i, key] of [...TEXT].entries()) {
    await page.keyboard.press(key)
    await page.waitForTimeout(PAUSES_MS[i % PAUSES_MS.length] ?? 0)
  }
  return page.evaluate(() => (globalThis as Typed).waits ?? [])
}

export async function benchTyping(bench: Bench): Promise<void> {
  const [own, plain] = await withPage(bench, async (page) => {
    // The server draws the posters once.
    await type(page, 'search')
    const own = await repeat(() => type(page, 'search'))
    await page.waitForLoadState('networkidle')
    const address = await freeze(bench, page)
    return [own, await repeat(() => type(page, address))]
  })
  const longest = (runs: number[][]) => median(runs.map((waits) => Math.max(...waits)))
  printTime('a key waits for the page, as a rule', median(own.flat()), median(plain.flat()))
  printTime('  and at the longest', longest(own), longest(plain))
}
