import { setTimeout as sleep } from 'node:timers/promises'
import type { Page } from 'playwright-core'
import { type Bench, median, printTime, repeat, shownAt, watch, withPage } from './bench.ts'
import { TITLES } from './library.ts'

/** How much slower than this machine the processor of a TV is taken to be. */
const SLOWDOWN = 6
/** A held key repeats about thirty times a second. */
const REPEAT_MS = 33
/** Rows walked at each end of the library; all of them would take minutes. */
const PRESSES = 200

/** Answers how to set the processor's slowdown. */
async function throttle(page: Page) {
  const devtools = await page.context().newCDPSession(page)
  return (rate: number) => devtools.send('Emulation.setCPUThrottlingRate', { rate })
}

const onTv = <T>(bench: Bench, run: (page: Page) => Promise<T>) => withPage(bench, run, { device: 'tv' })

const timeHome = (bench: Bench, lite: 'on' | 'off') =>
  onTv(bench, async (page) => {
    await page.addInitScript(watch, 'main a')
    const load = async () => {
      await page.goto(`home?lite=${lite}`, { waitUntil: 'commit' })
      const at = await shownAt(page)
      // What one visit still loads must not count against the next.
      await page.waitForLoadState('networkidle')
      return at
    }
    // The first visit fills the browser's cache.
    await load()
    await (await throttle(page))(SLOWDOWN)
    return median(await repeat(load))
  })

const look = (page: Page) =>
  page.evaluate(() => ({
    cards: document.querySelectorAll('.vgrid a').length,
    height: document.querySelector('.vgrid')?.clientHeight ?? 0,
    top: document.activeElement?.parentElement?.offsetTop ?? 0,
  }))

/** Every card stands at a whole number of rows, whose height has a fraction. */
const rowHeightOf = (page: Page) =>
  page.evaluate(() => {
    const tops = [...document.querySelectorAll<HTMLElement>('.vgrid > *')].map(({ style }) =>
      Number.parseFloat(style.top),
    )
    return Math.min(...tops.filter((top) => top > 0))
  })

/** Scrolls to a row, for which the grid loads every page before it, and focuses its first card. */
async function goToRow(page: Page, row: number, rowHeight: number): Promise<void> {
  await page.evaluate((to) => scrollTo(0, to), row * rowHeight)
  const cardOf = ([row, rowHeight]: [number, number]) =>
    [...document.querySelectorAll<HTMLElement>('.vgrid a')].find(
      (card) => Math.round((card.parentElement?.offsetTop ?? 0) / rowHeight) === row,
    )
  const card = await page.waitForFunction(cardOf, [row, rowHeight] satisfies [number, number], { timeout: 60_000 })
  await card.evaluate((link) => link?.focus())
}

async function holdDown(page: Page, from: number, rowHeight: number): Promise<void> {
  const missing = async () => from + PRESSES - Math.round((await look(page)).top / rowHeight)
  const start = performance.now()
  let cards = 0
  for (let press = 1; press <= PRESSES; press++) {
    await Promise.all([page.keyboard.down('ArrowDown'), sleep(REPEAT_MS)])
    if (press % 25 === 0) cards = Math.max(cards, (await look(page)).cards)
  }
  const each = (performance.now() - start) / PRESSES
  await page.keyboard.up('ArrowDown')
  // The last presses may still wait for their titles.
  for (let left = 50; left > 0 && (await missing()) > 0; left--) await sleep(100)
  console.log(
    `Down held from row ${from + 1} of ${TITLES} titles: ${PRESSES} presses of ${each.toFixed(0)} ms, ${await missing()} lost, at most ${cards} cards in the page`,
  )
}

/** Holds Down over the first rows of the large library, and over its last with all the titles before them loaded. */
async function walkLibrary(page: Page): Promise<void> {
  // The local server would draw each of these posters first.
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Network.enable')
  await devtools.send('Network.setBlockedURLs', { urls: ['*/img/*'] })
  await page.goto('library/films?lite=on')
  await page.getByRole('button', { name: 'Large' }).click()
  await page.getByText(`Titles: ${TITLES}`).waitFor()

  const slowDown = await throttle(page)
  const rowHeight = await rowHeightOf(page)
  const lastRow = Math.round((await look(page)).height / rowHeight) - 1
  for (const from of [0, lastRow - PRESSES]) {
    await slowDown(1)
    await goToRow(page, from, rowHeight)
    await slowDown(SLOWDOWN)
    await holdDown(page, from, rowHeight)
  }
}

export const benchLiteStart = async (bench: Bench): Promise<void> =>
  printTime(`home, processor ${SLOWDOWN} times slower`, await timeHome(bench, 'on'), await timeHome(bench, 'off'))

export const benchLite = (bench: Bench): Promise<void> => onTv(bench, walkLibrary)
