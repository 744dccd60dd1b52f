import { Listeners } from '../plain/listeners.ts'

class OpenVideo {
  /** The title open in the video player, full screen or mini. */
  itemId = $state<string>()
  /** The ids of an episode's series and season, once they are known. */
  wholes = $state.raw<readonly (string | undefined)[]>([])
  /** When the last one was closed, or the server knew where that was; older answers say nothing of it. */
  leftAt = $state(0)
}

export const openVideo = new OpenVideo()

export const setOpenVideo = (itemId?: string, wholes: OpenVideo['wholes'] = []): void => {
  openVideo.itemId = itemId
  openVideo.wholes = wholes
  if (!itemId) openVideo.leftAt = performance.now()
}

const watched = new Listeners()

/** For what tells how much has been watched: called once the server knows where a title was left. */
export const onWatched = watched.add
export const noteWatched = (): void => {
  openVideo.leftAt = performance.now()
  watched.call()
}

interface VideoOwner {
  close(unsaid?: boolean): void
  leave(): Promise<() => void>
}

let owner: VideoOwner | undefined

/** The video host says how an open video is closed. */
export const onCloseVideo = (given: VideoOwner): void => {
  owner = given
}

/** With `unsaid` the server is not told where watching stopped. */
export const closeVideo = (unsaid?: boolean): void => owner?.close(unsaid)

/** Settles when the server knows where watching stopped, and answers how to open the video there again. */
export const leaveVideo = async (): Promise<() => void> => (await owner?.leave()) ?? (() => {})
