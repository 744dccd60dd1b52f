import type { Page } from 'playwright-core'
import { type Bench, freeze, median, printCount, printTime, repeat, withPage } from './bench.ts'
import { SECTION, TILE, TITLES } from './library.ts'

const FRAME_MS = 1000 / 60

interface Pace {
  /** Screens a second. */
  speed: number
  frames: number
}

/** Somebody who looks at the posters, and a flick as hard as a thumb can do it. */
const BROWSING: Pace = { speed: 3, frames: 180 }
const FLICK: Pace = { speed: 15, frames: 60 }

interface Run {
  /** Of the page's main thread, in milliseconds. */
  work: number
  dropped: number
  /** Frames in which a tile was missing from the view. */
  gaps: number
}

/** Scrolls down for a number of frames, a step in each. */
export async function scroll(page: Page, pace: Pace): Promise<Run> {
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Performance.enable')
  const worked = async () => {
    const { metrics } = await devtools.send('Performance.getMetrics')
    return 1000 * (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN)
  }
  const before = await worked()
  const seen = await page.evaluate(
    async ({ frames, frameMs, speed }) => {
      const grid = document.querySelector('[data-grid]')
      const seen = { dropped: 0, gaps: 0 }
      let last = await new Promise(requestAnimationFrame)
      for (let i = 0; i < frames; i++) {
        const end = grid?.lastElementChild?.getBoundingClientRect().bottom ?? 0
        if (end < innerHeight) seen.gaps++
        scrollBy(0, (innerHeight * speed * frameMs) / 1000)
        const now = await new Promise(requestAnimationFrame)
        seen.dropped += Math.max(0, Math.round((now - last) / frameMs) - 1)
        last = now
      }
      return seen
    },
    { ...pace, frameMs: FRAME_MS },
  )
  const work = (await worked()) - before
  await devtools.detach()
  return { work, ...seen }
}

/** Scrolls down at leisure, as far as a flick goes, and answers every tile that came by. */
const collectTiles = (page: Page) =>
  page.evaluate(
    async (screens) => {
      const tiles = new Map<string | null, string>()
      for (let i = 0; i <= screens; i++) {
        await new Promise((resolve) => setTimeout(resolve, 500))
        for (const tile of document.querySelectorAll('[data-grid] > li')) {
          tiles.set(tile.getAttribute('aria-posinset'), tile.outerHTML)
        }
        scrollBy(0, innerHeight)
      }
      return [...tiles.values()].join('')
    },
    (FLICK.speed * FLICK.frames * FRAME_MS) / 1000,
  )

/** A page that holds all those tiles from the start. */
async function plainGrid(bench: Bench, page: Page): Promise<string> {
  const tiles = await collectTiles(page)
  const drawn = await page.locator('[data-grid]').evaluateHandle((grid, tiles) => {
    const drawn = [...grid.childNodes]
    grid.innerHTML = tiles
    return drawn
  }, tiles)
  const address = await freeze(bench, page)
  await page.locator('[data-grid]').evaluate((grid, drawn) => grid.replaceChildren(...drawn), drawn)
  return address
}

export async function open(page: Page, address: string): Promise<void> {
  await page.goto(address)
  await page.locator(TILE).first().waitFor()
  await page.waitForLoadState('networkidle')
}

/** Has every page of the listing loaded; the server is spared drawing the posters on the way. */
async function loadAll(page: Page): Promise<void> {
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Network.enable')
  await devtools.send('Network.setBlockedURLs', { urls: ['*/img/*'] })
  await page.waitForFunction(
    (titles) => {
      scrollTo(0, document.documentElement.scrollHeight)
      return document.querySelector(`[aria-posinset="${titles}"]`)
    },
    TITLES,
    { timeout: 300_000 },
  )
  await page.evaluate(() => scrollTo(0, 0))
  await devtools.detach()
}

const flick = (page: Page) =>
  repeat(async () => {
    await page.evaluate(() => scrollTo(0, 0))
    await page.waitForTimeout(500)
    return scroll(page, FLICK)
  })

function print(name: string, { speed, frames }: Pace, own: Run[], plain: Run[]): void {
  const of = (runs: Run[], what: keyof Run) => median(runs.map((run) => run[what]))
  printTime(`${speed} screens a second, ${name}`, of(own, 'work'), of(plain, 'work'))
  printCount(`  frames dropped, of ${frames}`, of(own, 'dropped'), of(plain, 'dropped'))
  printCount('  frames with a row missing', of(own, 'gaps'), of(plain, 'gaps'))
}

export async function benchScrolling(bench: Bench): Promise<void> {
  const { address, again, full } = await withPage(bench, async (page) => {
    await open(page, SECTION)
    const address = await plainGrid(bench, page)
    const again = await flick(page)
    await loadAll(page)
    return { address, again, full: await flick(page) }
  })
  const plain = await withPage(bench, async (page) => {
    await open(page, address)
    return flick(page)
  })
  /** Pages and posters come while it scrolls. */
  const firstTime = (from: string) =>
    repeat(() =>
      withPage(bench, async (page) => {
        await open(page, from)
        return scroll(page, BROWSING)
      }),
    )

  print('first visit', BROWSING, await firstTime(SECTION), await firstTime(address))
  print('seen before', FLICK, again, plain)
  print(`all ${TITLES} loaded`, FLICK, full, plain)
}
