import { connectivity } from '#core/app/connectivity.svelte.ts'
import type { MusicState } from '../../music-state.svelte.ts'
import type { QueueEntry } from '../records.ts'

type Order = Pick<MusicState, 'entries' | 'index' | 'current' | 'repeat'>

/** The entry beside the current one. By itself (`automatic`) music repeats one track; whoever presses Next leaves it. */
export function neighbour(order: Order, step: 1 | -1, automatic = false): QueueEntry | undefined {
  const { entries, index, current, repeat } = order
  if (!current || (automatic && repeat === 'one')) return current
  return entries[index + step] ?? (repeat === 'off' ? undefined : entries[step > 0 ? 0 : entries.length - 1])
}

/** The next track cannot be fetched. */
export const isCutOff = ({ local }: Pick<MusicState, 'local'>): boolean => !local && connectivity.offline
