import { mkdtemp, rm } from 'node:fs/promises'
import { tmpdir } from 'node:os'
import { join } from 'node:path'
import type { Page } from 'playwright-core'
import { build } from 'vite'
import type { DownloadRecord } from '#core/platform/storage/records.ts'
import type { Sha256 } from '#core/platform/storage/sha256.ts'
import { launchProfile } from '../chromium.ts'
import { type Bench, printMemory, printTime, withPage } from './bench.ts'

const FILM = 'a-coat-for-every-weather'
const SIZE = 2 ** 30

/** What the page notes of itself. */
interface Noted {
  longestTask: number
  /** Bytes that it read back from blobs, as the stored parts are. */
  reread: number
  askedAt: number
}

const watchPage = () => {
  const noted = Object.assign(globalThis, { longestTask: 0, reread: 0, askedAt: 0 })
  new PerformanceObserver((list) => {
    for (const { duration } of list.getEntries()) noted.longestTask = Math.max(noted.longestTask, duration)
  }).observe({ type: 'longtask' })
  const { slice } = Blob.prototype
  Blob.prototype.slice = function (...range) {
    const piece = slice.apply(this, range)
    noted.reread += piece.size
    return piece
  }
  const { fetch } = globalThis
  noted.fetch = (address, init) => {
    if (String(address).includes('/m/o/')) Object.assign(noted, { askedAt: Date.now(), longestTask: 0 })
    return fetch(address, init)
  }
}

const notedBy = (page: Page) =>
  page.evaluate(() => {
    const { longestTask, reread, askedAt } = globalThis as unknown as Noted
    return { longestTask, reread, askedAt }
  })

/** The application's hasher alone, over as many bytes. */
async function timeHashing({ dist }: Bench, page: Page): Promise<number> {
  const lib = { entry: 'src/core/platform/storage/sha256.ts', formats: ['es' as const], fileName: 'hasher' }
  await build({
    configFile: false,
    publicDir: false,
    logLevel: 'warn',
    build: { lib, outDir: dist, emptyOutDir: false },
  })
  await page.goto('api/v1/meta')
  await page.addScriptTag({ type: 'module', content: "import { Sha256 } from '/hasher.js'; self.Hasher = Sha256" })
  await page.waitForFunction(() => 'Hasher' in globalThis)
  return page.evaluate((size) => {
    const hasher = new (globalThis as unknown as { Hasher: typeof Sha256 }).Hasher()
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
          open.result.close()
        }
      }),
  )

async function recordWhen(page: Page, holds: (record: DownloadRecord) => boolean): Promise<DownloadRecord> {
  for (const giveUpAt = Date.now() + 180_000; Date.now() < giveUpAt; await page.waitForTimeout(100)) {
    const record = await storedRecord(page)
    if (record && holds(record)) return record
  }
  throw new Error('the download does not get on')
}

/** With the buffers of the chunks, which are no part of the heap. */
async function weighAll(page: Page): Promise<number> {
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('HeapProfiler.collectGarbage')
  const { usedSize, backingStorageSize } = await devtools.send('Runtime.getHeapUsage')
  await devtools.detach()
  return usedSize + backingStorageSize
}

/** Has the server hold the film for a browser whose profile is on a disk: a private window keeps its files in memory. */
function withDownload<T>(bench: Bench, run: (page: Page) => Promise<T>): Promise<T> {
  return withPage(bench, async (signedIn) => {
    const folder = await mkdtemp(join(tmpdir(), 'orvan-profile-'))
    const context = await launchProfile(folder, { baseURL: bench.house.url })
    try {
      await context.addCookies(await signedIn.context().cookies())
      await context.addInitScript(watchPage)
      await context.request.post('api/v1/offline/downloads', { data: { item_id: FILM, preset: 'phone' } })
      const page = await context.newPage()
      await Promise.all([page.waitForRequest('**/m/o/*'), page.goto('settings')])
      return await run(page)
    } finally {
      await context.close()
      await rm(folder, { recursive: true, force: true })
    }
  })
}

export async function benchDownload(bench: Bench): Promise<void> {
  const { control } = bench.house
  control.setOffline({ prepare_ms: 0, file_bytes: SIZE })
  const hashing = await withPage(bench, (page) => timeHashing(bench, page))

  await withDownload(bench, async (page) => {
    const devtools = await page.context().newCDPSession(page)
    await devtools.send('Performance.enable', { timeDomain: 'threadTicks' })
    const { updatedAt } = await recordWhen(page, ({ state }) => state === 'ready')
    const { askedAt, longestTask } = await notedBy(page)
    printTime('1 GiB stored, beside hashing it (one run)', updatedAt - askedAt, hashing)
    // On a slow disk or a busy machine the line above measures those.
    const { metrics } = await devtools.send('Performance.getMetrics')
    printTime(
      'of that, the page’s own thread',
      1000 * (metrics.find(({ name }) => name === 'TaskDuration')?.value ?? 0),
      hashing,
    )
    console.log(`longest task: ${longestTask ? `${longestTask.toFixed(0)} ms` : 'under 50 ms'}`)
  })

  await withDownload(bench, async (page) => {
    const weighAt = (share: number) =>
      recordWhen(page, ({ bytesDone }) => bytesDone >= share * SIZE).then(() => weighAll(page))
    const [early, late] = [await weighAt(0.1), await weighAt(0.7)]
    printMemory('seven times the bytes', early, late)
    await page.reload()
    await recordWhen(page, ({ state }) => state === 'ready')
    const resumed = control.downloadLog().at(-1)?.range
    console.log(`after a reload: asked for ${resumed}, read ${(await notedBy(page)).reread} stored bytes again`)
  })
  control.setOffline({ file_bytes: 0 })
}
