import { type Bench, shownAt, watch, withPage } from './bench.ts'

/** So long that the time between an answer and the request it leads to is short beside it. */
const LATENCY_MS = 1000

interface Fetched {
  name: string
  /** When the page asked for it. */
  startTime: number
  /** When it got one of the browser's six connections. */
  requestStart: number
  responseEnd: number
}

/** The longest row of requests, up to this one, of which each went out only when the one before was answered. */
function roundTrips(all: Fetched[], last: Fetched): number {
  const trips = new Map<Fetched, number>()
  for (const each of all.toSorted((a, b) => a.requestStart - b.requestStart)) {
    const before = [...trips].filter(([other]) => other.responseEnd <= each.requestStart)
    trips.set(each, 1 + Math.max(0, ...before.map(([, count]) => count)))
  }
  return trips.get(last) ?? Number.NaN
}

/** What a signed-in phone with an empty cache waits for over HTTP/1.1. These are counts, alike on every machine. */
export async function benchFirstVisit(bench: Bench): Promise<void> {
  const fetched = await withPage(
    bench,
    async (page) => {
      const devtools = await page.context().newCDPSession(page)
      await devtools.send('Network.enable')
      await devtools.send('Network.emulateNetworkConditions', {
        offline: false,
        latency: LATENCY_MS,
        downloadThroughput: -1,
        uploadThroughput: -1,
      })
      await page.addInitScript(watch, 'main a')
      await page.goto('home', { waitUntil: 'commit' })
      await shownAt(page)
      // The browser lists a request only once it is answered.
      await page.waitForTimeout(2 * LATENCY_MS)
      return page.evaluate(() =>
        ['navigation', 'resource']
          .flatMap((type) => performance.getEntriesByType(type))
          .map((entry) => entry.toJSON() as Fetched),
      )
    },
    { device: 'phone' },
  )
  const rows = fetched.find(({ name }) => name.includes('/api/v1/me/home'))
  if (!rows) throw new Error('The home screen did not ask for its rows.')
  const files = fetched.filter(({ name, startTime }) => startTime < rows.startTime && !name.includes('/api/v1/'))
  console.log(
    `first visit of a phone: ${files.length} files before home asks for its rows, ` +
      `${roundTrips(fetched, rows)} round trips until it has them`,
  )
}
