import { Listeners } from '../../plain/listeners.ts'
import type { NetworkMonitor, NetworkType } from '../platform.ts'

/** A monitor that `follow` feeds; it calls back only when the type really changes. */
export function networkMonitor(first: NetworkType, follow: (set: (type: NetworkType) => void) => void): NetworkMonitor {
  const changes = new Listeners<[NetworkType]>()
  let current = first
  follow((type) => {
    if (type === current) return
    current = type
    changes.call(type)
  })
  return {
    get type() {
      return current
    },
    onChange: changes.add,
  }
}
