import { copyFile, writeFile } from 'node:fs/promises'
import type { Page } from 'playwright-core'
import { buildApart, openHouse } from './visit.ts'

/**
 * How long a person waits, beside a plain page that draws the very same elements without a script.
 * The ratio says what the application itself costs; the milliseconds belong to this machine.
 */

const RUNS = 7
const TITLES = 20_000
const SECTION = 'library/films?lib=large'
const FEW = 200
const TILE = '[data-grid] a'
const TITLE = 'main h2'
/** Opened and closed one after another, to see what stays in memory. */
const VISITS = 50
/** Quarters of a screen. */
const SCROLL_STEPS = 60

interface Shown {
  shownAt?: number | undefined
}

/** Notes in the page when the first element of a selector has been painted. */
const watch = (selector: string) => {
  ;(globalThis as Shown).shownAt = undefined
  new MutationObserver((_, observer) => {
    if (!document.querySelector(selector)) return
    observer.disconnect()
    requestAnimationFrame(() =>
      setTimeout(() => {
        ;(globalThis as Shown).shownAt = performance.now()
      }),
    )
  }).observe(document, { childList: true, subtree: true })
}

const shownAt = async (page: Page): Promise<number> =>
  (await page.waitForFunction(() => (globalThis as Shown).shownAt)).evaluate((at) => at as number)

async function median(run: () => Promise<number>): Promise<number> {
  const times: number[] = []
  for (let i = 0; i < RUNS; i++) times.push(await run())
  return times.sort((a, b) => a - b)[Math.floor(RUNS / 2)] ?? Number.NaN
}

const { dist, remove } = await buildApart()
const house = await openHouse({ dist })

async function withPage<T>(run: (page: Page) => Promise<T>, as = 'anna@orvan.test'): Promise<T> {
  const page = await house.visit({ as })
  const result = await run(page)
  await page.context().close()
  return result
}

/** From the request of an address until its element stands. */
const timeLoad = (address: string, selector: string) =>
  withPage(async (page) => {
    await page.addInitScript(watch, selector)
    const load = async () => {
      await page.goto(address, { waitUntil: 'commit' })
      return shownAt(page)
    }
    // The first visit fills the browser's cache.
    await load()
    return median(load)
  })

/** From the press on a link inside the application until the element stands. */
const timeFollow = (from: string, path: string, selector: string, as?: string) =>
  withPage(async (page) => {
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
    return median(follow)
  }, as)

/** Work of the page's main thread while it scrolls down. */
async function timeScroll(page: Page): Promise<number> {
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('Performance.enable')
  const worked = async () => {
    const { metrics } = await devtools.send('Performance.getMetrics')
    return 1000 * (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? Number.NaN)
  }
  return median(async () => {
    await page.evaluate(() => scrollTo(0, 0))
    await page.waitForTimeout(200)
    const before = await worked()
    await page.evaluate(async (steps) => {
      for (let i = 0; i < steps; i++) {
        scrollBy(0, innerHeight / 4)
        await new Promise(requestAnimationFrame)
      }
    }, SCROLL_STEPS)
    return (await worked()) - before
  })
}

/** Scrolls down once at leisure and puts every tile that came by into the grid. */
const layOut = (page: Page) =>
  page.evaluate(async (steps) => {
    const tiles = new Map<string | null, string>()
    for (let i = 0; i < steps; i++) {
      for (const tile of document.querySelectorAll('[data-grid] > li')) {
        tiles.set(tile.getAttribute('aria-posinset'), tile.outerHTML)
      }
      scrollBy(0, innerHeight / 4)
      await new Promise((resolve) => setTimeout(resolve, 150))
    }
    return [...tiles.values()].join('')
  }, SCROLL_STEPS)

/** Tells the memory that a page has in use, in bytes. */
async function scalesFor(page: Page): Promise<() => Promise<number>> {
  const devtools = await page.context().newCDPSession(page)
  return async () => {
    await devtools.send('HeapProfiler.collectGarbage')
    return (await devtools.send('Runtime.getHeapUsage')).usedSize
  }
}

/** The memory in use before and after titles were opened and closed. */
async function weighVisits(page: Page): Promise<[before: number, after: number]> {
  const weigh = await scalesFor(page)
  const visit = async () => {
    for (let i = 0; i < VISITS; i++) {
      await page
        .locator(TILE)
        .nth(i % 20)
        .click()
      await page.locator(TITLE).first().waitFor()
      await page.goBack()
      await page.locator(TILE).first().waitFor()
    }
  }
  // The first round makes the browser compile what runs often, and that stays.
  await visit()
  await page.waitForLoadState('networkidle')
  const before = await weigh()
  await visit()
  await page.waitForLoadState('networkidle')
  return [before, await weigh()]
}

/** Puts what is on the page now beside the application, as a document of its own, and answers its address. */
async function freeze(page: Page, tiles?: string): Promise<string> {
  const html = await page.evaluate((tiles) => {
    const copy = document.documentElement.cloneNode(true) as HTMLElement
    for (const extra of copy.querySelectorAll('script, link:not([rel="stylesheet"])')) extra.remove()
    const grid = copy.querySelector('[data-grid]')
    if (grid && tiles) grid.innerHTML = tiles
    return `<!doctype html>${copy.outerHTML}`
  }, tiles)
  await writeFile(`${dist}/plain.html`, html)
  return 'plain.html'
}

const timePlain = async (path: string, selector: string) => {
  const address = await withPage(async (page) => {
    await page.goto(path)
    await page.locator(selector).first().waitFor()
    await page.waitForLoadState('networkidle')
    return freeze(page)
  })
  return timeLoad(address, selector)
}

const VIEWER = 'olga@orvan.test'
const FILM = 'a-coat-for-every-weather'
const EPISODE = 'atlas-of-the-deep-s1e01'
/** A minute of each makes an hour. */
const EPISODES = 60

/** Notes in the page how long after the next press the first picture stands. */
const watchPicture = () => {
  addEventListener(
    'click',
    ({ timeStamp }) => {
      const observer = new MutationObserver(() => {
        const video = document.querySelector('video')
        if (!video) return
        observer.disconnect()
        video.requestVideoFrameCallback(() => {
          ;(globalThis as Shown).shownAt = performance.now() - timeStamp
        })
      })
      observer.observe(document, { childList: true, subtree: true })
    },
    { capture: true, once: true },
  )
}

/** From the press on Play until the first picture. */
const timePicture = (address: string, play: string) =>
  withPage(async (page) => {
    const start = async () => {
      await page.goto(address)
      await page.waitForLoadState('networkidle')
      await page.evaluate(watchPicture)
      const button = page.locator(play).first()
      // As quick as a hand that knows where it goes.
      await button.hover()
      await page.waitForTimeout(150)
      await button.click()
      return shownAt(page)
    }
    await start()
    return median(start)
  }, VIEWER)

/** A page that only asks for the same plan as the application did, and plays it with the same library. */
async function barePlayer(): Promise<string> {
  const { body } = house.control.playbackLog().findLast(({ kind }) => kind === 'start') ?? {}
  const request = {
    method: 'POST',
    headers: { 'Content-Type': 'application/json', 'X-Orvan-Client': 'web/bare' },
    body: JSON.stringify(body),
  }
  await copyFile('node_modules/hls.js/dist/hls.min.js', `${dist}/hls.min.js`)
  await writeFile(
    `${dist}/bare.html`,
    `<!doctype html><script src="hls.min.js"></script><button>Play</button><script type="module">
      document.querySelector('button').onclick = async () => {
        const answer = await fetch('api/v1/playback/${FILM}/start', ${JSON.stringify(request)})
        const { url, start_s } = await answer.json()
        const video = document.body.appendChild(document.createElement('video'))
        video.style.cssText = 'position: fixed; inset: 0; width: 100%; height: 100%'
        const stream = new Hls({ startPosition: start_s })
        stream.loadSource(url)
        stream.attachMedia(video)
        video.play()
      }
    </script>`,
  )
  return 'bare.html'
}

/** The memory in use after the first episodes, and after an hour of them. */
const weighEvening = () =>
  withPage(async (page) => {
    const weigh = await scalesFor(page)
    const plays = () =>
      page.waitForFunction(() => {
        const video = document.querySelector('video')
        return video && !video.paused && video.currentTime > 0.5 && video.currentTime < 60
      })
    const watch = async (episodes: number) => {
      for (let i = 0; i < episodes; i++) {
        const old = page.url()
        await page.keyboard.press(i % 2 ? 'Shift+P' : 'Shift+N')
        await page.waitForURL((url) => url.href !== old)
        await plays()
      }
    }
    await page.goto(`play/${EPISODE}?t=0`)
    await plays()
    // Here too the browser compiles first.
    await watch(EPISODES / 2)
    const before = await weigh()
    await watch(EPISODES)
    return [before, await weigh()] as const
  }, VIEWER)

const ms = (time: number) => `${time.toFixed(0).padStart(9)} ms`
const print = (name: string, own: number, plain: number) =>
  console.log(`${name.padEnd(30)}${ms(own)}${ms(plain)}${(own / plain).toFixed(1).padStart(9)}`)

try {
  house.control.addLibrary({ id: 'large', name: 'Large', titles: TITLES })
  house.control.addLibrary({ id: 'small', name: 'Small', titles: FEW })
  console.log(`\n${`Median of ${RUNS} runs`.padEnd(30)}       Orvan  plain page    ratio\n`)

  print('start, signed in', await timeLoad('home', 'main a'), await timePlain('home', 'main a'))
  const many = await timeFollow('home', SECTION, TILE)
  print(`open ${TITLES} titles`, many, await timePlain(SECTION, TILE))
  print(`  as against ${FEW}`, many, await timeFollow('home', 'library/films?lib=small', TILE, VIEWER))

  const [title, before, after] = await withPage(async (page) => {
    await page.goto(SECTION)
    await page.locator(TILE).first().waitFor()
    const first = (await page.locator(TILE).first().getAttribute('href')) ?? ''
    const tiles = await layOut(page)
    const own = await timeScroll(page)
    await page.goto(await freeze(page, tiles))
    print(`scroll ${SCROLL_STEPS / 4} screens of them`, own, await timeScroll(page))
    await page.goto(SECTION)
    return [first, ...(await weighVisits(page))] as const
  })
  print('open a title', await timeFollow(SECTION, title, TITLE), await timePlain(title, TITLE))

  const picture = await timePicture(`film/${FILM}`, 'main a[href*="/play/"]')
  print('Play until the first picture', picture, await timePicture(await barePlayer(), 'button'))

  const MB = (bytes: number) => `${(bytes / 1e6).toFixed(1)} MB`
  const tell = (what: string, [before, after]: readonly [number, number]) =>
    console.log(`Memory ${MB(before)}, after ${what} ${MB(after)}: ${(after / before).toFixed(2)} times as much`)
  console.log()
  tell(`${VISITS} titles`, [before, after])
  tell(`an hour of ${EPISODES} short episodes`, await weighEvening())
} finally {
  await house.close()
  await remove()
}
