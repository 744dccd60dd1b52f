import { router } from '#core/app/router.svelte.ts'

const titlePages = ['film', 'series', 'album', 'artist']

let strayed = false
let stopWatching = () => {}

/** Call when the cleanup is left: from then on it is noted whether anything but titles is opened. */
export function watchWayBack(): void {
  strayed = false
  stopWatching = router.onLeave(() => {
    if (!titlePages.includes(router.route.id)) strayed = true
  })
}

/** Whether whoever comes back now has only looked at titles. */
export function cameStraightBack(): boolean {
  stopWatching()
  return !strayed
}
