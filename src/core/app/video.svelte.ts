class OpenVideo {
  /** The title open in the video player, full screen or mini. */
  itemId = $state<string>()
}

export const openVideo = new OpenVideo()

export const setOpenVideo = (itemId?: string): void => {
  openVideo.itemId = itemId
}

let close: (() => void) | undefined

/** The video host says how an open video is closed. */
export const onCloseVideo = (fn: () => void): void => {
  close = fn
}

export const closeVideo = (): void => close?.()
