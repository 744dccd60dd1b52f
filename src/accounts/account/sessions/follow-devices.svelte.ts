import { onDestroy } from 'svelte'
import { hub } from '#core/hub/hub.svelte.ts'
import type { Reading } from '#core/ui/reading.svelte.ts'

const MOMENT_MS = 1000

/**
 * Reads a list, and again whenever a device came, went or was renamed elsewhere. After an outage of the server the hub
 * tells of all of them within a moment, and one reading has them all.
 */
export function followDevices(list: Reading<unknown>): void {
  const { changes } = hub
  let timer: ReturnType<typeof setTimeout> | undefined

  function readSoon(): void {
    timer ??= setTimeout(() => {
      timer = undefined
      // A new reading would drop the answer that is on its way, perhaps time and again.
      if (list.loading) readSoon()
      else void list.load()
    }, MOMENT_MS)
  }

  $effect(() => list.follow())
  $effect(() => {
    if (hub.changes !== changes) readSoon()
  })
  onDestroy(() => clearTimeout(timer))
}
