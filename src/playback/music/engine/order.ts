import { connectivity } from '#core/app/connectivity.svelte.ts'
import { musicState } from '../../music-state.svelte.ts'
import type { QueueEntry } from '../records.ts'

/** The entry beside the current one. By itself (`automatic`) music repeats one track; whoever presses Next leaves it. */
export function neighbour(step: 1 | -1, automatic = false): QueueEntry | undefined {
  const { entries, index, current, repeat } = musicState
  if (!current || (automatic && repeat === 'one')) return current
  return entries[index + step] ?? (repeat === 'off' ? undefined : entries[step > 0 ? 0 : entries.length - 1])
}

/** The next track cannot be fetched. */
export const isCutOff = (): boolean => !musicState.local && connectivity.offline
