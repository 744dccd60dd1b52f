import type { Page } from 'playwright-core'
import type { House } from '../visit.ts'
import { type Bench, freeze, median, printMemory, printTime, repeat, shownAt, watch, weigh, withPage } from './bench.ts'
import { benchFirstVisit } from './first-visit.ts'

export const TITLES = 20_000
const FEW = 200
export const SECTION = 'library/films?lib=large'
export const TILE = '[data-grid] a'
const TITLE = 'main h2'
/** Opened and closed one after another, to see what stays in memory. */
const VISITS = 50

export function addLibraries({ control }: House): void {
  control.addLibrary({ id: 'large', name: 'Large', titles: TITLES })
  control.addLibrary({ id: 'small', name: 'Small', titles: FEW })
}

/** From the request of an address until its element stands. */
const timeLoad = (bench: Bench, address: string, selector: string) =>
  withPage(bench, async (page) => {
    await page.addInitScript(watch, selector)
    const load = async () => {
      await page.goto(address, { waitUntil: 'commit' })
      const shown = await shownAt(page)
      // Nobody starts the application while the same page is still being drawn.
      await page.waitForLoadState('networkidle')
      return shown
    }
    // The first visits fill the browser's cache; after these it keeps the compiled scripts, too.
    for (let visit = 0; visit < 3; visit++) await load()
    return median(await repeat(load))
  })

async function timePlain(bench: Bench, path: string, selector: string): Promise<number> {
  const address = await withPage(bench, async (page) => {
    await page.goto(path)
    await page.locator(selector).first().waitFor()
    await page.waitForLoadState('networkidle')
    return freeze(bench, page)
  })
  return timeLoad(bench, address, selector)
}

/** From the press on a link inside the application until the element stands. */
const timeFollow = (bench: Bench, from: string, path: string, selector: string) =>
  withPage(bench, async (page) => {
    const follow = async () => {
      await page.goto(from)
      await page.locator('main a').first().waitFor()
      await page.waitForLoadState('networkidle')
      await page.evaluate(watch, selector)
      const pressed = await page.evaluate((href) => {
        const link = document.body.appendChild(document.createElement('a'))
        link.href = href
        const now = performance.now()
        link.click()
        return now
      }, path)
      return (await shownAt(page)) - pressed
    }
    await follow()
    return median(await repeat(follow))
  })

/** The memory in use after titles were opened and closed. */
async function weighVisits(page: Page): Promise<number> {
  for (let i = 0; i < VISITS; i++) {
    await page
      .locator(TILE)
      .nth(i % 20)
      .click()
    await page.locator(TITLE).first().waitFor()
    await page.goBack()
    await page.locator(TILE).first().waitFor()
  }
  await page.waitForLoadState('networkidle')
  return weigh(page)
}

export async function benchStart(bench: Bench): Promise<void> {
  printTime('start, signed in', await timeLoad(bench, 'home', 'main a'), await timePlain(bench, 'home', 'main a'))
  await benchFirstVisit(bench)
}

export async function benchOpening(bench: Bench): Promise<void> {
  const many = await timeFollow(bench, 'home', SECTION, TILE)
  printTime(`open ${TITLES} titles`, many, await timePlain(bench, SECTION, TILE))
  printTime(`  as against ${FEW}`, many, await timeFollow(bench, 'home', 'library/films?lib=small', TILE))

  const { title, before, after } = await withPage(bench, async (page) => {
    await page.goto(SECTION)
    const title = (await page.locator(TILE).first().getAttribute('href')) ?? ''
    // The first round makes the browser compile what runs often, and that stays.
    return { title, before: await weighVisits(page), after: await weighVisits(page) }
  })
  printTime('open a title', await timeFollow(bench, SECTION, title, TITLE), await timePlain(bench, title, TITLE))
  printMemory(`${VISITS} titles`, before, after)
}
