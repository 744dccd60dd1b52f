import { Listeners } from '../plain/listeners.ts'

const missed = new Listeners()

/** Called when an import has failed: an update of the server may have replaced its file. */
export const onMissed = missed.add

/** Files that are on their way or have come, by their addresses. */
const files = new Map<string, Promise<unknown>>()

/** Chromium asks again for what an import has missed, so there it need not wait. */
const asksAgain = () => navigator.userAgent.includes('Chrome/')

function preload(href: string): void {
  const link = document.createElement('link')
  link.rel = 'modulepreload'
  link.href = href
  document.head.append(link)
}

/** Into the browser's cache, from where the import takes it. */
async function fetchScript(href: string): Promise<void> {
  if (asksAgain()) return preload(href)
  const answer = await fetch(href)
  // A portal or a proxy may have answered.
  const isScript = answer.ok && answer.headers.get('Content-Type')?.includes('javascript')
  if (!isScript) throw new Error(`${href} did not load`)
  await answer.arrayBuffer()
}

const failed = new WeakSet<HTMLLinkElement>()

function loadStyle(href: string): Promise<unknown> {
  const links = [...document.querySelectorAll<HTMLLinkElement>('link[rel="stylesheet"]')]
  const old = links.find((link) => link.href === href)
  // The page itself may still load it, and waits as long as it sees fit.
  if (old && !failed.has(old)) return Promise.resolve()
  const link = document.createElement('link')
  link.rel = 'stylesheet'
  link.crossOrigin = ''
  link.href = href
  return new Promise((resolve, reject) => {
    link.onload = resolve
    link.onerror = () => {
      failed.add(link)
      reject(new Error(`${href} did not load`))
    }
    // In its place the order of the rules stays.
    if (old) old.replaceWith(link)
    else document.head.append(link)
  })
}

function fetchOnce(href: string): Promise<unknown> {
  const known = files.get(href)
  if (known) return known
  const fetching = href.endsWith('.css') ? loadStyle(href) : fetchScript(href)
  files.set(href, fetching)
  fetching.catch(() => files.delete(href))
  return fetching
}

/**
 * Imports a module once all files that it needs are here. Firefox and WebKit remember each file that an import missed, and
 * never ask the server for it again.
 */
export async function fetchAhead<T>(load: () => Promise<T>, needed: string[] = [], importer?: string): Promise<T> {
  try {
    await Promise.all(needed.map((address) => fetchOnce(new URL(address, importer).href)))
    return await load()
  } catch (error) {
    missed.call()
    throw error
  }
}
