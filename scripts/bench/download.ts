/*
 * Measures what storing a 1 GiB film in the browser costs: elapsed time beside the bare hasher,
 * time on the page's own thread, the worker's memory early and late, and frames dropped while a
 * slowed phone scrolls. The runs share one server whose settings they change through its control,
 * so they go one after another, and the later settings are put back at the end. Progress is read
 * from the download record in the page's IndexedDB, by polling, and not from the screen.
 */
import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { BrowserContextOptions, Page } from 'playwright-core'
import { build } from 'vite'
import type { DownloadRecord } from '#core/platform/storage/records.ts'
import type { Sha256 } from '#core/platform/storage/sha256.ts'
import { launchProfile } from '../chromium.ts'
import { DEVICES } from '../visit.ts'
import { type Bench, median, printCount, printMemory, printTime, repeat, withPage } from './bench.ts'
import { open, scroll } from './scrolling.ts'

const FILM = 'a-coat-for-every-weather'
/**
 * Both the film's size and the amount that is hashed, so that the two times can be compared.
 */
const SIZE = 2 ** 30

/** A phone in somebody's hand, on the Wi-Fi of a home. */
const TIMES_SLOWER = 6
const WIFI_BYTES_PER_S = 15e6
const IN_HAND = { speed: 3, frames: 240 }

/**
 * Runs in each new document before its own scripts, so a reload starts again from zero. The
 * browser reports only tasks of 50 ms or more; a value still at zero means that there was none.
 */
const watchTasks = () => {
  const noted = Object.assign(globalThis, { longestTask: 0 })
  new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) noted.longestTask = Math.max(noted.longestTask, duration)
  }).observe({ type: 'longtask' })
}

/** The application's hasher alone, over as many bytes. */
async function timeHashing({ dist }: Bench, page: Page): Promise<number> {
  const lib = { entry: 'src/core/platform/storage/sha256.ts', formats: ['es' as const], fileName: 'hasher' }
  // Builds into the folder that the server hands out, and must not empty it, since the application
  // lies there.
  await build({
    configFile: false,
    publicDir: false,
    logLevel: 'warn',
    build: { lib, outDir: dist, emptyOutDir: false },
  })
  await page.goto('api/v1/meta')
  // The import resolves against the page's origin, so the page has to be on the server first. A
  // module's names stay its own, hence the global for the code below.
  await page.addScriptTag({ type: 'module', content: "import { Sha256 } from '/hasher.js'; self.Hasher = Sha256" })
  await page.waitForFunction(() => 'Hasher' in globalThis)
  return page.evaluate((size) => {
    const hasher = new (globalThis as unknown as { Hasher: typeof Sha256 }).Hasher()
    // 512 KiB at a time, so 2048 updates make up the 1 GiB.
    const bytes = new Uint8Array(2 ** 19)
    const start = performance.now()
    while (hasher.length < size) hasher.update(bytes)
    return performance.now() - start
  }, SIZE)
}

const storedRecord = (page: Page) =>
  page.evaluate(
    () =>
      new Promise<DownloadRecord | undefined>((resolve) => {
        const open = indexedDB.open('orvan-offline')
        open.onsuccess = () => {
          const read = open.result.transaction('downloads').objectStore('downloads').getAll()
          read.onsuccess = () => resolve(read.result[0])
          // Closing waits for the read already begun, and leaves no connection that could block
          // the application.
          open.result.close()
        }
      }),
  )

/**
 * Looks about every 100 ms and gives up after three minutes. A record that does not exist yet
 * counts as not holding.
 */
async function recordWhen(page: Page, holds: (record: DownloadRecord) => boolean): Promise<DownloadRecord> {
  for (const giveUpAt = Date.now() + 180_000; Date.now() < giveUpAt; await page.waitForTimeout(100)) {
    const record = await storedRecord(page)
    if (record && holds(record)) return record
  }
  throw new Error('the download does not get on')
}

/** In the worker that transfers, with the buffers of the chunks, which are no part of the heap. */
async function weighWorker(page: Page): Promise<number> {
  const devtools = await page.context().newCDPSession(page)
  // Both listeners must stand before auto-attach is switched on, because that announces the
  // workers already running.
  const attached = new Promise<string>((resolve) =>
    devtools.on('Target.attachedToTarget', ({ sessionId, targetInfo }) => {
      if (targetInfo.type === 'worker') resolve(sessionId)
    }),
  )
  const answered = new Promise<string>((resolve) =>
    devtools.on('Target.receivedMessageFromTarget', ({ message }) => {
      // The reply to the garbage collection comes this way too, and has no such field.
      if (message.includes('usedSize')) resolve(message)
    }),
  )
  await devtools.send('Target.setAutoAttach', { autoAttach: true, waitForDebuggerOnStart: false })
  const sessionId = await attached
  for (const [id, method] of ['HeapProfiler.collectGarbage', 'Runtime.getHeapUsage'].entries()) {
    await devtools.send('Target.sendMessageToTarget', { sessionId, message: JSON.stringify({ id, method }) })
  }
  const { usedSize, backingStorageSize } = JSON.parse(await answered).result
  await devtools.detach()
  return usedSize + backingStorageSize
}

/** Has the server hold the film for a browser whose profile is on a disk: a private window keeps its files in memory. */
function withDownload<T>(bench: Bench, run: (page: Page) => Promise<T>, device?: BrowserContextOptions): Promise<T> {
  // The first page stays open for the whole run: once this callback returns, the sessions end, and
  // with them the one whose cookies are copied here.
  return withPage(bench, async (signedIn) => {
    const folder = await mkdtemp(join(tmpdir(), 'orvan-profile-'))
    const context = await launchProfile(folder, { ...device, baseURL: bench.house.url })
    try {
      await context.addCookies(await signedIn.context().cookies())
      await context.addInitScript(watchTasks)
      await context.request.post('api/v1/offline/downloads', { data: { item_id: FILM, preset: 'phone' } })
      // Without the await, the context would close and the folder go while the run was still busy.
      return await run(await context.newPage())
    } finally {
      await context.close()
      await rm(folder, { recursive: true, force: true })
    }
  })
}

/**
 * Call it before the step that sets off the request, or the request may be missed.
 */
const whenAsked = (page: Page) => page.waitForRequest('**/m/o/*', { timeout: 60_000 }).then(() => Date.now())

/** Scrolls on a slow phone before a film downloads, and while it does. */
async function benchInHand(bench: Bench): Promise<void> {
  const { control } = bench.house
  control.setDownloadLine({ bits_per_s: 8 * WIFI_BYTES_PER_S })
  // Keeps the film from being ready, so that the first scrolling has no download beside it.
  control.holdJobs({ state: 'preparing' })
  const scrollThrough = (page: Page) =>
    repeat(async () => {
      await page.evaluate(() => scrollTo(0, 0))
      await page.waitForTimeout(500)
      return (await scroll(page, IN_HAND)).dropped
    }).then(median)

  await withDownload(
    bench,
    async (page) => {
      await open(page, 'library/films')
      // The posters come with the first time.
      await scroll(page, IN_HAND)
      const devtools = await page.context().newCDPSession(page)
      // It slows the page's own thread alone; a phone has others, too.
      await devtools.send('Emulation.setCPUThrottlingRate', { rate: TIMES_SLOWER })
      const without = await scrollThrough(page)

      const asked = whenAsked(page)
      control.holdJobs({})
      await asked
      const from = await recordWhen(page, ({ parts }) => parts > 0)
      const during = await scrollThrough(page)
      // Waiting for one more part makes sure that time has passed and bytes have come between the
      // two records.
      const to = await recordWhen(page, ({ parts }) => parts > from.parts)
      printCount(`frames dropped, of ${IN_HAND.frames}, beside no download`, during, without)
      // Bytes per millisecond, divided by 1000, are megabytes a second: 15,000,000 bytes in 1000
      // ms give 15.
      const rate = (to.bytesDone - from.bytesDone) / (to.updatedAt - from.updatedAt) / 1000
      console.log(`meanwhile ${rate.toFixed(1)} MB a second, on a line of ${WIFI_BYTES_PER_S / 1e6}`)
      if (to.state === 'ready') console.log('It was there before the scrolling ended: these figures are too good.')
    },
    DEVICES.phone,
  )
  control.setDownloadLine({})
}

export async function benchDownload(bench: Bench): Promise<void> {
  const { control } = bench.house
  control.setOffline({ prepare_ms: 0, file_bytes: SIZE })
  const hashing = await withPage(bench, (page) => timeHashing(bench, page))

  await withDownload(bench, async (page) => {
    const devtools = await page.context().newCDPSession(page)
    // Counts the processor time of the thread, not the time that passes while it waits.
    await devtools.send('Performance.enable', { timeDomain: 'threadTicks' })
    const asked = whenAsked(page)
    await page.goto('settings')
    const askedAt = await asked
    // Forgets the tasks noted up to the first request, so that starting the page weighs less in
    // the figure.
    await page.evaluate(() => Object.assign(globalThis, { longestTask: 0 }))
    const { updatedAt } = await recordWhen(page, ({ state }) => state === 'ready')
    const longestTask = await page.evaluate(() => (globalThis as unknown as { longestTask: number }).longestTask)
    printTime('1 GiB stored, beside hashing it (one run)', updatedAt - askedAt, hashing)
    // On a slow disk or a busy machine the line above measures those.
    const { metrics } = await devtools.send('Performance.getMetrics')
    // The metric is in seconds, the other figures in milliseconds.
    printTime(
      'of that, the page’s own thread',
      1000 * (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0),
      hashing,
    )
    console.log(`longest task: ${longestTask ? `${longestTask.toFixed(0)} ms` : 'under 50 ms'}`)
  })

  await withDownload(bench, async (page) => {
    await Promise.all([whenAsked(page), page.goto('settings')])
    const weighAt = (share: number) =>
      recordWhen(page, ({ bytesDone }) => bytesDone >= share * SIZE).then(() => weighWorker(page))
    // The awaits run in order: the first weighing is over before the wait for 70 percent begins.
    const [early, late] = [await weighAt(0.1), await weighAt(0.7)]
    printMemory('seven times the bytes', early, late)
    await page.reload()
    await recordWhen(page, ({ state }) => state === 'ready')
    console.log(`after a reload: asked for ${control.downloadLog().at(-1)?.range}`)
  })

  await benchInHand(bench)
  control.setOffline({ file_bytes: 0 })
}
