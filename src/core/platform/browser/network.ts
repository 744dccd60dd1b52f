/*
 * Reports the kind of connection from the browser's online flag and, where the browser has one,
 * its connection object, and calls a listener with the fresh kind on changes until the returned
 * function is called.
 */
import type { NetworkMonitor, NetworkType } from '../platform.ts'

const KNOWN: NetworkType[] = ['wifi', 'cellular', 'ethernet', 'none']

const connection = () => (navigator as { connection?: EventTarget & { type?: string } }).connection

export const browserNetwork: NetworkMonitor = {
  get type() {
    if (!navigator.onLine) return 'none'
    // A missing connection object or a type outside the list both end as 'unknown'.
    return KNOWN.find((type) => type === connection()?.type) ?? 'unknown'
  },
  onChange(callback) {
    const tell = () => callback(browserNetwork.type)
    const listening = new AbortController()
    const { signal } = listening
    addEventListener('online', tell, { signal })
    addEventListener('offline', tell, { signal })
    connection()?.addEventListener('change', tell, { signal })
    return () => listening.abort()
  },
}
