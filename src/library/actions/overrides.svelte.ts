import { scopeKey } from '../../core/app/scope.ts'
import { openVideo } from '../../core/app/video.svelte.ts'
import type { MenuSubject } from './subject.ts'

/**
 * Watched marks that the server has accepted since the lists on the page were read. A mark belongs to
 * its profile and lasts until the title is played again.
 */
const marks: Record<string, boolean | undefined> = $state({})

const keyOf = (id: string) => `${scopeKey()}|${id}`

$effect.root(() => {
  $effect(() => {
    if (openVideo.itemId) delete marks[keyOf(openVideo.itemId)]
  })
})

export const setWatchedOverride = (id: string, watched: boolean): void => {
  marks[keyOf(id)] = watched
}

/** For a title of which a part was marked: the server counts anew. */
export const forgetWatchedOverride = (id: string): void => void delete marks[keyOf(id)]

/** The subject as it stands after the marks made on this page. */
export function applyWatchedOverride(subject: MenuSubject): MenuSubject {
  const watched = marks[keyOf(subject.id)]
  if (watched === undefined) return subject
  const { kind, episodeCount } = subject
  if (kind === 'season') return { ...subject, allWatched: watched }
  if (kind === 'series') return { ...subject, episodesWatched: watched && episodeCount ? episodeCount : undefined }
  return { ...subject, watch: { watched } }
}
