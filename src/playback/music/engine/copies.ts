import type { LocalPlayback } from '#offline/records.ts'

export const loadDownloads = async () => (await import('#offline/offline.svelte.ts')).offline

export async function openCopy(itemId: string): Promise<LocalPlayback> {
  const copy = await (await loadDownloads()).local(itemId)
  if (!copy) throw new Error('the track is not on this device')
  return copy
}
