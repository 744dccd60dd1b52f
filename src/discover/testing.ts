import { vi } from 'vitest'
import { hub } from '#core/hub/hub.svelte.ts'
import type { HubMessage } from '#core/hub/messages.ts'

/** Stands in for the hub of a test; answers how to send the page a message. */
export function playHub(): (message: HubMessage) => void {
  const listeners = new Set<(message: HubMessage) => void>()
  const listen = (listener: (message: HubMessage) => void) => {
    listeners.add(listener)
    return () => void listeners.delete(listener)
  }
  vi.spyOn(hub, 'listen').mockImplementation(listen)
  vi.spyOn(hub, 'onHello').mockImplementation((onHello) => listen(({ type }) => type === 'hello' && onHello()))
  return (message) => {
    for (const listener of [...listeners]) listener(message)
  }
}
