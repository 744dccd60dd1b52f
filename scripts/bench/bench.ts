import { writeFile } from 'node:fs/promises'
import type { Page } from 'playwright-core'
import type { House, Visitor } from '../visit.ts'

/** What every measurement works with. */
export interface Bench {
  house: House
  /** The folder that the server hands out. */
  dist: string
}

export const RUNS = 7

const VIEWER = 'anna@orvan.test'

export interface Shown {
  shownAt?: number | undefined
}

/** Notes in the page when the first element of a selector has been painted. */
export const watch = (selector: string) => {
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

export const shownAt = async (page: Page): Promise<number> =>
  (await page.waitForFunction(() => (globalThis as Shown).shownAt)).evaluate((at) => at as number)

export async function repeat<T>(run: () => Promise<T>): Promise<T[]> {
  const results: T[] = []
  for (let i = 0; i < RUNS; i++) results.push(await run())
  return results
}

export const median = (values: number[]): number =>
  values.toSorted((a, b) => a - b)[Math.floor(values.length / 2)] ?? Number.NaN

/** In a browser profile of its own, which has cached nothing yet. */
export async function withPage<T>({ house }: Bench, run: (page: Page) => Promise<T>, visitor?: Visitor): Promise<T> {
  const page = await house.visit({ ...visitor, as: VIEWER })
  const result = await run(page)
  await page.context().close()
  // An account may have only so many devices.
  house.control.endSessions(VIEWER)
  return result
}

/** Puts what is on the page now beside the application, as a document without a script, and answers its address. */
export async function freeze({ dist }: Bench, page: Page): Promise<string> {
  const html = await page.evaluate(() => {
    const copy = document.documentElement.cloneNode(true) as HTMLElement
    for (const extra of copy.querySelectorAll('script, link:not([rel="stylesheet"])')) extra.remove()
    return `<!doctype html>${copy.outerHTML}`
  })
  await writeFile(`${dist}/plain.html`, html)
  return 'plain.html'
}

/** The memory that a page has in use, in bytes. */
export async function weigh(page: Page): Promise<number> {
  const devtools = await page.context().newCDPSession(page)
  await devtools.send('HeapProfiler.collectGarbage')
  const { usedSize } = await devtools.send('Runtime.getHeapUsage')
  await devtools.detach()
  return usedSize
}

const line = (name: string, ...cells: string[]) =>
  console.log(name.padEnd(44) + cells.map((cell) => cell.padStart(12)).join(''))

export const printHead = (name: string, own = 'Orvan', other = 'plain page') =>
  line(`\n${name}`.padEnd(45), own, other, 'ratio')

export const printTime = (name: string, own: number, plain: number) =>
  line(name, `${own.toFixed(0)} ms`, `${plain.toFixed(0)} ms`, (own / plain).toFixed(1))

export const printCount = (name: string, own: number, plain: number) => line(name, String(own), String(plain))

export function printMemory(after: string, from: number, to: number): void {
  const MB = (bytes: number) => `${(bytes / 1e6).toFixed(1)} MB`
  console.log(`memory ${MB(from)}, after ${after} ${MB(to)}: ${(to / from).toFixed(2)} times as much`)
}
