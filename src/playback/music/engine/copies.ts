import { connectivity } from '#core/app/connectivity.svelte.ts'
import { ignore } from '#core/platform/storage/errors.ts'
import type { LocalPlayback } from '#offline/records.ts'
import { localTrackPlan } from '../../local-queue.ts'
import type { MusicState } from '../../music-state.svelte.ts'
import type { PlaybackPlan } from '../../records.ts'

/** What a track plays from: the server's plan, or a copy on this device with a plan of its own. */
export interface Source {
  plan: PlaybackPlan
  copy?: LocalPlayback
}

export const loadDownloads = async () => (await import('#offline/offline.svelte.ts')).offline

async function openCopy(itemId: string): Promise<Source | undefined> {
  const copy = await (await loadDownloads()).local(itemId)
  return copy && { plan: localTrackPlan(copy), copy }
}

const openSpare = async (itemId: string) => (connectivity.online ? undefined : openCopy(itemId).catch(ignore))

/** The server's queue plays from it while it can be reached, and goes on with what is on this device. */
export async function openSource(
  { local }: Pick<MusicState, 'local'>,
  itemId: string,
  ask: () => Promise<PlaybackPlan>,
): Promise<Source> {
  const source = await (local ? openCopy(itemId) : openSpare(itemId))
  if (source) return source
  if (local) throw new Error('the track is not on this device')
  try {
    return { plan: await ask() }
  } catch (error) {
    // Often the first sign that the server is lost.
    const spare = await openSpare(itemId)
    if (spare) return spare
    throw error
  }
}

/** Whether a track can be started though the server cannot be reached. */
export const hasSpare = async (itemId: string): Promise<boolean> =>
  !connectivity.online && (await loadDownloads().catch(ignore))?.findCopy(itemId)?.state === 'ready'
