/** The whole page, so that the controls come along; phones that cannot do that take the video alone. */
export async function toggleFullscreen(video: HTMLVideoElement & { webkitEnterFullscreen?(): void }): Promise<void> {
  const page = document.documentElement
  try {
    if (document.fullscreenElement) await document.exitFullscreen()
    else if (page.requestFullscreen) await page.requestFullscreen()
    else video.webkitEnterFullscreen?.()
  } catch {
    // The browser may always refuse.
  }
}
