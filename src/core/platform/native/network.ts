import type { NetworkMonitor, NetworkType } from '../platform.ts'

/** A monitor that `follow` feeds; it calls back only when the type really changes. */
export function networkMonitor(first: NetworkType, follow: (set: (type: NetworkType) => void) => void): NetworkMonitor {
  const callbacks = new Set<(type: NetworkType) => void>()
  let current = first
  follow((type) => {
    if (type === current) return
    current = type
    for (const callback of Array.from(callbacks)) callback(type)
  })
  return {
    get type() {
      return current
    },
    onChange(callback) {
      callbacks.add(callback)
      return () => void callbacks.delete(callback)
    },
  }
}
