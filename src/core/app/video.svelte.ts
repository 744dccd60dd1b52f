class OpenVideo {
  /** The title open in the video player, full screen or mini. */
  itemId = $state<string>()
  /** The ids of an episode's series and season, once they are known. */
  wholes = $state.raw<readonly (string | undefined)[]>([])
}

export const openVideo = new OpenVideo()

export const setOpenVideo = (itemId?: string, wholes: OpenVideo['wholes'] = []): void => {
  openVideo.itemId = itemId
  openVideo.wholes = wholes
}

let close: (() => void) | undefined

/** The video host says how an open video is closed. */
export const onCloseVideo = (fn: () => void): void => {
  close = fn
}

export const closeVideo = (): void => close?.()
