import type { Attachment } from 'svelte/attachments'
import { device } from '#core/tv/device.ts'
import { focusable } from '#core/tv/focus.ts'

/** For what holds no control: the remote stops on it all the same, or it could never be scrolled to. */
export const remoteStop: Attachment<HTMLElement> = (element) => {
  if (!device.tv) return
  element.tabIndex = -1
  element.toggleAttribute('data-stop', true)
  const registered = focusable(element, { group: 'main', byEdge: true })
  return () => {
    element.removeAttribute('data-stop')
    registered?.destroy?.()
  }
}
