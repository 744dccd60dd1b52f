import { mount, unmount } from 'svelte'
import { openVideo } from '../app/video.svelte.ts'
import { local } from '../plain/storage.ts'
import type { LoadRows } from './backdrops.ts'
import Screensaver from './Screensaver.svelte'
import { isKeptAwake } from './stay-awake.ts'

export const SAVER_IDLE_MS = 300_000

/** How long nobody touches anything before the screensaver shows. */
export function saverIdleMs(stored: string | null): number {
  const ms = Number(stored)
  return Number.isFinite(ms) && ms >= 1000 ? ms : SAVER_IDLE_MS
}

/** Guards the screen against burning in; answers how to stop it. */
export function startScreensaver(loadRows: LoadRows): () => void {
  const idleMs = saverIdleMs(local.get('orvan.saverMs'))
  let timer: ReturnType<typeof setTimeout>
  let layer: Record<string, unknown> | undefined
  let waking = false

  const restart = () => {
    clearTimeout(timer)
    timer = setTimeout(show, idleMs)
  }
  const show = () => {
    if (openVideo.itemId || isKeptAwake()) restart()
    else layer = mount(Screensaver, { target: document.body, props: { loadRows, onfilm: wake } })
  }
  const hide = () => {
    if (layer) void unmount(layer)
    layer = undefined
  }
  const wake = () => {
    hide()
    restart()
  }
  const onActivity = (event: Event) => {
    const key = event instanceof KeyboardEvent
    // The key that wakes the screen does nothing else, however long it is held.
    if (key) waking = layer !== undefined || (waking && event.repeat)
    if (key && waking) {
      event.preventDefault()
      event.stopPropagation()
    }
    wake()
  }

  const events = ['keydown', 'pointerdown', 'pointermove']
  for (const name of events) addEventListener(name, onActivity, true)
  restart()
  return () => {
    for (const name of events) removeEventListener(name, onActivity, true)
    clearTimeout(timer)
    hide()
  }
}
