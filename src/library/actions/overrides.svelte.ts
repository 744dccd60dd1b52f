import { untrack } from 'svelte'
import { SvelteMap } from 'svelte/reactivity'
import { openVideo } from '#core/app/video.svelte.ts'
import { viewer } from '#core/app/viewer.svelte.ts'
import type { MenuSubject } from '#core/shell/menu-subject.ts'
import { createLibraryApi } from '../api/library.ts'
import { libraryNews } from '../browse/library-news.svelte.ts'

/** The series and the season that a title is part of. */
type Wholes = readonly (string | undefined)[]

/**
 * Watched marks that the server has accepted since the lists on the page were read. A mark belongs to
 * its profile and lasts until the title, or a part of it, is marked or played again.
 */
const watchedOverrides = new SvelteMap<string, { watched: boolean; wholes: Wholes }>()
viewer.onChange(() => watchedOverrides.clear())

function forget(ids: Wholes): void {
  for (const id of ids) if (id) watchedOverrides.delete(id)
}

$effect.root(() => {
  $effect(() => {
    const played = [openVideo.itemId, ...openVideo.wholes]
    untrack(() => forget(played))
  })
})

export function setWatchedOverride(id: string, watched: boolean, wholes: Wholes = []): void {
  // The server counts a series anew when a part of it is marked, and a mark of the whole covers its parts.
  forget(wholes)
  for (const [part, mark] of watchedOverrides) {
    if (mark.wholes.includes(id)) watchedOverrides.set(part, { ...mark, watched })
  }
  watchedOverrides.set(id, { watched, wholes })
  // Only the server knows how much of the whole has now been watched.
  if (wholes.some(Boolean)) libraryNews.grow()
}

/** Marks a title at the server; cards and menus everywhere follow. */
export async function markWatched(id: string, watched: boolean, wholes: Wholes): Promise<void> {
  const isCurrent = viewer.asking()
  const api = createLibraryApi()
  await (watched ? api.markWatched(id) : api.markUnwatched(id))
  if (isCurrent()) setWatchedOverride(id, watched, wholes)
}

/** The subject as it stands after the marks made on this page. */
export function applyWatchedOverride(subject: MenuSubject): MenuSubject {
  const mark = watchedOverrides.get(subject.id)
  if (!mark) return subject
  const { watched } = mark
  const { kind, episodeCount } = subject
  if (kind === 'season') return { ...subject, allWatched: watched }
  if (kind === 'series') return { ...subject, episodesWatched: watched && episodeCount ? episodeCount : undefined }
  return { ...subject, watch: { watched } }
}
